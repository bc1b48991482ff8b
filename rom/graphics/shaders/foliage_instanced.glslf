// Trees.
#include "common.glsl"
#include "fragment.glsl"

void main() { write_gbuffer(v_normal, light_factor, paint(v_color.rgb)); }
