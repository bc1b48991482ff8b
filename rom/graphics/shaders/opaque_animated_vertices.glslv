#include "common.glsl"
#include "vertex.glsl"

void main()
{
    vec3 position = to_world(vertex_position_in);
    emit_moving(position, (mat_world_prev * vec4(vertex_position_in - vertex_velocity_in, 1)).xyz,
                (mat_world_next * vec4(vertex_position_in, 1)).xyz);
    v_normal = mat3(mat_world) * vertex_normal_in;
    v_color = vertex_color_in;
}
