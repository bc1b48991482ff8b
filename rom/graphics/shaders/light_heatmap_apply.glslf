// The glow of lava and heat sources, from the top-down heat map.
#include "common.glsl"
#include "fragment.glsl"

uniform mat4 mat_world_to_heatmap;
uniform sampler2D texture_heatmap;

void main()
{
    vec3 offset = read_offset(gdepth, v_uv), position = camera_position + offset;
    vec2 map = clip_to_uv(mat_world_to_heatmap * vec4(position, 1));
    if (map != clamp(map, 0.0, 1.0))
        discard;
    vec2 heat = textureLod(texture_heatmap, map, 0.0).rg; // The heat, and the heat times its height.
    float glow = saturate(heat.x) * exp(-abs(position.y - heat.y / max(heat.x, 0.001)) * 0.05) * 0.1;
    color_out = vec4(shade_lamp(v_uv, offset, texture(gnormal, v_uv).xyz, 1e6) * glow, 1);
}
