#include "scene/streaming/vehicle_streaming.h"

#include <cstdio>

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "logic/lua/script_account.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/player_text.h"
#include "scene/occupants.h"
#include "scene/save/save_task.h"
#include "scene/scene.h"
#include "scene/streaming/first_spawn_fill.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/vehicle_warnings.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/component_resources.h"

namespace
{
// Returns the function that fetches the vehicle's files on the loading thread.
c_vehicle_local_container::file_reader make_file_reader(const c_scene& scene, mm_file_system& files,
                                                        const c_vehicle_record& record)
{
    const auto found = scene.local_vehicles->unwritten.find(record.id);
    const auto snapshot = found != scene.local_vehicles->unwritten.end() ? found->second : nullptr;
    return [snapshot, &files, id = record.id, has_state = !record.is_first_spawn](mm_buffer& vehicle_file,
                                                                                  mm_string& state_file)
    {
        mm_string text;
        if (snapshot)
            text = snapshot->get_design_text();
        else if (!files.read_user_text_file_bin(get_vehicle_file_path(id), text))
            return false;
        vehicle_file = mm_buffer(text.data(), text.length());
        bool is_missing = false; // then the vehicle starts as built
        if (has_state && snapshot)
            state_file = snapshot->get_state_text();
        else if (has_state && !files.read_user_text_file(get_vehicle_state_file_path(id), state_file, &is_missing) &&
                 !is_missing)
            log_line("The state file of vehicle %u can't be read. The vehicle starts without it.", id);
        return true;
    };
}

// Returns why a text can't be loaded as a vehicle, or an empty string.
std::string find_vehicle_mistake(const mm_string& text, c_vehicle_component_definition_library& definitions)
{
    c_scene_vehicle vehicle({});
    if (!vehicle.read({.library = &definitions, .flags = 1 << c_vehicle_serialize_context::design},
                      mm_buffer(text.data(), text.length()), e_archive_format::xml))
    {
        const std::string mistake = find_xml_mistake(text);
        return mistake.empty() ? "is too large" : "isn't XML (" + mistake + ")";
    }
    if (definitions.definitions.empty()) // like saved vehicles, it waits until the installation is repaired
        return "";
    vehicle.drop_invalid_parts();
    if (vehicle.bodies.empty())
        return "has no components, or only unknown ones";
    return can_be_sent(vehicle, text, definitions) ? "" : "is too large to be sent to players";
}

// Makes a file the design of a new vehicle. Returns why that fails, or an empty string.
std::string copy_vehicle_file(mm_file_system& files, const mm_string& path, mm_file_root store, uint32_t vehicle_id,
                              c_vehicle_component_definition_library& definitions)
{
    mm_string text;
    const bool is_read = store == mm_file_root::user ? files.read_user_text_file_bin(path, text)
                                                     : !files.read_text_file(store, path, text);
    if (!is_read || text.empty())
        return "is empty or can't be read";
    const std::string mistake = find_vehicle_mistake(text, definitions);
    return mistake.empty() && !files.write_user_text_file_bin(get_vehicle_file_path(vehicle_id), text)
               ? "can't be copied"
               : mistake;
}

// The streaming thread also writes the saves, so the files are written in the order of their snapshots.
void write_unloaded_vehicle(c_scene& scene, mm_file_system& files, std::shared_ptr<const c_vehicle_snapshot> snapshot)
{
    const uint32_t id = snapshot->vehicle_id;
    const auto is_written = std::make_shared<bool>();
    scene.local_vehicles->unwritten[id] = snapshot;
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread, [snapshot, is_written, &files] { *is_written = snapshot->write_files(files); },
        [snapshot, is_written, id, &scene, &files]
        {
            auto& unwritten = scene.local_vehicles->unwritten;
            if (!scene.vehicles->find_record(id)) // it was deleted meanwhile
                delete_vehicle_files_later(scene, files, id);
            else if (!*is_written)
                log_line("The files of vehicle %u can't be written. It is kept in memory.", id);
            else if (const auto found = unwritten.find(id); found != unwritten.end() && found->second == snapshot)
                unwritten.erase(found);
        });
}

void remove(c_scene& scene, mm_network_api& network, c_vehicle_record& record)
{
    unseat_occupants(scene, record.id, e_removal::temporary);
    withdraw_vehicle(scene, record.id, network);
    scene.local_vehicles->remove_entry(record.id, *scene.dynamics, *scene.physics);
    record.entry = nullptr;
}

// A script may have moved the vehicle's record while it was unloaded. It is built where it was saved, so that the final
// set_transform also moves the physics objects whose state isn't saved.
void read_saved_transform(mm_archive& state, c_scene_vehicle& vehicle)
{
    if (!state.begin_object("vehicle_state"))
        return;
    state.serialize("transform", vehicle.transform);
    vehicle.transform = make_rigid_transform(vehicle.transform);
    state.end_object();
}

void log_misfits(const c_scene_vehicle& vehicle)
{
    mm_string names;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const auto* const list : {&body->changed_components, &body->rejected_components})
            for (const component_with_count& entry : list->entries)
                names += (names.empty() ? ": " : ", ") + entry.name;
    log_line("Vehicle %u has components that are no longer defined or no longer fit%s. Its files are kept as they are.",
             vehicle.vehicle_id, names.c_str());
}

// On the thread that writes the vehicle's next state.
void keep_damaged_state(c_scene& scene, mm_file_system& files, uint32_t vehicle_id)
{
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread,
        [&files, vehicle_id]
        {
            set_damaged_file_aside(
                files, get_vehicle_state_file_path(vehicle_id),
                mm_string::from_int(static_cast<int32_t>(vehicle_id), "Vehicle %u starts as it was built."));
        },
        [] {});
}

void put_into_world(c_scene& scene, mm_network_api& network, c_vehicle_record& record)
{
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    const bool is_first_spawn = record.is_first_spawn;
    const bool starts_at_rest = std::exchange(record.starts_at_rest, false);
    if (record.entry->saved_state && !is_first_spawn)
        read_saved_transform(*record.entry->saved_state, vehicle);
    scene.local_vehicles->make_ready(*record.entry, get_vehicle_build_services(scene, network), is_first_spawn);
    const bool was_incomplete = vehicle.is_incomplete;
    if (was_incomplete)
        log_misfits(vehicle);
    record.is_first_spawn &= vehicle.is_incomplete; // an incomplete vehicle spawns again once its definitions are back
    record.file_size = vehicle.source_size;
    scene.local_vehicles->unwritten.erase(record.id);
    if (is_first_spawn && !vehicle.is_incomplete)
        apply_first_spawn_fill(scene, network, record);
    if (is_first_spawn)
        return;
    if (const std::unique_ptr<mm_archive> state = std::move(record.entry->saved_state))
    {
        vehicle.serialize_state_file(*state, *scene.physics);
        if (vehicle.is_incomplete && !was_incomplete) // a definition has another type than when the state was saved
            log_misfits(vehicle);
    }
    else
        vehicle.read_back(*scene.physics);
    if (starts_at_rest)
        vehicle.stop(*scene.physics);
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

std::shared_ptr<const c_vehicle_snapshot> take_vehicle_snapshot(const c_scene& scene, c_scene_vehicle& vehicle)
{
    return std::make_shared<const c_vehicle_snapshot>(vehicle, world_vehicle_file_flags, scene.physics.get());
}

void despawn_vehicle(c_scene& scene, c_vehicle_record& record, uint16_t peer_id)
{
    if (std::exchange(record.remove_requested, true))
        return;
    unseat_occupants(scene, record.id, e_removal::permanent);
    scene.scripts->deliver_vehicle_notifications(record.id);
    scene.scripts->call_on_vehicle_despawn(record.id, peer_id);
}

c_vehicle_record* load_vehicle_file(c_scene& scene, mm_file_system& files, const mm_string& path,
                                    const mm_mat4d& transform, mm_file_root store)
{
    const bool exists = store == mm_file_root::user
                            ? files.user_file_exists(path + ".bin") || files.user_file_exists(path)
                            : !files.is_file_missing(store, path);
    if (!exists)
        return nullptr;
    c_vehicle_record& record = scene.vehicles->add_record(transform);
    record.source_path = path;
    const auto mistake = std::make_shared<std::string>();
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread,
        [&files, path, store, id = record.id, mistake, &definitions = *scene.tech_tree]
        { *mistake = copy_vehicle_file(files, path, store, id, definitions); },
        [&scene, path, id = record.id, mistake]
        {
            if (mistake->empty())
                return;
            scene.missions_global->note_vehicle_mistake(path, *mistake);
            if (c_vehicle_record* const added = scene.vehicles->find_record(id))
                despawn_vehicle(scene, *added, c_playlist_script_host::no_peer);
        });
    return &record;
}

void delete_vehicle_files_later(const c_scene& scene, mm_file_system& files, uint32_t vehicle_id)
{
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread, [&files, vehicle_id] { delete_vehicle_files(files, vehicle_id); }, [] {});
}

void dismantle_unloaded_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network,
                                const c_vehicle_record& record, uint16_t peer_id)
{
    const auto price = std::make_shared<int64_t>();
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread,
        [read = make_file_reader(scene, files, record), id = record.id, price, &definitions = *scene.tech_tree]
        {
            mm_buffer design;
            mm_string state;
            c_scene_vehicle vehicle({});
            if (!read(design, state) ||
                !vehicle.read({.library = &definitions, .flags = 1 << c_vehicle_serialize_context::design}, design,
                              e_archive_format::xml))
                return log_line("The file of vehicle %u can't be read, so its price isn't refunded.", id);
            vehicle.drop_invalid_parts();
            *price = c_vehicle_bill(vehicle).get_price();
        },
        [&scene, &network, id = record.id, price, peer_id]
        {
            c_vehicle_record* const found = scene.vehicles->find_record(id);
            if (!found || found->remove_requested)
                return;
            c_game_data& game_data = *scene.game_data;
            if (!found->is_free && !get_game_mode_settings().infinite_money)
                game_data.refund(found->spawner_account, *price);
            network.send_to_remote_peers<c_server_to_client_event_set_currency>(game_data.currency,
                                                                                game_data.research_points);
            despawn_vehicle(scene, *found, peer_id);
        });
}

void start_as_new(c_scene& scene, mm_file_system& files, c_vehicle_record& record)
{
    if (record.entry)
        record.entry->remove_requested = true;
    // Only its state file has what an unloaded vehicle holds.
    record.is_awaiting_reset =
        !record.is_first_spawn && !(record.entry && record.entry->state == e_vehicle_entry_state::ready);
    if (record.is_awaiting_reset)
        return;
    refund_first_spawn_fill(scene, record);
    record.is_first_spawn = true;
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread,
        [&files, id = record.id] { files.delete_user_path(get_vehicle_state_file_path(id), false); }, [] {});
}

bool start_vehicle_load(c_scene& scene, mm_file_system& files, c_vehicle_record& record)
{
    const mm_string path = get_vehicle_file_path(record.id);
    if (!scene.local_vehicles->unwritten.contains(record.id) && !files.user_file_exists(path + ".bin") &&
        !files.user_file_exists(path))
        return false;
    c_vehicle_local_container_entry& entry = scene.local_vehicles->add_entry(record.id, record.transform);
    entry.edit_grid_id = record.edit_grid_id;
    entry.edit_grid_position = record.edit_grid_position;
    entry.custom_tooltip = record.custom_tooltip;
    entry.map_mode = !record.on_map      ? e_vehicle_map_mode::hidden
                     : record.is_mission ? e_vehicle_map_mode::mission
                                         : e_vehicle_map_mode::shown;
    entry.is_render_vehicle = record.is_render_vehicle;
    entry.is_first_spawn = record.is_first_spawn;
    entry.is_reset = record.is_reset;
    entry.vehicle->is_editable = record.is_editable;
    entry.vehicle->fills_on_spawn = record.is_first_spawn;
    entry.vehicle->is_new_design = record.is_first_spawn && !record.is_reset && record.file_size == 0;
    entry.vehicle->charges_on_spawn = record.player_created;
    entry.vehicle->has_workbench = record.has_workbench();
    entry.vehicle->force_static = record.is_static;
    entry.vehicle->script_account = std::make_shared<c_script_account>(record.spawner_account);
    entry.vehicle->owner_number = scene.local_vehicles->get_owner_number(record.spawner_account);
    entry.vehicle->is_switched_off = record.is_switched_off;
    if (record.is_switched_off) // for those who wonder later
        entry.custom_tooltip = "Switched off, because it slowed the game down. Return it to a workbench.";
    entry.vehicle->is_invulnerable = record.is_invulnerable;
    record.entry = &entry;
    scene.local_vehicles->queue_load(entry, make_file_reader(scene, files, record), *scene.tech_tree);
    return true;
}

void complete_vehicle_load(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record)
{
    c_vehicle_local_container_entry& entry = *record.entry;
    if (entry.vehicle->load_failed)
    {
        if (entry.is_too_large)
            log_line("%s is too large to be sent to players, so it is left out. Its file is kept: \"%s\".",
                     record.describe_for_log(network).c_str(), get_saved_vehicle_file_name(files, record.id).c_str());
        else
            log_line("The file of vehicle %u can't be read: \"%s\". It is kept, and the vehicle left out. A backup may "
                     "have a whole file. Its source: %s",
                     record.id, get_saved_vehicle_file_name(files, record.id).c_str(),
                     quote_player_text(record.source_path.view()).c_str());
        record.is_unreadable = true;
        if (!record.remove_requested)
            scene.scripts->queue_notification(
                {c_script_load_notification::e_kind::vehicle_despawned, record.id, c_playlist_script_host::no_peer});
    }
    if (record.is_unreadable || record.remove_requested || entry.remove_requested)
        return remove(scene, network, record);
    if (entry.is_state_damaged)
        keep_damaged_state(scene, files, record.id);
    put_into_world(scene, network, record);
    if (record.is_awaiting_reset)
    {
        start_as_new(scene, files, record);
        return remove(scene, network, record);
    }
    scene.scripts->queue_notification({c_script_load_notification::e_kind::vehicle_loaded, record.id});
    warn_about_loaded_vehicle(network, record);
    for (mm_network_peer* const peer : network.joined_peers)
        announce_vehicle(entry, *peer);
    network.send_to_remote_peers<c_server_to_client_event_set_currency>(scene.game_data->currency,
                                                                        scene.game_data->research_points);
    entry.sent_design->tick = network.network_tick;
    if (entry.vehicle->is_burning()) // the design that was printed while loading has no fire
        entry.sent_design->compressed.free();
    entry.is_first_spawn = false; // players who join later must not treat it as a first spawn
}

void unload_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record)
{
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    if (!record.is_discard && !record.is_first_spawn && vehicle.can_be_stored())
        write_unloaded_vehicle(scene, files, take_vehicle_snapshot(scene, vehicle));
    remove(scene, network, record);
    scene.scripts->queue_notification({c_script_load_notification::e_kind::vehicle_unloaded, record.id});
    if (record.is_discard)
        despawn_vehicle(scene, record, c_playlist_script_host::no_peer);
}

void serve_vehicle_requests(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    for (uint32_t i = 0; i < scene.vehicles->records.size(); ++i) // scripts may add vehicles during the loop
    {
        c_vehicle_record* const record = scene.vehicles->records[i].get();
        if (!record->entry || record->entry->state != e_vehicle_entry_state::ready)
            continue;
        if (record->remove_requested)
            remove(scene, network, *record);
        else if (record->entry->remove_requested && !scene.local_vehicles->is_being_saved)
            unload_vehicle(scene, files, network, *record);
    }
}
