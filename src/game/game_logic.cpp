#include "game/game_logic.h"

#include <cstdio>
#include <utility>

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/particle_manager.h"
#include "foundation/assert.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/world_access.h"
#include "game/ai/creature_ai.h"
#include "game/ai/sea_animal_ai.h"
#include "game/characters/character_system.h"
#include "game/characters/local_player.h"
#include "game/interaction/interaction_state.h"
#include "game/interaction/listener.h"
#include "game/machinery/machinery_updates.h"
#include "game/requests/object_budget.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scene/contacts/physics_step_task.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/late_addons.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/world_sync.h"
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
#include "vehicle/components/crew/monitor.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

c_game_logic::c_game_logic(c_scene& world)
    : scene(world),
      characters(std::make_unique<c_character_system>()),
      local_player(std::make_unique<c_local_player>()),
      interaction(std::make_unique<c_interaction_state>())
{
}

c_game_logic::~c_game_logic() = default;

// Gives the monitors of the loaded vehicles targets of the new size.
static void set_monitor_quality(const c_scene& scene, uint32_t quality)
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        entry->vehicle->for_each_dynamic_component(
            [&](c_scene_vehicle_component_dynamic_base& component)
            {
                if (c_scene_vehicle_component_monitor* const monitor = component.as_monitor())
                    monitor->set_quality(*scene.resources, quality);
            });
    }
}

void c_game_logic::apply_graphics_settings(const c_persistent_data_graphics::data& graphics)
{
    mm_assert(may_use_world());
    const auto monitor_quality = static_cast<uint32_t>(graphics.monitor_quality);
    if (std::exchange(scene.local_vehicles->monitor_quality, monitor_quality) != monitor_quality && scene.resources)
        set_monitor_quality(scene, monitor_quality);
    scene.trees->set_detail_level(static_cast<uint32_t>(graphics.tree_quality));
    streaming_distance = graphics.view_distance;
}

void c_game_logic::initialise(mm_platform& platform, c_application_data& application_data)
{
    mm_assert(may_use_world());
    mm_file_system& files = platform.file_system;
    c_content_pack_mask content;
    content.set_from_flags();
    scene.dlc = content.mask;
    apply_graphics_settings(application_data.graphics);
    const bool is_loaded = saver.load_world(files, application_data);
    if (saver.is_save_inaccessible)
        return;

    scene.set_world_seed(application_data.seed);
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
    local_player->view.is_cinematic_camera = application_data.is_benchmark;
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

void c_game_logic::start_addons(mm_platform& platform, c_application_data& application_data, bool is_new_world)
{
    mm_file_system& files = platform.file_system;
    if (is_new_world)
        scene.create_addon_scripts(application_data);
    else
    {
        if (g_is_dedicated_server)
            list_new_addons(scene, application_data);
        scene.missions_global->load_addons(files, scene.game_data->active_playlists);
        stop_removed_scripts(scene);
        create_late_scripts(scene);
    }
    scene.scripts->load_scripts({&application_data, &script_operators, &platform}, files, is_new_world);
    if (is_new_world)
        scene.spawn_addon_environments(files, application_data);
    else
        spawn_late_environments(scene, files);
    scene.tiles->finish_setup(); // before "onCreate", which may search for routes
    scene.scripts->call_on_create(is_new_world);
}

static void update_wildlife_minds(c_scene& scene, mm_network_api& network)
{
    for (uint32_t i = 0; i < scene.dynamics->live_objects.size(); ++i) // scripts may add objects meanwhile
    {
        const c_pseudo_object_live& live = *scene.dynamics->live_objects[i]->live;
        if (live.creature)
            update_creature(scene, network, *live.creature);
        else if (live.animal && g_is_server)
            update_sea_animal(scene, network, *live.animal);
        else if (live.character && g_is_server)
            obey_whistle(scene, *live.character);
    }
}

uint32_t c_game_logic::tick(mm_platform& platform, mm_network_api& network, c_logic_to_game_queue& logic_to_game,
                            const c_application_data& application_data)
{
    mm_assert(may_use_world());
    if (previous_network_tick == 0)
        previous_network_tick = network.network_tick;
    saver.update(platform.file_system, network, logic_to_game);
    post_event(logic_to_game, c_event_logic_to_game_set_is_saving_game{saver.is_saving()});

    const c_character_context context(*this, network, logic_to_game, platform, application_data);
    const bool is_photo_paused = is_photo_mode && is_photo_mode_paused && !g_is_dedicated_server;
    const bool is_paused =
        // a client never pauses: it must keep up with the server
        g_is_server && (is_photo_paused || is_simulation_paused);
    const bool is_running = !is_paused && (!is_scene_paused || is_scene_step_requested);
    if (is_running)
    {
        if (scripts_started)
        {
            scene.scripts->tick(network.joined_peers, scene.clock->rate);
            scene.missions_global->report_mistakes(network.joined_peers);
            scene.scripts->process_http_requests(platform);
            scene.scripts->process_component_actions(script_operators, network,
                                                     [&](c_scene_vehicle_component_base& button)
                                                     { return held_buttons.is_held(scene, button, mm_vec3()); });
        }
        join_physics_step(network);
        characters->prepare_characters(context);
        scene.particles->is_blood_shown = application_data.graphics.blood_effect_level != e_blood_effect_level{2};
        scene.particles->follow_settings(application_data.graphics.particle_effect_level);
        scene.wildlife->fish_limit = application_data.fish_spawn_rate * c_wildlife_manager::fish_per_spawn_rate;
        scene.update(platform, network, previous_network_tick);
        if (g_is_server)
        {
            update_tool_rays(scene, network);
            update_mineral_mining(scene, network);
            collect_loose_resources(scene, network);
            limit_loads_on_vehicles(scene, network);
            limit_loose_drill_rods(scene, network);
        }
        c_character_system::apply_vehicle_contacts(scene);
        scene.pre_physics_sync(network.network_tick);
        scene.physics->apply_commands();
        start_physics_step(network, application_data.physics_rate);
        is_scene_step_requested = false;
        update_explosion_feedback(logic_to_game);
        characters->update_characters(context);
        update_wildlife_minds(scene, network);
        for (c_pseudo_object* object : scene.dynamics->live_objects)
        {
            if (object->type != e_dynamic_object_type::item && object->type != e_dynamic_object_type::bomb)
                continue;
            const bool was_active = object->item.is_active;
            update_dropped_equipment(*object);
            if (was_active && !object->item.is_active)
                resend_object(network, *object);
        }
    }
    script_operators.log_removed_vehicles(network);
    update_listener(context, is_running);
    post_local_player_displays(context);
    post_research_progress(network.network_tick, logic_to_game);
    stream_surroundings(network);
    return previous_network_tick = network.network_tick;
}

// Keeps tiles, tree collisions and distant scenery loaded where they are needed.
void c_game_logic::stream_surroundings(mm_network_api& network)
{
    constexpr mm_vec3d character_reach = {10, 10, 10};
    if (g_is_server)
    {
        scene.tiles->update_player_tiles(scene, network);
        scene.trees->keep_vehicle_collisions(scene);
    }
    if (scene.local_player)
    {
        const mm_vec3d& position = scene.local_player->get_position();
        scene.trees->keep_collisions(*scene.physics, {position - character_reach, position + character_reach});
    }
    if (!scene.resources) // nothing is drawn
        return;
    const float view_distance = static_cast<float>(streaming_distance);
    scene.tiles->update_visible_tiles(camera_position, view_distance, /*decay*/ true);
    scene.trees->keep_cells_rendered(*scene.resources, camera_position, view_distance);
}

// Refreshes the presentation's copy of the research timers, which doesn't advance by itself.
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

// Joins the previous tick's physics step, which ran in parallel with the scripts. Applies its results first, then the
// commands posted meanwhile.
void c_game_logic::join_physics_step(mm_network_api& network)
{
    if (!scene.physics->is_step_pending())
        return;
    const uint64_t waited = scene.physics->join_step();
    physics_wait_samples.push_back(waited);
    if (physics_wait_samples.size() > max_physics_wait_samples)
        physics_wait_samples.pop_front();
    drop_excessive_physics_rate();
    scene.apply_contacts();
    scene.physics->apply_commands();
    scene.physics->sync_from_world();
    sync_vehicle_body_motion(network);
    scene.post_physics_sync();
    sync_dynamic_motion(network);
    sync_wildlife_motion(network);
}

void c_game_logic::start_physics_step(mm_network_api& network, float fixed_rate)
{
    if (fixed_rate == 0 && --physics_rate_countdown == 0)
        adapt_physics_rate();
    constexpr float client_rate = 60; // the server moves everything that needs a higher rate
    scene.physics_task->rate = !g_is_server ? client_rate : fixed_rate != 0 ? fixed_rate : physics_rate;
    scene.physics_task->records_contacts = g_is_server;
    scene.physics->begin_step(*scene.physics_task);
    scene.physics_thread->push_task(scene.physics_task.get());
}

// While steps take longer than whole ticks, the regular adjustment would come after minutes.
void c_game_logic::drop_excessive_physics_rate()
{
    constexpr uint32_t patience = 8;           // steps
    constexpr uint64_t tick_time = 16'000'000; // nanoseconds
    const uint32_t count = physics_wait_samples.size();
    for (uint32_t i = 1; i <= patience; ++i)
        if (i > count || physics_wait_samples[count - i] < tick_time)
            return;
    physics_rate = min_physics_rate;
}

// Adjusts the physics rate to keep the logic thread's mean wait for a step between 0.5 and 1 ms.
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
        physics_rate = std::max(physics_rate - 60, min_physics_rate);
    else if (mean_ms < 0.5)
        physics_rate = std::min(physics_rate + 60, 180.0f);
}

// Drains the charge of dropped strobe lights and transponders.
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
        item.oxygen -= definition.full_amount / definition.duration *
                       static_cast<float>(scene.clock->get_character_rate()) / ticks_per_second;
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

void c_game_logic::reveal_map_once()
{
    if (get_game_mode_settings().clear_fow && !std::exchange(clear_fow_applied, true))
        scene.tiles->reveal_all();
}
