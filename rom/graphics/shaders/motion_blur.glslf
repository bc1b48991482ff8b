// Blurs along the screen movement, without smearing nearer surfaces over farther ones.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    vec2 movement = clamp(texture(texture_velocity, v_uv).xy * 0.35, -0.03, 0.03);
    float jitter = fract(dither(gl_FragCoord.xy) + rand_offset.x * 0.5 + rand_offset.y);
    float depth = textureLod(depth_pyramid, v_uv, 0.0).r;
    vec4 sum = vec4(texture(texture_diffuse, v_uv).rgb, 1);
    for (int i = 0; i < 6; ++i)
    {
        vec2 uv = v_uv + movement * ((float(i) + jitter) / 6.0 - 0.5);
        sum += vec4(textureLod(texture_diffuse, uv, 0.0).rgb, 1) * step(depth * 0.8, textureLod(depth_pyramid, uv, 0.0).r);
    }
    color_out = sum / sum.w;
}
