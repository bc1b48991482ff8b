#include "common.glsl"
#include "vertex.glsl"

uniform sampler2D texture_heightmap;
uniform vec3 heightmap_min, heightmap_max;
uniform float anim, volcano_height, eruption_radius;

void main()
{
    vec3 position = to_world(vertex_position_in);
    v_normal = safe_normalize(mat3(mat_world) * vertex_normal_in);
    v_uv = (position.xz - mat_world[3].xz + position.y * 0.5) / max(eruption_radius, 1.0) - anim;
    // Faces that share a corner have different normals there, and would come apart along them.
    vec3 outwards = safe_normalize(position - mat_world[3].xyz);
    position += outwards * (textureLod(texture_noise0, v_uv, 2.0).r - 0.5) * eruption_radius * 0.15 * anim;
    vec2 map = (position.xz - heightmap_min.xz) / max(heightmap_max.xz - heightmap_min.xz, 1.0);
    if (map == clamp(map, 0.0, 1.0))
        position.y = max(position.y, heightmap_min.y + textureLod(texture_heightmap, map, 0.0).r * volcano_height);
    emit(position);
}
