// Wake patches, laid on the sea. The first value of the binormal attribute is their fade.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_falloff;
uniform float timer;

void main()
{
    vec2 world = v_position.xz - graphics_offset.xz;
    float noise = mix(texture(texture_noise0, world * 0.17 + timer * 0.01).r, texture(texture_noise1, world * 0.43 - timer * 0.02).r, 0.5);
    if (texture(texture_falloff, v_uv).r * v_values.x <= noise)
        discard;
    write_gbuffer(vec3(0, 1, 0), 1.0, is_underwater ? mix(to_gamma(underwater_color), vec3(1), 0.5) : vec3(0.9));
}
