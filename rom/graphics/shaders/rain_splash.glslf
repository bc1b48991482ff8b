// Splashes, moved along the rain to the surface that it hits. The normal attribute is a splash's origin.
#include "common.glsl"
#include "fragment.glsl"

uniform vec3 color_particle;

void main()
{
    if (v_values.x >= 0.9999)
        discard;
    write_gbuffer(vec3(0, 1, 0), 0.5, to_gamma(color_particle * 0.6));
}
