// Solid skinned meshes.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    if (v_values.x > 0.0)
        discard;
    write_gbuffer(v_normal, light_factor, paint(v_color.rgb));
}
