// A glow around the origin of mat_world, which fades when something covers that point.

uniform vec3 color;

vec3 shade_flare(float sharpness)
{
    vec3 center = mat_world[3].xyz;
    vec4 clip = mat_view_proj * vec4(center, 1);
    if (clip.w <= 0.0)
        discard;
    vec2 uv = clip_to_uv(clip);
    float range = distance(center, camera_position);
    float visible = saturate((length(read_offset(gdepth, uv)) - range) / (0.3 + 0.01 * range) + 1.0);
    return color * pow(saturate(1.0 - 2.0 * length(v_uv - 0.5)), sharpness) * visible * get_lamp_transmittance(uv, range);
}
