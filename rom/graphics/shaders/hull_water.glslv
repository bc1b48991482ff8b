// The level of the water in a compartment.
#include "common.glsl"
#include "vertex.glsl"

void main()
{
    vec3 position = to_world(vertex_position_in);
    emit(position);
    v_normal = vec3(0, 1, 0);
    v_values = vec3(position.xz - graphics_offset.xz, 0);
}
