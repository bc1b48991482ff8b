// Glowing meshes.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    apply_clip_plane();
    color_out = vec4(to_linear(paint(v_color.rgb)) * additive_factor, 1);
}
