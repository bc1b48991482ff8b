#include "environment/ocean/scene_ocean.h"

#include "environment/ocean/ocean_surface_table.h"
#include "environment/ocean/ocean_wave_update_thread.h"
#include "foundation/io/archive.h"
#include "foundation/math/geometry.h"
#include "foundation/math/values.h"
#include "platform/role.h"

#include <utility>

struct c_scene_ocean::surface_sample
{
    c_ocean_surface_point waves;
    mm_vec3 velocity;
    float height;
};

static constexpr mm_vec2 first_wind = {0, 5};
static constexpr float first_amplitude = 0.00005f;
static constexpr uint32_t map_side = 256;
static constexpr double map_scale = 1.0 / 256000; // per meter

// Moves a value towards its target by no more than a step.
static float approach(float value, float target, float step)
{
    return value + clamped(target - value, -step, step);
}

c_scene_ocean::c_scene_ocean() = default;
c_scene_ocean::~c_scene_ocean() = default;

void c_scene_ocean::start_session(uint32_t& random_state, const uint8_t* factor_map)
{
    worker.reset(); // Joins the previous session's job, if any.
    worker = std::make_unique<c_scene_ocean_wave_update_thread_object>(random_state);
    for (std::unique_ptr<c_ocean_surface_table>& table : tables)
        table = std::make_unique<c_ocean_surface_table>();
    published = {};
    wave_factor_map = factor_map;
    tsunami = {};
    tsunami_sea_floor_height = 0;
    time_was_loaded = false;
    ocean_time = 0;
    amplitude = target_amplitude = first_amplitude;
    wind = target_wind = first_wind;
    choppiness = 1;
    has_cells = true;

    worker->start();
    post_job();
    update(0);
}

void c_scene_ocean::reseed(uint32_t& random_state)
{
    if (!worker)
        return;
    worker->wait_until_done();
    worker = std::make_unique<c_scene_ocean_wave_update_thread_object>(random_state);
    worker->start();
    post_job();
}

void c_scene_ocean::update(uint32_t tick, bool is_in_use)
{
    tsunami.update(tick, tsunami_sea_floor_height);
    if (time_was_loaded)
    {
        // Ticks restart at 0 in each session, so rebase a saved wave to continue where it stopped.
        tsunami.base_time += tick - ocean_time;
        time_was_loaded = false;
    }
    ocean_time = tick;
    if (worker)
    {
        worker->wait_until_done();
        c_ocean_surface_table& current = next_table();
        if (is_in_use && !std::exchange(has_cells, true)) // the first use after a while
            current.build_cells();
        published.table = &current;

        const mm_vec2 missing = target_wind - wind;
        const float distance = std::sqrt(vec2_length_squared(missing));
        if (distance > 0.01f)
            wind += missing * (min(distance, 0.1f) / distance);
        amplitude = approach(amplitude, target_amplitude, 0.01f);
        has_cells = is_in_use;
        post_job();
    }
    published.tsunami = tsunami;
    published.ocean_time = ocean_time;
}

c_ocean_surface_table& c_scene_ocean::next_table()
{
    return *tables[published.table == tables[0].get()];
}

void c_scene_ocean::post_job()
{
    // The waves repeat after 200 s. Wrapping the time keeps the float precision that the velocities need.
    static constexpr uint32_t period = static_cast<uint32_t>(c_ocean_waves::period) * 60;
    const float seconds = static_cast<float>(ocean_time % period) / ticks_per_second;
    worker->start_job(
        {seconds, choppiness, amplitude, wind, &next_table(), has_cells, is_drawn && !g_is_dedicated_server});
}

void c_scene_ocean::follow_cloud_wind(const mm_vec2& cloud_wind)
{
    static constexpr float weakest = 0.07f;
    const float speed = std::sqrt(vec2_length_squared(cloud_wind));
    const mm_vec2 followed = speed >= weakest ? cloud_wind : (speed > 0 ? cloud_wind / speed : mm_vec2{1, 0}) * weakest;
    set_target_wind(followed * 60);
}

// Hot path: called for every hull sample, so rare cases cost only a comparison.
inline void c_scene_ocean::sample(const mm_vec3d& position, const c_ocean_tsunami_sample* event,
                                  surface_sample& result) const
{
    result.waves = !published.table ? c_ocean_surface_point()
                   : event
                       ? published.table->find(position.x + event->lookup_offset.x, position.z + event->lookup_offset.y)
                       : published.table->find(position.x, position.z);
    result.height = result.waves.height;
    result.velocity = result.waves.velocity;
    if (wave_factor_map) // sheltered waters
    {
        const float factor = get_wave_factor(position);
        result.height *= factor;
        result.velocity *= factor;
    }
    if (event)
        result.height = static_cast<float>(result.height + event->height);
    // The current fades to zero at a depth of 10 m. An array avoids the branch, which hulls at the surface make
    // unpredictable.
    const float depth_factors[] = {1, static_cast<float>(max((position.y - (result.height - 10)) / 10, 0.0))};
    result.velocity *= depth_factors[position.y < result.height];
    if (event)
        result.velocity += event->velocity;
}

mm_vec3d c_scene_ocean::sample_surface(const mm_vec3d& position, mm_vec3& velocity, float& height) const
{
    const c_ocean_tsunami_sample event(published.tsunami, published.ocean_time, position);
    surface_sample result;
    sample(position, &event, result);
    velocity = result.velocity;
    height = result.height;
    return {position.x + event.lookup_offset.x + event.displacement.x, result.waves.height + event.height,
            position.z + event.lookup_offset.y + event.displacement.y};
}

float c_scene_ocean::get_surface_height(const mm_vec3d& position) const
{
    mm_vec3 velocity;
    return get_surface_height_and_velocity(position, velocity);
}

float c_scene_ocean::get_surface_height_and_velocity(const mm_vec3d& position, mm_vec3& velocity) const
{
    if (published.tsunami.magnitude > 0) [[unlikely]]
    {
        float height;
        sample_surface(position, velocity, height);
        return height;
    }
    surface_sample result;
    sample(position, nullptr, result);
    velocity = result.velocity;
    return result.height;
}

float c_scene_ocean::get_wave_factor(const mm_vec3d& position) const
{
    if (!wave_factor_map)
        return 1;
    // From the middle of the first square to that of the last; beyond the map its edge goes on.
    const auto to_map = [](double coordinate)
    { return static_cast<float>(clamped((coordinate * map_scale + 0.5) * map_side - 0.5, 0.0, map_side - 1.0)); };
    const float u = to_map(position.x), v = to_map(position.z);
    const uint32_t column = static_cast<uint32_t>(u), row = static_cast<uint32_t>(v);
    const uint32_t next_column = min(column + 1, map_side - 1), next_row = min(row + 1, map_side - 1);
    const auto at = [&](uint32_t r, uint32_t c) { return static_cast<float>(wave_factor_map[r * map_side + c]) / 255; };
    const float along_x = u - static_cast<float>(column);
    return lerp(lerp(at(row, column), at(row, next_column), along_x),
                lerp(at(next_row, column), at(next_row, next_column), along_x), v - static_cast<float>(row));
}

bool c_scene_ocean::can_start_tsunami(float strength) const
{
    return (tsunami.magnitude == 0 && tsunami.state == e_tsunami_state::fading) || strength > tsunami.scale;
}

bool c_scene_ocean::start_tsunami(e_tsunami_type type, const mm_vec3d& position, float strength)
{
    const mm_vec2 origin = {static_cast<float>(position.x), static_cast<float>(position.z)};
    if (!can_start_tsunami(strength) || !std::isfinite(origin.x) || !std::isfinite(origin.y))
        return false;
    tsunami.origin = origin;
    tsunami.magnitude = 0;
    tsunami.scale = clamped(strength, 0.0f, 1.0f);
    tsunami.lifetime = c_ocean_tsunami::full_lifetime;
    tsunami.base_time = ocean_time;
    tsunami.state = e_tsunami_state::rising;
    tsunami.type = type;
    return true;
}

bool c_scene_ocean::cancel_tsunami()
{
    if (tsunami.state == e_tsunami_state::fading) // the magnitude says nothing: a whirlpool over land has none
        return false;
    tsunami.lifetime = 0;
    tsunami.state = e_tsunami_state::fading;
    return true;
}

void c_scene_ocean::serialize_tsunami(mm_archive& archive)
{
    tsunami.serialize(archive);
    archive.serialize("ocean_time", ocean_time);
    time_was_loaded |= !archive.is_writing();
}

mm_aabb c_scene_ocean::expand_bounds_for_tsunami(const mm_aabb& box) const
{
    mm_aabb result = box;
    const double magnitude = tsunami.magnitude;
    if (!(magnitude > 0))
        return result;
    if (tsunami.type == e_tsunami_type::tsunami)
    {
        result.min -= {80, 0, 80};
        result.max += {80, magnitude * 100, 80};
        return result;
    }
    const double diagonal = std::hypot(box.max.x - box.min.x, box.max.z - box.min.z);
    const double distance =
        std::hypot((box.min.x + box.max.x) / 2 - tsunami.origin.x, (box.min.z + box.max.z) / 2 - tsunami.origin.y);
    const double angle = clamped((distance - diagonal) * 0.005, -pi_f64, pi_f64);
    if ((std::cos(angle) + 1) * 0.5 * magnitude > 1e-4)
    {
        // Water that may be turned around the center from anywhere at this distance.
        const double reach = distance + diagonal + 113.144;
        result.min = {tsunami.origin.x - reach, -magnitude * 100, tsunami.origin.y - reach};
        result.max = {tsunami.origin.x + reach, 0, tsunami.origin.y + reach};
    }
    return result;
}
