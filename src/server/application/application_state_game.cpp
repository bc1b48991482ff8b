#include "server/application/application_state_game.h"

#include <ctime>

#include "audio/audio_environment_manager.h"
#include "audio/sound_bank.h"
#include "editor/character/character_editor_state.h"
#include "editor/mission/mission_editor_state.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "foundation/assert.h"
#include "foundation/clock.h"
#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/threads/world_access.h"
#include "game/characters/attachments.h"
#include "game/game_logic.h"
#include "game_states/game_state_set.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "game_states/spawning_state.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/p2p/p2p_service.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/settings/palette.h"
#include "platform/text/localization.h"
#include "render/base/immediate_drawing.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/ui/interface_fonts.h"
#include "render/base/ui/ui.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/renderer.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/save/working_folder.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "serialisation/player_settings.h"
#include "server/application/update_thread.h"
#include "server/client/session_client.h"
#include "server/host/session_host.h"
#include "server/input/input_router.h"
#include "server/input/menu_controller.h"
#include "ui/screens/map/mission_map.h"

c_application_state_game::c_application_state_game()
    : resource_manager(std::make_unique<mm_resource_manager>()),
      render_deferred_resources(std::make_unique<c_resource_manager_deferred>()),
      deferred_resources(std::make_unique<c_resource_manager_deferred>()),
      render_resources(std::make_unique<c_render_resource_set>()),
      scene(std::make_unique<c_scene>()),
      logic(std::make_unique<c_game_logic>(*scene)),
      game_states(std::make_unique<c_game_state_set>()),
      renderer(std::make_unique<c_renderer>()),
      get_time_ms(get_time_milliseconds),
      get_time_ns(get_time_nanoseconds),
      is_ticket_valid([](std::span<const uint8_t> ticket, uint64_t account)
                      { return get_p2p_service().BeginAuthSession(ticket, account) == 0; })
{
    render_deferred_resources->share_meshes(*deferred_resources);
}

c_application_state_game::~c_application_state_game()
{
    release_world();
}

void c_application_state_game::enter(mm_platform& platform, c_application_data& application_data)
{
    claim_world();
    fill_localization_table(platform.file_system);
    mm_srand(static_cast<uint32_t>(std::time(nullptr)));
    update_thread = std::make_unique<class update_thread>(*this);
    application_data.state_flags = {true, get_game_mode_settings().infinite_money, false, g_is_dedicated_server};
    scene->start_session(platform.file_system, application_data);
    if (!g_is_dedicated_server)
    {
        load_player_settings(platform.file_system, application_data);
        select_palette(application_data.graphics.color_palette);
        scene->create_resources(platform.file_system, *deferred_resources);
        render_resources->load(platform.file_system, *deferred_resources);
        load_interface_fonts(platform.file_system, *resource_manager, application_data);
        line_drawing = std::make_unique<mm_immediate_drawing>(*resource_manager);
        platform.line_drawing = line_drawing.get();
    }

    logic = std::make_unique<c_game_logic>(*scene);
    auto simulation_state = std::make_unique<c_game_state_simulation>(*logic);
    auto spawning_state = std::make_unique<c_game_state_spawning>();
    open_session(platform, application_data, *application_data.network, *simulation_state);
    spawning = spawning_state.get();
    const auto add = [this](e_game_state place, std::unique_ptr<c_game_state> state)
    { game_states->states[static_cast<uint32_t>(place)] = std::move(state); };
    add(e_game_state::simulation, std::move(simulation_state));
    auto vehicle_editor_state =
        std::make_unique<c_game_state_vehicle_editor>(*render_deferred_resources, *render_resources);
    vehicle_editor = vehicle_editor_state.get();
    add(e_game_state::vehicle_editor, std::move(vehicle_editor_state));
    add(e_game_state::character_editor, std::make_unique<c_game_state_character_editor>());
    add(e_game_state::spawning, std::move(spawning_state));
    add(e_game_state::mission_editor, std::make_unique<c_game_state_mission_editor>(*render_deferred_resources));
    renderer->initialise(platform, application_data, *resource_manager, application_data.graphics);
    logic->initialise(platform, application_data);
    game_states->initialise(platform, *resource_manager, application_data, *scene, logic_to_game_queue);
    post_game_to_logic_set_audio_volumes(application_data);
    game_states->request_spawning_state();
    door_open_sound_a = scene->sound_bank->intern_sound_name("audio/fx2/tidewright_door_open_03.ogg");
    door_open_sound_b = scene->sound_bank->intern_sound_name("audio/fx2/tidewright_door_open_02.ogg");
    deferred_resources->flush(*resource_manager);
    if (!g_is_dedicated_server)
    {
        menus->create_interface();
        simulation->draw_map_to_video_surface = [this](const c_map_view_settings& view, mm_color8 sea_color)
        { menus->mission_map->draw_map_to_video_surface(view, sea_color); };
        simulation->place_map_markers = [this]
        { menus->mission_map->place_hud_markers(simulation->player_camera.view_camera, get_time_ns()); };
        simulation->draw_map_markers = [this]
        {
            if (menus->mission_map->is_minimised())
                menus->mission_map->render();
        };
    }
}

const c_session& c_application_state_game::open_session(mm_platform& platform, c_application_data& application_data,
                                                        mm_network_api& network,
                                                        c_game_state_simulation& simulation_state)
{
    simulation = &simulation_state;
    session.emplace(c_session{*scene, *logic, network, platform, application_data, logic_to_game_queue, *this});
    host = std::make_unique<c_session_host>(*this, *session);
    client = std::make_unique<c_session_client>(*this, *session);
    menus = std::make_unique<c_menu_controller>(*this, *session);
    input = std::make_unique<c_input_router>(*this, *session, *menus);
    return *session;
}

c_game_state_context c_application_state_game::get_state_context()
{
    return {session->platform, session->application_data, *game_states, game_to_logic_queue};
}

static void host_session(mm_network_api& network, uint32_t content_mask)
{
    g_is_server = true;
    network.reset_host();
    network.start_session(content_mask);
}

void c_application_state_game::leave(mm_platform& platform, c_application_data& application_data)
{
    mm_assert(session); // enter comes first
    stop_update_thread();
    scene->environment_audio->set_stopped(true);
    const c_game_state_context context = get_state_context();
    if (game_states->current)
        game_states->current->leave(context);
    store_player_settings(); // after the vehicle editor has counted its last backup
    game_states->current = nullptr;
    logic->wait_for_save(); // It may still be copying the folder.
    if (g_is_server)        // a client may share its folder with a running server
        platform.file_system.delete_user_directory(working_folder::path);
    for (const std::unique_ptr<c_game_state>& state : game_states->states)
    {
        if (state)
            state->unload(platform, application_data);
    }
    scene->clear_session();
    render_resources->release();
    menus->release_interface();
    release_interface_fonts(*resource_manager, application_data);
    renderer->release(*resource_manager);
    platform.line_drawing = nullptr;
    line_drawing.reset();
    c_content_pack_mask content;
    content.set_from_flags();
    application_data.network->end_session(content.mask);
    if (dedicated_server)
        host_session(*application_data.network, content.mask);
}

void c_application_state_game::resume_requested_save(mm_platform& platform, c_application_data& application_data)
{
    application_data.save_name = std::exchange(requested_save, "");
    leave(platform, application_data);
    if (!dedicated_server)
    {
        c_content_pack_mask content;
        content.set_from_flags();
        host_session(*application_data.network, content.mask);
    }
    for (std::unique_ptr<c_event_logic_to_game> event; logic_to_game_queue.pop(event);)
        event.reset();
    for (std::unique_ptr<c_event_game_to_logic> event; game_to_logic_queue.pop(event);)
        event.reset();
    enter(platform, application_data);
}

bool c_application_state_game::apply_player_settings()
{
    mm_assert(may_use_world());
    c_application_data& data = session->application_data;
    select_palette(data.graphics.color_palette);
    session->logic.apply_graphics_settings(data.graphics);
    post_game_to_logic_set_audio_volumes(data);
    if (const c_scene_object_character* const character = session->scene.get_local_character())
        post_seat_hints(*session, *character); // They name the keys, which may have changed.
    renderer->release(*resource_manager);
    renderer->initialise(session->platform, data, *resource_manager, data.graphics);
    return store_player_settings();
}

bool c_application_state_game::store_player_settings()
{
    if (g_is_dedicated_server || save_player_settings(session->platform.file_system, session->application_data))
        return true;
    log_line("The settings can't be written to %s", player_settings_file);
    return false;
}

void c_application_state_game::stop()
{
    stop_update_thread();
    flush_deferred_resources();
}

void c_application_state_game::flush_deferred_resources()
{
    mm_assert(may_use_world());
    deferred_resources->flush(*resource_manager);
    render_deferred_resources->flush(*resource_manager);
}

void c_application_state_game::tick(mm_platform& platform, c_application_data& application_data)
{
    mm_assert(session); // enter comes first
    application_data.update_http_tasks(platform);
    platform.delete_abandoned_tasks();
    application_data.is_exit_requested |= application_data.join_requested || application_data.is_disconnected;
    if (!requested_save.empty())
        resume_requested_save(platform, application_data);
    const c_game_state_context context = get_state_context();
    if (!update_thread_running())
    {
        logic_step();
        if (game_states->current)
            game_states->current->main_thread_update(context);
    }
    apply_logic_to_game_events();
    if (menus->ui)
    {
        input->release_removed_gamepads();
        menus->update_interface(static_cast<uint32_t>(get_time_ns() / 1000000));
    }
    control_update_thread();
    switch_game_state(context);
    if (!has_graphics)
        render_deferred_resources->discard(*resource_manager);
}

void c_application_state_game::create_requested_resources()
{
    flush_deferred_resources();
    resource_manager->create_pending(session->platform.file_system);
    resource_manager->process_pending(session->platform.file_system);
}

void c_application_state_game::render(const mm_resource_target* output)
{
    mm_assert(has_graphics && game_states->current);
    const bool is_playing = game_states->current == simulation;
    simulation->waypoint = menus->mission_map->waypoint.value_or(mm_vec3d());
    game_states->current->render(get_state_context(), {*renderer, *render_resources, output, get_time_ns(),
                                                       [this] { create_requested_resources(); }});
    if (is_playing && !simulation->photo_mode_active)
    {
        if (!menus->mission_map->is_minimised())
            menus->mission_map->render();
        if (!simulation->is_world_ready())
            simulation->render_interface(); // The map has cleared the screen.
    }
    menus->ui->render();
}

void c_application_state_game::logic_step()
{
    const uint64_t start_ns = get_time_ns();
    ++scene->logic_step_count;
    if (!g_is_server)
        client->client_step();
    else if (host->step())
    {
        const mm_ticket_lock guard(measured_rate_lock);
        measured_tick_rate = client->measure_tick_rate().value_or(measured_tick_rate);
    }
    if (g_is_server || client->has_played_update())
        simulation->step_timing.record_step(start_ns, client->get_step_period().count() * 1e6);
    if (simulation->player_list_dirty)
        post_event(logic_to_game_queue,
                   c_event_logic_to_game_refresh_player_list_ui{static_cast<int32_t>(get_network_tick_rate())});
    if (!has_graphics)
        deferred_resources->discard(*resource_manager);
}

void c_application_state_game::apply_logic_to_game_events()
{
    for (std::unique_ptr<c_event_logic_to_game> event; logic_to_game_queue.pop(event);)
    {
        if (on_logic_to_game_event)
            on_logic_to_game_event(*event);
        if (const auto* const notice = event->get_if<c_event_logic_to_game_notification>();
            notice && vehicle_editor && vehicle_editor->take_refusal(notice->text))
            continue;
        simulation->apply_logic_to_game_event(*event);
        if (menus->mission_map)
            menus->mission_map->apply_event(*event);
        if (simulation->interface)
            simulation->present_event(get_state_context(), *event);
        if (event->is<c_event_logic_to_game_save_persistent_data>())
            store_player_settings();
        if (event->is<c_event_logic_to_game_chat_message>())
            menus->show_new_chat_message();
    }
}

void c_application_state_game::switch_game_state(const c_game_state_context& context)
{
    if (game_states->requested_index == game_states->current_index)
        return;
    stop_update_thread();
    // read after the stop: the last step may have changed it
    const e_game_state requested = game_states->requested_index;
    if (game_states->current)
        game_states->current->leave(context);
    game_states->current = game_states->states[static_cast<uint32_t>(requested)].get();
    if (game_states->current)
        game_states->current->enter(context);
    game_states->current_index = requested;
    if (menus->mission_map && is_editor(requested))
        menus->mission_map->close(); // It isn't drawn over an editor, but would take its input.
    if (is_editor(requested))
        menus->hide_chat();
    post_game_to_logic_set_audio_volumes(context.application_data);
    context.application_data.state_flags.in_vehicle_editor = requested == e_game_state::vehicle_editor;
    if (requested == e_game_state::simulation && use_update_thread)
        start_update_thread();
}

// Posts the volumes. World sounds are muted outside the simulation state.
void c_application_state_game::post_game_to_logic_set_audio_volumes(const c_application_data& application_data)
{
    c_event_game_to_logic_set_audio_volumes event;
    std::ranges::copy(application_data.settings.volumes, event.volumes);
    if (game_states->current_index != e_game_state::simulation)
        event.volumes[volume_sounds] = event.volumes[volume_environment] = 0;
    post_event(game_to_logic_queue, event);
}

void c_application_state_game::post_game_to_logic_save_scene()
{
    post_event(game_to_logic_queue, c_event_game_to_logic_save_scene{});
}

uint32_t c_application_state_game::get_network_tick_rate()
{
    const mm_ticket_lock guard(network_tick_lock);
    return network_tick_rate;
}

void c_application_state_game::set_network_tick_rate(uint32_t rate)
{
    const mm_ticket_lock guard(network_tick_lock);
    network_tick_rate = rate;
}

uint32_t c_application_state_game::get_measured_tick_rate()
{
    const mm_ticket_lock guard(measured_rate_lock);
    return measured_tick_rate;
}

e_game_state c_application_state_game::get_game_state() const
{
    return game_states->current_index;
}

void c_application_state_game::request_game_state(e_game_state state)
{
    game_states->requested_index = state;
}

void c_application_state_game::notify_ready_to_spawn()
{
    spawning->notify_ready_to_spawn();
}

void c_application_state_game::mark_player_list_dirty()
{
    simulation->player_list_dirty = true;
}

void c_application_state_game::on_char_input(uint32_t character)
{
    input->on_char_input(character);
}

void c_application_state_game::on_key(int32_t key, int32_t action)
{
    input->on_key(key, action);
}

void c_application_state_game::on_key_repeat(int32_t key)
{
    input->on_key_repeat(key);
}

void c_application_state_game::on_mouse_move(const mm_pointer_event& pointer, mm_vec2 moved, int32_t wheel_steps)
{
    input->on_mouse_move(pointer, moved, wheel_steps);
}

void c_application_state_game::on_mouse_button(const mm_pointer_event& pointer, int32_t button, int32_t action)
{
    input->on_mouse_button(pointer, button, action);
}

void c_application_state_game::on_gamepad_axes(const mm_joystick_state& gamepad)
{
    input->on_gamepad_axes(gamepad);
}

void c_application_state_game::on_gamepad_buttons(const mm_joystick_state& gamepad, int32_t button, int32_t action)
{
    input->on_gamepad_buttons(gamepad, button, action);
}
