// Corrects clients' copies of objects and vehicles from the server's state. What moves comes first, then the stalest.
#include "characters/character.h"
#include "foundation/io/archive.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "scene/objects/scenery_objects.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/world_sync.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include <map>

// Returns whether the object's copies are corrected by its state, not by motion snapshots.
static bool is_corrected_by_state(const c_pseudo_object& object)
{
    return object.live->has_state() && !(object.live->movable && object.live->movable->uses_snapshots());
}

static mm_buffer write_object_state(const c_scene& scene, const c_pseudo_object& object)
{
    return write_binary([&](mm_archive& archive) { object.live->serialize_state(archive, *scene.physics); });
}

void send_object_states(const c_scene& scene, const mm_aabb& bounds, mm_network_peer& peer)
{
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
        if (vec3d_min(vec3d_max(object->get_position(), bounds.min), bounds.max) == object->get_position() &&
            is_corrected_by_state(*object))
            peer.send<c_server_to_client_event_sync_object_physics>(object->id, write_object_state(scene, *object));
}

void resend_object(mm_network_api& network, c_pseudo_object& object)
{
    network.send_to_remote_peers<c_server_to_client_event_update_object>(object.id, pseudo_object_to_buffer(object));
}

// Characters who only stand there are awake, but their copies stay in place just as well.
static bool is_still(const c_pseudo_object& object)
{
    constexpr float max_speed = 0.1f;
    const c_scene_object_character* const character = object.live->character.get();
    return object.live->is_at_rest() || (character && vec3_length(character->get_body()->linear_velocity) < max_speed);
}

static bool is_rest_known(const c_pseudo_object& object)
{
    constexpr double tolerance = 0.03; // meters
    return object.is_rest_sent && is_still(object) &&
           vec3d_distance_squared(object.get_position(), object.sent_position) < tolerance * tolerance;
}

// Sends the state to the players who can see the object, and only now and then to the others. Otherwise, a heap of
// things in the waves would use up the bandwidth of all players.
static void send_state(const mm_network_api& network, c_pseudo_object& object, const mm_buffer& state)
{
    constexpr uint32_t distant_pause = 600; // ticks between two states of what moves out of sight
    const bool is_for_all =
        object.is_rest_sent || network.network_tick - object.last_distant_sync_tick >= distant_pause;
    if (is_for_all)
        object.last_distant_sync_tick = network.network_tick;
    for (const std::unique_ptr<mm_network_peer>& peer : network.peers)
        if (!peer->is_loopback && (is_for_all || !object.live->is_out_of_sight(peer->sync_position)))
            peer->send<c_server_to_client_event_sync_object_physics>(object.id, state);
}

// The budget grows with the number of objects that move, so that each one is corrected as often in a large world as in
// a small one. The copies of resting objects are right once their last state has arrived.
void c_world_sync::sync_object_states(const c_scene& scene, mm_network_api& network)
{
    constexpr float bytes_a_second = 512, bytes_a_second_per_moving_object = 192;
    constexpr float largest_budget = 2048;    // bytes in one update
    constexpr uint32_t least_pause = 30;      // ticks between two states of an object
    constexpr uint32_t moving_urgency = 1000; // against that of a resting object, whose state is only repeated

    struct candidate
    {
        uint32_t priority;
        c_pseudo_object* object;
    };
    std::vector<candidate> candidates;
    float moving = 0;
    for (c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        if (!is_corrected_by_state(*object))
            continue;
        const bool is_known = is_rest_known(*object);
        moving += !is_known;
        const uint32_t pause = min(network.network_tick - object->last_sync_tick, 1000000u);
        if (pause >= least_pause || object->last_sync_tick == 0)
            candidates.push_back({pause * (is_known ? 1 : moving_urgency), object});
    }
    state_budget = min(state_budget + (bytes_a_second + moving * bytes_a_second_per_moving_object) / ticks_per_second,
                       largest_budget);
    std::ranges::sort(candidates, std::greater(), &candidate::priority);
    for (const candidate& next : candidates)
    {
        if (state_budget <= 0)
            return;
        c_pseudo_object& object = *next.object;
        object.last_sync_tick = network.network_tick;
        object.is_rest_sent = is_still(object);
        object.sent_position = object.get_position();
        const mm_buffer state = write_object_state(scene, object);
        send_state(network, object, state);
        state_budget -= static_cast<float>(state.size);
    }
}

// ---- The loose boxes of tiles. Their states travel as those of the object `no_id` ----

static mm_buffer write_tile_box_state(const c_scene& scene, const mm_vec2i& tile, c_scene_object_physics_dynamic& box)
{
    mm_vec2i index = tile;
    const auto write = [&](mm_archive& archive)
    {
        mm_byte_stream& stream = *archive.get_stream();
        stream.serialize(index, box.object_index);
        box.serialize_state(*scene.physics, stream);
    };
    return write_binary(write);
}

void apply_tile_box_state(const c_scene& scene, const mm_buffer& state)
{
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(state);
    mm_byte_stream& stream = *archive.get_stream();
    mm_vec2i index;
    uint32_t object_index = 0;
    stream.serialize(index, object_index);
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at_index(index);
    const c_scene_tile_definition* const definition = tile ? tile->get_definition() : nullptr;
    c_scene_object* const object = definition ? definition->find_object(object_index) : nullptr;
    c_scene_object_physics_dynamic* const box = object ? object->as_physics_dynamic() : nullptr;
    if (!box)
        return;
    box->serialize_state(*scene.physics, stream);
    if (box->physics_object)
        scene.physics->move_by(box->physics_object, scene.local_vehicles->get_way_aboard(*box->physics_object));
}

static void sync_tile_boxes(const c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t pause = 30; // ticks between two states of a box that moves
    if (network.network_tick % pause != 0)
        return;
    for (const c_pseudo_data_tile* const tile : scene.tiles->active_tiles)
    {
        c_scene_tile_definition* const definition = tile->get_definition();
        if (!definition)
            continue;
        for (c_scene_object_physics_dynamic& box : definition->physics_dynamics)
        {
            const bool is_at_rest = !box.physics_object || box.physics_object->is_asleep || box.mass <= 0;
            if (!std::exchange(box.is_rest_sent, is_at_rest) || !is_at_rest)
                network.send_to_remote_peers<c_server_to_client_event_sync_object_physics>(
                    c_pseudo_object::no_id, write_tile_box_state(scene, tile->index, box));
        }
    }
}

// ---- The states of vehicles. After each one, all vehicles wait for as long as its first part takes at the agreed
// rate. The rest is a debt, for which only its own vehicle waits ----

// Returns the size of the first part. It shrinks with the number of the owner's vehicles, so that many of them hold up
// the others no longer than a few do.
static uint32_t get_common_part(const c_vehicle_local_container& vehicles, const c_scene_vehicle& vehicle,
                                uint32_t bytes)
{
    constexpr uint32_t max_bytes = 1024, max_bytes_per_owner = 2048; // the latter for one state of each vehicle
    const auto has_same_owner = [key = vehicle.get_owner_key()](const auto& entry)
    { return entry->is_ready() && entry->vehicle->get_owner_key() == key; };
    const auto count = static_cast<uint32_t>(std::ranges::count_if(vehicles.entries, has_same_owner));
    return std::min({bytes, max_bytes, max_bytes_per_owner / count});
}

// The owners share the bytes evenly, however many large vehicles one of them has.
static void pay_state_debts(const c_vehicle_local_container& vehicles, float bytes)
{
    std::map<uint64_t, std::vector<c_vehicle_local_container_entry*>> debtors; // by owner
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : vehicles.entries)
        if (entry->has_state_debt())
            debtors[entry->vehicle->get_owner_key()].push_back(entry.get());
    for (const auto& [owner, own] : debtors)
        for (c_vehicle_local_container_entry* const entry : own)
            entry->state_debt -= bytes / static_cast<float>(debtors.size() * own.size());
}

void c_world_sync::sync_next_state(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t least_pause = 5; // updates
    constexpr uint32_t bytes_a_second = 512, bytes_a_second_per_vehicle = 64;
    constexpr float least_debt_share = 0.25f; // of the rate; what the first parts don't use pays debts, too

    if (std::ranges::all_of(network.joined_peers, [](const mm_network_peer* peer) { return peer->is_loopback; }))
        return;
    sync_object_states(scene, network);
    sync_tile_boxes(scene, network);
    const c_vehicle_local_container& vehicles = *scene.local_vehicles;
    pay_state_debts(vehicles, debt_payment);
    if (state_sync_countdown > 0)
    {
        --state_sync_countdown;
        return;
    }
    uint32_t priority = 0;
    c_vehicle_local_container_entry* const vehicle = find_stalest_vehicle(scene, network, priority);
    const uint32_t bytes = vehicle ? send_vehicle_state_delta(scene, *vehicle, network) : 0;
    const uint32_t common = vehicle ? get_common_part(vehicles, *vehicle->vehicle, bytes) : 0;
    if (vehicle)
        vehicle->state_debt = static_cast<float>(bytes - common);
    const float rate = // bytes per update
        static_cast<float>(bytes_a_second + bytes_a_second_per_vehicle * vehicles.entries.size()) / ticks_per_second;
    const float common_rate = get_state_debts(vehicles).empty() ? rate : rate * (1 - least_debt_share);
    state_sync_countdown = max(least_pause, static_cast<uint32_t>(static_cast<float>(common) / common_rate));
    debt_payment = rate - static_cast<float>(common) / static_cast<float>(state_sync_countdown + 1);
}
