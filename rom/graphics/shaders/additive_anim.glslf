// Glowing skinned meshes.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    if (v_values.x > 0.0)
        discard;
    color_out = vec4(to_linear(paint(v_color.rgb)) * additive_factor, 1);
}
