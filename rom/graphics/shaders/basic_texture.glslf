// Textured meshes without lighting.
#include "common.glsl"
#include "fragment.glsl"

uniform vec4 multiply_color;
uniform float alpha;

void main()
{
    vec4 texel = texture(texture_diffuse, v_uv) * v_color * multiply_color;
    color_out = vec4(to_linear(texel.rgb), texel.a * alpha);
}
