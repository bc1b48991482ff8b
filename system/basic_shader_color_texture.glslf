uniform sampler2D textureDiffuse;
uniform float alpha;
uniform vec4 multiply_color;

in vec4 color;
in vec2 coord0;

out vec4 color_out;

void main()
{
    color_out = texture(textureDiffuse, coord0) * color * multiply_color * vec4(1.0, 1.0, 1.0, alpha);
}
