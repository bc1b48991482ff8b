// The sun with its shadows, the sky, ambient light, fog, ash and the absorption of water.
#include "common.glsl"
#include "fragment.glsl"

uniform mat4 mat_world_to_shadow[4];
uniform vec4 far_distances, ambient_color_low, ambient_color_high;
uniform sampler2DShadow texture_shadow_main_light0;
uniform sampler2D texture_ssao;
uniform bool is_ssao_enabled;

float get_sunlight(vec3 offset, vec3 normal)
{
#if SHADOW_QUALITY > 0
    float depth = dot(offset, camera_direction);
    int cascade = int(dot(vec4(greaterThan(vec4(depth), far_distances)), vec4(1)));
    if (cascade > 3)
        return 1.0;
    float texel = 1.0 / float(textureSize(texture_shadow_main_light0, 0).x);
    vec3 position = camera_position + offset + normal * far_distances[cascade] * texel * 4.0;
    vec3 map = (mat_world_to_shadow[cascade] * vec4(position, 1)).xyz * 0.5 + 0.5;
    map.xy = (map.xy + vec2(cascade & 1, cascade / 2)) * 0.5;
    const int reach = SHADOW_QUALITY / 2;
    float sum = 0.0;
    for (int y = -reach; y <= reach; ++y)
        for (int x = -reach; x <= reach; ++x)
            sum += textureLod(texture_shadow_main_light0, map + vec3(x, y, 0) * texel, 0.0);
    return mix(sum / float((2 * reach + 1) * (2 * reach + 1)), 1.0, smoothstep(0.8, 1.0, depth / far_distances.w));
#else
    return 1.0;
#endif
}

void main()
{
    vec3 offset = read_offset(gdepth, v_uv), ray = normalize(offset);
    float range = length(offset), water = read_water_path(v_uv, range);
    vec4 normal = texture(gnormal, v_uv);
    vec3 color = get_sky_color(ray);
    if (dot(normal.xyz, normal.xyz) > 0.25)
    {
        // The ambient colors are stored divided by 5; half of the sky's light reaches a surface. A floor sees the zenith
        // and the horizon, and all light that the surroundings reflect is mixed in, so shades are nearly gray.
        // Half a step makes up for their rounding down, which would leave nothing of the light at night.
        vec3 ambient = (mix(ambient_color_low.rgb, ambient_color_high.rgb, normal.y * 0.25 + 0.25) + 0.5 / 255.0) * 2.5;
        ambient = mix(vec3(dot(ambient, vec3(1.0 / 3.0))), ambient, 0.2);
#if ENABLE_SSAO
        if (is_ssao_enabled)
            ambient *= texture(texture_ssao, v_uv).r;
#endif
        vec3 sun = light_color * light_intensity_global * 0.6 * saturate(dot(normal.xyz, -light_direction));
        vec3 light = ambient + sun * get_sunlight(offset, normal.xyz);
        if (water > 0.0)
            light *= exp(-WATER_ABSORPTION * 0.3 * max(graphics_offset.y - camera_position.y - offset.y, 0.0));
        color = to_linear(texture(gcolor, v_uv).rgb) * mix(vec3(1), light, saturate(normal.w));
    }
    if (is_underwater)
        color = apply_fog(color, ray, range - water);
    color = mix(get_water_color(ray), color, exp(-WATER_ABSORPTION * water));
    if (!is_underwater)
        color = apply_fog(color, ray, range - water);
    color_out = vec4(color, 1);
}
