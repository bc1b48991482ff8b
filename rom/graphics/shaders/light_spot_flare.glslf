// The glare of a lamp that shines at the camera.
#include "common.glsl"
#include "fragment.glsl"
#include "flare.glsl"

uniform float camera_distance_factor;

void main() { color_out = vec4(shade_flare(40.0) * camera_distance_factor * 0.3, 1); }
