// The ocean's surface. The lit image behind it already has the water's absorption.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_color;

// Follows a reflected ray through the depth buffer, and returns the sky if it meets nothing.
vec3 trace_reflection(vec3 direction)
{
#if ENABLE_REFLECTION
    float range = 0.3 + 0.3 * dither(gl_FragCoord.xy + rand_offset * 64.0);
    for (int i = 0; i < 20; ++i, range *= 1.45)
    {
        vec4 clip = mat_view_proj * vec4(v_position + direction * range, 1);
        vec2 uv = clip_to_uv(clip);
        if (clip.w <= 0.0 || uv != clamp(uv, 0.0, 1.0))
            break;
        float behind = clip.w - textureLod(depth_pyramid, uv, 0.0).r;
        if (behind > 0.0 && behind < range * 0.6)
            return textureLod(texture_color, uv, 0.0).rgb;
    }
#endif
    return get_sky_color(direction);
}

void main()
{
    vec3 offset = v_position - camera_position, ray = normalize(offset), normal = normalize(v_normal);
    vec2 uv = clip_to_uv(v_clip), bent = uv + normal.xz * 0.3 / (v_clip.w + 4.0);
    bool is_covered = textureLod(depth_pyramid, bent, 0.0).r < v_clip.w;
    vec3 refracted = textureLod(texture_color, is_covered ? uv : bent, 0.0).rgb;
    float facing = saturate(abs(dot(ray, normal)));
    if (is_underwater)
    {
        // At grazing angles the surface mirrors the water.
        color_out = vec4(mix(get_water_color(ray), refracted, smoothstep(0.1, 0.7, facing)), 1);
        return;
    }
    vec3 mirrored = reflect(ray, normal);
    mirrored.y = abs(mirrored.y);
    float shore = saturate((textureLod(depth_pyramid, uv, 0.0).r - v_clip.w) * 4.0 + v_clip.w / 200.0);
    float fresnel = (0.02 + 0.7 * pow(1.0 - facing, 5.0)) * shore;
    vec3 glint = light_color * light_intensity_global * pow(saturate(dot(mirrored, -light_direction)), 300.0) * 2.0;
    vec3 reflected = apply_fog(trace_reflection(mirrored) + glint / max(fresnel, 0.2), ray, length(offset));
    color_out = vec4(mix(refracted, reflected, fresnel), 1);
}
