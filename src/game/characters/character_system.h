// The passes of the logic tick over all live characters. They run on the server and on clients.
#pragma once

#include "game/characters/character_context.h"

class c_character_system
{
public:
    // Runs before the scene update, while no physics step is in flight.
    void prepare_characters(const c_character_context& context);
    // Lets rotor blades, exhausts and other parts hurt whom they touch. Runs directly after the scene update.
    static void apply_vehicle_contacts(const c_scene& scene);
    // Runs after the physics step has started: attachments, following, survival, carrying and equipment.
    void update_characters(const c_character_context& context);

    uint32_t health_sync_counter = 0; // counts down from 60; slowly changing values are sent while it is 0

private:
    void update_character(const c_character_context& context, c_scene_object_character& character) const;
};
