// Smooths edges by blurring along them, as found from the luminance of the four diagonal neighbors.
#include "common.glsl"
#include "fragment.glsl"

vec3 read(vec2 pixels) { return textureLod(texture_diffuse, v_uv + pixels / vec2(textureSize(texture_diffuse, 0)), 0.0).rgb; }

void main()
{
    vec4 around = vec4(luminance(read(vec2(-1, -1))), luminance(read(vec2(1, -1))), luminance(read(vec2(-1, 1))), luminance(read(vec2(1, 1))));
    float center = luminance(read(vec2(0)));
    float low = min(center, min(min(around.x, around.y), min(around.z, around.w)));
    float high = max(center, max(max(around.x, around.y), max(around.z, around.w)));
    vec2 edge = vec2(dot(around, vec4(-1, -1, 1, 1)), dot(around, vec4(1, -1, 1, -1)));
    edge = clamp(edge / (min(abs(edge.x), abs(edge.y)) + max(dot(around, vec4(1.0 / 32.0)), 1.0 / 128.0)), -8.0, 8.0);
    vec3 narrow = (read(edge / 6.0) + read(-edge / 6.0)) / 2.0;
    vec3 wide = narrow / 2.0 + (read(edge / 2.0) + read(-edge / 2.0)) / 4.0;
    color_out = vec4(luminance(wide) < low || luminance(wide) > high ? narrow : wide, 1);
}
