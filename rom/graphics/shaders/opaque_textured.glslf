// Solid textured meshes.
#include "common.glsl"
#include "fragment.glsl"

void main() { write_gbuffer(v_normal, light_factor, texture(texture_diffuse, v_uv).rgb); }
