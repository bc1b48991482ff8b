#include "scene/streaming/vehicle_streaming.h"

#include <cstdio>

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/streaming/first_spawn_fill.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/vehicle_warnings.h"
#include "scripting/host/script_host.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/mesh/component_resources.h"

namespace
{
void serialize_state(const c_scene& scene, c_scene_vehicle& vehicle, mm_archive& archive)
{
    const c_vehicle_serialize_context context = {.library = scene.tech_tree.get(),
                                                 .physics_scene = scene.physics.get(),
                                                 .flags = 1 << c_vehicle_serialize_context::physics |
                                                          1 << c_vehicle_serialize_context::running};
    if (!archive.begin_object("vehicle_state"))
        return;
    vehicle.serialize_state(archive, context);
    archive.end_object();
}

void remove(c_scene& scene, mm_network_api& network, c_vehicle_record& record)
{
    withdraw_vehicle(record.id, network);
    scene.local_vehicles->remove_entry(record.id, *scene.dynamics, *scene.physics);
    record.entry = nullptr;
}

void put_into_world(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record)
{
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    const bool is_first_spawn = record.is_first_spawn;
    scene.local_vehicles->make_ready(*record.entry, get_vehicle_build_services(scene, network), is_first_spawn);
    if (vehicle.is_incomplete)
        log_line("Vehicle %u has components without a definition. Its files are kept as they are.", record.id);
    record.is_first_spawn &= vehicle.is_incomplete; // an incomplete vehicle spawns again once its definitions are back
    if (is_first_spawn && !vehicle.is_incomplete)
        apply_first_spawn_fill(scene, network, record);
    if (is_first_spawn || vehicle.bodies.empty())
        return;
    mm_string text;
    (void)files.read_user_text_file(get_vehicle_state_file_path(record.id), text); // without one it starts as built
    read_vehicle_state(scene, vehicle, text);
    // The record has the transform of the first body, not of the frame that the vehicle was built in.
    vehicle.set_transform(*scene.physics, record.transform);
}

} // namespace

c_vehicle_build_services get_vehicle_build_services(const c_scene& scene, mm_network_api& network)
{
    return {.physics = *scene.physics,
            .ocean = *scene.ocean,
            .weather = *scene.weather,
            .oil_spill = *scene.oil_spill,
            .clock = *scene.clock,
            .emitters = *scene.env_data,
            .particles = *scene.particles,

            .sounds = *scene.sound_bank,
            .positional_audio = *scene.positional_audio,

            .ropes = *scene.ropes,
            .projectiles = *scene.projectiles,
            .flares_and_lights = *scene.flares_and_lights,
            .objects = *scene.dynamics,

            .tiles = *scene.tiles,
            .minerals = *scene.mineral_manager,
            .track_graph = *scene.track_graph,
            .ladders = *scene.ladders,

            .game_data = *scene.game_data,
            .vehicles = *scene.local_vehicles,
            .ignition_requests = scene.local_vehicles->ignition_requests,
            .network = network,
            .machinery = *scene.machinery,
            .resources = scene.component_resources ? &scene.component_resources->manager : nullptr};
}

void read_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle, const mm_string& text)
{
    mm_archive archive(e_archive_format::xml, false);
    if (archive.load_text(text))
        serialize_state(scene, vehicle, archive);
    vehicle.rebuild_damage_meshes();
    vehicle.read_back(*scene.physics);
}

mm_string write_vehicle_file(c_scene_vehicle& vehicle)
{
    return vehicle.write_text(1 << c_vehicle_serialize_context::design | 1 << c_vehicle_serialize_context::running);
}

mm_string write_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle)
{
    mm_archive archive(e_archive_format::xml, true);
    serialize_state(scene, vehicle, archive);
    mm_string text;
    archive.get_output_text(text, false);
    return text;
}

bool start_vehicle_load(c_scene& scene, mm_file_system& files, c_vehicle_record& record)
{
    mm_string text;
    if (!files.read_user_text_file_bin(get_vehicle_file_path(record.id), text))
        return false;
    record.file_size = text.length();
    c_vehicle_local_container_entry& entry = scene.local_vehicles->add_entry(record.id, record.transform);
    entry.edit_grid_id = record.edit_grid_id;
    entry.edit_grid_position = record.edit_grid_position;
    entry.custom_tooltip = record.custom_tooltip;
    entry.map_mode = !record.on_map      ? e_vehicle_map_mode::hidden
                     : record.is_mission ? e_vehicle_map_mode::mission
                                         : e_vehicle_map_mode::shown;
    entry.is_render_vehicle = record.is_render_vehicle;
    entry.is_first_spawn = record.is_first_spawn;
    entry.is_editable = record.is_editable;
    entry.vehicle->fills_on_spawn = record.is_first_spawn;
    entry.vehicle->charges_on_spawn = record.player_created;
    entry.vehicle->force_static = record.is_static;
    entry.vehicle->is_invulnerable = record.is_invulnerable;
    record.entry = &entry;
    scene.local_vehicles->queue_load(entry, mm_buffer(text.c_str(), text.length()), *scene.tech_tree);
    return true;
}

void complete_vehicle_load(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record)
{
    c_vehicle_local_container_entry& entry = *record.entry;
    if (entry.vehicle->load_failed)
    {
        log_line("The file of vehicle %u can't be read. It is kept, and the vehicle left out.", record.id);
        record.is_unreadable = true;
    }
    if (record.is_unreadable || record.remove_requested || entry.remove_requested)
        return remove(scene, network, record);
    put_into_world(scene, files, network, record);
    scene.scripts->queue_notification({c_script_load_notification::e_kind::vehicle_loaded, record.id});
    warn_about_loaded_vehicle(network, record);
    for (mm_network_peer* const peer : network.joined_peers)
        announce_vehicle(entry, *peer);
    entry.is_first_spawn = false; // players who join later must not treat it as a first spawn
}

void unload_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record)
{
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    if (!record.is_discard && !record.is_first_spawn && vehicle.can_be_stored() &&
        !(files.write_user_text_file_bin(get_vehicle_file_path(record.id), write_vehicle_file(vehicle)) &&
          files.write_user_text_file(get_vehicle_state_file_path(record.id), write_vehicle_state(scene, vehicle))))
        return; // stays loaded until its state is on disk
    remove(scene, network, record);
    scene.scripts->queue_notification({c_script_load_notification::e_kind::vehicle_unloaded, record.id});
    if (record.is_discard && !std::exchange(record.remove_requested, true))
        scene.scripts->call_on_vehicle_despawn(record.id, c_playlist_script_host::no_peer);
}

void serve_vehicle_requests(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (!record->entry || record->entry->state != e_vehicle_entry_state::ready)
            continue;
        if (record->remove_requested)
            remove(scene, network, *record);
        else if (record->entry->remove_requested && !scene.local_vehicles->is_being_saved)
            unload_vehicle(scene, files, network, *record);
    }
}
