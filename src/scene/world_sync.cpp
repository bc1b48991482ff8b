#include "scene/world_sync.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/archive.h"
#include "foundation/file_system.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/vehicle_streaming.h"
#include "scripting/addon_spawned_component.h"
#include "scripting/script_host.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/letting_go.h"
#include "world_objects/pseudo_object_live.h"
#include "world_objects/pseudo_object_table.h"

namespace
{

constexpr record_sender<c_server_to_client_event_add_map_vehicle> queue_add_map_vehicle;
constexpr record_sender<c_server_to_client_event_update_map_vehicle> queue_update_map_vehicle;
constexpr record_sender<c_server_to_client_event_remove_map_vehicle> queue_remove_map_vehicle;
constexpr record_sender<c_server_to_client_event_update_map_addon_zone> queue_update_map_addon_zone;
constexpr record_sender<c_server_to_client_event_remove_map_addon_zone> queue_remove_map_addon_zone;

constexpr float square(float x)
{
    return x * x;
}

bool overlap(const mm_aabb& a, const mm_aabb& b)
{
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

mm_aabb grow(const mm_aabb& box, double margin)
{
    const mm_vec3d extent = {margin, margin, margin};
    return {box.min - extent, box.max + extent};
}

mm_aabb join(const mm_aabb& a, const mm_aabb& b)
{
    return {vec3d_min(a.min, b.min), vec3d_max(a.max, b.max)};
}

template <class function> void for_each_sleepless_vehicle(const c_scene& scene, function visit)
{
    for (const auto& entry : scene.local_vehicles->entries)
    {
        if (entry->is_no_sleep && entry->is_ready())
            visit(entry->vehicle->transform.columns[3].xyz);
    }
}

// Whoever plays here loads the world around his position, as does a vehicle that never sleeps.
template <class function> void for_each_loader(const c_scene& scene, const mm_network_api& network, function visit)
{
    for (const auto& peer : network.peers)
    {
        if (peer->peer_id != 0 && peer->character)
            visit(peer->sync_position);
    }
    for_each_sleepless_vehicle(scene, visit);
}

bool is_in_world(const c_vehicle_record& vehicle)
{
    return vehicle.entry && vehicle.entry->state == e_vehicle_entry_state::ready;
}

bool is_on_its_way(const c_vehicle_record* vehicle)
{
    return vehicle && vehicle->entry && !is_in_world(*vehicle);
}

bool touches_loaded_vehicle(const c_scene& scene, const c_pseudo_object& object)
{
    const mm_aabb box = grow(object.get_world_bounds(), c_stream_batch::margin);
    return std::any_of(scene.vehicles->records.begin(), scene.vehicles->records.end(),
                       [&](const auto& vehicle)
                       { return is_in_world(*vehicle) && overlap(vehicle->get_world_bounds(), box); });
}

// Without them the batch's objects would fall through their decks.
void load_touched_vehicles(c_scene& scene, mm_file_system& files, const mm_network_api& network, c_stream_batch& batch)
{
    for (const std::unique_ptr<c_vehicle_record>& vehicle : scene.vehicles->records)
    {
        if (is_in_world(*vehicle) || !overlap(vehicle->get_world_bounds(), batch.bounds) ||
            std::find(batch.vehicles.begin(), batch.vehicles.end(), vehicle->id) != batch.vehicles.end())
            continue;
        load_streamed_vehicle(scene, files, *vehicle,
                              get_nearest_loader_distance_sq(scene, network, vehicle->get_position()));
        batch.add_vehicle_record(*vehicle);
    }
}

// A player's own character is there as long as he is.
bool is_player_character(const c_pseudo_object& object)
{
    return object.type == e_dynamic_object_type::character && object.char_type == 0;
}

void take_from_live_list(c_pseudo_object_table& objects, c_pseudo_object& object)
{
    objects.live_objects.remove_value(&object);
    object.state = e_pseudo_object_state::deactivating;
}

} // namespace

float get_nearest_loader_distance_sq(const c_scene& scene, const mm_network_api& network, const mm_vec3d& position)
{
    double nearest = FLT_MAX;
    for_each_loader(scene, network,
                    [&](const mm_vec3d& loader)
                    { nearest = std::min(nearest, vec3d_distance_squared(loader, position)); });
    return static_cast<float>(nearest);
}

void c_stream_batch::add_object(const c_pseudo_object& object)
{
    objects.push_back(object.id);
    bounds = join(bounds, grow(object.get_world_bounds(), margin));
}

void c_stream_batch::add_vehicle_record(const c_vehicle_record& vehicle)
{
    vehicles.push_back(vehicle.id);
    bounds = join(bounds, grow(vehicle.get_world_bounds(), margin));
}

void c_world_sync::update(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    if (scan_countdown > 0)
        --scan_countdown;
    else
    {
        scan_countdown = 60;
        scan(scene, files, network);
    }

    complete_streamed_vehicles(scene, files, network);
    complete_load_batches(scene, network);
    complete_unload_batches(scene, network);
    sync_map_zones(scene, network);
    sync_map_vehicles(scene, files, network);
    remove_marked_objects(scene, network);
    sync_next_state(scene, network);
}

void c_world_sync::scan(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    // Each vehicle that comes or goes with this scan begins a batch.
    mm_ring_queue<std::pair<const c_vehicle_record*, bool>> had_entry;
    for (const std::unique_ptr<c_vehicle_record>& vehicle : scene.vehicles->records)
        had_entry.push_back({vehicle.get(), vehicle->entry != nullptr});
    find_streamed_vehicles(scene, files, network);
    batch_list loads, unloads;
    for (const auto& [vehicle, before] : had_entry)
    {
        if (before != (vehicle->entry != nullptr))
            (before ? unloads : loads).push_back(std::make_unique<c_stream_batch>())->add_vehicle_record(*vehicle);
    }

    find_stream_candidates(scene, network, loads, unloads);
    if (loads.empty() && unloads.empty())
        return;
    grow_stream_batches(scene, files, network, loads, unloads);
    for (auto [found, pending] : {std::pair(&loads, &pending_loads), std::pair(&unloads, &pending_unloads)})
    {
        while (!found->empty())
            pending->push_back(found->pop_front());
        merge_stream_batches(*pending);
    }
}

void c_world_sync::find_stream_candidates(c_scene& scene, const mm_network_api& network, batch_list& loads,
                                          batch_list& unloads)
{
    c_pseudo_object_table& dynamics = *scene.dynamics;
    const auto make_batch = [](batch_list& list, const c_pseudo_object& object)
    { list.push_back(std::make_unique<c_stream_batch>())->add_object(object); };

    const auto load_around = [&](const mm_vec3d& loader)
    {
        const mm_aabb area = grow({loader, loader}, load_radius);
        mm_ring_queue<c_pseudo_object*> found;
        dynamics.query_box(found, area.min, area.max);
        for (c_pseudo_object* object : found)
        {
            const double distance = vec3d_distance_squared(object->get_position(), loader);
            if (!(distance < square(load_radius)))
                continue;
            object->state = e_pseudo_object_state::activating;
            object->claim_distance = static_cast<float>(distance);
            dynamics.unregister_object(*object);
            make_batch(loads, *object);
        }
    };
    for_each_loader(scene, network, load_around);

    for (uint32_t i = 0; i < dynamics.live_objects.size();)
    {
        c_pseudo_object& object = *dynamics.live_objects[i];
        const float distance = get_nearest_loader_distance_sq(scene, network, object.get_position());
        const bool is_out_of_reach = (distance > square(keep_radius) && distance > 1.1f * object.claim_distance) ||
                                     distance > square(far_radius);
        if (is_player_character(object) || !is_out_of_reach || touches_loaded_vehicle(scene, object))
        {
            ++i;
            continue;
        }
        take_from_live_list(dynamics, object);
        make_batch(unloads, object);
    }
}

void c_world_sync::grow_stream_batches(c_scene& scene, mm_file_system& files, const mm_network_api& network,
                                       batch_list& loads, batch_list& unloads)
{
    c_pseudo_object_table& dynamics = *scene.dynamics;
    mm_ring_queue<mm_aabb> zones;
    for (const auto& peer : network.peers)
    {
        const mm_vec3d tile_centre = {peer->tile_x * 1000.0, 0, peer->tile_z * 1000.0};
        if (peer->peer_id != 0)
            zones.push_back(grow({tile_centre, tile_centre}, far_radius));
    }
    for_each_sleepless_vehicle(scene,
                               [&](const mm_vec3d& position) {
                                   zones.push_back(grow({position, position}, far_radius));
                               });

    for (const std::unique_ptr<c_stream_batch>& batch : loads)
    {
        for (uint32_t count = 0; count != batch->objects.size() + batch->vehicles.size();)
        {
            count = batch->objects.size() + batch->vehicles.size();
            load_touched_vehicles(scene, files, network, *batch);
            for (const mm_aabb& zone : zones)
            {
                mm_ring_queue<c_pseudo_object*> found;
                dynamics.query_box(found, zone.min, zone.max);
                for (c_pseudo_object* object : found)
                {
                    if (!overlap(object->get_world_bounds(), batch->bounds))
                        continue;
                    object->state = e_pseudo_object_state::activating;
                    object->claim_distance = get_nearest_loader_distance_sq(scene, network, object->get_position());
                    dynamics.unregister_object(*object);
                    batch->add_object(*object);
                }
            }
        }
    }

    for (const std::unique_ptr<c_stream_batch>& batch : unloads)
    {
        for (uint32_t count = UINT32_MAX; count != batch->objects.size();)
        {
            count = batch->objects.size();
            for (uint32_t i = 0; i < dynamics.live_objects.size();)
            {
                c_pseudo_object& object = *dynamics.live_objects[i];
                if (is_player_character(object) || !overlap(object.get_world_bounds(), batch->bounds))
                {
                    ++i;
                    continue;
                }
                take_from_live_list(dynamics, object);
                batch->add_object(object);
            }
        }
        keep_returned_objects(scene, network, *batch);
    }
    for (uint32_t i = unloads.size(); i-- > 0;)
    {
        if (unloads[i]->objects.empty())
            unloads.remove_at(i);
    }
}

// What a player is still near to goes back to the living, and from now on has to be left further behind.
void c_world_sync::keep_returned_objects(c_scene& scene, const mm_network_api& network, c_stream_batch& batch)
{
    bool is_anybody_near = false;
    const mm_aabb reach = grow(batch.bounds, load_radius);
    for_each_loader(scene, network,
                    [&](const mm_vec3d& loader) {
                        is_anybody_near |= overlap({loader, loader}, reach);
                    });
    for (uint32_t i = 0; is_anybody_near && i < batch.objects.size();)
    {
        c_pseudo_object& object = *scene.dynamics->find_object(batch.objects[i]);
        object.claim_distance =
            std::min(square(far_radius), 1.1f * get_nearest_loader_distance_sq(scene, network, object.get_position()));
        if (!(object.claim_distance < square(far_radius)))
        {
            ++i;
            continue;
        }
        object.state = e_pseudo_object_state::live;
        scene.dynamics->live_objects.push_back(&object);
        batch.objects.remove_at(i);
    }
}

void merge_stream_batches(mm_ring_queue<std::unique_ptr<c_stream_batch>>& batches)
{
    for (uint32_t i = 0; i < batches.size(); ++i)
    {
        for (uint32_t j = i + 1; j < batches.size();)
        {
            if (!overlap(batches[i]->bounds, batches[j]->bounds))
            {
                ++j;
                continue;
            }
            const std::unique_ptr<c_stream_batch> merged = batches.take_at(j);
            for (const uint32_t id : merged->objects)
                batches[i]->objects.push_back(id);
            for (const uint32_t id : merged->vehicles)
                batches[i]->vehicles.push_back(id);
            batches[i]->bounds = join(batches[i]->bounds, merged->bounds);
            j = i + 1; // it has grown
        }
    }
}

void c_world_sync::complete_load_batches(c_scene& scene, mm_network_api& network)
{
    const auto is_awaited = [&](uint32_t id) { return is_on_its_way(scene.vehicles->find_record(id)); };
    for (batch_list batches = std::move(pending_loads); !batches.empty();)
    {
        std::unique_ptr<c_stream_batch> batch = batches.pop_front();
        if (std::any_of(batch->vehicles.begin(), batch->vehicles.end(), is_awaited))
        {
            pending_loads.push_back(std::move(batch));
            continue;
        }
        for (const uint32_t id : batch->objects)
        {
            c_pseudo_object* const object = scene.dynamics->find_object(id);
            if (!object)
                continue;
            scene.add_live_object(network, *object);
            scene.scripts->queue_notification({c_script_load_notification::e_kind::object_loaded, id});
        }
    }
}

void c_world_sync::complete_unload_batches(c_scene& scene, mm_network_api& network)
{
    while (!pending_unloads.empty())
    {
        const std::unique_ptr<c_stream_batch> batch = pending_unloads.pop_front();
        for (const uint32_t id : batch->objects)
        {
            c_pseudo_object* const object = scene.dynamics->find_object(id);
            if (!object)
                continue;
            network.tell_remote_peers([&](c_event_list& events) { queue_event_remove_object(events, id); });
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
    }
}

void c_world_sync::sync_map_zones(c_scene& scene, mm_network_api& network)
{
    is_map_sync = ++map_sync_counter >= 60;
    if (!is_map_sync)
        return;
    map_sync_counter = 0;
    const auto is_shown = [&](uint32_t index)
    { return index < scene.cargo.size() && scene.cargo[index]->show_zone_on_map; };

    for (const auto& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (!events)
            continue;
        // Zones move down in the list when one before them goes, so the peer may know one that isn't there any more.
        for (uint32_t i = peer->map_zones.size(); i-- > 0;)
        {
            const uint32_t index = peer->map_zones[i].zone_index;
            if (is_shown(index))
                continue;
            queue_remove_map_addon_zone(*events, static_cast<int32_t>(index));
            peer->map_zones.remove_at(i);
        }

        for (uint32_t index = 0; index < scene.cargo.size(); ++index)
        {
            if (!is_shown(index))
                continue;
            const c_addon_spawned_component& zone = *scene.cargo[index];
            const mm_vec3d position = zone.get_world_transform(*scene.dynamics, *scene.vehicles).columns[3].xyz;
            const int32_t map_type = zone.has_tag("type=cargo_terminal") ? 2 : zone.has_tag("hospital") ? 1 : 0;
            const auto known = std::find_if(peer->map_zones.begin(), peer->map_zones.end(),
                                            [&](const c_peer_map_zone& own) { return own.zone_index == index; });
            const bool is_known = known != peer->map_zones.end();
            if (is_known && known->position == position && known->name == zone.display_name)
                continue;
            queue_update_map_addon_zone(*events, position, zone.display_name, static_cast<int32_t>(index), map_type);
            if (is_known)
                *known = {index, zone.display_name, position};
            else
                peer->add_map_addon_zone({index, zone.display_name, position});
        }
    }
}

void c_world_sync::sync_map_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    for (uint32_t i = 0; i < scene.vehicles->records.size();)
    {
        const c_vehicle_record& vehicle = *scene.vehicles->records[i];
        // A save that is being written still lists the vehicle, and needs its files.
        if (vehicle.remove_requested && !vehicle.entry && !scene.local_vehicles->is_being_saved)
        {
            purge_vehicle(scene, files, network, i);
            continue;
        }
        if (vehicle.on_map)
            sync_map_vehicle(vehicle, network);
        ++i;
    }
}

void c_world_sync::sync_map_vehicle(const c_vehicle_record& vehicle, mm_network_api& network)
{
    const mm_vec3d& position = vehicle.get_position();
    const mm_quat rotation = quat_from_mat4d(vehicle.transform);
    for (const auto& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (!events)
            continue;
        if (!peer->has_map_vehicle(vehicle.id))
        {
            const uint8_t map_type = vehicle.is_mission ? 2 : 1;
            queue_add_map_vehicle(*events, vehicle.id, position, rotation, map_type, vehicle.is_editable);
            peer->map_vehicles.push_back(vehicle.id);
        }
        else if (is_map_sync)
            queue_update_map_vehicle(*events, vehicle.id, position, rotation);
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
    let_go_of({c_held_thing::vehicle, id}, e_parting::for_good, *scene.dynamics, *scene.physics);
    discard_drill_rods(scene, id);
    for (const auto& peer : network.peers)
    {
        c_event_list* const events = peer->get_events();
        if (events && peer->map_vehicles.remove_value(id))
            queue_remove_map_vehicle(*events, id);
    }
    for (uint32_t i = scene.cargo.size(); i-- > 0;)
    {
        if (scene.cargo[i]->vehicle_parent_id == id)
            scene.cargo.remove_at(i);
    }
    const mm_string file = get_vehicle_file_path(id);
    for (const mm_string& path : {file, file + ".bin", get_vehicle_state_file_path(id)})
        files.delete_user_path(path, false);
    scene.vehicles->records.remove_at(index);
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
        take_from_live_list(dynamics, object);
        object.state = e_pseudo_object_state::dormant;
        network.tell_remote_peers([&](c_event_list& events) { queue_event_remove_object(events, object.id); });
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
