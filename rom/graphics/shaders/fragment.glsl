// The inputs and outputs of fragment stages. G-buffer programs are those that define VELOCITY_ENABLED.

in vec3 v_position, v_normal, v_values;
in vec4 v_color, v_clip, v_clip_prev, v_clip_next;
in vec2 v_uv;

#ifdef VELOCITY_ENABLED
out vec4 gnormal_light_factor_out, gcolor_out;
#if VELOCITY_ENABLED
out vec2 gvelocity_out;
#endif

void write_gbuffer(vec3 normal, float lit, vec3 color)
{
    gnormal_light_factor_out = vec4(safe_normalize(normal), lit);
    gcolor_out = vec4(color, 1);
#if VELOCITY_ENABLED
    gvelocity_out = min(v_clip_prev.w, v_clip_next.w) > 0.001 ? clamp(clip_to_uv(v_clip_next) - clip_to_uv(v_clip_prev), -1.0, 1.0) : vec2(0);
#endif
}
#else
out vec4 color_out;
#endif

const vec3 foam_color = vec3(0.8, 0.9, 0.94); // Plain gray looks brown on the blue water at night.

// Returns the distance from the nearest line of a net that drifts on the water, 0 to 1. Foam covers the lines first.
float get_foam_net(vec2 place, float timer)
{
    vec2 lines = vec2(texture(texture_noise0, place * 0.35 + timer * 0.01).r, texture(texture_noise1, place * 0.9 - timer * 0.02).r) * 2.0 - 1.0;
    return mix(min(abs(lines.x), abs(lines.y)), dither(gl_FragCoord.xy), 0.15);
}

void apply_clip_plane()
{
#if defined(CLIP_PLANE) && CLIP_PLANE
    if (dot(clip_plane.xyz, v_position) < clip_plane.w)
        discard;
#endif
}

void apply_coverage(float coverage)
{
    if (coverage <= dither(gl_FragCoord.xy))
        discard;
}

// Like apply_coverage, but in specks of a few pixels, so that water in the air looks like drops. It doesn't block the
// view of who holds the hose. Smoke, which is almost opaque, does.
void apply_specks(float coverage)
{
    float repeats = exp2(round(log2(0.06 / max(fwidth(v_uv.x) + fwidth(v_uv.y), 1e-5))));
    float noise = texture(texture_noise0, v_uv * repeats + v_values.zy).r + texture(texture_noise0, v_uv.yx * repeats * 0.37 + v_values.yz).r;
    float speck = abs(fract(noise) * 2.0 - 1.0); // The sum of two samples hides that the texture repeats.
    float nearness = smoothstep(0.5, 4.0, distance(v_position, camera_position));
    if (coverage * mix(nearness, 1.0, smoothstep(0.5, 0.9, coverage)) <= mix(speck, dither(gl_FragCoord.xy), 0.3))
        discard;
}

// Discards the fragments outside a sprite's ragged disc, which shrinks as `life` falls to 0. Returns the depth inside.
float apply_dissolve(float life)
{
    float noise = texture(texture_noise0, v_uv * 0.4 + v_values.yz).r;
    float inside = (1.0 - 2.0 * length(v_uv - 0.5)) - noise * 0.35 - (1.0 - life) * (0.3 + 0.7 * noise);
    if (inside <= 0.0)
        discard;
    return inside;
}
