// The surface of the water in a compartment, where the water pre-pass has found its level.
#include "common.glsl"
#include "fragment.glsl"
#include "water_surface.glsl"

void main()
{
    float range = distance(v_position, camera_position);
    if (abs(length(read_offset(water_depth, clip_to_uv(v_clip))) - range) > 0.01 + 0.002 * range)
        discard;
    // In a dark hold, real water could hardly be seen. Most holds are closed, so the sun doesn't shine on it.
    color_out = vec4(get_surface_color(0.15, 0.0), 1);
}
