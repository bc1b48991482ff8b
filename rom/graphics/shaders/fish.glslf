// Fish, which face +z and swim with a wave along their body.
#include "common.glsl"
#include "fragment.glsl"

uniform float light_phase, time_phase_offset;

void main()
{
#if IS_ADDITIVE
    // Drawn into the lit image, which takes the first output.
    gnormal_light_factor_out = vec4(to_linear(v_color.rgb) * (0.6 + 0.4 * sin(light_phase + time_phase_offset)), 1);
#else
    write_gbuffer(v_normal, light_factor, v_color.rgb);
#endif
}
