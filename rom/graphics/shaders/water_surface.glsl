// The look of a water surface. The lit image behind it already has the water's absorption.

uniform sampler2D texture_color;
uniform vec3 glint_direction, glint_color;

// Returns the depth at the nearest pixel. A blend of two would be a surface between a thing and its background.
float read_depth(vec2 uv)
{
    ivec2 size = textureSize(depth_pyramid, 0);
    return texelFetch(depth_pyramid, clamp(ivec2(uv * vec2(size)), ivec2(0), size - 1), 0).r;
}

// Follows a reflected ray through the depth buffer in even steps on the screen, along which 1 / depth is linear. Returns
// the sky if the ray meets nothing.
vec3 trace_reflection(vec3 direction)
{
#if ENABLE_REFLECTION
    const float reach = 1000.0, nearest = 0.1, thickness = 1.0; // meters
    const int max_steps = 64;
    vec4 clip_step = mat_view_proj * vec4(direction, 0);
    float length_in_view = clip_step.w < 0.0 ? min(reach, (nearest - v_clip.w) / clip_step.w) : reach;
    vec4 clip_end = v_clip + clip_step * max(length_in_view, 0.0);
    vec3 start = vec3(clip_to_uv(v_clip), 1.0 / v_clip.w), path = vec3(clip_to_uv(clip_end), 1.0 / clip_end.w) - start;
    vec2 to_edges = (step(0.0, path.xy) - start.xy) / (path.xy + vec2(equal(path.xy, vec2(0))) * 1e-6);
    path *= saturate(min(to_edges.x, to_edges.y));

    vec2 pixels = abs(path.xy) * vec2(textureSize(depth_pyramid, 0));
    int steps = clamp(int(max(pixels.x, pixels.y) / 3.0), 1, max_steps);
    bool was_in_front = true;
    for (int i = 1; i <= steps; ++i)
    {
        float front = float(i - 1) / float(steps), back = float(i) / float(steps);
        vec3 at = start + path * back;
        float surface = read_depth(at.xy);
        bool is_in_front = 1.0 / at.z < surface;
        if (!is_in_front && (was_in_front || 1.0 / (start.z + path.z * front) < surface + thickness))
        {
            for (int k = 0; k < 5; ++k)
            {
                float middle = (front + back) / 2.0;
                vec3 between = start + path * middle;
                float found = read_depth(between.xy);
                if (1.0 / between.z < found)
                    front = middle;
                else
                    back = middle, surface = found;
            }
            // Otherwise, the ray passes behind the surface.
            if (1.0 / (start.z + path.z * front) < surface + thickness)
                return textureLod(texture_color, start.xy + path.xy * back, 0.0).rgb;
        }
        was_in_front = is_in_front;
    }
#endif
    return get_sky_color(direction);
}

// Adds ripples that are too small for the mesh. Near the shore, where the swell is flat, only they show the surface.
vec3 add_ripples(vec3 normal, float range)
{
    vec2 slope = vec2(0), direction = vec2(0.8, 0.6), at = v_values.xy;
    float frequency = 1.1;
    for (int i = 0; i < 6; ++i, frequency *= 1.47)
    {
        float phase = dot(at, direction) * frequency + time * sqrt(9.8 * frequency);
        slope += direction * cos(phase);
        at += direction * sin(phase) * 0.35 / frequency; // The waves push each other, which hides their regularity.
        direction = mat2(-0.74, 0.67, -0.67, -0.74) * direction;
    }
    return normalize(normal + vec3(slope.x, 0, slope.y) * (is_underwater ? 0.09 : 0.045) * exp(-range / 80.0));
}

// Seen from below, the sky fills a wavy disc overhead. Around it the surface mirrors the water.
vec3 get_underside(vec3 ray, vec3 normal, float range, vec3 refracted)
{
    const float critical_cosine = 0.66;
    float window = smoothstep(critical_cosine - 0.08, critical_cosine + 0.12, abs(dot(ray, normal)));
    vec3 water = get_water_color(ray);
    vec3 mirrored = mix(water, get_water_color(reflect(ray, normal)), exp(-WATER_ABSORPTION.g * range));
    vec3 glint = glint_color * exp(-WATER_ABSORPTION * range) *
                 pow(saturate(dot(normalize(ray + normal * vec3(2, 0, 2)), glint_direction)), 60.0);
    return mix(mirrored, refracted + glint, window);
}

// Whether something in front of the surface shows in the color at `uv`, which is blended from four pixels.
bool is_covered(vec2 uv)
{
    ivec2 size = textureSize(depth_pyramid, 0), corner = ivec2(floor(uv * vec2(size) - 0.5));
    float nearest = v_clip.w;
    for (int i = 0; i < 4; ++i)
        nearest = min(nearest, texelFetch(depth_pyramid, clamp(corner + ivec2(i & 1, i >> 1), ivec2(0), size - 1), 0).r);
    return nearest < v_clip.w;
}

// `least_mirrored` is the share of the sky's light that the water mirrors when seen from above, and `sunlight` that of the
// sun's.
vec3 get_surface_color(float least_mirrored, float sunlight)
{
    vec3 offset = v_position - camera_position, ray = normalize(offset);
    float range = length(offset);
    vec3 normal = add_ripples(normalize(v_normal), range);
    vec2 uv = clip_to_uv(v_clip), bent = uv + normal.xz * (is_underwater ? 1.2 : 0.3) / (v_clip.w + 4.0);
    vec3 refracted = textureLod(texture_color, is_covered(bent) ? uv : bent, 0.0).rgb;
    if (is_underwater)
        return get_underside(ray, normal, range, refracted);
    float facing = saturate(abs(dot(ray, normal)));
    vec3 mirrored = reflect(ray, normal);
    mirrored.y = abs(mirrored.y);
    float shore = saturate((textureLod(depth_pyramid, uv, 0.0).r - v_clip.w) * 4.0 + v_clip.w / 200.0);
    float fresnel = (least_mirrored + 0.7 * pow(1.0 - facing, 5.0)) * shore;
    // Nearby ripples are large enough to show the small disc. Farther away they blur it.
    float sharpness = mix(300.0, 2500.0, exp(-range / 40.0));
    vec3 glint = sunlight * glint_color * pow(saturate(dot(mirrored, glint_direction)), sharpness) * sharpness / 150.0;
    vec3 reflected = apply_fog(trace_reflection(mirrored) + glint / max(fresnel, 0.2), ray, range);
    return mix(refracted, reflected, fresnel);
}
