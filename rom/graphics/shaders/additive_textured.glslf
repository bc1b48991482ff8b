// Glowing textured meshes in the sky: the sun and the moon. Haze is in their textures, and the sea hides them.
#include "common.glsl"
#include "fragment.glsl"

uniform vec3 color;

void main()
{
    vec4 texel = texture(texture_diffuse, v_uv) * v_color;
    vec3 share = exp(-WATER_ABSORPTION * read_water_path(clip_to_uv(v_clip), distance(v_position, camera_position)));
    color_out = vec4(to_linear(texel.rgb) * color * additive_factor * share, texel.a);
}
