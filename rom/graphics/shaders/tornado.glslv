#include "common.glsl"
#include "vertex.glsl"

uniform vec3 tornado_base_pos, tornado_top_pos;
uniform float tornado_base_radius;

void main()
{
    float height = vertex_position_in.y, angle = time * 2.0 + height * 5.0;
    mat2 spin = mat2(cos(angle), sin(angle), -sin(angle), cos(angle));
    vec3 position = mix(tornado_base_pos, tornado_top_pos, vec3(height * height, height, height * height));
    position.xz += spin * vertex_position_in.xz * tornado_base_radius * (1.0 + 5.0 * height * height * height);
    emit(position);
    v_normal = vec3(spin * vertex_normal_in.xz, 0.5).xzy;
    v_color = vertex_color_in;
    v_uv = vertex_coord0_in;
}
