// Sends motion snapshots of objects that clients don't simulate, more often to nearer players.
#include "game/game_logic.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static bool is_snapshot_due(uint32_t ticks_since_last, double distance)
{
    constexpr uint32_t longest_close_pause = 6, pause_at_no_distance = 5; // ticks
    constexpr double metres_a_tick = 10; // each such distance adds one tick to the interval
    return ticks_since_last > longest_close_pause &&
           ticks_since_last > std::floor(distance / metres_a_tick) + pause_at_no_distance;
}

static void send_snapshots(uint32_t object_id, c_scene_object_movable& movable, mm_network_api& network)
{
    const mm_mat4d& transform = movable.body->transform;
    const mm_vec3d& position = mat4d_get_translation(transform);
    mm_ring_queue<c_motion_peer_state> states; // rebuilt to drop peers that have left
    for (mm_network_peer* const peer : network.joined_peers)
    {
        if (peer->is_loopback || !peer->get_events())
            continue;
        const auto known = std::ranges::find(movable.peer_states, peer->peer_id, &c_motion_peer_state::peer_id);
        c_motion_peer_state& state =
            states.push_back(known != movable.peer_states.end() ? *known : c_motion_peer_state{peer->peer_id});
        const double distance = std::sqrt(vec3d_distance_squared(position, peer->sync_position));
        if (!is_snapshot_due(network.network_tick - state.last_send_tick, distance))
            continue;
        state.last_send_tick = network.network_tick;
        record_sender<c_server_to_client_event_set_dynamic_motion_state>()(
            *peer->get_events(), object_id, network.network_tick, position, quat_from_mat4d(transform));
    }
    movable.peer_states = std::move(states);
}

void c_game_logic::sync_dynamic_motion(mm_network_api& network)
{
    if (!g_is_server)
        return;
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        if (c_scene_object_movable* const rod = object->live->get_drill_rod())
            send_snapshots(object->id, *rod, network);
    }
}
