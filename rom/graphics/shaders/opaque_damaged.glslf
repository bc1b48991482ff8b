// Scorched patches over a damaged surface.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    float noise = texture(texture_noise0, (v_values.xy + v_values.z * vec2(0.61, 0.43)) * 0.7).r;
    if (noise < 0.35)
        discard;
    write_gbuffer(v_normal, light_factor, mix(vec3(0.3, 0.2, 0.14), vec3(0.06), noise));
}
