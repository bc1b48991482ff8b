// Tracks the buttons that players hold down, so that those of a player who leaves or falls silent can be released.
#pragma once

#include <vector>

#include "foundation/string.h"
#include "network/requests/request.h"
#include "serialisation/world/component_address.h"

class c_scene;
class mm_network_api;

class c_held_buttons
{
public:
    static constexpr uint32_t max_per_player = 16; // more than two hands can hold; older ones are dropped

    void track(const c_scene& scene, uint16_t peer_id, const c_request_list& requests);
    void release_abandoned(const c_scene& scene, mm_network_api& network); // call after players have been removed

private:
    struct held_button
    {
        uint16_t peer_id;
        c_component_address component;
        mm_vec3 position; // panels and monitors take two touches
        mm_string name;
    };
    std::vector<held_button> buttons;
};
