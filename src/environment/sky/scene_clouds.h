// The clouds around the viewer: they grow, drift with the wind, swirl around tornadoes and shrink again. Lightning
// strikes from them.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

class c_scene_weather;

struct c_scene_cloud
{
    mm_mat4d transform;
    mm_mat4d previous_transform; // Transform in the previous tick.
    float spin_angle = 0;
    float heading = 0;
    float spin_speed = 0; // radians a tick
    float tilt = 0;
    mm_vec3d position;
    mm_vec3 current_scale;
    mm_vec3 target_scale;
    float life_span = 0; // In game-time ticks.
    float age = 0;
    uint32_t mesh_index = 0;
};

class c_scene_clouds
{
public:
    static constexpr uint32_t mesh_count = 7;
    static constexpr uint32_t most_clouds = 256;
    static constexpr float field_radius = 3000;             // Half the side of the square around the center.
    static constexpr uint32_t lowest = 300, highest = 1000; // Altitudes in meters.

    void initialise(uint32_t seed);
    // `time_step` is in game-time ticks.
    void update(uint32_t time_step, const c_scene_weather& weather, const mm_vec3d& viewer_position);

    // Set every tick.
    mm_vec2 wind = {1, 1};     // The weather's wind in m/s, divided by 100.
    uint32_t wanted_count = 0; // up to most_clouds

    mm_ring_queue<c_scene_cloud> clouds;
    mm_vec3d centre;

private:
    void place_cloud(c_scene_cloud& cloud);
    void move_cloud(c_scene_cloud& cloud, float time_step, const c_scene_weather& weather);
    void update_transform(c_scene_cloud& cloud) const;
    float draw(float min, float max);

    uint32_t random_state = 0;
};
