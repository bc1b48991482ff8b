#include "game/save/game_saver.h"

#include "environment/oil/scene_oil_spill.h"
#include "foundation/io/archive.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "foundation/threads/task_thread.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/machine/memory.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/late_addons.h"
#include "scene/save/save_task.h"
#include "scene/save/working_folder.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/machinery/flare_launcher.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/doors/door_dock.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

#include <cstring>

c_game_saver::c_game_saver(c_scene& world) : scene(world) {}

c_game_saver::~c_game_saver() = default;

// Every save is also written to the default folder, so that holds the loaded save or, after a crash, the one before it.
// If files of the loaded save are damaged or missing, it may have the only whole ones, so the next save must keep it.
static bool can_replace_default_save(mm_file_system& files, const mm_string& save_name, bool lacks_vehicles)
{
    const mm_string digest = get_scene_digest(files, default_save_name);
    if (digest.empty() || save_name == default_save_name)
        return !digest.empty();
    if (digest == get_scene_digest(files, save_name))
        return files.has_same_files(get_save_folder(default_save_name), get_save_folder(save_name));
    mm_string previous;
    return !lacks_vehicles && files.read_user_text_file(working_folder::previous_digest_file, previous) &&
           digest == previous;
}

// A save copies the files of vehicles that are being removed, but not their records.
static void delete_files_of_removed_vehicles(mm_file_system& files, const c_vehicle_record_list& vehicles)
{
    mm_ring_queue<c_file_directory_entry> entries;
    list_user_directory(files, entries, "", false, false, mm_string("working_server/vehicles/").to_wstring());
    for (const c_file_directory_entry& entry : entries)
    {
        const std::string_view path = entry.file_path.view();
        const std::string_view name = path.substr(path.rfind('/') + 1);
        uint32_t id = 0; // stays 0 without a number
        std::from_chars(name.data(), name.data() + name.size(), id);
        if (id != 0 && !vehicles.find_record(id))
            delete_vehicle_files(files, id);
    }
}

static bool is_vehicle_state_damaged(mm_file_system& files, const mm_string& path)
{
    mm_string text;
    mm_archive archive(e_archive_format::xml, false);
    return files.read_user_text_file(path, text) &&
           (!archive.load_text(text) || !archive.begin_object("vehicle_state"));
}

// Logs what would otherwise be noticed only by the players who look for it, perhaps when the last backup with the whole
// file is gone. Returns how many vehicles are affected.
static uint32_t report_lost_files(mm_file_system& files, const c_scene& scene)
{
    uint32_t affected = 0;
    for (const auto& instance : scene.scripts->scripts)
        if (!instance->has_no_savedata && !files.user_file_exists(instance->get_savedata_path()))
            log_line("The save has no data of the addon \"%s\", which starts without them. A backup may have them.",
                     instance->path.c_str());
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        const mm_string design = get_vehicle_file_path(record->id), state = get_vehicle_state_file_path(record->id);
        mm_string text;
        if (!files.user_file_exists(design + ".bin") && !files.user_file_exists(design))
            log_line("The save lacks the file of vehicle %u, which is left out. A backup may have it.", record->id);
        else if (!files.read_user_text_file_bin(design, text))
            log_line(
                "The file \"%s\" is damaged, so vehicle %u is left out. To get it back, stop the server and copy the "
                "file from a backup to the save's folder.",
                get_saved_vehicle_file_name(files, record->id).c_str(), record->id);
        else if (!record->is_first_spawn && !files.user_file_exists(state))
            log_line("The save lacks the state of vehicle %u, which starts as it was built. A backup may have it.",
                     record->id);
        else if (!record->is_first_spawn && is_vehicle_state_damaged(files, state))
            set_damaged_file_aside(
                files, state,
                mm_string::from_int(static_cast<int32_t>(record->id), "Vehicle %u starts as it was built."));
        else
            continue;
        ++affected;
    }
    return affected;
}

bool c_game_saver::load_world(mm_file_system& files, c_application_data& application_data)
{
    if (!g_is_server) // a client may share its folder with a running server
        return false;
    files.delete_user_directory(working_folder::path);
    if (application_data.save_name.empty())
    {
        if (g_is_dedicated_server && !application_data.is_benchmark)
            log_kept_saves(files, mm_string());
        return false;
    }
    const mm_string name = get_save_name(application_data.save_name);
    if (g_is_dedicated_server && !application_data.is_benchmark)
        resumed_save = name;
    const bool is_copied =
        application_data.is_benchmark
            ? files.copy_directory_tree("data/benchmark/" + name, working_folder::path, mm_file_root::rom)
            : files.copy_directory_tree(get_save_folder(name), working_folder::path, mm_file_root::user);
    if (is_copied && scene.load_scene_file(files))
    {
        if (!application_data.is_benchmark)
            log_line("The save \"%s\" of %s is loaded.", name.c_str(), describe_save_time(files, name).c_str());
        if (!resumed_save.empty())
            log_kept_saves(files, name);
        delete_files_of_removed_vehicles(files, *scene.vehicles);
        const uint32_t affected = report_lost_files(files, scene);
        if (affected > 0)
            loss_notice.text = "Files of " + std::to_string(affected) + (affected == 1 ? " vehicle" : " vehicles") +
                               " are missing from the save or damaged. The server's log says more.";
        application_data.seed = scene.tiles->seed;
        if (g_is_dedicated_server) // rogue mode is single-player only
            get_difficulty_settings().rogue_mode = false;
        has_working_folder = true;
        owns_default_save = !application_data.is_benchmark && can_replace_default_save(files, name, affected > 0);
        return true;
    }

    const std::string cause = get_disk_error().text;
    files.delete_user_directory(working_folder::path);
    if (!is_copied && has_save(files, name))
        log_line("The save \"%s\" can't be copied. %s", name.c_str(), cause.c_str());
    if (!application_data.is_benchmark)
        keep_unloaded_save(files, name, is_copied);
    return false;
}

static std::string describe_mistake(mm_file_system& files, const mm_string& save_name)
{
    mm_string text;
    bool is_missing = false;
    if (!files.read_user_text_file(get_saved_scene_file(save_name), text, &is_missing))
        return is_missing ? "its file scene.xml is missing or empty" : get_disk_error().text;
    const std::string mistake = find_xml_mistake(text);
    return mistake.empty() ? "its scene.xml isn't a world of this version" : "scene.xml, " + mistake;
}

// Returns the saves' names in parentheses, or an empty string if there is none.
static std::string list_saves(mm_file_system& files)
{
    mm_ring_queue<c_file_directory_entry> saves;
    list_user_directory(files, saves, "", true, true, mm_string("saves").to_wstring());
    std::string names;
    for (const c_file_directory_entry& save : saves)
    {
        const std::string_view path = save.file_path.view();
        const mm_string name = path.substr(path.rfind('/') + 1);
        if (has_save(files, name))
            names += (names.empty() ? " (there are: " : ", ") + std::string(name.c_str());
    }
    return names.empty() ? names : names + ")";
}

// Sets an unreadable save aside. One that couldn't be copied may be intact on a full disk, so it stays in place and no
// new world replaces it.
void c_game_saver::keep_unloaded_save(mm_file_system& files, const mm_string& name, bool is_copied)
{
    if (is_copied || !has_save(files, name))
    {
        const mm_string aside = set_save_aside(files, name, unreadable_save_reason);
        if (!aside.empty())
        {
            log_line("The save \"%s\" can't be read: %s. It was renamed to \"%s\"; starting a new world.", name.c_str(),
                     describe_mistake(files, aside).c_str(), aside.c_str());
            loss_notice.text = "This is a new world, because the save \"" + std::string(name.c_str()) +
                               "\" can't be read. It was renamed to \"" + aside.c_str() + "\".";
        }
        else if (!is_copied)
        {
            log_line("There is no save \"%s\"%s; starting a new world.", name.c_str(), list_saves(files).c_str());
            if (!resumed_save.empty())
                log_kept_saves(files, name);
        }
    }
    is_save_inaccessible = has_save(files, name);
}

// The sea animals that nobody has met leave with their tile. A loaded world can't tell whose they are, so they are
// written as objects that it removes at once.
static void write_scene(c_scene& scene, mm_archive& archive)
{
    std::vector<c_pseudo_object*> unmet;
    for (const c_pseudo_data_tile* tile : scene.tiles->tiles)
    {
        if (const c_simulating_tile* const instance = tile->get_instance())
            for (const uint32_t id : instance->sea_animals)
                if (c_pseudo_object* const animal = scene.dynamics->find_object(id); animal && !animal->is_discard)
                    unmet.push_back(animal);
    }
    for (c_pseudo_object* const animal : unmet)
        animal->is_discard = true;
    archive.serialize("scene", scene);
    for (c_pseudo_object* const animal : unmet)
        animal->is_discard = false;
}

void c_game_saver::start_save(mm_file_system& files, const mm_string& save_name)
{
    early_snapshots.clear();
    start_with_early_snapshots(files, save_name);
}

void c_game_saver::start_with_early_snapshots(mm_file_system& files, const mm_string& save_name)
{
    const bool is_rogue = get_difficulty_settings().rogue_mode;
    const mm_string& rogue_name = scene.game_data->rogue_mode_save;
    if (is_rogue && rogue_name.empty())
        return;
    if (save_task)
    {
        save_requested = true;
        return;
    }

    save_task = std::make_unique<c_game_save_thread_task>(files);
    save_task->save_name = get_save_name(is_rogue ? rogue_name : save_name);
    save_task->sets_aside = save_task->save_name == default_save_name && !owns_default_save;
    save_task->continues_folder = has_working_folder;
    save_task->resumed_save = resumed_save;
    save_task->is_last = is_last_save;
    save_task->reloads_scripts = std::exchange(scene.is_script_reload_requested, false);
    save_task->answers_players = std::exchange(scene.is_named_save_requested, false);
    if (save_task->answers_players)
        save_task->named_save = get_save_name(scene.requested_save_name);

    save_task->scene_xml = std::make_unique<mm_archive>(e_archive_format::xml, true);
    write_scene(scene, *save_task->scene_xml);
    scene.trees->write_tree_states(save_task->tree_state);
    for (const c_pseudo_data_tile* tile : scene.tiles->tiles)
    {
        if (mm_buffer state = tile->get_unsaved_state_file(*scene.physics); !state.empty())
            save_task->tile_states.push_back({get_tile_file_path(tile->index), std::move(state)});
    }
    save_task->thread = scene.streaming_thread.get();
    save_task->oil_spill_state.resize(2 * c_scene_oil_spill::cell_count * sizeof(float));
    mm_byte_stream stream(save_task->oil_spill_state, true);
    scene.oil_spill->serialize_data(stream);
    for (const auto& instance : scene.scripts->scripts)
    {
        if (instance->has_no_savedata) // as write_scene has noted
            continue;
        if (mm_string xml; instance->script.save_savedata(xml))
            save_task->script_data.push_back({instance->get_savedata_path(), std::move(xml)});
        else if (instance->script.get_state())
            save_task->lacks_script_data = true;
    }
    for (const auto& [id, snapshot] : scene.local_vehicles->unwritten)
        save_task->vehicles.push_back(snapshot);
    for (const auto& entry : scene.local_vehicles->entries)
        if (entry->state == e_vehicle_entry_state::ready && entry->vehicle->can_be_stored())
        {
            const auto early = early_snapshots.find(entry->vehicle_id);
            save_task->vehicles.push_back(early != early_snapshots.end()
                                              ? early->second.snapshot
                                              : take_vehicle_snapshot(scene, *entry->vehicle));
        }
    scene.local_vehicles->is_being_saved = true;
    scene.streaming_thread->push_task(save_task.get());
}

bool c_game_saver::complete_save()
{
    const std::unique_ptr<c_game_save_thread_task> finished = std::move(save_task);
    scene.local_vehicles->is_being_saved = false;
    has_working_folder |= finished->succeeded;
    is_state_lost = finished->is_state_lost;
    owns_default_save |= finished->save_name == default_save_name && !finished->sets_aside;
    if (!finished->succeeded)
        log_line("The save \"%s\" failed. %s", finished->failed_save.c_str(), finished->cause.text.c_str());
    else if (finished->lacks_script_data)
        log_line("The save \"%s\" is incomplete: an addon's data is missing from it.", finished->save_name.c_str());
    return finished->succeeded && !finished->lacks_script_data;
}

bool c_game_saver::wait_for_save()
{
    if (!save_task)
        return true;
    save_task->wait();
    return complete_save();
}

// Sends the text to each administrator whose account `is_wanted` accepts.
static void send_to_admins(const mm_network_api& network, const std::string& text, auto&& is_wanted)
{
    for (mm_network_peer* const peer : network.joined_peers)
    {
        if (peer->is_admin && !peer->is_loopback && is_wanted(peer->steam_id))
            peer->send<c_server_to_client_event_chat_message>(mm_string(text), mm_string("[Server]"));
    }
}

void c_game_saver::inform_admins(const mm_network_api& network)
{
    for (admin_notice* const notice : {&loss_notice, &failure_notice})
    {
        if (!notice->text.empty())
            send_to_admins(network, notice->text,
                           [&](uint64_t account) { return notice->informed.insert(account).second; });
    }
}

void c_game_saver::note_result(const mm_network_api& network, const c_game_save_thread_task& finished,
                               const char* cause)
{
    const bool is_complete = finished.succeeded && !finished.lacks_script_data;
    if (is_complete && !failure_notice.text.empty())
    {
        send_to_admins(network, "The world is saved again.",
                       [&](uint64_t account) { return failure_notice.informed.contains(account); });
        failure_notice = {};
    }
    else if (!is_complete && !finished.answers_players && failure_notice.text.empty())
        failure_notice.text =
            std::string(finished.succeeded ? "The automatic save is incomplete. "
                                           : "The automatic save failed. Until one succeeds, the server would lose "
                                             "everything since the last save if it stopped. ") +
            cause;
    if (finished.is_folder_lost && finished.succeeded)
        loss_notice = {"Somebody deleted the folder \"" + std::string(working_folder::path) +
                       "\", so the world has lost the vehicles and islands that weren't loaded. The server's log "
                       "names the save that still has them."};
}

void c_game_saver::update(mm_file_system& files, mm_network_api& network, c_logic_to_game_queue& logic_to_game)
{
    inform_admins(network);
    if (save_task && save_task->get_state() != e_thread_task_state::queued)
    {
        // A script reload is only answered if the failed save prevents it.
        const bool misses_reload = save_task->reloads_scripts && !save_task->succeeded;
        const bool answers_players = save_task->answers_players || misses_reload;
        const bool reloads_scripts = save_task->reloads_scripts && save_task->succeeded;
        const char* const cause = save_task->succeeded               ? "An addon's data is too large."
                                  : save_task->cause.is_out_of_space ? "You may be out of disk space."
                                                                     : "The server's log names the cause.";
        const mm_string save_name = save_task->save_name;
        const std::string replaced = save_task->replaced_date.empty()
                                         ? ""
                                         : "This replaced the save \"" + std::string(save_task->named_save.c_str()) +
                                               "\" of " + save_task->replaced_date + ".";
        const char* const failure =
            save_task->succeeded || save_task->failed_save == save_name ? "SAVE FAILED" : "SERVER SAVE FAILED";
        note_result(network, *save_task, cause);
        const bool succeeded = complete_save();
        if (!succeeded)
            post_event(logic_to_game, c_event_logic_to_game_notification{failure, cause, notification_failure});
        if (!g_is_dedicated_server) // a dedicated server keeps the save name it was started with
            post_event(logic_to_game, c_event_logic_to_game_set_resume_save_name{save_name});
        post_event(logic_to_game, c_event_logic_to_game_save_persistent_data{});
        if (answers_players)
            network.send_to_all<c_server_to_client_event_chat_message>(
                mm_string(succeeded ? "Saving Game.." : "Save failed"), mm_string("[Server]"));
        const auto inform_every_admin = [&](const std::string& text)
        { send_to_admins(network, text, [](uint64_t) { return true; }); };
        if (answers_players && !succeeded)
            inform_every_admin(cause);
        if (!replaced.empty())
        {
            log_line("%s", replaced.c_str());
            inform_every_admin(replaced);
        }
        if (misses_reload)
            network.send_to_all<c_server_to_client_event_chat_message>(
                "The scripts were not reloaded, because the world couldn't be saved.", "[Server]");
        if (reloads_scripts)
        {
            reset_log_once(); // An author whose mistake is still there must read about it again.
            scene.missions_global->load_addons(files, scene.game_data->active_playlists);
            scene.scripts->reload_scripts(files);
            network.send_to_all<c_server_to_client_event_chat_message>("The scripts were reloaded.", "[Server]");
            for (const mm_string& notice : describe_incomplete_reload(scene))
            {
                log_line("%s", notice.c_str());
                network.send_to_all<c_server_to_client_event_chat_message>(notice, "[Server]");
            }
        }
    }

    const auto is_ready = [](const auto& vehicle) { return vehicle->state == e_vehicle_entry_state::ready; };
    const auto& vehicles = scene.local_vehicles->entries;
    drop_outdated_snapshots();
    if (save_requested && !save_task && !scene_memory && g_is_server)
        prepare_scene_memory();
    if (save_requested && !save_task && std::all_of(vehicles.begin(), vehicles.end(), is_ready) &&
        (!g_is_server || take_early_snapshots()))
    {
        save_requested = false;
        scene_memory.reset();
        if (g_is_server)
            start_with_early_snapshots(files, "");
        early_snapshots.clear();
    }
}

// The save writes the scene into an XML tree of several megabytes within one tick. The first use of new memory would
// take most of that time, so another thread does it while the vehicles' snapshots are taken. Those follow in memory
// that it prepares, too.
void c_game_saver::prepare_scene_memory()
{
    constexpr size_t size = 8 << 20;
    scene_memory = std::make_shared_for_overwrite<uint8_t[]>(size);
    scene.local_vehicles->jobs.start(
        *scene.local_vehicles->save_thread,
        [memory = scene_memory]
        {
            prepare_free_memory(); // the first snapshots need it at once
            std::memset(memory.get(), 0, size);
        },
        [] {});
}

// Lists what characters and the world can put into a vehicle or take out of it: items, ammunition and cargo.
static std::vector<int64_t> list_contents(c_scene_vehicle& vehicle)
{
    std::vector<int64_t> contents;
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            if (const c_scene_vehicle_component_inventory* const locker = component.as_inventory())
                contents.insert(contents.end(), {locker->item_data.item, locker->item_data.uses});
            else if (const c_scene_vehicle_component_weapon* const weapon = component.as_weapon())
                contents.insert(contents.end(), {weapon->ammo_type, weapon->ammo_damage, weapon->get_round_count()});
            else if (const c_scene_vehicle_component_flare_launcher* const launcher = component.as_flare_launcher())
                contents.push_back(launcher->is_used);
            else if (const c_scene_vehicle_component_steam* const store = component.as_steam();
                     store && store->coal_island)
                contents.insert(contents.end(), std::begin(store->coal_island->amount),
                                std::end(store->coal_island->amount));
        });
    return contents;
}

// Merges the groups of vehicles that fuel, charge or cargo can flow between: through a hose or cable, or a coupling.
void c_game_saver::group_linked_vehicles()
{
    const auto link = [&](uint32_t a, uint32_t b)
    {
        const auto find_group = [&](uint32_t id) { return vehicle_groups.try_emplace(id, id).first->second; };
        const uint32_t kept = find_group(a), merged = find_group(b);
        for (auto& [id, group] : vehicle_groups)
            if (group == merged)
                group = kept;
    };
    for (const std::unique_ptr<c_rope>& rope : scene.ropes->active)
        if (rope->rope_type != e_rope_type::rope && !rope->is_held() && !rope->is_within_one_vehicle())
            link(rope->anchor_a.vehicle_id, rope->anchor_b.vehicle_id);
    const auto link_partners = [&](const auto& components)
    {
        for (const auto* const component : components)
        {
            const c_scene_vehicle_component_base* const partner = component->get_partner();
            if (partner && partner->body->vehicle != component->body->vehicle)
                link(component->body->vehicle->vehicle_id, partner->body->vehicle->vehicle_id);
        }
    };
    link_partners(scene.local_vehicles->connectors);
    link_partners(scene.local_vehicles->dock_doors);
    link_partners(scene.local_vehicles->nuclear_components);
}

// Returns the groups of the vehicles that hold the fuel stations' tanks. Their fuel turns into money at any time, and
// the save writes the money at its start.
std::set<uint32_t> c_game_saver::find_station_groups() const
{
    std::set<uint32_t> found;
    for (const c_pseudo_data_tile* const tile : scene.tiles->active_tiles)
        for (const c_pseudo_data_tile::fuel_station_record& station : tile->fuel_stations)
        {
            const auto group = vehicle_groups.find(station.vehicle_id);
            found.insert(group == vehicle_groups.end() ? station.vehicle_id : group->second);
        }
    return found;
}

// The save writes the characters and objects at its start. A vehicle that has exchanged something with them since its
// snapshot gets a new one, or the thing would exist twice or not at all in the save. For the same reason, vehicles that
// are linked at any time during the snapshots get theirs in the same tick.
bool c_game_saver::take_early_snapshots()
{
    constexpr uint32_t components_per_tick = 64; // with a state; the last group of a tick may exceed this
    constexpr uint32_t max_ticks = 600;          // then the save takes all missing snapshots at once
    const bool is_overdue = early_snapshot_age > max_ticks;
    group_linked_vehicles();

    std::map<uint32_t, std::vector<c_scene_vehicle*>> groups;
    for (const auto& entry : scene.local_vehicles->entries)
    {
        if (!entry->vehicle->can_be_stored())
            continue;
        const auto group = vehicle_groups.find(entry->vehicle_id);
        groups[group == vehicle_groups.end() ? entry->vehicle_id : group->second].push_back(entry->vehicle.get());
    }
    for (const uint32_t station_group : find_station_groups())
    {
        const auto group = groups.find(station_group);
        if (group == groups.end())
            continue;
        for (const c_scene_vehicle* const late : group->second) // the save itself takes their snapshots
            early_snapshots.erase(late->vehicle_id);
        groups.erase(group);
    }

    uint32_t count = 0;
    for (const bool compares_contents : {false, true})
    {
        if (count != 0 && !is_overdue)
            return false; // listing what all vehicles hold takes long, so it waits until each one has a snapshot
        for (const auto& [id, members] : groups)
        {
            const auto first = early_snapshots.find(members.front()->vehicle_id);
            const auto is_current = [&](c_scene_vehicle* vehicle)
            {
                const auto early = early_snapshots.find(vehicle->vehicle_id);
                return early != early_snapshots.end() && early->second.age_of_save == first->second.age_of_save &&
                       (!compares_contents || early->second.contents == list_contents(*vehicle));
            };
            if (first != early_snapshots.end() && std::ranges::all_of(members, is_current))
                continue;
            if (!is_overdue && count >= components_per_tick)
                return false;
            for (c_scene_vehicle* const taken : members)
            {
                early_snapshots[taken->vehicle_id] = {take_vehicle_snapshot(scene, *taken), list_contents(*taken),
                                                      early_snapshot_age};
                taken->for_each_dynamic_component([&](const auto&) { ++count; });
            }
        }
    }
    return count == 0 || is_overdue; // starting the save is enough work for one tick
}

void c_game_saver::drop_outdated_snapshots()
{
    std::erase_if(early_snapshots, [&](const auto& early) { return !scene.local_vehicles->find_vehicle(early.first); });
    early_snapshot_age = early_snapshots.empty() ? 0 : early_snapshot_age + 1;
    if (early_snapshots.empty())
        vehicle_groups.clear();
}
