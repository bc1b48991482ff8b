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

// Returns the light that the tone mapping turns back into the color, at its default exposure.
vec3 undo_tone_mapping(vec3 color)
{
    const float default_exposure = 3.0;
    return -log(1.0 - 0.98 * min(to_linear(color), 1.0)) / default_exposure;
}

void main()
{
    vec4 overlay = read_pixel(texture_overlay);
    vec3 color = mix(read_pixel(texture_video).rgb * alpha_video, overlay.rgb, overlay.a) * v_color.rgb;
    color_out = vec4(undo_tone_mapping(color), alpha);
}
