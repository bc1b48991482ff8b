#include "environment/weather/scene_weather.h"

#include "environment/ocean/scene_ocean.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/math/values.h"
#include "network/events/environment_events.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"

#include "foundation/math/values.h"

static float clamp01(float value)
{
    return clamped(value, 0.0f, 1.0f);
}

// ---- The climate ----

namespace
{

// The RGB values of both noise textures at one position, 0 to 1.
struct noise_sample
{
    mm_vec3 a, b;
};

// Two tiling square textures of equal size.
struct noise_textures
{
    const uint8_t* a;
    const uint8_t* b;
    uint32_t side;

    // Samples bilinearly; one unit of u or v spans the texture.
    noise_sample sample(double u, double v) const
    {
        uint32_t columns[2], rows[2];
        const float along_u = place(u, columns), along_v = place(v, rows);
        const auto blend = [&](const uint8_t* texels)
        {
            const auto texel = [&](uint32_t column, uint32_t row)
            {
                const uint8_t* rgba = texels + 4 * (size_t(rows[row]) * side + columns[column]);
                return mm_vec3{float(rgba[0]), float(rgba[1]), float(rgba[2])} / 255;
            };
            return vec3_lerp(vec3_lerp(texel(0, 0), texel(0, 1), along_v), vec3_lerp(texel(1, 0), texel(1, 1), along_v),
                             along_u);
        };
        return {blend(a), blend(b)};
    }

private:
    // Finds the two texels around a coordinate and returns the weight of the second.
    float place(double coordinate, uint32_t (&indices)[2]) const
    {
        const double texels = (coordinate - std::floor(coordinate)) * side;
        const uint32_t first = truncate_to_u32(texels); // 0 for NaN.
        indices[0] = first % side;
        indices[1] = (first + 1) % side;
        return clamp01(static_cast<float>(texels - first));
    }
};

bool is_square_rgba(const mm_texture_data& texture)
{
    return texture.type == 2 && texture.width >= 2 && texture.width == texture.height && !texture.levels.empty();
}

} // namespace

void c_scene_weather::load_climate_noise(mm_file_system& file_system)
{
    destroy_noise_textures();
    // A texture that can't be read stays empty.
    (void)climate_noise_a.load_file(file_system, mm_file_root::rom, "graphics/noise/weather_1.txtr");
    (void)climate_noise_b.load_file(file_system, mm_file_root::rom, "graphics/noise/weather_2.txtr");
}

void c_scene_weather::destroy_noise_textures()
{
    climate_noise_b = {};
    climate_noise_a = {};
}

c_weather_sample c_scene_weather::sample_climate(double x, double z) const
{
    c_weather_sample result;
    if (!is_square_rgba(climate_noise_a) || !is_square_rgba(climate_noise_b) ||
        climate_noise_a.width != climate_noise_b.width)
        return result;
    const noise_textures noise = {climate_noise_a.levels[0].data, climate_noise_b.levels[0].data,
                                  climate_noise_a.width};

    // Two noise layers scroll at different speeds over the year; each repeats four times across the world.
    static constexpr double world_side = 512000;
    const double u = x / world_side + 0.5, v = z / world_side + 0.5, t = year_phase;
    const noise_sample fast = noise.sample(4 * u - 1000 * t, 4 * v + 100 * t);
    const noise_sample slow = noise.sample(4 * u - 100 * t, 4 * v + 10 * t);

    // Colder by 1 every 32 km towards +z.
    result.temp =
        clamp01(static_cast<float>(slow.a.x * fast.a.x - 16 * v + 8.35 + 0.05 * day_phase + 0.3 * month_phase));
    result.rain = clamp01((slow.a.y * fast.a.y - 0.15f) * 5);
    result.fog = clamp01(slow.a.z * fast.a.z * 3);
    result.wind_direction = fast.b.x * 2 * pi;
    result.wind = min(clamp01(slow.b.y * fast.b.y * 4), max_wind);
    return result;
}

// ---- The weather ----

// Returns the strongest wind at an age of the world in days. Newcomers learn to sail before the first storm.
static float get_max_wind(double days)
{
    constexpr float fresh = 0.2f; // 8 m/s
    constexpr double calm_days = 3, first_storm = 6;
    return lerp(fresh, 1.0f, clamp01(static_cast<float>((days - calm_days) / (first_storm - calm_days))));
}

void c_scene_weather::update(uint32_t network_tick, const c_world_clock& clock, mm_physics_scene& physics,
                             const c_scene_ocean& ocean, locked_queue<c_client_to_server_request>& requests)
{
    static constexpr uint32_t year_length = 311040000; // ticks
    const uint32_t year_time = clock.world_seed * 4746 + static_cast<uint32_t>(clock.total_ticks);
    year_phase = static_cast<float>(year_time % year_length) / year_length;
    max_wind = get_max_wind(static_cast<uint32_t>(clock.total_ticks) / std::max<double>(clock.day_length, 1));
    const float day = static_cast<float>(clock.time) / static_cast<float>(clock.day_length);
    const float months = day + static_cast<float>(clock.month);
    month_phase = std::sin(months * (2 * pi / 11) - pi / 2) * 0.5f + 0.5f;
    day_phase = std::sin(day * 2 * pi - pi / 2) * 0.5f + 0.5f;

    if (get_game_mode_settings().override_weather)
    {
        for (override_value* value : {&fog_override, &rain_override, &wind_override})
            value->current += (value->target - value->current) * 0.01f;
    }

    for (uint32_t i = 0; i < tornadoes.size();)
    {
        c_weather_tornado& tornado = tornadoes[i];
        const mm_vec3 wind = sample(tornado.top_pos, false).wind_velocity / ticks_per_second;
        tornado.update(network_tick, {wind.x, wind.z}, physics, ocean, requests);
        if (tornado.is_gone())
            tornadoes.remove_at(i);
        else
            ++i;
    }
}

c_weather_sample c_scene_weather::sample(const mm_vec3d& position, bool include_tornadoes) const
{
    c_weather_sample result = sample_climate(position.x, position.z);
    if (include_tornadoes)
    {
        for (const c_weather_tornado& tornado : tornadoes)
        {
            const float influence = tornado.get_influence(position);
            result.fog = max(result.fog, 0.2f * influence);
            result.rain = max(result.rain, influence);
            result.wind = max(result.wind, influence);
        }
    }
    const c_game_mode_settings& settings = get_game_mode_settings();
    if (settings.override_wind)
        result.wind_direction = wind_direction_override;
    if (settings.override_weather)
    {
        result.fog = fog_override.current;
        result.rain = rain_override.current;
        result.wind = wind_override.current;
    }

    const float speed = (result.wind * 0.3999f + 0.0001f) * 100;
    mm_vec2 direction = {-std::sin(result.wind_direction), std::cos(result.wind_direction)};
    vec2_normalize(direction);
    result.wind_velocity = {direction.x * speed, 0, direction.y * speed};
    if (include_tornadoes)
    {
        for (const c_weather_tornado& tornado : tornadoes)
            result.wind_velocity += tornado.get_wind(position);
    }
    return result;
}

float c_scene_weather::get_air_temperature(const mm_vec3d& position, bool sheltered) const
{
    const c_weather_sample climate = sample_climate(position.x, position.z);
    const float wetness = clamp01((climate.rain - 0.4f) / 0.6f);
    const float draught = sheltered ? 0.1f : clamp01((climate.wind - 0.1f) / 0.9f);
    const float gloom = 0.8f * wetness + 0.2f * draught;
    const float gloom_cubed = gloom * gloom * gloom;
    const float warm = 30 - 10 * gloom_cubed;
    const float cold = -15 - 15 * gloom_cubed;
    return lerp(warm, cold, 1 - climate.temp) - static_cast<float>(6.5 * max(0.0, position.y) / 1000);
}

float c_scene_weather::get_water_temperature(const mm_vec3d& position) const
{
    const c_weather_sample climate = sample_climate(position.x, position.z);
    const float coldness = 1 - climate.temp;
    const float surface = lerp(8 - 5 * climate.rain, 1 - 4 * climate.rain, coldness);
    return surface + static_cast<float>(3 * (coldness - 0.5) * max(0.0, -position.y) / 1000);
}

float c_scene_weather::get_snow_factor(const mm_vec3d& position) const
{
    return clamped(-get_air_temperature(position, false), 0.0f, 5.0f) / 5;
}

float c_scene_weather::get_wind_shelter(const mm_vec3d& position) const
{
    const auto ramp = [](double at, double outer_min, double inner_min, double inner_max, double outer_max)
    {
        if (at < inner_min)
            return static_cast<float>((at - outer_min) / (inner_min - outer_min));
        return at > inner_max ? static_cast<float>(1 - (at - inner_max) / (outer_max - inner_max)) : 1.0f;
    };
    float shelter = 0;
    for (const c_weather_shelter_zone& zone : shelter_zones)
    {
        const mm_vec3d at = zone.transform * position;
        const mm_aabb &in = zone.inner, &out = zone.outer;
        const float here = min(ramp(at.x, out.min.x, in.min.x, in.max.x, out.max.x),
                               min(ramp(at.y, out.min.y, in.min.y, in.max.y, out.max.y),
                                   ramp(at.z, out.min.z, in.min.z, in.max.z, out.max.z)));
        shelter = max(shelter, here); // `here` is negative outside the zone.
    }
    return shelter;
}

// ---- Tornadoes and overrides ----

bool c_scene_weather::has_active_tornado() const
{
    for (const c_weather_tornado& tornado : tornadoes)
    {
        if (tornado.is_active)
            return true;
    }
    return false;
}

void c_scene_weather::set_weather(float fog, float rain, float wind, mm_network_api& network)
{
    fog_override.target = clamp01(fog);
    rain_override.target = clamp01(rain);
    wind_override.target = clamp01(wind);
    tell_peers(network);
}

void c_scene_weather::set_wind_direction(float direction, mm_network_api& network)
{
    wind_direction_override = finite_or_zero(direction);
    tell_peers(network);
}

void c_scene_weather::tell_peers(mm_network_api& network) const
{
    if (!g_is_server)
        return;
    for (const auto& peer : network.peers)
    {
        // Skip the loopback peer, whose handler would send the event again.
        c_event_list* const events = peer->is_loopback ? nullptr : peer->get_events();
        const mm_ring_queue<uint32_t>& leaving = network.peers_to_remove;
        if (events && std::find(leaving.begin(), leaving.end(), peer->peer_id) == leaving.end())
            tell(*events);
    }
}

void c_scene_weather::tell(c_event_list& events) const
{
    send_record<c_server_to_client_event_set_weather_parameters>(events, rain_override.target, fog_override.target,
                                                                 wind_override.target, wind_direction_override);
}

void c_scene_weather::spawn_tornado(double x, double ground_height, double z)
{
    tornadoes.emplace_back(x, ground_height, z);
}

void c_scene_weather::despawn_tornadoes()
{
    for (c_weather_tornado& tornado : tornadoes)
        tornado.is_active = false;
}

void c_scene_weather::serialize(mm_archive& archive)
{
    archive.serialize("override_fog_factor", fog_override.target);
    archive.serialize("override_rain_factor", rain_override.target);
    archive.serialize("override_wind_factor", wind_override.target);
    archive.serialize("override_wind_dir", wind_direction_override);
    if (!archive.is_writing())
    {
        for (override_value* value : {&fog_override, &rain_override, &wind_override})
            value->target = clamp01(value->target);
    }
    serialize_tornadoes(archive);
}

void c_scene_weather::serialize_tornadoes(mm_archive& archive)
{
    if (!archive.is_writing())
        tornadoes.clear();
    archive.serialize_list("tornados", "tornado", tornadoes);
}
