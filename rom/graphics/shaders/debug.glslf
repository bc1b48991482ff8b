// Shows one channel: depth, normal, color, occlusion, velocity, water depth, or a flat color.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_ssao;
uniform vec3 color_override;
uniform int texture_index;

vec3 show_depth(sampler2D depth) { return vec3(log2(1.0 + length(read_offset(depth, v_uv))) / 15.0); }

void main()
{
    vec3 color = color_override;
    switch (texture_index)
    {
    case 0: color = show_depth(gdepth); break;
    case 1: color = texture(gnormal, v_uv).xyz * 0.5 + 0.5; break;
    case 2: color = texture(gcolor, v_uv).rgb; break;
    case 3: color = texture(texture_ssao, v_uv).rrr; break;
    case 4: color = vec3(texture(texture_velocity, v_uv).xy * 10.0 + 0.5, 0.5); break;
    case 5: color = show_depth(water_depth); break;
    }
    color_out = vec4(color, 1);
}
