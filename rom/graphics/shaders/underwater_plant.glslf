// Plants that sway in the current.
#include "common.glsl"
#include "fragment.glsl"

void main() { write_gbuffer(v_normal, light_factor, v_color.rgb); }
