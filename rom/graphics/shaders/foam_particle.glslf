// Wake patches, laid on the sea. The first value of the binormal attribute is their age, 0.1 to 1.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_falloff;
uniform float timer;

void main()
{
    float foam = min(texture(texture_falloff, v_uv).r, 1.0) * (1.0 - v_values.x * v_values.x);
    if (foam <= get_foam_net(v_position.xz - graphics_offset.xz, timer))
        discard;
    write_gbuffer(vec3(0, 1, 0), 1.0, is_underwater ? mix(to_gamma(underwater_color), vec3(1), 0.5) : foam_color);
}
