// Tracks the buttons that players hold down. Only their own player can release them, and they stay pressed until the
// last one who holds them does. Those of a player who leaves, falls silent or gets out of reach are released by the
// server.
#pragma once

#include <vector>

#include "foundation/string.h"
#include "serialisation/world/component_address.h"

class c_scene;
class c_scene_vehicle_component_base;
class mm_network_api;
struct c_client_to_server_request_use_vehicle_button;
struct mm_network_peer;

class c_held_buttons
{
public:
    static constexpr uint32_t max_per_player = 16; // more than two hands can hold

    // Returns whether the player can do this: press one more button, or release one that they hold.
    [[nodiscard]] bool track(const mm_network_peer& player, c_scene_vehicle_component_base& button,
                             const c_client_to_server_request_use_vehicle_button& request);
    // Releases what the player has held there, unless somebody else still does.
    void release(const c_scene& scene, mm_network_api& network, uint16_t peer_id,
                 c_scene_vehicle_component_base& button, const mm_vec3& position) const;
    void release_abandoned(const c_scene& scene, mm_network_api& network); // call after players have been removed
    // Returns whether a player or a vehicle's tool holds the button.
    bool is_held(const c_scene& scene, c_scene_vehicle_component_base& button, const mm_vec3& position) const;

private:
    struct held_button
    {
        uint16_t peer_id;
        c_component_address component;
        mm_vec3 position; // panels and monitors take two touches
        mm_string name;
    };
    // Returns the last one who pressed the button, or null.
    const held_button* find_holder(c_scene_vehicle_component_base& button, const mm_vec3& position) const;

    std::vector<held_button> buttons;
};
