// The ocean: the height and velocity of the water surface at any position.
//
// A worker thread computes the next tick's waves while readers use the current ones. Only the logic thread changes the
// ocean. Any thread may sample the surface, except during update() and start_session(). Changes made between updates,
// such as a new tsunami, take effect at the next update.
#pragma once

#include "environment/ocean/ocean_tsunami.h"

#include <memory>

class c_ocean_surface_table;
class c_scene_ocean_wave_update_thread_object;
struct mm_aabb;

class c_scene_ocean
{
public:
    c_scene_ocean(); // The surface is flat until a session starts.
    ~c_scene_ocean();

    // `random_state` starts at the world seed and is advanced. The map has 256 x 256 bytes, one per 1000 m square, with
    // rows along x and 255 for full waves; the tiles own it. Null means full waves everywhere.
    void start_session(uint32_t& random_state, const uint8_t* wave_factor_map);
    void reseed(uint32_t& random_state); // Replaces the waves from the next update on, and keeps all other state.

    // Advances to the given tick. Pass the network tick when there is one, so that all machines agree. While nothing
    // reads the surface, `is_in_use` saves most of the work.
    void update(uint32_t tick, bool is_in_use = true);

    // Sets the wind, in m/s, that the waves gradually adapt to.
    void set_target_wind(const mm_vec2& wind) { target_wind = wind; }
    const mm_vec2& get_wind() const { return wind; } // m/s
    // Sets the target wind from the clouds' wind. A minimum speed keeps a swell during a calm.
    void follow_cloud_wind(const mm_vec2& wind);

    // ---- The surface ----

    // Returns the point of the surface above or below a position. The velocity, in m/s, fades with the depth.
    mm_vec3d sample_surface(const mm_vec3d& position, mm_vec3& velocity, float& height) const;
    float get_surface_height(const mm_vec3d& position) const;
    float get_surface_height_and_velocity(const mm_vec3d& position, mm_vec3& velocity) const;
    // Returns the wave height factor, from 0 between islands to 1 on the open sea.
    float get_wave_factor(const mm_vec3d& position) const;

    // ---- Tsunamis and whirlpools: logic thread ----

    // Only one can run at a time; a new one must be stronger than the current one.
    bool can_start_tsunami(float strength) const;
    // Returns false if it is refused.
    bool start_tsunami(e_tsunami_type type, const mm_vec3d& position, float strength);
    bool cancel_tsunami(); // false when there was nothing to cancel
    void serialize_tsunami(mm_archive& archive);
    // Expands a render bounding box by the displacement that the current wave can cause.
    mm_aabb expand_bounds_for_tsunami(const mm_aabb& box) const;

    // Returns the waves of this tick, for drawing. Null before the first update.
    const c_ocean_surface_table* get_surface_table() const { return published.table; }

    c_ocean_tsunami tsunami;
    float tsunami_sea_floor_height = 0; // Measured at the tsunami's origin; set before each update.

    uint32_t ocean_time = 0; // in ticks
    bool is_drawn = true;    // False in a client without a screen, which needs no normals and no foam.
    float target_amplitude = 0;
    float choppiness = 0; // Horizontal displacement factor.

private:
    struct sampled_state // The state that readers see until the next update.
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
    bool has_cells = true; // the next table's, which readers search
    sampled_state published;
    std::unique_ptr<c_ocean_surface_table> tables[2];
    std::unique_ptr<c_scene_ocean_wave_update_thread_object> worker;
};
