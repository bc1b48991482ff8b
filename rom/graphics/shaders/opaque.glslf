// Solid meshes, optionally dithered or cut by a plane.
#include "common.glsl"
#include "fragment.glsl"

uniform float dither_opacity;

void main()
{
    apply_clip_plane();
#if DITHER
    apply_coverage(dither_opacity);
#endif
    write_gbuffer(v_normal, light_factor, paint(v_color.rgb));
}
