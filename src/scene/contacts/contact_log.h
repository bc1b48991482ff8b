// Collects the contacts of a physics step and applies their effects to characters, animals and vehicles.
//
// The physics thread only records contacts. Their owners are looked up on the logic thread after the step is joined,
// while the colliding objects still exist.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "scene/contacts/vehicle_impacts.h"

#include <set>
#include <utility>
#include <vector>

class btDynamicsWorld;
struct c_physics_user_record;
class c_pseudo_object;
class c_pseudo_object_table;
class c_scene;
class mm_network_api;

class c_contact_log
{
public:
    void record(btDynamicsWorld& world); // after each substep, on the physics thread

    void fell_trees(c_scene& scene) const; // those that were hit hard; call before apply
    void apply(const c_pseudo_object_table& objects, const c_vehicle_local_container& vehicles, uint32_t world_tick);

    // Adds damage from another source than a contact, such as a shot or an explosion.
    void add_vehicle_damage(const c_vehicle_contact& damage) { vehicle_impacts.add_result(damage); }

    const std::vector<c_vehicle_collision>& get_collisions() const { return vehicle_impacts.get_collisions(); }

    // Returns the ids of the movable vehicles that have touched each other since the last call, the lower id first.
    std::set<std::pair<uint32_t, uint32_t>> take_touching_vehicles() { return std::exchange(touching_vehicles, {}); }

    // Returns the characters that vehicles have run into since the last call, each with the vehicle's id.
    std::set<std::pair<uint32_t, uint32_t>> take_hit_characters() { return std::exchange(hit_characters, {}); }

    // Sends the collected damage and effects to the players, who apply them, and clears the lists.
    void broadcast(mm_network_api& network);

private:
    struct character_damage
    {
        uint32_t object_id;
        float amount;
        bool is_hazard; // from the environment rather than an impact
    };

    struct effect
    {
        int32_t kind;
        mm_vec3d position;
    };

    void touch_lava(const c_pseudo_object_table& objects, const c_vehicle_local_container& vehicles,
                    const c_physics_contact::side& victim, const c_physics_user_record& lava, uint32_t contact_tick);
    void burn(const c_pseudo_object& object, bool is_character, float amount);
    void add_touching_vehicles(const c_physics_contact& contact);
    void add_hit_character(const c_physics_contact::side& character, const c_physics_contact::side& other);
    void run_into(const c_pseudo_object_table& objects, const c_physics_contact& contact);

    std::vector<c_physics_contact> contacts; // reuses its storage between ticks
    uint32_t substep_count = 0;
    c_vehicle_impacts vehicle_impacts;
    std::set<std::pair<uint32_t, uint32_t>> touching_vehicles;
    std::set<std::pair<uint32_t, uint32_t>> hit_characters;
    mm_ring_queue<character_damage> damage;
    mm_ring_queue<effect> effects;
};
