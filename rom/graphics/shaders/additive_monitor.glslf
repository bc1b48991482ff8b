// A monitor: its overlay on top of its video, with sharp pixels.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_video, texture_overlay;
uniform float alpha_video, alpha;

vec4 read_pixel(sampler2D image)
{
    ivec2 size = textureSize(image, 0);
    return texelFetch(image, clamp(ivec2(v_uv * vec2(size)), ivec2(0), size - 1), 0);
}

void main()
{
    vec4 overlay = read_pixel(texture_overlay);
    color_out = vec4(to_linear(mix(read_pixel(texture_video).rgb * alpha_video, overlay.rgb, overlay.a) * v_color.rgb), alpha);
}
