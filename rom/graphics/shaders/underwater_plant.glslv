#include "common.glsl"
#include "vertex.glsl"

uniform int animation_tick;

void main()
{
    float phase = float(animation_tick) * 0.02 + vertex_position_in.y + mat_world[3].x;
    vec3 local = vertex_position_in + vec3(sin(phase), 0, cos(phase * 0.7)) * 0.1 * vertex_position_in.y;
    emit_local(local, local, local);
    v_normal = mat3(mat_world) * vertex_normal_in;
    v_color = vertex_color_in;
}
