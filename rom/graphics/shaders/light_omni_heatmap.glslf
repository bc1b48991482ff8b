// A heat source in the heat map.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    float heat = saturate(1.0 - distance(v_position.xz, light_pos_range.xz) / light_pos_range.w);
    color_out = vec4(1, light_pos_range.y, 0, 1) * heat * heat;
}
