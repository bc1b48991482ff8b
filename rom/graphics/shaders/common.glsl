// What all programs agree on. Includes don't nest, so a stage includes this file before any other.
//
// Positions are in render space: world space plus graphics_offset. Mesh colors are gamma-encoded; lights are linear.
// G-buffer: world normal and light factor (0 is unlit; a zero normal is sky), color, screen movement per tick.
// water_depth, texture_water_height and the shadow maps are depth textures. Shadow matrices are view-projections, and
// cascade i is in the atlas quarter (i & 1, i / 2). depth_pyramid holds meters along the camera's forward axis.

uniform mat4 mat_world, mat_world_prev, mat_world_next;
uniform mat4 mat_view, mat_proj, mat_view_proj, mat_view_proj_prev, mat_view_proj_next;
uniform mat4 mat_view_proj_inverse; // Gives positions relative to the camera.
uniform mat4 mat_world_to_water_camera, mat_world_to_water_camera_inverse;
uniform vec3 camera_position, camera_direction, graphics_offset;
uniform vec3 sky_color_horizon, sky_color_zenith, underwater_color, ash_color;
uniform vec3 light_direction, light_color;
uniform vec4 light_pos_range, clip_plane;
uniform float light_intensity_global, fog_density, ash_density, time;
uniform bool is_underwater;
uniform vec2 rand_offset;

uniform vec4 override_color_1, override_color_2, override_color_3;
uniform bool is_preview, is_force_color, is_disable_color_replace;
uniform float light_factor, additive_factor;

uniform sampler2D gnormal, gcolor, gdepth, texture_velocity, depth_pyramid, water_depth, texture_water_height;
uniform sampler2D texture_diffuse, texture_noise0, texture_noise1;

const float PI = 3.14159265;
const vec3 WATER_ABSORPTION = vec3(0.35, 0.11, 0.08); // per meter

float saturate(float x) { return clamp(x, 0.0, 1.0); }
float luminance(vec3 color) { return dot(color, vec3(0.2126, 0.7152, 0.0722)); }
vec3 to_linear(vec3 color) { return pow(max(color, 0.0), vec3(2.2)); }
vec3 to_gamma(vec3 color) { return pow(max(color, 0.0), vec3(1.0 / 2.2)); }
vec3 safe_normalize(vec3 v) { return dot(v, v) > 1e-20 ? normalize(v) : vec3(0, 1, 0); }
vec2 clip_to_uv(vec4 clip) { return clip.xy / clip.w * 0.5 + 0.5; }

// Returns a threshold from 0 to 1 that is evenly spread over neighboring pixels.
float dither(vec2 pixel) { return fract(52.9829189 * fract(dot(pixel, vec2(0.06711056, 0.00583715)))); }

// Returns the point that a depth texture holds at uv, relative to the camera.
vec3 read_offset(sampler2D depth, vec2 uv)
{
    vec4 point = mat_view_proj_inverse * vec4(vec3(uv, textureLod(depth, uv, 0.0).r) * 2.0 - 1.0, 1);
    return point.xyz / point.w;
}

// Returns the height of the sea. Beyond the water-height map it is the sea level.
float read_water_height(vec3 position)
{
    vec2 clip = (mat_world_to_water_camera * vec4(position, 1)).xy;
    float depth = textureLod(texture_water_height, clip * 0.5 + 0.5, 0.0).r;
    if (max(abs(clip.x), abs(clip.y)) > 1.0)
        return graphics_offset.y;
    return (mat_world_to_water_camera_inverse * vec4(clip, depth * 2.0 - 1.0, 1)).y;
}

// Returns how many of the first `range` meters of a pixel's ray are in water.
float read_water_path(vec2 uv, float range)
{
    float surface = textureLod(water_depth, uv, 0.0).r < 1.0 ? length(read_offset(water_depth, uv)) : 1e6;
    // A hull's inner faces coincide with its exclusion volume, and their depths differ by rounding.
    return is_underwater ? min(range, surface) : max(range * 0.995 - surface, 0.0);
}

vec3 get_sky_color(vec3 direction) { return mix(sky_color_horizon, sky_color_zenith, sqrt(saturate(direction.y))); }

// Seen from within, deep water is brighter towards the surface. It has absorbed most of the red in the light from there.
vec3 get_water_color(vec3 direction)
{
    return underwater_color * (is_underwater ? exp(direction.y * 1.8 - vec3(1.0, 0, 0) * max(direction.y, 0.0)) : vec3(1));
}

vec3 apply_fog(vec3 color, vec3 direction, float range)
{
    color = mix(get_sky_color(direction), color, exp(-fog_density * range));
    return mix(ash_color, color, exp(-ash_density * 0.01 * min(range, 2000.0)));
}

// Returns the share of a surface's light that reaches the camera.
vec3 get_transmittance(vec2 uv, float range)
{
    float water = read_water_path(uv, range);
    return exp(-WATER_ABSORPTION * water - fog_density * (range - water));
}

// Returns the same for the glow of a lamp. From below, the surface mirrors the water except overhead, so a lamp above it
// is as faint as one in the water.
vec3 get_lamp_transmittance(vec2 uv, float range)
{
    return is_underwater ? exp(-WATER_ABSORPTION * range) : get_transmittance(uv, range);
}

// Replaces the three placeholder colors of a mesh by the item's.
vec3 paint(vec3 color)
{
    if (is_force_color)
        color = override_color_1.rgb;
    else if (!is_disable_color_replace && distance(color.gb * 255.0, vec2(125, 0)) < 3.0)
    {
        vec3 miss = abs(color.r * 255.0 - vec3(255, 155, 55));
        color = miss.x < 2.5 ? override_color_1.rgb : miss.y < 2.5 ? override_color_2.rgb : miss.z < 2.5 ? override_color_3.rgb : color;
    }
    return is_preview ? mix(color, vec3(0.5, 0.8, 1.0), 0.35) : color;
}

// Returns a lamp's light at a distance. Lamps with a long range are very strong: their light decreases with the square of
// the distance, too, and close to them it turns white instead of hiding the colors of what it falls on.
vec3 get_lamp_light(float distance, float range)
{
    float edge = saturate(1.0 - distance / range);
    float brightest = max(light_color.r, max(light_color.g, light_color.b));
    vec3 light = mix(light_color, vec3(brightest), 0.08) * edge * edge / (1.0 + distance * distance * range / 30000.0);
    return light / (1.0 + light / 4.0);
}

// Returns the light that the G-buffer's surface at uv sends to the camera from a lamp.
vec3 shade_lamp(vec2 uv, vec3 offset, vec3 to_lamp, float range)
{
    vec4 normal = textureLod(gnormal, uv, 0.0);
    float facing = saturate(dot(normal.xyz, safe_normalize(to_lamp)) * 0.9 + 0.1);
    return to_linear(textureLod(gcolor, uv, 0.0).rgb) * get_lamp_light(length(to_lamp), range) * facing * saturate(normal.w) *
           get_transmittance(uv, length(offset));
}
