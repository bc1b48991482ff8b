#include "scene/sky_state.h"

#include "audio/sound_bank.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_sky.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/vehicle_local_container.h"

c_weather_look sample_weather_look(const c_scene_weather& weather, const mm_vec3d& point)
{
    const c_weather_sample sample = weather.sample(point);
    c_weather_look look;
    look.fog_density = sample.fog * sample.fog * 0.01476f + 0.00024f;
    look.precipitation = sample.rain;
    look.snow_share = get_seasonal_flags() & seasonal_flag_christmas ? 1 : weather.get_snow_factor(point);
    look.rain = (1 - look.snow_share) * look.precipitation;
    look.wind_strength = sample.wind;
    look.wind = {sample.wind_velocity.x, sample.wind_velocity.z};
    look.cloud_count = truncate_to_u32(look.precipitation * 224 + 32);
    look.saturation = 1 - clamped(sample.fog + look.precipitation, 0.0f, 1.0f);
    look.brightness = 1 - look.rain * 0.8f;
    return look;
}

void c_sky_state::rebuild_keyframes()
{
    const auto colors = [](float time, const mm_vec3(&gamma_colors)[c_sky_keyframe::color_count])
    {
        c_sky_keyframe key{time};
        for (uint32_t i = 0; i < c_sky_keyframe::color_count; ++i)
            key.colors[i] = gamma_to_linear(gamma_colors[i].x, gamma_colors[i].y, gamma_colors[i].z);
        return key;
    };
    const c_game_mode_settings& settings = get_game_mode_settings();
    float a = min(settings.sunrise, settings.sunset);
    float b = max(settings.sunrise, settings.sunset);
    if (a + 0.125f > b - 0.125f)
        b = a + 0.25f;
    if (b > 1)
    {
        a -= b - 1;
        b = 1;
    }
    if (a < 0)
    {
        b -= a;
        a = 0;
    }

    const mm_vec3 night[] = {
        {0.02f, 0.05f, 0.077f}, {0.01f, 0.12f, 0.16f}, {0.12f, 0.12f, 0.12f}, {0, 0.05f, 0.07f}, {0, 0.05f, 0.07f}};
    const mm_vec3 dawn[] = {
        {0.01f, 0.12f, 0.16f}, {0.84f, 0.51f, 0.4f}, {0.84f, 0.51f, 0}, {0, 0.15f, 0.21f}, {0, 0.15f, 0.21f}};
    const mm_vec3 day[] = {
        {0, 0.17f, 0.5f}, {0.73f, 0.93f, 1}, {1, 0.99f, 0.89f}, {0, 0.19f, 0.27f}, {0, 0.19f, 0.27f}};
    const mm_vec3 dusk[] = {
        {0, 0.18f, 0.42f}, {0.84f, 0.51f, 0}, {0.84f, 0.51f, 0}, {0, 0.15f, 0.21f}, {0, 0.15f, 0.21f}};
    keyframes = {colors(0, night),          colors(a, night),  colors(a + 0.0625f, dawn),
                 colors(a + 0.125f, day),   colors(0.5f, day), colors(b - 0.125f, day),
                 colors(b - 0.0625f, dusk), colors(b, night),  colors(1, night)};
}

void c_sky_state::sample_keyframes(float time, const c_weather_look& look, float nearby_light)
{
    uint32_t next = 1;
    while (next + 1 < keyframes.size() && !(keyframes[next].time > time))
        ++next;
    const c_sky_keyframe& from = keyframes[next - 1];
    const c_sky_keyframe& to = keyframes[next];
    const float t = inverse_lerp_clamped(time, from.time, to.time);
    const float saturation = min(look.saturation, 1 - nearby_light);
    for (uint32_t i = 0; i < c_sky_keyframe::color_count; ++i)
    {
        const mm_vec3 color = lerp(from.colors[i], to.colors[i], t);
        const float grey = (color.x + color.y + color.z) / 3;
        colors[i] = lerp(mm_vec3{grey, grey, grey}, color, saturation) * look.brightness;
    }

    constexpr float faintest_light = 0.015f;
    const float light = vec3_length(colors[2]);
    if (light < faintest_light)
        colors[2] = light > 0 ? colors[2] * (faintest_light / light) : mm_vec3{faintest_light, 0, 0};
}

void c_sky_state::update_sun_and_moon(float day_position)
{
    const auto place = [&](mm_mat4d& transform, float offset)
    {
        constexpr double distance = 18000;
        const mm_mat3 tilt = mat3_from_euler(0, pi, 0.07f);
        const double part = day_position + offset;
        // This sense of rotation puts the sun overhead at noon.
        mat4d_set_rotation_axis_angle(transform, -vec3d_init_from_vec3(tilt.columns[0]),
                                      2 * pi_f64 * (part - std::floor(part)));
        transform.columns[3].xyz = transform.columns[2].xyz * distance;
    };
    place(sun_transform, 0.25f);
    place(moon_transform, 0.5f);
}

void c_sky_state::update(const c_world_clock& clock, const c_scene_weather& weather,
                         const c_scene_emitter_registry& env_data, c_scene_ocean& ocean, c_scene_sky& sky,
                         c_scene_clouds& clouds, const mm_vec3d& viewer_position)
{
    const c_weather_look look = sample_weather_look(weather, viewer_position);
    const mm_vec2 cloud_wind = look.wind * 0.01f;
    // All players share one sea, so its wind is sampled at the origin rather than at the viewer.
    const mm_vec3 sea_wind = weather.sample({}).wind_velocity * 0.01f;
    ocean.follow_cloud_wind({sea_wind.x, sea_wind.z});
    clouds.wind = cloud_wind;
    clouds.wanted_count = min(look.cloud_count, c_scene_clouds::most_clouds);

    show_time(clock.get_day_fraction(), weather, env_data, sky, viewer_position);
    underwater_sound.update(viewer_position, underwater_tint_active);
}

void c_sky_state::show_time(float time, const c_scene_weather& weather, const c_scene_emitter_registry& env_data,
                            c_scene_sky& sky, const mm_vec3d& viewer_position)
{
    const c_weather_look look = sample_weather_look(weather, viewer_position);
    sample_keyframes(time, look, env_data.sample_max_intensity(viewer_position));
    sky.first_color = colors[0];
    sky.second_color = colors[1];
    const float daylight = min(vec3_length(colors[2]), 1.0f); // keeps deep water darker than the surface at night
    underwater_color = gamma_to_linear(19 / 255.0f, 28 / 255.0f, 23 / 255.0f) * (look.brightness * daylight);
    set_underwater_tint(underwater_tint_active, underwater_tint);
    update_sun_and_moon(time);
}

void c_sky_state::choose_sounds(const c_sound_bank& bank)
{
    constexpr uint32_t underwater = 41, first_submerging = 42, first_emerging = 45; // slots of the bank
    underwater_sound.loop_file = bank.get_slot(underwater);
    for (uint32_t i = 0; i < c_audio_start_loop_end_emitter::variant_count; ++i)
    {
        underwater_sound.start_files[i] = bank.get_slot(first_submerging + i);
        underwater_sound.end_files[i] = bank.get_slot(first_emerging + i);
    }
}

void c_sky_state::set_underwater_tint(bool is_active, float tint)
{
    underwater_tint_active = is_active;
    underwater_tint = tint;
    view_color = lerp(colors[3], underwater_color, is_active ? tint : 0);
}

std::optional<c_lightning_strike> c_sky_state::update_lightning(const c_scene_weather& weather,
                                                                const c_scene_clouds& clouds,
                                                                const c_vehicle_local_container& vehicles,
                                                                std::span<const mm_vec3d> players)
{
    if (!g_is_server || !get_difficulty_settings().lightning)
        return {};
    struct storm
    {
        mm_vec3d player;
        float precipitation;
    };
    std::vector<storm> storms;
    for (const mm_vec3d& player : players)
    {
        const c_weather_look look = sample_weather_look(weather, player);
        if (look.precipitation > 0.8f && look.snow_share < 0.8f)
            storms.push_back({player, look.precipitation});
    }
    if (storms.empty())
        return {};
    if (lightning_countdown > 0)
    {
        --lightning_countdown;
        return {};
    }

    const storm& chosen = storms[storms.size() > 1 ? draw(static_cast<uint32_t>(storms.size())) : 0];
    const mm_ring_queue<mm_vec3d> candidates = find_striking_clouds(clouds, chosen.player);
    std::optional<c_lightning_strike> strike;
    if (!candidates.empty())
        strike = aim_lightning(candidates, vehicles);

    // Wait one to four minutes in a light storm, and a fifth of that in the heaviest.
    const float intensity = clamped((chosen.precipitation - 0.8f) / 0.2f, 0.0f, 1.0f);
    const uint32_t ticks = draw(10801) + 3600;
    lightning_countdown = truncate_to_u32(static_cast<float>(ticks) / (1 + 4 * intensity));
    return strike;
}

// Returns the positions of the clouds that are far enough from the player. Only the local player's clouds are simulated
// here; for another player, random positions take their place.
mm_ring_queue<mm_vec3d> c_sky_state::find_striking_clouds(const c_scene_clouds& clouds, const mm_vec3d& player)
{
    constexpr double nearest = 500;
    constexpr uint32_t sky_side = 2 * static_cast<uint32_t>(c_scene_clouds::field_radius);
    mm_ring_queue<mm_vec3d> positions;
    const auto add = [&](const mm_vec3d& position)
    {
        if (vec3d_distance_squared(position, player) > nearest * nearest)
            positions.push_back(position);
    };
    if (!g_is_dedicated_server && vec3d_distance(player, clouds.centre) < c_scene_clouds::field_radius)
    {
        for (const c_scene_cloud& cloud : clouds.clouds)
            add(cloud.position);
        return positions;
    }
    for (uint32_t i = 0; i < c_scene_clouds::most_clouds; ++i)
    {
        const double x = draw(sky_side), z = draw(sky_side),
                     height = draw(c_scene_clouds::highest - c_scene_clouds::lowest);
        add({player.x + x - c_scene_clouds::field_radius, c_scene_clouds::lowest + height,
             player.z + z - c_scene_clouds::field_radius});
    }
    return positions;
}

// Chooses the striking cloud. One strike in four targets a high vehicle from the cloud nearest to it.
c_lightning_strike c_sky_state::aim_lightning(const mm_ring_queue<mm_vec3d>& clouds,
                                              const c_vehicle_local_container& vehicles)
{
    constexpr double lowest_target = 120; // meters above sea level

    const mm_vec3d& any_cloud = clouds[draw(clouds.size())];
    if (draw(4) != 0)
        return {any_cloud};
    mm_ring_queue<mm_vec3d> targets;
    for (const auto& entry : vehicles.entries)
    {
        mm_mat4d transform;
        if (vehicles.get_vehicle_transform(entry->vehicle_id, transform) && transform.columns[3].xyz.y > lowest_target)
            targets.push_back(transform.columns[3].xyz);
    }
    if (targets.empty())
        return {any_cloud};
    const mm_vec3d& target = targets[draw(targets.size())];
    const auto is_nearer = [&](const mm_vec3d& a, const mm_vec3d& b)
    { return vec3d_distance_squared(a, target) < vec3d_distance_squared(b, target); };
    return {*std::min_element(clouds.begin(), clouds.end(), is_nearer), target};
}

uint32_t c_sky_state::draw(uint32_t count)
{
    return static_cast<uint32_t>(random_lcg_next(lightning_random_state)) % count;
}
