// The bright rim of a shock wave.
#include "common.glsl"
#include "fragment.glsl"

uniform float intensity;

void main()
{
    float facing = abs(dot(safe_normalize(v_position - mat_world[3].xyz), safe_normalize(v_position - camera_position)));
    color_out = vec4(vec3(pow(saturate(1.0 - facing), 3.0) * intensity * 0.5), 1);
}
