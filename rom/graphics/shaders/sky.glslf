// The sky dome. It supplies the sky's screen movement; the light pass colors it.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    write_gbuffer(vec3(0, 1, 0), 0.0, vec3(0));
    gnormal_light_factor_out = vec4(0);
    gl_FragDepth = 1.0;
}
