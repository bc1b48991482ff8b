uniform float alpha;
uniform vec4 multiply_color;

in vec4 color;

out vec4 color_out;

void main()
{
    color_out = color * multiply_color * vec4(1.0, 1.0, 1.0, alpha);
}
