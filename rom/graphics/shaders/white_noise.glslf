// The static of a monitor with a weak signal: snow, and bands that roll through it.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_noise, texture_noise_perlin;
uniform vec2 rand_xy_0, rand_xy_1;
uniform float time_offset, noise_amount;

void main()
{
    vec2 cell = gl_FragCoord.xy / vec2(textureSize(texture_noise, 0));
    float snow = mix(textureLod(texture_noise, cell + rand_xy_0, 0.0).r, textureLod(texture_noise, cell + rand_xy_1, 0.0).g, 0.3);
    float band = texture(texture_noise_perlin, vec2(time * 0.1, v_uv.y * 0.5 + time)).r;
    color_out = vec4(vec3(snow), saturate(noise_amount * (1.0 + 3.0 * time_offset * band)));
}
