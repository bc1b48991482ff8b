// The burning head of a signal flare.
#include "common.glsl"
#include "fragment.glsl"

uniform float timer;

void main()
{
    float inside = apply_dissolve(saturate(v_values.x));
    write_gbuffer(vec3(0, 1, 0), 0.0, mix(v_color.rgb, vec3(1), inside * (0.8 + 0.2 * sin(timer * 40.0))));
}
