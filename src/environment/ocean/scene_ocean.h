// The sea: whatever floats, swims or looks at the water asks here where the surface is and how it moves.
//
// A worker thread computes the waves of the next tick while the readers use those of this one. The logic thread changes
// the ocean; any thread may ask for the surface, but not during update() and start_session(). What the logic thread
// changes in between, such as a new tsunami, shows from the next update on.
#pragma once

#include "environment/ocean/ocean_tsunami.h"

#include <memory>

class c_ocean_surface_table;
class c_scene_ocean_wave_update_thread_object;
struct mm_aabb;

class c_scene_ocean
{
public:
    c_scene_ocean(); // level and still until a session starts
    ~c_scene_ocean();

    // The random state starts at the world's seed and goes on to what the session draws next. The map has 256 x 256
    // bytes, one for each 1000 m square, rows along x, 255 for full waves; it belongs to the tiles. Null: full waves
    // everywhere.
    void start_session(uint32_t& random_state, const uint8_t* wave_factor_map);

    // Once a tick: to the network's tick, wherever there is one, so that all machines have the same sea.
    void update(uint32_t tick);

    // What the waves follow, slowly: a wind in m/s.
    void set_target_wind(const mm_vec2& wind) { target_wind = wind; }
    // The same from the wind that moves the clouds. Even a calm leaves a swell.
    void follow_cloud_wind(const mm_vec2& wind);

    // ---- The surface ----

    // Returns the point of the surface above or below a position. The velocity, in m/s, fades with the depth.
    mm_vec3d sample_surface(const mm_vec3d& position, mm_vec3& velocity, float& height) const;
    float get_surface_height(const mm_vec3d& position) const;
    float get_surface_height_and_velocity(const mm_vec3d& position, mm_vec3& velocity) const;
    // How much of the waves reaches a place: 0 between islands to 1 on the open sea.
    float get_wave_factor(const mm_vec3d& position) const;

    // ---- Tsunamis and whirlpools: logic thread ----

    // One at a time: a new one must be stronger than the one that runs.
    bool can_start_tsunami(float strength) const;
    bool start_tsunami(e_tsunami_type type, const mm_vec3d& position, float strength); // false when it can't
    bool cancel_tsunami(); // false when there was nothing to cancel
    void serialize_tsunami(mm_archive& archive);
    // The bounds of water to be drawn, with what the running event can add to them.
    mm_aabb expand_bounds_for_tsunami(const mm_aabb& box) const;

    c_ocean_tsunami tsunami;
    float tsunami_sea_floor_height = 0; // at its origin, set before each update

    uint32_t ocean_time = 0; // in ticks
    float target_amplitude = 0;
    float choppiness = 0; // how far waves lean forwards

    mm_vec3 water_colors[2]; // only drawn

private:
    struct sampled_state // what the readers see until the next update
    {
        const c_ocean_surface_table* table = nullptr;
        c_ocean_tsunami tsunami;
        uint32_t ocean_time = 0;
    };

    struct surface_sample;
    void sample(const mm_vec3d& position, const c_ocean_tsunami_sample* event, surface_sample& result) const;
    c_ocean_surface_table& next_table();
    void post_job();

    mm_vec2 wind, target_wind;
    float amplitude = 0;
    const uint8_t* wave_factor_map = nullptr;
    bool time_was_loaded = false;
    sampled_state published;
    std::unique_ptr<c_ocean_surface_table> tables[2];
    std::unique_ptr<c_scene_ocean_wave_update_thread_object> worker;
};
