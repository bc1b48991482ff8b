// One direction of a Gaussian blur. The depth-aware form doesn't blur across edges in depth.
#include "common.glsl"
#include "fragment.glsl"

uniform float blur_radius, blur_size;

void main()
{
#ifdef HORIZONTAL_BLUR
    vec2 texel = vec2(blur_size, 0);
#else
    vec2 texel = vec2(0, blur_size);
#endif
    vec4 sum = vec4(0);
    float total = 0.0;
    for (float i = -blur_radius; i <= blur_radius; ++i)
    {
        float weight = exp(-4.0 * i * i / (blur_radius * blur_radius));
#if DEPTH_AWARE
        float center = textureLod(depth_pyramid, v_uv, 0.0).r;
        weight /= 1.0 + 20.0 * abs(textureLod(depth_pyramid, v_uv + texel * i, 0.0).r - center) / center;
#endif
        sum += textureLod(texture_diffuse, v_uv + texel * i, 0.0) * weight;
        total += weight;
    }
    color_out = sum / total;
}
