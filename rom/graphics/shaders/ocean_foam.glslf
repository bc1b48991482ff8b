// Foam on crests and along shores, and spilled oil.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_oil_spill_a, texture_oil_spill_b;
uniform float oil_spill_blend, noise_scroll_timer;

void main()
{
    float noise = mix(texture(texture_noise0, v_values.xy * 0.11 + noise_scroll_timer * 0.01).r,
                      texture(texture_noise1, v_values.xy * 0.31 - noise_scroll_timer * 0.02).r, 0.5);
    float oil = mix(texture(texture_oil_spill_a, v_uv).r, texture(texture_oil_spill_b, v_uv).r, oil_spill_blend);
    float behind = textureLod(depth_pyramid, clip_to_uv(v_clip), 0.0).r - v_clip.w;
    float shore = saturate(1.0 - abs(behind) / 1.2) * 0.6 * saturate(2.0 - v_clip.w / 100.0);
    if (oil > noise)
        write_gbuffer(v_normal, 1.0, vec3(0.07, 0.06, 0.05));
    else if ((max(v_values.z * 0.7, shore) - noise) * 4.0 > get_foam_net(v_values.xy, noise_scroll_timer))
        write_gbuffer(v_normal, 1.0, is_underwater ? mix(to_gamma(underwater_color), vec3(1), 0.5) : foam_color);
    else
        discard;
}
