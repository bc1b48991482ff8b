// A tornado: a spiral sheet of height 1, stretched from the base to the top.
#include "common.glsl"
#include "fragment.glsl"

uniform vec4 color;
uniform float tornado_active_factor;

void main()
{
    float noise = texture(texture_noise0, v_uv * vec2(6, 2) - vec2(0, time * 0.15)).r;
    if (noise >= v_color.a * tornado_active_factor * 0.8)
        discard;
    write_gbuffer(v_normal, 1.0, v_color.rgb * color.rgb * (0.5 + 0.3 * noise));
}
