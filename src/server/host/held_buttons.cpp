#include "server/host/held_buttons.h"

#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"

#include <algorithm>

void c_held_buttons::track(uint16_t peer_id, const c_request_list& requests)
{
    for (const std::unique_ptr<c_client_to_server_request>& any : requests)
    {
        if (any->type_id != network_record_id<c_client_to_server_request_use_vehicle_button>)
            continue;
        const auto& request = static_cast<const c_client_to_server_request_use_vehicle_button&>(*any);
        const held_button button = {peer_id, request.component, request.press_position};
        std::erase(buttons, button);
        if (!request.press || request.release)
            continue;
        if (std::ranges::count(buttons, peer_id, &held_button::peer_id) >= max_per_player)
            buttons.erase(std::ranges::find(buttons, peer_id, &held_button::peer_id));
        buttons.push_back(button);
    }
}

void c_held_buttons::release_abandoned(mm_network_api& network)
{
    const auto is_abandoned = [&](const held_button& button) { return !network.find_joined_peer(button.peer_id); };
    const auto abandoned = std::ranges::stable_partition(buttons, std::not_fn(is_abandoned));
    for (const held_button& button : abandoned)
    {
        const auto kept = std::ranges::subrange(buttons.begin(), abandoned.begin());
        if (std::ranges::find(kept, button.component, &held_button::component) == kept.end())
            network.send_to_all<c_server_to_client_event_use_vehicle_button>(button.peer_id, button.component,
                                                                             /*press*/ false, mm_vec3(),
                                                                             /*release*/ true);
    }
    buttons.erase(abandoned.begin(), abandoned.end());
}
