#include "game/requests/held_buttons.h"

#include "game/requests/reach.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/instrument_panel.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/tool.h"
#include "vehicle/framework/component_base.h"

#include <algorithm>

// Panels and monitors take several touches, each of which is released where it was pressed.
static bool takes_touches(c_scene_vehicle_component_base& button)
{
    return button.as_composite() || button.as_monitor();
}

// Returns whether presses at these points of the component hold the same button.
static bool is_same_button(c_scene_vehicle_component_base& component, const mm_vec3& a, const mm_vec3& b)
{
    using panel = c_scene_vehicle_component_composite;
    return component.as_composite() ? panel::get_face(a) == panel::get_face(b) : !component.as_monitor();
}

bool c_held_buttons::track(const mm_network_peer& player, c_scene_vehicle_component_base& button,
                           const c_client_to_server_request_use_vehicle_button& request)
{
    const bool is_press = request.press && !request.release;
    const bool is_keypad = button.as_button() && button.as_button()->is_keypad(); // their entry begins with a release
    // The point of a press changes while a lever is dragged.
    const bool is_touch = takes_touches(button);
    const auto is_same = [&](const held_button& held)
    {
        return held.peer_id == player.peer_id && held.component == request.component &&
               (!is_touch || held.position == request.press_position);
    };
    if (!is_press && !is_keypad && !player.is_loopback && std::ranges::none_of(buttons, is_same))
        return false;
    std::erase_if(buttons, is_same);
    if (!is_press)
        return true;
    // The server itself presses the buttons that vehicles' tools reach.
    if (!player.is_loopback && std::ranges::count(buttons, player.peer_id, &held_button::peer_id) >= max_per_player)
        return false;
    buttons.push_back(
        {player.peer_id, request.component, request.press_position, button.get_tooltip_name(request.press_position)});
    return true;
}

const c_held_buttons::held_button* c_held_buttons::find_holder(c_scene_vehicle_component_base& button,
                                                               const mm_vec3& position) const
{
    const c_component_address address = button.get_address();
    const auto found =
        std::find_if(buttons.rbegin(), buttons.rend(),
                     [&](const held_button& held)
                     { return held.component == address && is_same_button(button, held.position, position); });
    return found != buttons.rend() ? &*found : nullptr;
}

bool c_held_buttons::is_held(const c_scene& scene, c_scene_vehicle_component_base& button,
                             const mm_vec3& position) const
{
    const c_component_address address = button.get_address();
    return find_holder(button, position) ||
           std::ranges::any_of(
               scene.machinery->tool_rays, [&](const std::shared_ptr<c_vehicle_tool_ray>& tool)
               { return tool->held_component == address && is_same_button(button, tool->held_point, position); });
}

void c_held_buttons::release(const c_scene& scene, mm_network_api& network, uint16_t peer_id,
                             c_scene_vehicle_component_base& button, const mm_vec3& position) const
{
    const c_component_address address = button.get_address();
    if (!is_held(scene, button, position))
        return network.send_to_all<c_server_to_client_event_use_vehicle_button>(
            peer_id, address, /*press*/ false, position, /*release*/ !takes_touches(button));
    // Two players may have held different halves of a rocker.
    const held_button* const holder = find_holder(button, position);
    const c_scene_vehicle_component_button* const rocker = button.as_button();
    if (holder && rocker && rocker->get_button_type() == e_button_type::rocker)
        network.send_to_all<c_server_to_client_event_use_vehicle_button>(holder->peer_id, address, /*press*/ true,
                                                                         holder->position, /*release*/ false);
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
    const auto first = std::stable_partition(buttons.begin(), buttons.end(), is_kept);
    const std::vector<held_button> abandoned(first, buttons.end());
    buttons.erase(first, buttons.end());
    for (const held_button& button : abandoned)
    {
        c_scene_vehicle_component_base* const component = scene.local_vehicles->find_component(button.component);
        if (!component) // a script has removed it
            continue;
        release(scene, network, button.peer_id, *component, button.position);
        scene.scripts->call_on_button_press(button.component.vehicle_id, button.peer_id, button.name,
                                            /*is_pressed*/ false);
    }
}
