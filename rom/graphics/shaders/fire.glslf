// Flames, yellow at the core and red at the edge.
#include "common.glsl"
#include "fragment.glsl"

uniform float timer;

void main()
{
    float heat = v_values.x < 0.0 ? 1.0 : saturate(v_values.x);
    float noise = texture(texture_noise0, v_uv * 0.35 + v_values.yz - vec2(0, timer * 0.4)).r;
    // Somebody in the middle of a fire still sees the way out.
    float nearness = 1.0 - smoothstep(0.5, 3.0, distance(v_position, camera_position));
    float inside = 1.0 - 2.0 * length(v_uv - 0.5) - noise * 0.5 - nearness;
    if (inside <= 0.0)
        discard;
    write_gbuffer(vec3(0, 1, 0), 0.0, mix(vec3(0.9, 0.2, 0.02), vec3(1, 0.85, 0.3), saturate(inside * (0.8 + heat))));
}
