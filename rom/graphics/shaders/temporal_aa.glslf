// Blends with the last frame, reprojected and clamped to the colors around the pixel.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_color_last_frame, texture_noise;

void main()
{
    vec2 texel = 1.0 / vec2(textureSize(texture_diffuse, 0)), nearest = v_uv;
    vec3 low = vec3(1e6), high = vec3(0);
    for (int i = 0; i < 9; ++i)
    {
        vec2 uv = v_uv + vec2(i % 3 - 1, i / 3 - 1) * texel;
        vec3 color = textureLod(texture_diffuse, uv, 0.0).rgb;
        low = min(low, color);
        high = max(high, color);
        if (textureLod(gdepth, uv, 0.0).r < textureLod(gdepth, nearest, 0.0).r)
            nearest = uv;
    }
    // The projection's offset is constant, so the sample position varies here instead.
    vec2 noise = textureLod(texture_noise, gl_FragCoord.xy / vec2(textureSize(texture_noise, 0)), 0.0).rg;
    vec3 current = textureLod(texture_diffuse, v_uv + (fract(noise + rand_offset) - 0.5) * texel, 0.0).rgb;
    vec2 before = v_uv - textureLod(texture_velocity, nearest, 0.0).xy;
    vec3 history = clamp(textureLod(texture_color_last_frame, before, 0.0).rgb, low, high);
    color_out = vec4(mix(current, history, before == clamp(before, 0.0, 1.0) ? 0.85 : 0.0), 1);
}
