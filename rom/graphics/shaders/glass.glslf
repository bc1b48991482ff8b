// Windows.
#include "common.glsl"
#include "fragment.glsl"
#include "glass.glsl"

void main()
{
    apply_clip_plane();
    color_out = shade_glass();
}
