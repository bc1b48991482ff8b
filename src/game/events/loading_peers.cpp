#include "game/events/loading_peers.h"

#include <optional>

#include "game/session.h"
#include "network/events/interface_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/world_sync.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

void resend_slot_to_loading_peers(mm_network_api& network, const c_pseudo_object& character, uint32_t slot)
{
    for (mm_network_peer* const peer : network.joined_peers)
        if (peer->peer_id != character.char_network_peer_id && is_loading_vehicles(*peer))
            peer->send<c_server_to_client_event_set_inventory_item>(character.id, static_cast<int32_t>(slot),
                                                                    character.inventory.slots[slot], false);
}

void resend_ropes_to_loading_peers(const c_session& session)
{
    std::optional<c_server_to_client_event_load_env_state> event;
    for (mm_network_peer* const peer : session.network.joined_peers)
    {
        if (!is_loading_vehicles(*peer))
            continue;
        if (!event)
            event.emplace(make_ropes_event(session.scene));
        peer->send<c_server_to_client_event_load_env_state>(*event);
    }
}
