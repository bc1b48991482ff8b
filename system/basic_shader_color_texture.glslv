uniform mat4 mat_view_proj;
uniform mat4 mat_world;

in vec3 vertexPosition_in;
in vec2 vertexCoord0_in;
in vec4 vertexColor_in;

out vec4 color;
out vec2 coord0;

void main()
{
    color = vertexColor_in;
    coord0 = vertexCoord0_in;
    gl_Position = mat_view_proj * mat_world * vec4(vertexPosition_in, 1.0);
}
