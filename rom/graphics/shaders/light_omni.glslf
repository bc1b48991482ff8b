// A point light on surfaces.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    vec2 uv = clip_to_uv(v_clip);
    vec3 offset = read_offset(gdepth, uv);
    color_out = vec4(shade_lamp(uv, offset, light_pos_range.xyz - camera_position - offset, light_pos_range.w), 1);
}
