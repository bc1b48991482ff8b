// A line light on surfaces, from its nearest point.
#include "common.glsl"
#include "fragment.glsl"

uniform vec3 light_point0, light_point1;
uniform float light_range;

void main()
{
    vec2 uv = clip_to_uv(v_clip);
    vec3 offset = read_offset(gdepth, uv), from_start = camera_position + offset - light_point0, axis = light_point1 - light_point0;
    color_out = vec4(shade_lamp(uv, offset, axis * saturate(dot(from_start, axis) / max(dot(axis, axis), 1e-6)) - from_start, light_range), 1);
}
