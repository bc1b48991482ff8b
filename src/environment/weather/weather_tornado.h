// A tornado: a funnel from the ground to the clouds that drifts with the wind, pulls in nearby air and damages
// vehicles.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"

class c_scene_ocean;
class mm_archive;
class mm_physics_scene;
struct c_client_to_server_request;
template <class T> class locked_queue;

// A piece of dirt or spray thrown up by a tornado.
struct c_weather_tornado_debris
{
    mm_vec3d position;
    mm_vec3 velocity; // m/s
    float size = 0;
    int32_t initial_life = 0; // ticks
    int32_t remaining_life = 0;
    mm_color8 color;
};

class c_weather_tornado
{
public:
    static constexpr float influence_radius = 3000; // Range of its wind, rain and fog, measured from the top.

    c_weather_tornado() = default; // For deserialization.
    c_weather_tornado(double x, double ground_height, double z);

    // Advances one tick. `wind` is the drift in meters.
    void update(uint32_t network_tick, const mm_vec2& wind, mm_physics_scene& physics, const c_scene_ocean& ocean,
                locked_queue<c_client_to_server_request>& requests);

    mm_vec3 get_wind(const mm_vec3d& position) const;    // m/s, at most 100
    float get_influence(const mm_vec3d& position) const; // 1 directly below the top, 0 out of range.
    bool is_gone() const { return !is_active && !(active_factor > 0); }

    void serialize(mm_archive& archive);

    mm_vec3d base_pos;
    mm_vec3d top_pos;
    float base_radius_inner = 10;
    float base_radius_outer = 30;
    bool is_active = true;
    float active_factor = 0; // rises while it forms, falls while it fades
    float lifespan = 180;    // Remaining seconds at full strength.
    float intensity = 1;
    mm_ring_queue<c_weather_tornado_debris> debris; // oldest first
    float time = 0;                                 // Drives the flicker of the debris.

private:
    mm_vec3d get_axis_point(double height_fraction) const;
    void damage_surroundings(locked_queue<c_client_to_server_request>& requests);
    void spawn_debris(bool over_land);

    float core_reach_squared = 0;
    uint32_t debris_spawn_counter = 0;
    uint32_t random_state = 0;
};
