// Adds bloom, maps the light to the display and applies photo mode's effects.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D textures_bloom[5];
uniform bool is_bloom_enabled, has_film_grain;
uniform int color_mode, vignette_mode;
uniform float color_mode_factor, exposure, contrast, grain_strength, screen_aspect;
uniform float vignette_distance_threshold, vignette_strength;
uniform vec4 vignette_color;
uniform vec2 noise_offset;

vec3 apply_color_mode(vec3 color, int mode)
{
    float gray = luminance(color);
    vec3 curved = smoothstep(0.0, 1.0, color);
    switch (mode)
    {
    case 1: return vec3(gray);
    case 2: return gray * vec3(1.15, 0.95, 0.7); // sepia
    case 3: return gray * vec3(0.6, 1.15, 0.6);
    case 4: return gray * vec3(0.55, 1.05, 1.15);
    case 5: return gray * vec3(1.3, 0.45, 0.4);
    case 6: return vec3(curved.rg, color.b * 0.7 + 0.15); // 6 to 8 are cross processes.
    case 7: return vec3(color.r * 0.7 + 0.15, curved.gb);
    case 8: return vec3(curved.r, color.g * 0.7 + 0.15, curved.b);
    }
    return color;
}

void main()
{
    vec3 color = texture(texture_diffuse, v_uv).rgb;
    if (is_bloom_enabled)
        color += 0.08 * (texture(textures_bloom[0], v_uv) + texture(textures_bloom[1], v_uv) + texture(textures_bloom[2], v_uv) +
                         texture(textures_bloom[3], v_uv) + texture(textures_bloom[4], v_uv)).rgb;
    color = to_gamma(1.0 - exp(-color * exposure));
    vec3 original = color = (color - 0.5) * contrast + 0.5;
    color = mix(color, apply_color_mode(color, color_mode), color_mode_factor);
    if (vignette_mode != 0)
    {
        float reach = length((v_uv * 2.0 - 1.0) * vec2(screen_aspect, 1));
        float cover = saturate(smoothstep(0.0, 0.6, reach - vignette_distance_threshold) * vignette_strength);
        // 1 is black, 2 the vignette's color, and from 3 on the edge has its own color mode.
        vec3 edge = vignette_mode == 1 ? vec3(0) : vignette_mode == 2 ? vignette_color.rgb : apply_color_mode(original, vignette_mode - 3);
        color = mix(color, edge, cover);
    }
    if (has_film_grain)
        color += (fract(sin(dot(v_uv + noise_offset, vec2(12.9898, 78.233))) * 43758.5453) - 0.5) * grain_strength;
    color_out = vec4(color, 1);
}
