#include "scene/streaming/world_sync.h"

#include <set>

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "network/events/component_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "platform/machine/memory.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/streaming/buried_vehicles.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/vehicle_sync.h"
#include "scripting/addons/addon_spawned_component.h"
#include "scripting/host/script_host.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/object_owners.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{

// Returns whether the files of all the batch's vehicles have been read.
bool is_read(const c_scene& scene, const c_stream_batch& batch)
{
    const auto is_vehicle_read = [&](uint32_t id)
    {
        c_vehicle_local_container_entry* const entry = scene.local_vehicles->find_entry(id);
        return !entry || scene.local_vehicles->is_loaded(*entry);
    };
    return std::all_of(batch.vehicles.begin(), batch.vehicles.end(), is_vehicle_read);
}

// Some vehicles also load where no player is. Their islands start loading when the vehicle has been read, and it would
// fall until then.
bool is_waiting_for_ground(const c_scene& scene, const c_stream_batch& batch)
{
    const auto lacks_ground = [&](uint32_t id)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(id);
        if (!record || !record->entry || record->entry->vehicle->load_failed || record->entry->vehicle->is_static)
            return false;
        return std::ranges::any_of(record->get_remote_places(),
                                   [&](const mm_vec3d& place)
                                   {
                                       const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(place);
                                       return tile && !tile->name.empty() && !tile->is_simulating();
                                   });
    };
    return std::any_of(batch.vehicles.begin(), batch.vehicles.end(), lacks_ground);
}

// Returns the size of the batch's vehicle files in bytes.
uint32_t get_total_size(const c_scene& scene, const c_stream_batch& batch)
{
    uint32_t size = 0;
    for (const uint32_t id : batch.vehicles)
        if (const c_vehicle_local_container_entry* const entry = scene.local_vehicles->find_entry(id))
            size += entry->vehicle->source_size;
    return size;
}

// So that each vehicle finds what it stands on: a ferry's deck, or the container below it.
void put_lowest_first(const c_scene& scene, c_stream_batch& batch)
{
    std::vector<std::pair<double, uint32_t>> heights; // of the lowest points, with the ids
    for (const uint32_t id : batch.vehicles)
        if (const c_vehicle_record* const record = scene.vehicles->find_record(id))
            heights.emplace_back(record->get_world_bounds().min.y, id);
    std::ranges::sort(heights);
    batch.vehicles.clear();
    for (const auto& [height, id] : heights)
        batch.vehicles.push_back(id);
}

// Notifies those at either end.
void announce_released_ropes(const c_scene& scene, const mm_network_api& network)
{
    constexpr double earshot = 60; // meters
    const std::vector<c_released_rope> ropes = std::exchange(scene.ropes->released_ropes, {});
    for (mm_network_peer* const peer : network.joined_peers)
    {
        const auto is_near = [&](const c_released_rope& rope)
        {
            return peer->character &&
                   std::ranges::any_of(rope.ends, [&](const mm_vec3d& end)
                                       { return vec3d_distance(peer->character->get_position(), end) < earshot; });
        };
        const auto rope = std::ranges::find_if(ropes, is_near);
        if (rope == ropes.end())
            continue;
        const bool is_hose = rope->type == e_rope_type::hose;
        peer->send<c_server_to_client_event_add_hud_notification>(
            mm_string(is_hose                            ? "A hose"
                      : rope->type == e_rope_type::cable ? "A cable"
                                                         : "A rope") +
                " came off",
            mm_string("Its ends were too far apart. Lockers are full again when their vehicle returns to its "
                      "workbench") +
                (is_hose ? ", and fuel stations may have a hose." : "."),
            notification_warning);
    }
}

void send_changed_ropes(const c_scene& scene, mm_network_api& network)
{
    // The clients break ropes themselves, except for those that are still loading the vehicle.
    for (const uint32_t id : std::exchange(scene.ropes->vehicles_of_snapped_ropes, {}))
        for (mm_network_peer* const peer : network.joined_peers)
            if (c_peer_vehicle* const known = peer->find_loaded_vehicle(id))
                known->has_snapped_rope |= !known->has_baseline;

    const bool is_for_all = std::exchange(scene.ropes->has_unsent_ropes, false);
    std::optional<c_server_to_client_event_load_env_state> event;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        if ((!std::exchange(peer->needs_ropes, false) && !is_for_all) || peer->is_loopback)
            continue;
        if (!event)
            event.emplace(make_ropes_event(scene));
        peer->send<c_server_to_client_event_load_env_state>(*event);
    }
}

// Visits the batch's vehicles that still exist.
template <class function> void for_each_vehicle(const c_scene& scene, const c_stream_batch& batch, function visit)
{
    for (const uint32_t id : batch.vehicles)
    {
        c_vehicle_record* const record = scene.vehicles->find_record(id);
        if (record && record->entry)
            visit(*record);
    }
}

bool is_aboard_stored_vehicle(const c_scene& scene, const c_pseudo_object& object)
{
    const mm_vec3d& position = object.get_position();
    const auto is_around = [&](const std::unique_ptr<c_vehicle_record>& vehicle)
    {
        if (vehicle->entry || vehicle->remove_requested || !vehicle->has_workbench())
            return false;
        const mm_aabb bounds = vehicle->get_world_bounds();
        return vec3d_min(vec3d_max(position, bounds.min), bounds.max) == position;
    };
    return std::ranges::any_of(scene.vehicles->records, is_around);
}

// Returns the keys of the owners who have the most, so that the others together have at most `max_count` objects.
std::set<uint64_t> find_excess_owners(const std::vector<c_pseudo_object*>& objects, size_t max_count)
{
    std::set<uint64_t> found;
    size_t others = objects.size();
    if (others > max_count)
        for (const c_object_owner& owner : rank_owners(objects))
        {
            if (others <= max_count)
                break;
            found.insert(owner.key);
            others -= owner.count;
        }
    return found;
}

void remove_from_maps(uint32_t vehicle_id, mm_network_api& network)
{
    for (const auto& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (events && peer->map_vehicles.remove_value(vehicle_id))
            send_record<c_server_to_client_event_remove_map_vehicle>(*events, vehicle_id);
    }
}

} // namespace

c_server_to_client_event_load_env_state make_ropes_event(const c_scene& scene)
{
    c_server_to_client_event_load_env_state event;
    event.ropes = write_binary([&](mm_archive& archive) { scene.ropes->serialize(archive); });
    return event;
}

void c_world_sync::update(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    c_vehicle_local_container& vehicles = *scene.local_vehicles;
    vehicles.jobs.finish_done();
    constexpr uint32_t ticks_between_preparations = 10; // the snapshots for a save use about 0.3 MB per tick
    if (network.network_tick % ticks_between_preparations == 0 && !std::exchange(is_preparing_memory, true))
        vehicles.jobs.start(*vehicles.save_thread, prepare_free_memory, [this] { is_preparing_memory = false; });
    serve_vehicle_requests(scene, files, network);
    if (scan_countdown > 0)
        --scan_countdown;
    else
        search(scene, files, network);
    admit_arrivals(network); // one update after the last load, which the physics scene knows by then
    complete_load_batches(scene, files, network);
    complete_unload_batches(scene, files, network);
    sync_map_zones(scene, network);
    sync_map_vehicles(scene, files, network);
    age_stored_objects(scene, network);
    remove_marked_objects(scene, network);
    announce_released_ropes(scene, network);
    send_changed_ropes(scene, network);
    answer_vehicle_requests(scene, files, network);
    sync_next_state(scene, network);
}

void c_world_sync::search(c_scene& scene, mm_file_system& files, const mm_network_api& network)
{
    constexpr uint32_t updates_between_searches = 60;

    scan_countdown = updates_between_searches;
    c_stream_search found(scene, files, network);
    found.find_stream_candidates();
    found.grow_stream_batches();
    found.unload_departed();
    for (auto [batches, pending] : {std::pair(&found.loads, &pending_loads), {&found.unloads, &pending_unloads}})
    {
        while (!batches->empty())
            pending->push_back(batches->pop_front());
        merge_stream_batches(*pending);
    }
}

void c_world_sync::complete_load_batches(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    // The members of a batch appear together, unless there are so many or such large ones that the players would
    // wait for them, or for the physics step in which they all touch for the first time.
    constexpr uint32_t max_built_together = 32, max_size_built_together = 2 << 20, max_added_together = 256;
    constexpr uint64_t max_build_time = 80'000'000; // nanoseconds of CPU time per update
    const auto has_time = [start = get_thread_time_nanoseconds()]
    { return get_thread_time_nanoseconds() - start < max_build_time; };
    for (std::unique_ptr<c_stream_batch>& batch : c_stream_batch_list(std::move(pending_loads)))
    {
        if (!has_time() || scene.tiles->is_any_tile_loading(batch->bounds) || !is_read(scene, *batch) ||
            is_waiting_for_ground(scene, *batch))
        {
            pending_loads.push_back(std::move(batch));
            continue;
        }
        raise_buried_vehicles(scene, *batch);
        raise_buried_objects(scene, *batch, network);
        const bool is_heap = batch->objects.size() > max_added_together;
        const auto add_objects = [&]
        {
            while (!batch->objects.empty() && (!is_heap || has_time()))
            {
                c_pseudo_object* const object = scene.dynamics->find_object(batch->objects.pop_front());
                if (!object)
                    continue;
                scene.add_live_object(network, *object);
                scene.scripts->queue_notification({c_script_load_notification::e_kind::object_loaded, object->id});
            }
        };
        if (!is_heap)
            add_objects();
        const bool is_crowd =
            batch->vehicles.size() > max_built_together || get_total_size(scene, *batch) > max_size_built_together;
        if (is_crowd)
            put_lowest_first(scene, *batch);
        for (uint32_t built = 0; !batch->vehicles.empty() && (!is_crowd || (built < max_built_together && has_time()));
             ++built)
        {
            c_vehicle_record* const record = scene.vehicles->find_record(batch->vehicles.pop_front());
            if (record && record->entry)
                complete_vehicle_load(scene, files, network, *record);
        }
        if (batch->vehicles.empty())
            add_objects();
        if (batch->size() != 0)
            pending_loads.push_back(std::move(batch));
    }
}

void c_world_sync::await_surroundings(uint16_t peer_id)
{
    if (std::ranges::find(arrivals, peer_id) != arrivals.end())
        return;
    arrivals.push_back(peer_id);
    scan_countdown = 1; // search in the next update, which knows the position that the player has just reported
}

void c_world_sync::admit_arrivals(mm_network_api& network)
{
    if (scan_countdown == 0) // the next update searches and may find more to load
        return;
    constexpr double reach = 24; // meters; vehicles within it may surround the player
    const auto is_near = [](const mm_vec3d& position, const mm_aabb& bounds)
    {
        const mm_vec3d nearest = vec3d_min(vec3d_max(position, bounds.min), bounds.max);
        return vec3d_distance(position, nearest) < reach;
    };
    std::erase_if(arrivals,
                  [&](uint16_t peer_id)
                  {
                      mm_network_peer* const peer = network.find_joined_peer(peer_id);
                      if (peer && std::ranges::any_of(pending_loads, [&](const std::unique_ptr<c_stream_batch>& batch)
                                                      { return is_near(peer->sync_position, batch->bounds); }))
                          return false;
                      if (peer)
                          peer->waiting_to_spawn = true;
                      return true;
                  });
}

void c_world_sync::complete_unload_batches(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    while (!pending_unloads.empty())
    {
        const std::unique_ptr<c_stream_batch> batch = pending_unloads.pop_front();
        for (const uint32_t id : batch->objects)
        {
            c_pseudo_object* const object = scene.dynamics->find_object(id);
            if (!object)
                continue;
            network.send_to_remote_peers<c_server_to_client_event_remove_object>(id);
            object->destroy_scene_objects(scene);
            object->state = e_pseudo_object_state::dormant;
            scene.scripts->queue_notification({c_script_load_notification::e_kind::object_unloaded, id});
            if (object->is_discard)
            {
                object->mark_for_removal();
                purge_pending = true;
            }
            else
                scene.dynamics->register_object(*object);
        }
        for_each_vehicle(scene, *batch,
                         [&](c_vehicle_record& record) { unload_vehicle(scene, files, network, record); });
    }
}

void c_world_sync::sync_map_zones(c_scene& scene, mm_network_api& network)
{
    map_sync_counter = (map_sync_counter + 1) % updates_per_map_sync;
    if (map_sync_counter != 0)
        return;
    const auto is_shown = [&](uint32_t index)
    { return index < scene.cargo.size() && scene.cargo[index]->show_zone_on_map; };

    for (const auto& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (!events)
            continue;
        // Removing a zone shifts the later indices, so the peer may know an index that no longer exists.
        for (uint32_t i = peer->map_zones.size(); i-- > 0;)
        {
            const uint32_t index = peer->map_zones[i].zone_index;
            if (is_shown(index))
                continue;
            send_record<c_server_to_client_event_remove_map_addon_zone>(*events, static_cast<int32_t>(index));
            peer->map_zones.remove_at(i);
        }

        uint32_t place = 0; // in the peer's list, which is nearly always in the order of the zones
        for (uint32_t index = 0; index < scene.cargo.size(); ++index)
        {
            if (!is_shown(index))
                continue;
            const c_addon_spawned_component& zone = *scene.cargo[index];
            const mm_vec3d position = zone.get_world_transform(*scene.dynamics, *scene.vehicles).columns[3].xyz;
            const int32_t map_type = zone.has_tag("type=cargo_terminal") ? 2 : zone.has_tag("hospital") ? 1 : 0;
            const auto is_this = [&](const c_peer_map_zone& own) { return own.zone_index == index; };
            const auto next = peer->map_zones.begin() + std::min(place++, peer->map_zones.size());
            const auto known = next != peer->map_zones.end() && is_this(*next)
                                   ? next
                                   : std::find_if(peer->map_zones.begin(), peer->map_zones.end(), is_this);
            const bool is_known = known != peer->map_zones.end();
            if (is_known && known->position == position && known->name == zone.display_name)
                continue;
            send_record<c_server_to_client_event_update_map_addon_zone>(*events, position, zone.display_name,
                                                                        static_cast<int32_t>(index), map_type);
            if (is_known)
                *known = {index, zone.display_name, position};
            else
                peer->add_map_addon_zone({index, zone.display_name, position});
        }
    }
}

void c_world_sync::sync_map_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    uint32_t shown_count = 0;
    for (uint32_t i = 0; i < scene.vehicles->records.size();)
    {
        c_vehicle_record& vehicle = *scene.vehicles->records[i];
        // It was still loaded when the server stopped, and the players that it waited for have left.
        if (vehicle.is_discard && !vehicle.entry && !vehicle.is_unreadable)
            despawn_vehicle(scene, vehicle, c_playlist_script_host::no_peer);
        // A running save still lists the vehicle and needs its files.
        if (vehicle.remove_requested && !vehicle.entry && !scene.local_vehicles->is_being_saved)
        {
            purge_vehicle(scene, files, network, i);
            continue;
        }
        if (vehicle.on_map)
            sync_map_vehicle(vehicle, shown_count++, network);
        ++i;
    }

    // A script may hide a vehicle that players already have on their maps.
    const auto knows_hidden = [&](const std::unique_ptr<mm_network_peer>& peer)
    { return peer->map_vehicles.size() > shown_count && peer->get_events(); };
    if (std::ranges::any_of(network.peers, knows_hidden))
        for (const std::unique_ptr<c_vehicle_record>& vehicle : scene.vehicles->records)
            if (!vehicle->on_map)
                remove_from_maps(vehicle->id, network);
}

void c_world_sync::sync_map_vehicle(const c_vehicle_record& vehicle, uint32_t index, mm_network_api& network)
{
    const mm_vec3d& position = vehicle.get_position();
    const mm_quat rotation = quat_from_mat4d(vehicle.transform);
    for (const auto& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (!events)
            continue;
        // Peers list the vehicles in the order of their records, which saves the search.
        mm_ring_queue<uint32_t>& listed = peer->map_vehicles;
        const bool is_in_order = index < listed.size() && listed[index] == vehicle.id;
        if (!is_in_order && !peer->has_map_vehicle(vehicle.id))
        {
            const uint8_t map_type = vehicle.is_mission ? 2 : 1;
            send_record<c_server_to_client_event_add_map_vehicle>(*events, vehicle.id, position, rotation, map_type,
                                                                  vehicle.is_editable && vehicle.has_workbench());
            using name_event = c_server_to_client_event_set_vehicle_tooltip;
            if (const mm_string name = vehicle.get_display_name(); !name.empty())
                send_record<name_event>(*events, vehicle.id | name_event::map_name_flag, name);
            listed.push_back(vehicle.id);
        }
        else if (vehicle.id % updates_per_map_sync == map_sync_counter) // all at once would hold up a narrow line
            send_record<c_server_to_client_event_update_map_vehicle>(*events, vehicle.id, position, rotation);
        if (!is_in_order && index < listed.size()) // a vehicle that a script hid and shows again was appended
            std::swap(listed[index], *std::find(listed.begin(), listed.end(), vehicle.id));
    }
}

void c_world_sync::discard_drill_rods(c_scene& scene, uint32_t vehicle_id)
{
    for (const mm_shared_ptr<c_env_drill_rod>& rod : scene.env_data->drill_rods)
    {
        const bool is_held =
            rod && std::any_of(rod->vehicle_constraints.begin(), rod->vehicle_constraints.end(),
                               [&](const c_env_vehicle_constraint& held) { return held.vehicle_id == vehicle_id; });
        c_pseudo_object* const object = is_held ? scene.dynamics->find_object(rod->pseudo_id) : nullptr;
        if (!object)
            continue;
        object->mark_for_removal();
        object->mark_discarded();
        purge_pending = true;
    }
}

void c_world_sync::purge_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, uint32_t index)
{
    const uint32_t id = scene.vehicles->records[index]->id;
    detach_all_from({c_detach_target::vehicle, id}, e_removal::permanent, *scene.dynamics, *scene.physics);
    request_purge(); // of its fires
    discard_drill_rods(scene, id);
    scene.ropes->destroy_vehicle_ropes(*scene.physics, id);
    remove_from_maps(id, network);
    for (uint32_t i = scene.cargo.size(); i-- > 0;)
    {
        if (scene.cargo[i]->vehicle_parent_id == id)
            scene.cargo.remove_at(i);
    }
    delete_vehicle_files_later(scene, files, id);
    scene.local_vehicles->unwritten.erase(id);
    scene.vehicles->records.remove_at(index);
}

// What has been dropped lasts for minutes while players are near, but for a day while nobody is, so that its owner can
// return for it. If too much lies around in the world, what those with the most have dropped lasts no longer there than
// elsewhere.
void c_world_sync::age_stored_objects(const c_scene& scene, const mm_network_api& network)
{
    constexpr uint32_t period = 144;          // ticks, which count as one: ten minutes become a day
    constexpr uint32_t max_long_lived = 1000; // objects
    constexpr uint32_t max_removed = 128;     // at once, because each one takes some microseconds
    if (network.network_tick % period != 0)
        return;
    std::vector<c_pseudo_object*> forgotten;
    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
        if (object->lifespan != 0 && object->state == e_pseudo_object_state::dormant &&
            !object->is_marked_for_removal())
            forgotten.push_back(object.get());
    const std::set<uint64_t> excess_owners = find_excess_owners(forgotten, max_long_lived);
    uint32_t expired = 0;
    for (c_pseudo_object* const object : forgotten)
    {
        const uint32_t age = excess_owners.contains(object->get_creator_key()) ? period : 1;
        object->time_alive += min(age, UINT32_MAX - object->time_alive);
        if (object->time_alive <= object->lifespan || ++expired > max_removed)
            continue;
        if (is_aboard_stored_vehicle(scene, *object))
            object->time_alive = 0; // it awaits the vehicle's owner, and its time starts again
        else
        {
            object->mark_for_removal();
            purge_pending = true;
        }
    }
}

void c_world_sync::remove_marked_objects(c_scene& scene, mm_network_api& network)
{
    c_pseudo_object_table& dynamics = *scene.dynamics;
    for (uint32_t i = 0; i < dynamics.live_objects.size();)
    {
        c_pseudo_object& object = *dynamics.live_objects[i];
        if (!object.is_marked_for_removal())
        {
            ++i;
            continue;
        }
        object.destroy_scene_objects(scene);
        dynamics.live_objects.remove_at(i);
        object.state = e_pseudo_object_state::dormant;
        network.send_to_remote_peers<c_server_to_client_event_remove_object>(object.id);
        purge_pending = true;
    }

    if (!std::exchange(purge_pending, false))
        return;
    for (uint32_t i = dynamics.objects.size(); i-- > 0;)
    {
        const c_pseudo_object& object = *dynamics.objects[i];
        const bool is_dormant = object.state == e_pseudo_object_state::dormant;
        if (!object.is_marked_for_removal() && !(is_dormant && object.is_discard))
            continue;
        scene.remove_pseudo_object(network, object);
    }
}
