// The faces of an exclusion volume that are below the sea.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    if (v_position.y > read_water_height(v_position))
        discard;
    color_out = vec4(gl_FragCoord.z);
}
