#include "common.glsl"
#include "vertex.glsl"

uniform float animation_scale, time_phase, time_phase_offset;

void main()
{
    vec3 local = vertex_position_in;
    local.x += sin(time_phase + time_phase_offset + local.z * 30.0) * animation_scale * 0.1 * (0.02 + abs(local.z));
    emit_local(local, local, local);
    v_normal = mat3(mat_world) * vertex_normal_in;
    v_color = vertex_color_in;
}
