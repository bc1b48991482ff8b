// Bubbles.
#include "common.glsl"
#include "fragment.glsl"

void main() { write_gbuffer(vec3(0, 1, 0), 1.0, override_color_1.rgb); }
