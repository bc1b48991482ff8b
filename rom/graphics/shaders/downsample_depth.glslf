// Converts a depth texture to meters along the camera's forward axis.
#include "common.glsl"
#include "fragment.glsl"

void main() { color_out = vec4(mat_proj[3].z / (texture(gdepth, v_uv).r * 2.0 - 1.0 + mat_proj[2].z)); }
