#include "common.glsl"
#include "vertex.glsl"

void main()
{
    emit_local(vertex_position_in, vertex_position_in, vertex_position_in);
    vec4 direction = vec4(mat3(mat_world) * vertex_position_in, 0);
    v_clip_prev = mat_view_proj_prev * direction;
    v_clip_next = mat_view_proj_next * direction;
    gl_Position.z = 0.0;
}
