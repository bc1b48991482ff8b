// Plain colors over the finished frame, which is why they aren't converted to linear light. SHADED darkens the faces
// that turn away from the camera.
#include "common.glsl"

in vec3 v_position, v_normal; // relative to the camera

out vec4 color_out;

uniform vec4 color;
uniform float fade_start, fade_end; // meters; without an end nothing fades

void main()
{
    color_out = color;
#if SHADED
    color_out.rgb *= 0.55 + 0.45 * abs(dot(safe_normalize(v_normal), normalize(v_position)));
#endif
    if (fade_end > 0.0)
        color_out.a *= mix(1.0, 0.3, smoothstep(fade_start, fade_end, length(v_position)));
}
