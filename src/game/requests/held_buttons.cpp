#include "game/requests/held_buttons.h"

#include "game/requests/reach.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/framework/component_base.h"

#include <algorithm>

bool c_held_buttons::track(const mm_network_peer& player, c_scene_vehicle_component_base& button,
                           const c_client_to_server_request_use_vehicle_button& request)
{
    const auto is_same = [&](const held_button& held)
    { return held.peer_id == player.peer_id && held.component == request.component; };
    const bool is_press = request.press && !request.release;
    const bool is_keypad = button.as_button() && button.as_button()->is_keypad(); // their entry begins with a release
    if (!is_press && !is_keypad && !player.is_loopback && std::ranges::none_of(buttons, is_same))
        return false;
    // The point of a press changes while a lever is dragged.
    const bool is_touch = button.as_composite() || button.as_monitor();
    std::erase_if(buttons, [&](const held_button& held)
                  { return is_same(held) && (!is_touch || held.position == request.press_position); });
    if (!is_press)
        return true;
    // The server itself presses the buttons that vehicles' tools reach.
    if (!player.is_loopback && std::ranges::count(buttons, player.peer_id, &held_button::peer_id) >= max_per_player)
        return false;
    buttons.push_back(
        {player.peer_id, request.component, request.press_position, button.get_tooltip_name(request.press_position)});
    return true;
}

void c_held_buttons::release_abandoned(const c_scene& scene, mm_network_api& network)
{
    std::erase_if(buttons,
                  [&](const held_button& button) { return !scene.local_vehicles->find_component(button.component); });
    const auto is_kept = [&](const held_button& button)
    {
        const mm_network_peer* const player = network.find_joined_peer(button.peer_id);
        return player && !player->paused_input &&
               is_near(*player, scene.local_vehicles->find_component(button.component)->get_world_position());
    };
    const auto abandoned = std::stable_partition(buttons.begin(), buttons.end(), is_kept);
    for (auto button = abandoned; button != buttons.end(); ++button)
    {
        if (std::ranges::find(buttons.begin(), abandoned, button->component, &held_button::component) == abandoned)
            network.send_to_all<c_server_to_client_event_use_vehicle_button>(button->peer_id, button->component,
                                                                             /*press*/ false, mm_vec3(),
                                                                             /*release*/ true);
        scene.scripts->call_on_button_press(button->component.vehicle_id, button->peer_id, button->name,
                                            /*is_pressed*/ false);
    }
    buttons.erase(abandoned, buttons.end());
}
