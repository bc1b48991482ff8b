// The vertex stage of full-screen passes.

void main()
{
    emit(vertex_position_in);
    v_uv = vertex_coord0_in;
}
