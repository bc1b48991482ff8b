// What contacts do to vehicles: a hard one damages them, and fire passes from one that burns to one that it touches.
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
        on_component // that has a physics object of its own
    };

    e_kind kind = on_body;
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    float radius = 0; // voxels
    float amount = 0;
    mm_vec3 position;    // from the body's centre of mass
    mm_vec3 local_point; // on a component's own object
    bool is_incendiary = false;
};

class c_vehicle_impacts
{
public:
    // In the order in which they came. Of a pair's contacts in one substep the hardest counts.
    void add(const c_physics_contact& contact);
    void apply(const c_vehicle_local_container& vehicles); // all that were added, while their objects exist
    void touch_lava(const c_vehicle_local_container& vehicles, const c_physics_contact::side& victim);

    // Tells the players, and forgets it.
    void broadcast(mm_network_api& network);

private:
    void apply(const c_vehicle_local_container& vehicles, const c_physics_contact& impact,
               const c_physics_contact::side& own, const c_physics_contact::side& other);

    std::vector<c_physics_contact> impacts;
    std::vector<c_vehicle_contact> results;
};
