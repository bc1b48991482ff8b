#include "common.glsl"
#include "vertex.glsl"

uniform bool is_undersurface;

void main()
{
    vec3 position = to_world(vertex_position_in);
    position.y = read_water_height(position) + (is_undersurface ? -0.08 : 0.08);
    emit(position);
    v_uv = vertex_coord0_in;
    v_values = vertex_binormal_in;
}
