// The halo of a point light: its inverse-square scattering, integrated along the ray.
#include "common.glsl"
#include "fragment.glsl"

uniform int mip_level;
uniform float fog_density_water, halo_factor;
uniform bool is_render_halo;

void main()
{
    if (!is_render_halo && !is_underwater)
        discard;
    vec2 uv = clip_to_uv(v_clip);
    vec3 ray = normalize(read_offset(gdepth, uv)), to_lamp = light_pos_range.xyz - camera_position;
    float range = textureLod(depth_pyramid, uv, float(mip_level)).r / dot(ray, camera_direction);
    float along = dot(to_lamp, ray), miss = length(to_lamp - ray * along) + 0.05;
    float scattered = (atan((range - along) / miss) + atan(along / miss)) / miss;
    float edge = saturate(1.0 - miss / light_pos_range.w), density = is_underwater ? fog_density_water * 0.1 : fog_density;
    vec3 halo = light_color * min(scattered * edge * edge * density * halo_factor, 1.0);
    color_out = vec4(halo * get_lamp_transmittance(uv, clamp(along, 0.0, range)), 1);
}
