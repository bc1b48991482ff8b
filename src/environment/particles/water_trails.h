// The jets of water cannons and fire hoses: chains of points that fly, stick where they hit, and put out fires.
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
        attached = 0, // to the nozzle
        flying = 1,
        stuck = 2
    };

    mm_vec3d position;
    mm_vec3 velocity; // metres a tick
    e_state state = e_state::attached;
    uint32_t ticks_left = 0;
    float offset_a = 0; // -0.5 to 0.5, for the shaders
    float offset_b = 0;
    bool spent = false; // on a fire
    float width = 0;
    bool custom_color = false;
    mm_color8 color;
};

struct c_particle_water_trail
{
    explicit c_particle_water_trail(bool hits_things) : collides(hits_things) {}

    // The newest point stays with the nozzle until it's 3 metres from the one before it.
    void push(const mm_vec3d& position, const mm_vec3& velocity, bool custom_color, mm_color8 color, float width);

    mm_ring_queue<c_particle_water_point> points; // oldest first
    bool collides;
};

// Where water has met a vehicle.
struct c_particle_water_hit
{
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3d point;
};

// The scene has one, and each vehicle body. Logic thread only.
class c_particle_water_trail_list
{
public:
    // The handle is the sprayer's share: it pushes every tick while it sprays, and lets go when it stops. The water
    // that is in the air then flies on.
    mm_shared_ptr<c_particle_water_trail> add_trail(bool collides);

    void update(mm_physics_scene& physics); // once a tick

    bool apply_to_fire(c_scene_fire_source& fire); // the water within reach weakens it; true when that puts it out

    uint32_t count_points() const;

    mm_ring_queue<mm_shared_ptr<c_particle_water_trail>> trails;
    mm_ring_queue<c_particle_water_hit> hits; // of the last tick: there the vehicles' fires go out
    mm_vec3d bounds_min, bounds_max;
};
