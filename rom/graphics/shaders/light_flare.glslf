// The glow that keeps a distant lamp visible.
#include "common.glsl"
#include "fragment.glsl"
#include "flare.glsl"

void main() { color_out = vec4(shade_flare(3.0), 1); }
