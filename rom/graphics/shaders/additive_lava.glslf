// Flowing lava.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    vec2 flow = v_values.xz * 0.3 + sin(v_values.zx * 0.21 + time * 0.3) * 1.5;
    float heat = 0.55 + 0.45 * sin(flow.x + time * 0.2) * sin(flow.y - time * 0.15);
    float haze = exp(-(fog_density + ash_density * 0.002) * distance(v_position, camera_position));
    color_out = vec4(vec3(2.0 * heat, 0.4 * heat * heat, 0.01) * v_color.a * additive_factor * haze, 1);
}
