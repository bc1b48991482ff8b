// Clouds and smoke meshes. The normal leans upwards, so that their undersides stay soft.
#include "common.glsl"
#include "fragment.glsl"

void main() { write_gbuffer(safe_normalize(v_normal) + vec3(0, 1.2, 0), 1.0, override_color_1.rgb); }
