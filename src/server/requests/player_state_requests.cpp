// What players' clients report of them.
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "server/application_state_game.h"
#include "server/requests/request_handlers.h"
#include "world_objects/pseudo_object_live.h"
#include "world_objects/pseudo_object_table.h"

void notify_waiting_to_spawn(const c_session&, mm_network_peer& sender,
                             c_client_to_server_request_notify_waiting_to_spawn&)
{
    sender.waiting_to_spawn = true;
}

// Far beyond the world, and near enough for every part of it to compute with.
static mm_vec3d limit_position(const mm_vec3d& position)
{
    const auto limit = [](double x) { return std::clamp(x, -1e6, 1e6); };
    return {limit(position.x), limit(position.y), limit(position.z)};
}

void set_authoritative_transform(const c_session& session, mm_network_peer& sender,
                                 c_client_to_server_request_set_authoritative_transform& request)
{
    if (!sender.character)
        return;
    sender.reported_position = limit_position(request.local_position);
    sender.world_position = limit_position(request.position);
    sender.attached_vehicle_id = request.vehicle_id;
    sender.attached_body_index = request.body_index;
    sender.has_transform = true;
    session.application.scene->dynamics->move_object(*sender.character, sender.world_position);
}

void set_animation_state(const c_session&, mm_network_peer& sender,
                         c_client_to_server_request_set_animation_state& request)
{
    sender.animation = request;
}

void set_sleep(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_sleep& request)
{
    sender.sleeping = request.sleeping;
    session.application.hold_sleep_vote(session.network);
}

void set_net_stats(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_net_stats& request)
{
    std::copy(request.stats.begin(), request.stats.end(), sender.statistics.begin());
    sender.statistics[4] = session.network.network_tick - static_cast<uint32_t>(request.client_tick); // its lag
}
