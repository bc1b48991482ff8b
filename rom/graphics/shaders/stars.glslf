// Stars, behind everything else. Red is a star's twinkle phase and green its brightness.
#include "common.glsl"
#include "fragment.glsl"

uniform int animation_tick;

void main()
{
    float twinkle = 0.75 + 0.25 * sin((float(animation_tick % 120) / 120.0 + v_color.r) * 2.0 * PI);
    float darkness = 1.0 - smoothstep(0.02, 0.25, luminance(sky_color_horizon));
    float brightness = v_color.g * v_color.g * twinkle * additive_factor * darkness;
    color_out = vec4(vec3(brightness * saturate(normalize(v_normal).y * 8.0)), 1);
    gl_FragDepth = 1.0;
}
