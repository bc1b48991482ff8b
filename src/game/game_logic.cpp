#include "game/game_logic.h"

#include <cstdio>

#include "audio/audio_environment_manager.h"
#include "audio/audio_positional_manager.h"
#include "audio/music_state.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "foundation/threads/task_thread.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scene/contacts/physics_step_task.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/save/save_task.h"
#include "scene/save/working_folder.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/world_clock.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

c_game_logic::c_game_logic(c_scene& world) : scene(world) {}

c_game_logic::~c_game_logic() = default;

void c_game_logic::initialise(mm_platform& platform, c_application_data& application_data)
{
    mm_file_system& files = platform.file_system;
    c_content_pack_mask content;
    content.set_from_flags();
    scene.dlc = content.mask;
    files.delete_user_directory(working_folder::path);
    const bool is_loaded = load_world(files, application_data);
    if (is_save_inaccessible)
        return;

    scene.clock->world_seed = scene.sky_state->lightning_random_state = application_data.seed;
    scene.set_up_tile_world(application_data, !is_loaded);
    if (is_loaded)
        scene.load_tree_state(files);
    else
        scene.reset_missions(files, application_data);
    scene.tech_tree->finalise_research_tree(*scene.game_data);
    if (g_is_server)
        start_addons(platform, application_data, !is_loaded);
    if (!is_loaded && g_is_server)
    {
        start_save(files, "");
        wait_for_save();
    }
    scripts_started = true;
    if (application_data.has_starting_bonus)
        give_starting_bonus();
}

void c_game_logic::give_starting_bonus()
{
    constexpr int32_t bonus_currency = 1'000'000;
    constexpr int32_t bonus_research_points = 1000;
    scene.game_data->currency += bonus_currency;
    scene.game_data->research_points += bonus_research_points;
    unlock_all_components();
}

void c_game_logic::unlock_all_components()
{
    constexpr uint32_t never_unlocked =
        component_flag_is_second_half | component_flag_not_researched | component_flag_is_hidden;
    for (const c_vehicle_component_definition* definition : scene.tech_tree->definitions)
    {
        if (!(definition->flags & never_unlocked) && !scene.game_data->is_component_unlocked(definition->name))
            scene.game_data->unlocked_components.push_back(definition->name);
    }
    scene.tech_tree->update_unlock_states(*scene.game_data);
}

// Each save goes to the default folder too, so that one is the same world's as long as the two are alike.
static bool is_default_save_of_same_world(mm_file_system& files, const mm_string& save_name)
{
    mm_string own, other;
    return files.read_user_text_file(get_saved_scene_file(save_name), own) &&
           files.read_user_text_file(get_saved_scene_file(default_save_name), other) && own == other;
}

bool c_game_logic::load_world(mm_file_system& files, c_application_data& application_data)
{
    if (application_data.save_name.empty())
        return false;
    const mm_string name = get_save_name(application_data.save_name);
    if (g_is_dedicated_server && !application_data.is_benchmark)
        resumed_save = name;
    const bool is_copied =
        application_data.is_benchmark
            ? files.copy_directory_tree("data/benchmark/" + name, working_folder::path, mm_file_root::rom)
            : files.copy_directory_tree(get_save_folder(name), working_folder::path, mm_file_root::user);
    if (is_copied && scene.load_scene_file(files))
    {
        application_data.seed = scene.tiles->seed;
        if (g_is_dedicated_server) // a world for one life can't be a server's
            get_difficulty_settings().rogue_mode = false;
        owns_default_save = !application_data.is_benchmark && is_default_save_of_same_world(files, name);
        return true;
    }

    files.delete_user_directory(working_folder::path);
    if (!application_data.is_benchmark)
        keep_unloaded_save(files, name, is_copied);
    return false;
}

// A save that couldn't even be copied may be a good one on a full disk. No new world takes its place.
void c_game_logic::keep_unloaded_save(mm_file_system& files, const mm_string& name, bool is_copied)
{
    if (is_copied || !has_save(files, name))
    {
        const mm_string aside = set_save_aside(files, name, ".unreadable-");
        if (!aside.empty())
            std::fprintf(stderr, "The save \"%s\" can't be read. It is kept as \"%s\", and a new world begins.\n",
                         name.c_str(), aside.c_str());
    }
    is_save_inaccessible = has_save(files, name);
}

void c_game_logic::start_addons(mm_platform& platform, c_application_data& application_data, bool is_new_world)
{
    mm_file_system& files = platform.file_system;
    if (is_new_world)
        scene.create_addon_scripts(application_data);
    else
        scene.missions_global->load_addons(files, scene.game_data->active_playlists);
    scene.scripts->load_scripts({&application_data, &script_operators, &platform}, files, is_new_world);
    if (is_new_world)
        scene.spawn_addon_environments(files, application_data);
    scene.scripts->call_on_create(is_new_world);
}

void c_game_logic::start_save(mm_file_system& files, const mm_string& save_name)
{
    const bool is_rogue = get_difficulty_settings().rogue_mode;
    const mm_string& rogue_name = scene.game_data->rogue_mode_save;
    if ((is_rogue && rogue_name.empty()) || (is_save_held && save_hold_counter < 300))
        return;
    if (save_task)
    {
        save_requested = true;
        return;
    }

    save_task = std::make_unique<c_game_save_thread_task>(files);
    save_task->save_name = get_save_name(is_rogue ? rogue_name : save_name);
    save_task->sets_aside = save_task->save_name == default_save_name && !owns_default_save;
    save_task->resumed_save = resumed_save;
    save_task->reloads_scripts = std::exchange(scene.is_script_reload_requested, false);
    save_task->answers_players = std::exchange(scene.is_named_save_requested, false);
    if (save_task->answers_players)
        save_task->named_save = get_save_name(scene.requested_save_name);

    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("scene", scene);
    archive.get_output_text(save_task->scene_xml, true);
    scene.trees->write_tree_states(save_task->tree_state);
    save_task->oil_spill_state.resize(2 * c_scene_oil_spill::cell_count * sizeof(float));
    mm_byte_stream stream(save_task->oil_spill_state, true);
    scene.oil_spill->serialize_data(stream);
    for (const auto& instance : scene.scripts->scripts)
    {
        if (mm_string xml; instance->script.save_savedata(xml))
            save_task->script_data.push_back({instance->get_savedata_path(), std::move(xml)});
    }
    for (const auto& entry : scene.local_vehicles->entries)
    {
        if (entry->state != e_vehicle_entry_state::ready || !entry->vehicle->can_be_stored())
            continue;
        save_task->vehicle_files.push_back(
            {get_vehicle_file_path(entry->vehicle_id), write_vehicle_file(*entry->vehicle)});
        save_task->vehicle_states.push_back(
            {get_vehicle_state_file_path(entry->vehicle_id), write_vehicle_state(scene, *entry->vehicle)});
    }
    scene.local_vehicles->is_being_saved = true;
    scene.streaming_thread->push_task(save_task.get());
}

bool c_game_logic::complete_save()
{
    const std::unique_ptr<c_game_save_thread_task> finished = std::move(save_task);
    scene.local_vehicles->is_being_saved = false;
    owns_default_save |= finished->save_name == default_save_name && !finished->sets_aside;
    if (!finished->succeeded)
        std::fprintf(stderr, "The save \"%s\" failed. You may be out of disk space.\n", finished->failed_save.c_str());
    return finished->succeeded;
}

bool c_game_logic::wait_for_save()
{
    if (!save_task)
        return true;
    save_task->wait();
    return complete_save();
}

uint32_t c_game_logic::tick(mm_platform& platform, mm_network_api& network, c_logic_to_game_queue& logic_to_game,
                            const c_application_data& application_data)
{
    if (previous_network_tick == 0)
        previous_network_tick = network.network_tick;
    update_saves(platform.file_system, network, logic_to_game);
    post_event(logic_to_game, c_event_logic_to_game_set_is_saving_game{save_requested || save_task});

    const bool is_photo_paused = is_photo_mode && is_photo_mode_paused && !g_is_dedicated_server;
    const bool is_paused =
        g_is_server && (is_photo_paused || is_simulation_paused); // a client keeps up with its server
    if (!is_paused && (!is_scene_paused || is_scene_step_requested))
    {
        if (scripts_started)
            scene.scripts->tick(network.joined_peers, scene.clock->rate);
        join_physics_step(network);
        scene.particles->follow_settings(application_data.graphics.particle_effect_level);
        scene.update(platform, network, previous_network_tick);
        scene.pre_physics_sync(network.network_tick);
        scene.physics->apply_commands();
        start_physics_step(network, application_data.physics_rate);
        is_scene_step_requested = false;
        for (c_pseudo_object* object : scene.dynamics->live_objects)
        {
            if (object->type == e_dynamic_object_type::item || object->type == e_dynamic_object_type::bomb)
                update_dropped_equipment(*object);
        }
    }
    post_research_progress(network.network_tick, logic_to_game);
    if (g_is_server)
        scene.tiles->update_player_tiles(network);
    return previous_network_tick = network.network_tick;
}

// The presentation has only a copy of it, whose time would stand still.
void c_game_logic::post_research_progress(uint32_t network_tick, c_logic_to_game_queue& logic_to_game) const
{
    constexpr uint32_t interval = 60; // ticks
    if (network_tick % interval != 0)
        return;
    for (const c_active_research& research : scene.tech_tree->local_active_research)
        post_event(logic_to_game,
                   c_event_logic_to_game_set_active_research{static_cast<uint32_t>(research.type), research.tech_id,
                                                             research.component_name, research.ticks});
}

void c_game_logic::update_saves(mm_file_system& files, mm_network_api& network, c_logic_to_game_queue& logic_to_game)
{
    if (save_task && save_task->get_state() != e_thread_task_state::queued)
    {
        const bool answers_players = save_task->answers_players;
        const bool reloads_scripts = save_task->reloads_scripts;
        const mm_string save_name = save_task->save_name;
        const char* const failure = save_task->failed_save == save_name ? "SAVE FAILED" : "SERVER SAVE FAILED";
        const bool succeeded = complete_save();
        if (!succeeded)
            post_event(logic_to_game, c_event_logic_to_game_notification{failure, "You may be out of disk space.", 10});
        if (!g_is_dedicated_server) // it goes on with the save that it was started with
            post_event(logic_to_game, c_event_logic_to_game_set_resume_save_name{save_name});
        post_event(logic_to_game, c_event_logic_to_game_save_persistent_data{});
        for (const auto& peer : network.peers)
        {
            if (c_event_list* const events = answers_players ? peer->get_events() : nullptr)
                queue_event_chat_message(*events, "[Server]", succeeded ? "Saving Game.." : "Save failed");
        }
        if (succeeded && reloads_scripts)
        {
            scene.missions_global->load_addons(files, scene.game_data->active_playlists);
            scene.scripts->reload_scripts(files);
        }
    }

    const auto is_ready = [](const auto& vehicle) { return vehicle->state == e_vehicle_entry_state::ready; };
    const auto& vehicles = scene.local_vehicles->entries;
    if (save_requested && !save_task && std::all_of(vehicles.begin(), vehicles.end(), is_ready))
    {
        save_requested = false;
        if (g_is_server)
            start_save(files, "");
    }
}

// The step of the tick before ran beside the scripts. Now its results are taken in, and then what was posted meanwhile.
void c_game_logic::join_physics_step(mm_network_api& network)
{
    if (!scene.physics->is_step_pending())
        return;
    const uint64_t waited = scene.physics->join_step();
    if (is_physics_wait_timed)
    {
        physics_wait_samples.push_back(waited);
        if (physics_wait_samples.size() > 120)
            physics_wait_samples.pop_front();
    }
    scene.apply_contacts();
    scene.physics->apply_commands();
    scene.physics->sync_from_world();
    sync_vehicle_body_motion(network);
    sync_dynamic_motion(network);
    scene.post_physics_sync();
}

void c_game_logic::start_physics_step(mm_network_api& network, float fixed_rate)
{
    if (fixed_rate == 0 && --physics_rate_countdown == 0)
        adapt_physics_rate();
    constexpr float client_rate = 60; // what matters there is moved by the server
    scene.physics_task->rate = !g_is_server ? client_rate : fixed_rate != 0 ? fixed_rate : physics_rate;
    scene.physics_task->records_contacts = g_is_server;
    scene.physics->begin_step(*scene.physics_task);
    scene.physics_thread->push_task(scene.physics_task.get());
    if (!is_physics_wait_timed)
        join_physics_step(network);
}

// Keeps the logic thread's mean wait for a step between half a millisecond and one.
void c_game_logic::adapt_physics_rate()
{
    physics_rate_countdown = 900;
    if (physics_wait_samples.empty())
        return;
    uint64_t sum = 0;
    for (const uint64_t waited : physics_wait_samples)
        sum += waited;
    const double mean_ms = static_cast<double>(sum) / physics_wait_samples.size() / 1'000'000;
    if (mean_ms > 1)
        physics_rate = std::max(physics_rate - 60, 60.0f);
    else if (mean_ms < 0.5)
        physics_rate = std::min(physics_rate + 60, 180.0f);
}

// Lamps and transponders that lie around run until their charge is used up.
void c_game_logic::update_dropped_equipment(c_pseudo_object& object)
{
    c_item_data& item = object.item;
    const bool is_transponder = item.item == c_item_data::inventory_equipment_transponder;
    const bool is_strobe = item.item == c_item_data::inventory_equipment_strobe_light ||
                           item.item == c_item_data::inventory_equipment_strobe_light_infrared;
    if (!g_is_server || (!is_transponder && !is_strobe))
        return;

    const c_item_definition& definition = get_item_definition(item.item);
    if (item.is_active && definition.duration > 0)
        item.oxygen -= definition.full_amount / definition.duration * static_cast<float>(scene.clock->rate) / 60;
    item.oxygen = std::max(item.oxygen, 0.0f);
    item.is_active = item.is_active && item.oxygen > 0;

    if (is_transponder && item.is_active)
    {
        if (!object.item_beacon)
            object.item_beacon = scene.env_data->get_character_transponder(static_cast<int32_t>(object.id));
        object.item_beacon->position = object.get_position();
        object.item_beacon->is_transmitting = true;
    }
    else if (object.item_beacon)
    {
        object.item_beacon->is_transmitting = false;
        object.item_beacon.release();
    }
}

void c_game_logic::set_photo_mode(bool is_on, c_logic_to_game_queue& logic_to_game)
{
    constexpr int32_t step_photo_mode = 5, step_none = 0;
    is_photo_mode = is_on;
    is_photo_mode_paused |= is_on;
    post_event(logic_to_game, c_event_logic_to_game_set_is_photo_mode{is_on});
    const bool has_character = scene.local_player && scene.local_player->state == e_pseudo_object_state::live;
    if (is_on || has_character)
        post_event(logic_to_game, c_event_logic_to_game_analytics_progress{is_on ? step_photo_mode : step_none});
    if (has_character)
        post_event(logic_to_game, c_event_logic_to_game_set_camera_to_photo_mode_ui{});
}

static void set_audio_volumes(c_scene& scene, std::span<const float, volume_count> volumes)
{
    scene.positional_audio->scale = volumes[volume_sounds];
    scene.environment_audio->set_volume(volumes[volume_environment]);
    scene.music_state.scale = clamped(volumes[volume_music] * volumes[volume_master], 0.0f, 1.0f);
}

void c_game_logic::handle_game_to_logic_event(mm_platform& platform, const c_event_game_to_logic& event,
                                              c_logic_to_game_queue& logic_to_game)
{
    const auto apply = [&](const auto& payload)
    {
        using type = std::remove_cvref_t<decltype(payload)>;
        if constexpr (std::is_same_v<type, c_event_game_to_logic_set_is_simulation_paused>)
            is_simulation_paused = payload.paused;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_save_scene>)
            start_save(platform.file_system, "");
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_set_is_photo_mode>)
            set_photo_mode(payload.enabled, logic_to_game);
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_toggle_photo_mode_paused>)
            is_photo_mode_paused = !is_photo_mode_paused;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_set_map_minimised>)
            is_map_minimised = payload.minimised;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_set_audio_volumes>)
            set_audio_volumes(scene, payload.volumes);
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_set_camera_controller_status>)
            camera_position = payload.position;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_unlock_components>)
        {
            get_game_mode_settings().unlock_all_components = true;
            scene.tech_tree->update_unlock_states(*scene.game_data);
        }
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_debug_set_is_scene_paused>)
            is_scene_paused = payload.paused;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_debug_scene_step>)
            is_scene_step_requested = true;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_debug_reload_particles>)
            scene.particles->load_definitions(platform.file_system);
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_debug_toggle_physics_timing>)
            is_physics_wait_timed = !is_physics_wait_timed;
        else if constexpr (std::is_same_v<type, c_event_game_to_logic_oil_spill>)
            scene.oil_spill->add_oil(200, -1, camera_position);
        else
            report_dropped_event(event);
    };
    std::visit(apply, event.payload);
}

void c_game_logic::report_dropped_event(const c_event_game_to_logic& event)
{
    if (std::ranges::count(dropped_event_types, event.get_type()) != 0)
        return;
    dropped_event_types.push_back(event.get_type());
    std::fprintf(stderr, "This version doesn't know yet what to do with: %s\n", event.get_name());
}
