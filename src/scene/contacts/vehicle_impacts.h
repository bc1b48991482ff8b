// Effects of contacts on vehicles: hard impacts cause damage, and fire spreads between vehicles that touch.
#pragma once

#include <vector>

#include "scene/contacts/physics_contact.h"

class c_scene_vehicle_body;
class c_vehicle_local_container;
class mm_network_api;

struct c_vehicle_contact
{
    enum e_kind : int32_t
    {
        on_body,
        on_component // a component with its own physics object
    };

    e_kind kind = on_body;
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    float radius = 0; // meters
    float amount = 0;
    mm_vec3 position;    // relative to the body's center of mass
    mm_vec3 local_point; // in the frame of the component's physics object
    bool is_incendiary = false;
};

// A collision that may have damaged or overturned a vehicle.
struct c_vehicle_collision
{
    uint32_t victim_id = 0;
    uint32_t causer_id = 0; // the vehicle that ran into the victim, or the victim if it ran into something itself
    bool is_heavy = false;  // It dents even solid blocks.
};

// Returns the id of the vehicle that runs into the character, or 0 if that is another object or hardly moves.
uint32_t find_vehicle_that_hits(const c_physics_contact::side& character, const c_physics_contact::side& other);

class c_vehicle_impacts
{
public:
    // Adds a contact, in recording order. Keeps only the hardest contact of each pair per substep.
    void add(const c_physics_contact& contact);
    void apply(const c_vehicle_local_container& vehicles); // call while the contacts' objects still exist
    void touch_lava(const c_vehicle_local_container& vehicles, const c_physics_contact::side& victim);

    void add_result(const c_vehicle_contact& result) { results.push_back(result); }

    const std::vector<c_vehicle_collision>& get_collisions() const { return collisions; } // since the last broadcast

    // Sends the results to the players and clears them.
    void broadcast(mm_network_api& network);

private:
    void apply(const c_vehicle_local_container& vehicles, const c_physics_contact& impact,
               const c_physics_contact::side& own, const c_physics_contact::side& other);

    void add_collision(const c_vehicle_collision& collision);

    std::vector<c_physics_contact> impacts;
    std::vector<c_vehicle_contact> results;
    std::vector<c_vehicle_collision> collisions;
};
