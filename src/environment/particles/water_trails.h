// Water jets of cannons and fire hoses: chains of points that fly, stick where they hit, and extinguish fires.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/vector.h"

class mm_physics_scene;
struct c_scene_fire_source;

struct c_particle_water_point
{
    enum class e_state : uint32_t
    {
        attached = 0, // Still at the nozzle.
        flying = 1,
        stuck = 2
    };

    mm_vec3d position;
    mm_vec3 velocity; // meters a tick
    e_state state = e_state::attached;
    uint32_t ticks_left = 0;
    float offset_a = 0; // -0.5 to 0.5, for the shaders
    float offset_b = 0;
    bool spent = false; // Already used against a fire.
    float width = 0;
    bool custom_color = false;
    mm_color8 color;
};

struct c_particle_water_trail
{
    explicit c_particle_water_trail(bool hits_things) : collides(hits_things) {}

    // Feeds the trail. The newest point stays at the nozzle until it is 3 m from the previous one.
    void push(const mm_vec3d& position, const mm_vec3& velocity, bool custom_color, mm_color8 color, float width);

    mm_ring_queue<c_particle_water_point> points; // oldest first
    bool collides;
};

// A point where water hit a vehicle.
struct c_particle_water_hit
{
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3d point;
};

// A list of water trails. The scene and each vehicle body own one. Logic thread only.
class c_particle_water_trail_list
{
public:
    // Adds a trail. The sprayer pushes to it every tick and releases the handle when it stops; water already in the air
    // keeps flying.
    mm_shared_ptr<c_particle_water_trail> add_trail(bool collides);

    void update(mm_physics_scene& physics); // once a tick

    // Weakens a fire with the water in range. Returns true if that extinguishes it.
    bool apply_to_fire(c_scene_fire_source& fire);

    uint32_t count_points() const;

    mm_ring_queue<mm_shared_ptr<c_particle_water_trail>> trails;
    mm_ring_queue<c_particle_water_hit> hits; // Hits of the last tick, used to extinguish vehicle fires.
    mm_vec3d bounds_min, bounds_max;
};
