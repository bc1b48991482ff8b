// Visors and other skinned glass.
#include "common.glsl"
#include "fragment.glsl"
#include "glass.glsl"

void main()
{
    if (v_values.x > 0.0)
        discard;
    color_out = shade_glass();
}
