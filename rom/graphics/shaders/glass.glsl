// Shades a pane with premultiplied alpha: its tint, and the sky's reflection at grazing angles.

vec4 shade_glass()
{
    vec3 offset = v_position - camera_position, ray = normalize(offset), normal = safe_normalize(v_normal);
    float fresnel = 0.04 + 0.6 * pow(1.0 - saturate(abs(dot(ray, normal))), 5.0);
    float tint = 0.08 + 0.3 * override_color_1.a;
    vec3 color = get_sky_color(reflect(ray, normal)) * fresnel + to_linear(override_color_1.rgb) * sky_color_horizon * tint * 0.3;
    return vec4(color, saturate(tint + fresnel)) * get_transmittance(clip_to_uv(v_clip), length(offset)).g;
}
