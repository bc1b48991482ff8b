#include "server/host/held_buttons.h"

#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/framework/component_base.h"

#include <algorithm>

void c_held_buttons::track(const c_scene& scene, uint16_t peer_id, const c_request_list& requests)
{
    for (const std::unique_ptr<c_client_to_server_request>& any : requests)
    {
        if (any->type_id != network_record_id<c_client_to_server_request_use_vehicle_button>)
            continue;
        const auto& request = static_cast<const c_client_to_server_request_use_vehicle_button&>(*any);
        c_scene_vehicle_component_base* const component = scene.local_vehicles->find_component(request.component);
        // The point of a press changes while a lever is dragged.
        const bool is_touch = component && (component->as_composite() || component->as_monitor());
        std::erase_if(buttons,
                      [&](const held_button& held)
                      {
                          return held.peer_id == peer_id && held.component == request.component &&
                                 (!is_touch || held.position == request.press_position);
                      });
        if (!component || !request.press || request.release)
            continue;
        if (std::ranges::count(buttons, peer_id, &held_button::peer_id) >= max_per_player)
            buttons.erase(std::ranges::find(buttons, peer_id, &held_button::peer_id));
        buttons.push_back(
            {peer_id, request.component, request.press_position, component->get_tooltip_name(request.press_position)});
    }
}

void c_held_buttons::release_abandoned(const c_scene& scene, mm_network_api& network)
{
    const auto is_kept = [&](const held_button& button)
    {
        const mm_network_peer* const player = network.find_joined_peer(button.peer_id);
        return player && !player->paused_input;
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
