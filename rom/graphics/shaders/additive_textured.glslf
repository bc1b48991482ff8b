// Glowing textured meshes, such as the sun and the moon.
#include "common.glsl"
#include "fragment.glsl"

uniform vec3 color;

void main()
{
    vec4 texel = texture(texture_diffuse, v_uv) * v_color;
    color_out = vec4(to_linear(texel.rgb) * color * additive_factor, texel.a);
}
