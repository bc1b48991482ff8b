// The faces of a water volume that are below its level.
#include "common.glsl"
#include "fragment.glsl"

uniform float clip_height;

void main()
{
    if (v_position.y > clip_height)
        discard;
    color_out = vec4(gl_FragCoord.z);
}
