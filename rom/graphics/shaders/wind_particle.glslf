// Streaks that show the wind.
#include "common.glsl"
#include "fragment.glsl"

uniform float wind_factor;
uniform vec3 sky_color;

void main()
{
    vec4 texel = texture(texture_diffuse, v_uv);
    color_out = vec4(sky_color * 1.5, texel.r * texel.a * v_values.x * saturate(wind_factor) * 0.5);
}
