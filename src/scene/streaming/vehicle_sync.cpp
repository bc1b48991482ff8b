#include "scene/streaming/vehicle_sync.h"

#include "characters/character.h"
#include "foundation/io/file_system.h"
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/transport/network_object_host.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"
#include <map>
#include <unordered_map>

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

// A state to send, and its delta for the latest baseline. Most peers have the same baseline, and share it before and
// after the delta.
class outgoing_state
{
public:
    explicit outgoing_state(mm_buffer written) : state(std::move(written)) {}

    // Only states of the same length can be compared field by field.
    bool has_delta_for(const c_peer_vehicle& known) const { return known.baseline.size() == state.size(); }
    bool is_known_to(const c_peer_vehicle& known) const { return known.baseline == state; }

    // Returns the delta for the peer and applies it to the baseline. The rest of a very large change follows with the
    // next delta.
    const mm_buffer& advance_baseline(c_peer_vehicle& known)
    {
        mm_assert(has_delta_for(known));
        if (!(known.baseline == encoded_for))
        {
            encoded_for = known.baseline;
            if (encode_buffer_delta(encoded_for.get(), state.get(), delta))
                advanced = state; // the same buffer for all peers, whatever they had before
            else
            {
                mm_buffer result;
                apply_buffer_delta(encoded_for.get(), delta.data, delta.size, result);
                advanced = std::move(result);
            }
        }
        known.baseline = advanced;
        return delta;
    }

    const mm_shared_buffer state;

private:
    mm_shared_buffer encoded_for, advanced; // the baseline before and after the delta
    mm_buffer delta;
};

void send_announcement(const c_vehicle_local_container_entry& entry, c_event_list& events)
{
    const c_scene_vehicle& vehicle = *entry.vehicle;
    send_record<c_server_to_client_event_add_vehicle>(
        events, vehicle.transform, entry.edit_grid_id, entry.custom_tooltip, entry.edit_grid_position, entry.vehicle_id,
        static_cast<uint32_t>(entry.map_mode), vehicle.is_static, entry.is_render_vehicle, entry.is_first_spawn,
        vehicle.is_editable, vehicle.is_invulnerable);
}

// Sends who is attached to the vehicle. A client that is still loading it attaches them when it is ready.
void send_riders(const c_scene& scene, uint32_t vehicle_id, c_event_list& events)
{
    const auto leads_to_vehicle = [&](const c_attachment_vehicle& link)
    { return link.is_attached && link.vehicle_id == vehicle_id; };
    const auto get_address = [](const c_attachment_vehicle& link) {
        return c_component_address{link.vehicle_id, static_cast<int32_t>(link.body_index), link.voxel_position};
    };
    for (const c_pseudo_object* const rider : scene.dynamics->live_objects)
    {
        const c_character_attach_state& links = rider->attach_state;
        const uint16_t peer_id = rider->char_network_peer_id;
        if (leads_to_vehicle(links.vehicle_seat))
            send_record<c_server_to_client_event_attach_character_to_seat>(events, rider->id, peer_id,
                                                                           get_address(links.vehicle_seat));
        if (leads_to_vehicle(links.vehicle_ladder))
            send_record<c_server_to_client_event_attach_character_to_ladder>(events, peer_id, rider->id,
                                                                             get_address(links.vehicle_ladder), -1);
        const c_scene_object_character* const character = rider->get_character();
        if (!character || !character->is_player())
            continue;
        if (leads_to_vehicle(links.vehicle_handle_left))
            send_record<c_server_to_client_event_attach_to_handle>(
                events, peer_id, get_address(links.vehicle_handle_left), true, character->grip_flag_2, false);
        if (leads_to_vehicle(links.vehicle_handle_right))
            send_record<c_server_to_client_event_attach_to_handle>(
                events, peer_id, get_address(links.vehicle_handle_right), true, character->grip_flag_1, true);
    }
}

// A client ties the ropes of a vehicle's design when it builds the vehicle as new. One that hasn't got that far when it
// must start again gets them from the server.
void resend_missed_ropes(const c_scene& scene, const c_peer_vehicle& known, mm_network_peer& peer)
{
    const auto is_tied = [&](const std::unique_ptr<c_rope>& rope) { return rope->has_end_on(known.vehicle_id); };
    peer.needs_ropes |=
        known.has_snapped_rope || (!known.has_baseline && (std::ranges::any_of(scene.ropes->active, is_tied) ||
                                                           std::ranges::any_of(scene.ropes->inactive, is_tied)));
}

// Has the peer load the vehicle again, from a new design and baseline. No delta leads from its baseline to a state of
// another length, and only the design holds the fire.
void restart_download(const c_scene& scene, c_vehicle_local_container_entry& entry, c_peer_vehicle& known,
                      mm_network_peer& peer)
{
    c_event_list& events = *peer.get_events();
    resend_missed_ropes(scene, known, peer);
    entry.sent_design = std::make_shared<c_vehicle_sent_design>();
    send_record<c_server_to_client_event_remove_vehicle>(events, entry.vehicle_id);
    send_announcement(entry, events);
    send_riders(scene, entry.vehicle_id, events);
    known = {.vehicle_id = entry.vehicle_id};
}

// Sends what the state doesn't hold: the couplings, the grippers and trains on rails, the magnets' grips, and the seals
// of door frames.
void send_links(c_scene_vehicle& vehicle, mm_network_peer& peer)
{
    const auto send_connection = [&](const c_scene_vehicle_component_base& a, const c_scene_vehicle_component_base& b)
    {
        peer.send<c_server_to_client_event_create_connection>(a.body->vehicle->vehicle_id, a.voxel_position,
                                                              b.body->vehicle->vehicle_id, b.voxel_position);
    };
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            if (const c_scene_vehicle_component_base* const partner = component.get_partner())
                send_connection(component, *partner);
            if (const c_scene_vehicle_component_connector* const rail = component.as_connector())
                for (const c_scene_vehicle_component_connector* gripper : rail->grippers)
                    send_connection(*gripper, *rail);
            if (const c_scene_vehicle_component_train* const train = component.as_train();
                train && train->slider_constraint)
                peer.send<c_server_to_client_event_set_train_connector_state>(
                    vehicle.vehicle_id, train->voxel_position, train->track_point, train->track_direction, true);
            if (const c_scene_vehicle_component_magall* const magnet = component.as_magall(); magnet && magnet->joint)
                peer.send<c_server_to_client_event_update_magall_state>(
                    magnet->voxel_position, vehicle.vehicle_id, magnet->body->unique_id, true,
                    static_cast<uint32_t>(magnet->force_output.value));
        });
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (uint32_t i = 0; i < body->door_openings.size(); ++i)
            if (const c_vehicle_door_opening& opening = *body->door_openings[i]; opening.frame_end)
                peer.send<c_server_to_client_event_update_door_seal_state>(vehicle.vehicle_id, body->unique_id, i,
                                                                           opening.docked, opening.open);
}

// The answers of one update. A vehicle's states are written once for all peers.
class vehicle_answers
{
public:
    vehicle_answers(const c_scene& scene, mm_file_system& files, mm_network_api& network)
        : scene(scene), files(files), network(network)
    {
    }

    bool has_budget() const { return work < max_work; }

    void answer(mm_network_peer& peer)
    {
        // More than a line of 100 Mbit/s and 80 ms carries at once. A design may be larger; then it is sent alone.
        constexpr uint64_t max_download_backlog = 1 << 20;
        constexpr uint32_t max_answers_per_peer = 4;
        uint32_t answers = 0;
        for (c_peer_vehicle& known : peer.loaded_vehicles)
        {
            if (answers == max_answers_per_peer || !has_budget())
                return;
            if ((!known.wants_data && !known.wants_state) || known.answers_left == 0)
                continue;
            const c_vehicle_record* const record = scene.vehicles->find_record(known.vehicle_id);
            if (!record || !record->entry || !record->entry->is_ready())
                continue;
            if (known.wants_data && network.host &&
                network.host->get_download_backlog(peer.peer_id) > max_download_backlog)
                continue; // the line would fall ever further behind
            if (!known.wants_data && written_size >= max_written_size && !states.contains(known.vehicle_id))
                continue; // a later update writes this vehicle's state
            if (!known.wants_data)
                send_state(*record->entry, known, peer);
            else if (!send_data(*record, known, peer))
                continue;
            --known.answers_left;
            ++answers;
        }
    }

private:
    // Work is counted in bytes written or copied; this many take a few milliseconds.
    static constexpr size_t max_work = 512 << 10;
    static constexpr size_t max_written_size = 128 << 10; // of states; writing one takes far longer than copying it
    static constexpr size_t work_per_answer = 2 << 10;
    static constexpr size_t work_per_snapshot_component = 8 << 10;

    outgoing_state& get_state(c_scene_vehicle& vehicle)
    {
        const auto found = states.find(vehicle.vehicle_id);
        if (found != states.end())
            return found->second;
        outgoing_state& written =
            states.emplace(vehicle.vehicle_id, write_state(scene, vehicle, c_vehicle_serialize_context::running))
                .first->second;
        work += written.state.size();
        written_size += written.state.size();
        return written;
    }

    // Returns a recent state. The peer's first delta brings it up to date, so that peers who load the vehicle at about
    // the same time can share one.
    const mm_shared_buffer& get_baseline(const c_vehicle_local_container_entry& entry)
    {
        constexpr uint32_t max_baseline_age = 120; // ticks
        c_vehicle_sent_design& design = *entry.sent_design;
        if (design.baseline.empty() || network.network_tick - design.baseline_tick >= max_baseline_age)
        {
            design.baseline = get_state(*entry.vehicle).state;
            design.baseline_tick = network.network_tick;
        }
        return design.baseline;
    }

    // Has "vehicle_save" print and compress the design. A vehicle that can't be stored is sent as its file.
    void start_writing_design(const c_vehicle_local_container_entry& entry)
    {
        c_scene_vehicle& vehicle = *entry.vehicle;
        std::shared_ptr<const c_vehicle_snapshot> snapshot;
        if (vehicle.can_be_stored())
            snapshot = std::make_shared<const c_vehicle_snapshot>(vehicle, world_vehicle_file_flags);
        vehicle.for_each_dynamic_component([&](const auto&) { work += work_per_snapshot_component; });

        const auto written = std::make_shared<c_vehicle_sent_design>(
            c_vehicle_sent_design{.tick = network.network_tick, .was_burning = vehicle.is_burning()});
        entry.sent_design->is_being_written = true;
        scene.local_vehicles->jobs.start(
            *scene.local_vehicles->save_thread,
            [snapshot, written, &files = files, id = entry.vehicle_id]
            {
                mm_string text;
                if (snapshot)
                    text = snapshot->get_design_text();
                else if (!files.read_user_text_file_bin(get_vehicle_file_path(id), text))
                    log_line("The file of vehicle %u is unreadable, so players get an empty design.", id);
                written->compressed = compress(mm_buffer(text.data(), text.length()));
            },
            [written, cached = entry.sent_design] { *cached = std::move(*written); });
    }

    // Returns false if the design isn't ready yet.
    bool send_data(const c_vehicle_record& record, c_peer_vehicle& known, mm_network_peer& peer)
    {
        // The state that follows corrects everything but the fire, so only a fire needs a fresh design.
        constexpr uint32_t max_design_age = 3600; // ticks
        c_scene_vehicle& vehicle = *record.entry->vehicle;
        const c_vehicle_sent_design& design = *record.entry->sent_design;
        const bool is_current =
            design.tick >= known.data_request_tick ||
            (!design.was_burning && !vehicle.is_burning() && network.network_tick - design.tick < max_design_age);
        if (design.compressed.empty() || !is_current)
        {
            if (!design.is_being_written)
                start_writing_design(*record.entry);
            return false;
        }

        // A vehicle that is removed and added again is requested twice, and the client takes the first answer.
        if (known.baseline.empty())
            known.baseline = get_baseline(*record.entry);
        known.has_baseline = known.wants_data = false;
        known.was_burning = design.was_burning;
        send_record<c_network_message_server_to_client_set_vehicle_data>(peer.single_queue, record.id,
                                                                         record.is_first_spawn, record.player_created,
                                                                         design.compressed, known.baseline);
        work += work_per_answer + design.compressed.size() + known.baseline.size();
        return true;
    }

    void send_state(c_vehicle_local_container_entry& entry, c_peer_vehicle& known, mm_network_peer& peer)
    {
        c_scene_vehicle& vehicle = *entry.vehicle;
        const uint32_t id = vehicle.vehicle_id;
        outgoing_state& state = get_state(vehicle);
        if (!state.has_delta_for(known))
        {
            if (known.baseline.empty()) // the request was sent before the latest announcement arrived
                known.wants_state = false;
            else
                restart_download(scene, entry, known, peer);
            return;
        }
        if (!known.was_burning && vehicle.is_burning()) // it caught fire while the peer was loading
            return restart_download(scene, entry, known, peer);
        mm_buffer& physics_state = physics_states[id];
        if (physics_state.empty())
            physics_state = compress(write_state(scene, vehicle, c_vehicle_serialize_context::physics));
        peer.send<c_server_to_client_event_set_initial_vehicle_state>(id, state.advance_baseline(known));
        peer.send<c_server_to_client_event_sync_vehicle_physics>(id, physics_state);
        send_links(vehicle, peer);
        constexpr mm_vec3d margin = {1, 1, 1};
        mm_aabb bounds;
        vehicle.get_bounds(bounds);
        bounds = aabb_transform(vehicle.transform, bounds);
        send_object_states(scene, {bounds.min - margin, bounds.max + margin}, peer);
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
            if (known.was_burning && body->fire.count_cells() == 0) // put out while the peer was loading
                peer.send<c_server_to_client_event_extinguish_vehicle_body_fire>(id, body->unique_id);
        known.has_baseline = true;
        known.wants_state = false;
        peer.needs_ropes |= std::exchange(known.has_snapped_rope, false);
        known.motion = {};
        work += work_per_answer + known.baseline.size() + physics_state.size;
    }

    const c_scene& scene;
    mm_file_system& files;
    mm_network_api& network;
    std::unordered_map<uint32_t, outgoing_state> states;
    std::unordered_map<uint32_t, mm_buffer> physics_states; // compressed
    size_t work = 0;
    size_t written_size = 0;
};

double get_distance_squared(const mm_network_peer& peer, const c_scene_vehicle& vehicle)
{
    return vec3d_distance_squared(peer.sync_position, mat4d_get_translation(vehicle.transform));
}

// A vehicle's bodies may be far apart.
bool is_in_state_range(const mm_network_peer& peer, const c_scene_vehicle& vehicle)
{
    const auto is_near = [&](const std::unique_ptr<c_scene_vehicle_body>& body)
    {
        return body->physics_object &&
               vec3d_distance_squared(peer.sync_position, mat4d_get_translation(body->physics_object->transform)) <
                   state_range * state_range;
    };
    return std::ranges::any_of(vehicle.bodies, is_near);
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
    if (!events || entry.vehicle->bodies.empty())
        return;
    send_announcement(entry, *events);
    peer.add_loaded_vehicle(entry.vehicle_id);
}

void withdraw_vehicle(const c_scene& scene, uint32_t vehicle_id, mm_network_api& network)
{
    for (const std::unique_ptr<mm_network_peer>& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        const c_peer_vehicle* const known = peer->find_loaded_vehicle(vehicle_id);
        if (events && known)
        {
            resend_missed_ropes(scene, *known, *peer);
            send_record<c_server_to_client_event_remove_vehicle>(*events, vehicle_id);
        }
        peer->remove_loaded_vehicle(vehicle_id);
    }
}

bool is_loading_vehicles(const mm_network_peer& peer)
{
    return std::any_of(peer.loaded_vehicles.begin(), peer.loaded_vehicles.end(),
                       [](const c_peer_vehicle& known) { return !known.has_baseline; });
}

void answer_vehicle_requests(const c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    vehicle_answers answers(scene, files, network);
    const uint32_t peer_count = network.joined_peers.size();
    for (uint32_t i = 0; i < peer_count && answers.has_budget(); ++i)
    {
        mm_network_peer& peer = *network.joined_peers[(i + network.network_tick) % peer_count]; // each is first in turn
        if (peer.get_events())
            answers.answer(peer);
    }
}

std::map<uint64_t, float> get_state_debts(const c_vehicle_local_container& vehicles)
{
    std::map<uint64_t, float> debts;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : vehicles.entries)
        if (entry->has_state_debt())
            debts[entry->vehicle->get_owner_key()] += entry->state_debt;
    return debts;
}

c_vehicle_local_container_entry* find_stalest_vehicle(const c_scene& scene, const mm_network_api& network,
                                                      uint32_t& priority)
{
    constexpr uint32_t pause_during_debts = 120; // ticks between two states of a vehicle; the rest pays the debts
    constexpr float max_debt = 512 << 10; // bytes per owner; many huge states at once would hold up a narrow line
    const std::map<uint64_t, float> debts = get_state_debts(*scene.local_vehicles);
    const uint32_t least_age = debts.empty() ? 0 : pause_during_debts;
    c_vehicle_local_container_entry* stalest = nullptr;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        const uint32_t age = network.network_tick - entry->state_tick;
        if (!entry->is_ready() || entry->has_state_debt() || age < least_age)
            continue;
        if (const auto debt = debts.find(entry->vehicle->get_owner_key());
            debt != debts.end() && debt->second > max_debt)
            continue;
        const uint32_t own = get_state_weight(network, *entry->vehicle) * age;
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
    outgoing_state state(write_state(scene, *entry.vehicle, c_vehicle_serialize_context::running));
    uint32_t size = 0;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        c_event_list* const events = peer->get_events();
        c_peer_vehicle* const known = peer->find_loaded_vehicle(entry.vehicle_id);
        if (!events || !known || !known->has_baseline || state.is_known_to(*known) ||
            !is_in_state_range(*peer, *entry.vehicle))
            continue;
        if (!state.has_delta_for(*known))
        {
            restart_download(scene, entry, *known, *peer);
            continue;
        }
        const auto& sent = send_record<c_server_to_client_event_delta_update_vehicle_state>(
            *events, entry.vehicle_id, state.advance_baseline(*known));
        size = size ? size : sent.state.size;
    }
    return size;
}
