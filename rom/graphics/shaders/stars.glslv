#include "common.glsl"
#include "vertex.glsl"

void main()
{
    emit(to_world(vertex_position_in));
    gl_Position.z = 0.0;
    v_color = vertex_color_in;
    v_normal = mat3(mat_world) * vertex_position_in;
}
