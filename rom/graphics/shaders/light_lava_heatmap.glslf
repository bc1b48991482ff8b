// Lava in the heat map.
#include "common.glsl"
#include "fragment.glsl"

void main() { color_out = vec4(1, v_position.y, 0, 1) * additive_factor; }
