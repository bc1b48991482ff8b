// The vertex stage of rigid meshes.

void main()
{
    emit_local(vertex_position_in, vertex_position_in, vertex_position_in);
    v_normal = mat3(mat_world) * vertex_normal_in;
    v_values = vertex_position_in;
    v_color = vertex_color_in;
    v_uv = vertex_coord0_in;
}
