// What touched in a physics step, and what that does to the living.
//
// The step's thread only notes the contacts. Whose they are is looked up on the logic thread once the step is joined,
// while the objects that touched still exist.
#pragma once

#include "foundation/ring_queue.h"
#include "foundation/vector.h"

#include <vector>

class btDynamicsWorld;
class c_pseudo_object_table;
class mm_network_api;
struct c_physics_user_record;
struct mm_physics_scene_object;

class c_contact_log
{
public:
    void record(btDynamicsWorld& world); // after each substep, on the physics thread

    void apply(const c_pseudo_object_table& objects, uint32_t world_tick);

    // Tells the players, who apply it, and forgets it.
    void broadcast(mm_network_api& network);

private:
    struct contact
    {
        mm_physics_scene_object* a;
        mm_physics_scene_object* b;
        mm_vec3d point_on_a;
        mm_vec3d point_on_b;
        float impulse;
        uint32_t index; // among those of the pair
    };

    struct character_damage
    {
        uint32_t object_id;
        float amount;
        bool is_hazard; // and no blow
    };

    struct effect
    {
        int32_t kind;
        mm_vec3d position;
    };

    void touch_lava(const c_pseudo_object_table& objects, const c_physics_user_record& victim, const mm_vec3d& point,
                    uint32_t contact_tick);

    std::vector<contact> contacts; // keeps its storage
    mm_ring_queue<character_damage> damage;
    mm_ring_queue<effect> effects;
};
