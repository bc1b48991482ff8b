// A server with its own peer and guests in memory. The test injects requests and inspects the queued events.
#pragma once

#include "game/requests/request_table.h"
#include "game_states/simulation/simulation_state.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "server/application/application_state_game.h"
#include "support/process_state.h"
#include "support/run_until.h"

struct session_in_memory
{
    session_in_memory()
    {
        mm_network_peer& own = join(0, {});
        own.is_loopback = own.is_host = true;
    }

    mm_network_peer& join(uint16_t id, const mm_vec3d& position)
    {
        mm_network_peer& peer = network.add_peer(id, 1000 + id);
        peer.state = mm_network_peer::joined;
        peer.name = "Player " + mm_string(std::to_string(id));
        network.joined_peers.push_back(&peer);
        if (id != 0)
            application.scene->assign_player_character(peer, peer.steam_id, position);
        peer.sync_position = position;
        peer.open_update(0, 0);
        return peer;
    }

    // Handles a request built from its fields in wire order, or a default one if none are given.
    template <class request, class... field> void ask(mm_network_peer& sender, const field&... fields)
    {
        c_request_list requests;
        if constexpr (sizeof...(field) == 0)
            requests.push_back(std::make_unique<request>());
        else
            send_record<request>(requests, fields...);
        handle_client_request(session, sender, requests);
    }

    const scoped_process_state process;
    mm_platform platform;
    uint64_t connect_target = 0;
    mm_network_api network;
    c_application_data application_data{std::shared_ptr<mm_network_api>(std::shared_ptr<void>(), &network),
                                        connect_target, nullptr};
    c_application_state_game application;
    c_game_state_simulation simulation{*application.logic};
    const c_session& session = application.open_session(platform, application_data, network, simulation);
};

// Removes and returns the events of one kind that are queued for the peer.
template <class event> std::vector<event> take(mm_network_peer& peer)
{
    std::vector<event> found;
    c_event_list others;
    for (std::unique_ptr<c_server_to_client_event>& told : *peer.get_events())
    {
        if (told->type_id == network_record_id<event>)
            found.push_back(static_cast<event&>(*told));
        else
            others.push_back(std::move(told));
    }
    *peer.get_events() = std::move(others);
    return found;
}
