// A spot light on surfaces.
#include "common.glsl"
#include "fragment.glsl"
#include "spot.glsl"

void main()
{
    vec2 uv = clip_to_uv(v_clip);
    vec3 offset = read_offset(gdepth, uv), position = camera_position + offset;
    vec3 lamp = shade_lamp(uv, offset, light_pos_range.xyz - position, light_pos_range.w);
    color_out = vec4(lamp * get_spot_light(position + textureLod(gnormal, uv, 0.0).xyz * 0.03), 1);
}
