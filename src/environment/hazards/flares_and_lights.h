// Signal flares and colored lights. Each record is shared between its owner and the scene's list.
#pragma once

#include "environment/particles/particle_effects.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/vector.h"

class c_particle_manager;
class mm_physics_scene;
struct mm_physics_scene_object;

struct c_scene_flare
{
    enum class e_state : uint32_t
    {
        waiting = 1,
        igniting = 2,
        burning = 3,
        smouldering = 4,
        spent = 5
    };

    explicit c_scene_flare(c_particle_manager& particles);

    e_state state = e_state::waiting;
    mm_vec3d position;
    mm_vec3d origin; // Spawn position of the object that carries it.
    mm_color8 color;
    bool is_smoke = false;
    bool is_drifting = false; // True if it has a parachute.
    bool is_infrared = false;
    uint64_t thrower_account = 0; // Server only: of the player who threw it or owns the launching vehicle, or 0.
    uint32_t launcher_id = 0;     // Server only: the vehicle that launched it, or 0.
    float ignition_time = 0;      // This and the next two are remaining times in seconds.
    float burn_time = 0;
    float smoulder_time = 30;
    c_particle_effect_flare_object effect;
};

struct c_scene_light
{
    mm_vec3d position;
    mm_vec3d origin; // Spawn position of the object that carries it.
    mm_color8 source_color;
    mm_vec3 color;     // source_color at full brightness.
    float fade_in = 0; // 0 to 1
    float intensity = 1;
};

class c_scene_flares_and_lights
{
public:
    // The options of a flare other than its color. A short flare burns for a fifth of the normal time.
    struct flare_kind
    {
        bool is_smoke = false;
        bool is_drifting = false;
        bool is_infrared = false;
        bool is_short = false;
    };

    mm_shared_ptr<c_scene_flare> add_flare(c_particle_manager& particles, const mm_vec3d& position, mm_color8 color,
                                           c_scene_flare::e_state state, const flare_kind& kind);
    mm_shared_ptr<c_scene_light> add_scene_light(const mm_vec3d& position, mm_color8 color);

    void prune_flares_and_lights(); // Removes records without an owner. Call once per tick.

    mm_ring_queue<mm_shared_ptr<c_scene_flare>> flares;
    mm_ring_queue<mm_shared_ptr<c_scene_light>> lights;
};

// Advances a flare by one tick and applies wind and damping to its body.
void update_flare(c_scene_flare& flare, mm_physics_scene& physics, mm_physics_scene_object& body, const mm_vec3& wind);
