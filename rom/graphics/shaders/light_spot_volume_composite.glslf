// Draws the light volumes' target over the lit image.
#include "common.glsl"
#include "fragment.glsl"

void main() { color_out = vec4(texture(texture_diffuse, v_uv).rgb, 1); }
