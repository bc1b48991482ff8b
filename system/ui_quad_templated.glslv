uniform mat4 mat_view_proj;
uniform mat4 mat_world;

in vec3 vertexPosition_in;

void main()
{
    gl_Position = mat_view_proj * mat_world * vec4(vertexPosition_in, 1.0);
}
