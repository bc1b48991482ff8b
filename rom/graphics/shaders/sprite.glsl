// The vertex stage of particles, whose normal attribute holds their life and two random values.

void main()
{
    emit(to_world(vertex_position_in));
    v_values = vertex_normal_in;
    v_color = vertex_color_in;
    v_uv = vertex_coord0_in;
}
