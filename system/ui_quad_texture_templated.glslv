uniform mat4 mat_view_proj;
uniform mat4 mat_world;
uniform vec4 uv_coords; // left, right, bottom, top

in vec3 vertexPosition_in;
in vec2 vertexCoord0_in;

out vec2 coord0;

void main()
{
    coord0 = mix(uv_coords.xz, uv_coords.yw, vertexCoord0_in);
    gl_Position = mat_view_proj * mat_world * vec4(vertexPosition_in, 1.0);
}
