#include "common.glsl"

in vec3 vertex_position_in, vertex_normal_in;

out vec3 v_position, v_normal;

void main()
{
    vec4 position = mat_world * vec4(vertex_position_in, 1);
    v_position = position.xyz;
    v_normal = transpose(inverse(mat3(mat_world))) * vertex_normal_in;
    gl_Position = mat_view_proj * position;
}
