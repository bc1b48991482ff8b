// The beam of a spot light, sampled along the ray.
#include "common.glsl"
#include "fragment.glsl"
#include "spot.glsl"

uniform int num_sample_steps;
uniform bool is_camera_inside_volume;

void main()
{
    vec3 offset = v_position - camera_position, ray = normalize(offset);
    float scene = textureLod(depth_pyramid, clip_to_uv(v_clip), 0.0).r / dot(ray, camera_direction);
    float first = is_camera_inside_volume ? 0.0 : length(offset);
    float last = min(scene, is_camera_inside_volume ? length(offset) : first + light_pos_range.w);
    if (last <= first)
        discard;
    float jitter = fract(dither(gl_FragCoord.xy) + rand_offset.x * 37.0);
    vec3 sum = vec3(0);
    for (int i = 0; i < num_sample_steps; ++i)
    {
        // The samples are denser at the start, where a narrow beam is crossed.
        float share = (float(i) + jitter) / float(num_sample_steps);
        vec3 point = camera_position + ray * mix(first, last, share * share);
        vec3 density = point.y < read_water_height(point) ? (underwater_color + 0.02) * 0.5 : vec3(fog_density * 0.5 + 0.0004);
        vec3 passed = is_underwater ? exp(-WATER_ABSORPTION * distance(point, camera_position)) : vec3(1);
        // Little light returns to the lamp, so that a beam doesn't blind those behind it.
        vec3 beam = point - light_pos_range.xyz;
        float scattered = 1.05 - saturate(dot(safe_normalize(beam), ray));
        sum += get_spot_light(point) * get_lamp_light(length(beam), light_pos_range.w) * density * passed * scattered * 2.0 * share;
    }
    color_out = vec4(sum * (last - first) / float(num_sample_steps), 1);
}
