// Averages the occlusion over the period of its noise.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
#ifdef BLUR_HORIZONTAL
    vec2 texel = vec2(1, 0) / vec2(textureSize(texture_diffuse, 0));
#else
    vec2 texel = vec2(0, 1) / vec2(textureSize(texture_diffuse, 0));
#endif
    color_out = vec4(0);
    for (float i = -1.5; i < 2.0; ++i)
        color_out += textureLod(texture_diffuse, v_uv + texel * i, 0.0) / 4.0;
}
