// Halves an image with four bilinear samples.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    vec3 texel = vec3(1.0 / vec2(textureSize(texture_diffuse, 0)), 0);
    color_out = (texture(texture_diffuse, v_uv + texel.xy) + texture(texture_diffuse, v_uv - texel.xy) +
                 texture(texture_diffuse, v_uv + texel.xz - texel.zy) + texture(texture_diffuse, v_uv - texel.xz + texel.zy)) / 4.0;
}
