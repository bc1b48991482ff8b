// Keeps the light that is bright enough to bloom.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    vec3 color = min(texture(texture_diffuse, v_uv).rgb, 16.0);
    color_out = vec4(color * smoothstep(0.6, 1.5, max(color.r, max(color.g, color.b))), 1);
}
