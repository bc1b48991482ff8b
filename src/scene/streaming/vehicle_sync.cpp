#include "scene/streaming/vehicle_sync.h"

#include "foundation/io/file_system.h"
#include "foundation/io/state_file.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

namespace
{
constexpr double state_range = 1000; // meters; peers further away get no state deltas

mm_buffer write_state(const c_scene& scene, c_scene_vehicle& vehicle, uint32_t flag)
{
    return vehicle.write_state({scene.tech_tree.get(), scene.physics.get(), 1u << flag});
}

mm_buffer compress(const mm_buffer& data)
{
    mm_buffer compressed;
    compress_buffer(data, compressed);
    return compressed;
}

// Returns the delta from the peer's baseline to `state` and advances the baseline. The remainder of an oversized change
// follows with the next delta.
mm_buffer advance_baseline(c_peer_vehicle& known, const mm_buffer& state)
{
    mm_buffer delta;
    encode_buffer_delta(known.baseline, state, delta);
    apply_buffer_delta(known.baseline, delta.data, delta.size, known.baseline);
    return delta;
}

// Counts one request for the vehicle. Returns null if the peer doesn't know it or has requested it too often.
c_peer_vehicle* take_question(mm_network_peer& peer, uint32_t vehicle_id)
{
    c_peer_vehicle* const known = peer.find_loaded_vehicle(vehicle_id);
    if (!known || known->answers_left == 0)
        return nullptr;
    --known->answers_left;
    return known;
}

double get_distance_squared(const mm_network_peer& peer, const c_scene_vehicle& vehicle)
{
    return vec3d_distance_squared(peer.sync_position, mat4d_get_translation(vehicle.transform));
}

// Returns 5 within 50 m of a player, one less per doubling of the distance, at least 1; 0 without players.
uint32_t get_state_weight(const mm_network_api& network, const c_scene_vehicle& vehicle)
{
    uint32_t best = 0;
    for (const mm_network_peer* const peer : network.joined_peers)
    {
        if (peer->is_loopback)
            continue;
        const double distance_squared = get_distance_squared(*peer, vehicle);
        uint32_t weight = 5;
        for (double range = 50; weight > 1 && distance_squared >= range * range; range *= 2)
            --weight;
        best = std::max(best, weight);
    }
    return best;
}
} // namespace

void announce_vehicle(const c_vehicle_local_container_entry& entry, mm_network_peer& peer)
{
    c_event_list* const events = peer.is_loopback ? nullptr : peer.get_events();
    const c_scene_vehicle& vehicle = *entry.vehicle;
    if (!events || vehicle.bodies.empty())
        return;
    queue_event_add_vehicle(*events, vehicle.transform, entry.edit_grid_id, entry.custom_tooltip,
                            entry.edit_grid_position, entry.vehicle_id, static_cast<uint32_t>(entry.map_mode),
                            vehicle.is_static, entry.is_render_vehicle, entry.is_first_spawn, entry.is_editable,
                            vehicle.is_invulnerable);
    peer.add_loaded_vehicle(entry.vehicle_id);
}

void withdraw_vehicle(uint32_t vehicle_id, mm_network_api& network)
{
    for (const std::unique_ptr<mm_network_peer>& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (events && peer->find_loaded_vehicle(vehicle_id))
            queue_event_remove_vehicle(*events, vehicle_id);
        peer->remove_loaded_vehicle(vehicle_id);
    }
}

void send_vehicle_data(const c_scene& scene, mm_file_system& files, uint32_t vehicle_id, mm_network_peer& peer)
{
    c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    const c_vehicle_record* const record = scene.vehicles->find_record(vehicle_id);
    c_peer_vehicle* const known = vehicle && record ? take_question(peer, vehicle_id) : nullptr;
    if (!known)
        return;
    mm_string text;
    if (vehicle->can_be_stored())
        text = write_vehicle_file(*vehicle);
    else if (!files.read_user_text_file_bin(get_vehicle_file_path(vehicle_id), text))
        return;

    // If a vehicle is unloaded and loaded again, the client requests it twice and uses whichever answer arrives first,
    // so both must carry the same baseline.
    if (known->baseline.empty())
        known->baseline = write_state(scene, *vehicle, c_vehicle_serialize_context::running);
    known->has_baseline = false;
    record_sender<c_network_message_server_to_client_set_vehicle_data>()(
        peer.single_queue, vehicle_id, record->is_first_spawn, record->player_created,
        compress(mm_buffer(text.data(), text.length())), known->baseline);
}

void send_vehicle_state(const c_scene& scene, uint32_t vehicle_id, mm_network_peer& peer)
{
    c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    c_event_list* const events = peer.get_events();
    c_peer_vehicle* const known = vehicle && events ? take_question(peer, vehicle_id) : nullptr;
    if (!known)
        return;
    queue_event_set_initial_vehicle_state(
        *events, vehicle_id,
        advance_baseline(*known, write_state(scene, *vehicle, c_vehicle_serialize_context::running)));
    queue_event_sync_vehicle_physics(*events, vehicle_id,
                                     compress(write_state(scene, *vehicle, c_vehicle_serialize_context::physics)));
    known->has_baseline = true;
    known->motion = {};
}

c_vehicle_local_container_entry* find_stalest_vehicle(const c_scene& scene, const mm_network_api& network,
                                                      uint32_t& priority)
{
    c_vehicle_local_container_entry* stalest = nullptr;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        const uint32_t own = get_state_weight(network, *entry->vehicle) * (network.network_tick - entry->state_tick);
        if (own > priority)
        {
            priority = own;
            stalest = entry.get();
        }
    }
    return stalest;
}

uint32_t send_vehicle_state_delta(const c_scene& scene, c_vehicle_local_container_entry& entry, mm_network_api& network)
{
    entry.state_tick = network.network_tick;
    const mm_buffer state = write_state(scene, *entry.vehicle, c_vehicle_serialize_context::running);
    uint32_t size = 0;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        c_event_list* const events = peer->get_events();
        c_peer_vehicle* const known = peer->find_loaded_vehicle(entry.vehicle_id);
        if (!events || !known || !known->has_baseline || known->baseline == state ||
            !(get_distance_squared(*peer, *entry.vehicle) < state_range * state_range))
            continue;
        const auto& sent = record_sender<c_server_to_client_event_delta_update_vehicle_state>()(
            *events, entry.vehicle_id, advance_baseline(*known, state));
        size = size ? size : sent.state.size;
    }
    return size;
}
