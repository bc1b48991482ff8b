uniform vec4 quad_color;

out vec4 color_out;

void main()
{
    color_out = quad_color;
}
