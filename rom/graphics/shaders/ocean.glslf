// The ocean's surface.
#include "common.glsl"
#include "fragment.glsl"
#include "water_surface.glsl"

void main() { color_out = vec4(get_surface_color(0.02, 1.0), 1); }
