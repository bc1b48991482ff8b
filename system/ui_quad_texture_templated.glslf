uniform sampler2D textureDiffuse;
uniform vec4 quad_color;

in vec2 coord0;

out vec4 color_out;

void main()
{
    color_out = texture(textureDiffuse, coord0) * quad_color;
}
