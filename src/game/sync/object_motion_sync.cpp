// Sends motion snapshots of objects that clients don't simulate, more often to nearer players.
#include "environment/ocean/scene_ocean.h"
#include "game/game_logic.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/fish/fish.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static bool is_object_snapshot_due(uint32_t ticks_since_last, double distance)
{
    constexpr uint32_t longest_close_pause = 6, pause_at_no_distance = 5; // ticks
    constexpr double metres_a_tick = 10; // each such distance adds one tick to the interval
    return ticks_since_last > longest_close_pause &&
           ticks_since_last > std::floor(distance / metres_a_tick) + pause_at_no_distance;
}

static bool is_fish_snapshot_due(uint32_t ticks_since_last, double distance)
{
    constexpr uint32_t shortest_pause = 10; // ticks
    constexpr double close_distance = 25, ticks_per_meter = 10;
    return ticks_since_last > shortest_pause &&
           (distance < close_distance || ticks_since_last > distance * ticks_per_meter);
}

// A tsunami or a whirlpool moves the water and its fish much faster than they swim.
static bool is_swept_fish_snapshot_due(uint32_t ticks_since_last, double distance)
{
    constexpr double shortest_pause = 10, ticks_per_meter = 0.5;
    return ticks_since_last > shortest_pause + distance * ticks_per_meter;
}

// Calls `send` with the event list of each remote peer for which a snapshot is due. Distances are measured to the
// object's surface.
template <class function>
static void send_due_snapshots(mm_network_api& network, c_animated_mesh_state& motion, const mm_vec3d& position,
                               float radius, bool (*is_due)(uint32_t, double), function send)
{
    // The states are in the order of the peers, and start afresh where that has changed.
    mm_ring_queue<c_motion_peer_state>& states = motion.peer_states;
    uint32_t index = 0;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        if (peer->is_loopback || !peer->get_events())
            continue;
        if (index == states.size())
            states.push_back({peer->peer_id});
        c_motion_peer_state& state = states[index++];
        if (state.peer_id != peer->peer_id)
            state = {peer->peer_id};
        const double distance = max(vec3d_distance(position, peer->sync_position) - radius, 0.0);
        if (!is_due(network.network_tick - state.last_send_tick, distance))
            continue;
        state.last_send_tick = network.network_tick;
        send(*peer->get_events());
    }
}

void c_game_logic::sync_dynamic_motion(mm_network_api& network)
{
    if (!g_is_server)
        return;
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        c_animated_mesh_state* const motion = object->live->get_motion();
        if (!motion)
            continue;
        const mm_mat4d& transform = object->live->get_body()->transform;
        const mm_vec3d& position = mat4d_get_translation(transform);
        const c_motion_ground& ground = motion->ground;
        const auto send = [&](c_event_list& events)
        {
            if (ground.vehicle_id == 0)
                send_record<c_server_to_client_event_set_dynamic_motion_state>(events, object->id, network.network_tick,
                                                                               position, quat_from_mat4d(transform));
            else
                send_record<c_server_to_client_event_set_dynamic_motion_state_grounded_vehicle>(
                    events, object->id, network.network_tick, position, quat_from_mat4d(transform), ground.vehicle_id,
                    ground.body_index, ground.local_position);
        };
        const c_scene_object_creature* const creature = object->live->creature.get();
        send_due_snapshots(network, *motion, position, creature ? creature->get_radius() : 0, is_object_snapshot_due,
                           send);
    }
}

void c_game_logic::sync_wildlife_motion(mm_network_api& network)
{
    if (!g_is_server)
        return;
    const auto is_due = scene.ocean->tsunami.magnitude > 0 ? is_swept_fish_snapshot_due : is_fish_snapshot_due;
    for (const std::unique_ptr<c_fish>& fish : scene.wildlife->fish)
    {
        const auto send = [&](c_event_list& events)
        {
            send_record<c_server_to_client_event_set_wildlife_motion_state>(
                events, fish->uid, network.network_tick, fish->get_position(), quat_from_mat4d(fish->transform));
        };
        send_due_snapshots(network, fish->mesh_state, fish->get_position(), fish->body ? fish->body->radius : 0, is_due,
                           send);
    }
}
