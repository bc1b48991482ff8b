// Ropes and cables, whose vertices carry their own movement.
#include "common.glsl"
#include "fragment.glsl"

void main() { write_gbuffer(v_normal, light_factor, paint(v_color.rgb)); }
