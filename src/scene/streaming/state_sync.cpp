// Corrects clients' copies of objects and vehicles from the server's state, one at a time and the stalest first.
#include "foundation/io/archive.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/world_sync.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// Returns null if all objects are up to date. Skips loose objects that use motion snapshots.
static c_pseudo_object* find_stalest_object(const c_pseudo_object_table& objects, uint32_t tick, uint32_t& staleness)
{
    c_pseudo_object* stalest = nullptr;
    for (c_pseudo_object* const object : objects.live_objects)
    {
        if (tick - object->last_sync_tick <= staleness || !object->live->has_state() ||
            (object->live->movable && object->live->movable->uses_snapshots()))
            continue;
        stalest = object;
        staleness = tick - object->last_sync_tick;
    }
    return stalest;
}

// Returns the size of the state.
static uint32_t send_object_state(c_scene& scene, mm_network_api& network, c_pseudo_object& object)
{
    object.last_sync_tick = network.network_tick;
    const mm_buffer state =
        write_binary([&](mm_archive& archive) { object.live->serialize_state(archive, *scene.physics); });
    network.send_to_remote_peers<c_server_to_client_event_sync_object_physics>(object.id, state);
    return state.size;
}

void resend_object(mm_network_api& network, c_pseudo_object& object)
{
    network.send_to_remote_peers<c_server_to_client_event_update_object>(object.id, pseudo_object_to_buffer(object));
}

void c_world_sync::sync_next_state(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t least_pause = 5;      // updates
    constexpr uint32_t bytes_a_second = 512; // a second is 60 updates

    if (state_sync_countdown > 0)
    {
        --state_sync_countdown;
        return;
    }
    uint32_t priority = 0;
    const bool has_remote_peer =
        std::ranges::any_of(network.joined_peers, [](const mm_network_peer* peer) { return !peer->is_loopback; });
    c_pseudo_object* const object =
        has_remote_peer ? find_stalest_object(*scene.dynamics, network.network_tick, priority) : nullptr;
    uint32_t bytes = 0;
    if (c_vehicle_local_container_entry* const vehicle = find_stalest_vehicle(scene, network, priority))
        bytes = send_vehicle_state_delta(scene, *vehicle, network);
    else if (object)
        bytes = send_object_state(scene, network, *object);
    state_sync_countdown = std::max(least_pause, bytes * 60 / bytes_a_second);
}
