#include "server/input/menu_controller.h"

#include "editor/panels/component_item.h"
#include "editor/panels/component_pictures.h"
#include "game/interaction/interaction_rules.h"
#include "game_states/game_state_set.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_notification_system.h"
#include "game_states/hud/ui_element_rogue_mode_end_screen.h"
#include "game_states/hud/ui_network_debug.h"
#include "game_states/pause_menu/ui_element_chat_box.h"
#include "game_states/pause_menu/ui_element_save_game_dialog.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/pause_menu/ui_pause_menu_main_panel.h"
#include "game_states/pause_menu/ui_pause_menu_multiplayer_waiting.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/machine/crash_handler.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/ui/ui.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/client/session_client.h"
#include "server/input/input_router.h"
#include "ui/screens/load/ui_main_menu_load_game_view.h"
#include "ui/screens/map/mission_map.h"
#include "ui/screens/research/ui_map_research_view.h"
#include "ui/screens/settings/ui_main_menu_settings_view.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/ui_helpers.h"
#include "ui/widgets/ui_images.h"

static void register_sprites(mm_file_system& files, mm_ui_draw_context& ui)
{
    ui.add_sprite("slider_bar", ui.add_atlas("graphics/ui/slider/slider_bar_d.txtr", 512, 512), 16, 496, 236, 260);
    ui.load_atlas(files, "graphics/ui/boxes/atlas_box_icon.xml");
    ui.load_atlas(files, "graphics/ui/map/atlas_mapicons.xml");
    register_main_ui_images(files, ui);
}

c_menu_controller::c_menu_controller(c_application_state_game& owner, const c_session& shown)
    : application(owner), session(shown)
{
}

c_menu_controller::~c_menu_controller() = default;

void c_menu_controller::create_interface()
{
    const c_application_data& application_data = session.application_data;
    ui = std::make_unique<mm_ui>(session.platform, *application.resource_manager, application_data);
    mm_ui_draw_context& context = ui->context;
    register_sprites(session.platform.file_system, context);

    mission_map = std::make_unique<c_mission_map>(session.platform, *application.resource_manager,
                                                  session.application_data, application.game_to_logic_queue);
    pictures = std::make_unique<c_component_pictures>(*application.resource_manager);
    const auto find_picture = [this](const c_vehicle_component_definition& definition)
    { return pictures->find({.definition = &definition}); };
    mission_map->screen->research_view->find_picture = find_picture;
    if (application.simulation->interface)
        application.simulation->interface->hud->notifications->find_picture = find_picture;
    pause_menu = &ui->add_child(context, std::make_unique<c_ui_pause_menu_interface>(session.platform.file_system));
    pause_menu->main_panel->set_audio_volumes(context, application_data.settings.volumes);
    if (!application_data.save_name.empty() && application_data.save_name != "autosave")
        pause_menu->save_dialog->name_box->set_text(context, application_data.save_name);
    auto& end_screen =
        ui->add_child(context, std::make_unique<c_ui_element_rogue_mode_end_screen>(pause_action_confirm_quit));
    auto& waiting =
        ui->add_child(context, std::make_unique<c_ui_pause_menu_multiplayer_waiting>(pause_action_confirm_quit));
    application.simulation->widgets = {&context, pause_menu->chat_box, &waiting, &end_screen};
    refresh_pause_menu_entries(session.network);

    version_label = &ui->add_child(context, create_version_label());
    constexpr c_ui_text_look notice_look = {
        .scale = 0.0006f, .line_spacing = 1.1f, .alignment = e_ui_anchor::centre, .has_plate = true};
    gamepad_notice =
        &ui->add_child(context, std::make_unique<c_ui_element_text>(mm_vec2{0, 0.5f}, mm_vec2{2, 0.1f},
                                                                    e_ui_anchor::bottom, mm_string(), notice_look));
    gamepad_notice->is_visible = false;
    ui->add_child(context, std::make_unique<c_ui_network_debug>(mm_vec2{0.05f, -0.05f}, mm_vec2{1.8f, 0.075f},
                                                                e_ui_anchor::top_left))
        .is_visible = false;
}

void c_menu_controller::release_interface()
{
    application.simulation->widgets = {};
    pause_menu = nullptr;
    mission_map.reset();
    pictures.reset();
    ui.reset();
}

void c_menu_controller::update_interface(uint32_t now_ms)
{
    pictures->begin_update();
    if (!ui->context.actions.empty())
    {
        const mm_ticket_lock world = application.lock_world();
        handle_ui_actions();
    }
    const c_game_state* const state = application.game_states->current;
    version_label->is_visible = !state || state->is_interface_shown();
    gamepad_notice_frames -= gamepad_notice_frames != 0;
    gamepad_notice->is_visible =
        gamepad_notice_frames != 0 && is_editor(application.game_states->current_index) && !pause_menu->is_open();
    hold_hidden_messages();
    if (application.simulation->interface)
        pause_menu->controls_top = application.simulation->interface->driving_controls->get_top();
    ui->update(now_ms);
    if (!mission_map->is_minimised() || mission_map->active_mission)
        update_map(now_ms);
    const c_ui_pause_menu_main_panel& page = *pause_menu->main_panel;
    if (page.is_open() && page.take_moved_volumes(session.application_data.settings.volumes))
        application.post_game_to_logic_set_audio_volumes(session.application_data);
}

void c_menu_controller::update_map(uint32_t now_ms)
{
    const c_game_state_simulation& simulation = *application.simulation;
    mission_map->debug_flags = simulation.vehicle_debug_render_mode != 0 ? simulation.debug_draw_flags : 0;
    if (simulation.interface)
        mission_map->notices =
            simulation.interface->hud->notifications->get_covered_area(simulation.interface->hud_root.size);
    const mm_ticket_lock world = application.lock_world();
    mission_map->update(session.scene, now_ms);
}

// ---- Availability ----

bool c_menu_controller::can_open_overlay() const
{
    const c_ui_pause_menu_multiplayer_waiting& waiting = *application.simulation->widgets.multiplayer_waiting;
    return application.game_states->current_index == e_game_state::simulation &&
           !application.simulation->rogue_mode_ended && !application.simulation->death_screen_active &&
           (!waiting.is_open() || waiting.has_spinner());
}

bool c_menu_controller::can_enter_photo_mode() const
{
    return can_open_overlay() && !application.simulation->creative_menu_visible && get_game_mode_settings().photo_mode;
}

bool c_menu_controller::can_open_creative_menu() const
{
    return can_open_overlay() && !application.simulation->photo_mode_active && get_game_mode_settings().creative_menu;
}

bool c_menu_controller::can_open_creative_menu_as_host(const mm_network_api& network) const
{
    return can_open_creative_menu() && g_is_server && is_local_player_authorized(network);
}

void c_menu_controller::refresh_pause_menu_entries(const mm_network_api& network)
{
    const bool has_addon_editor =
        application.game_states->states[static_cast<uint32_t>(e_game_state::mission_editor)] != nullptr;
    const c_game_mode_settings& rules = get_game_mode_settings();
    const auto get_obstacle = [&](bool is_available, bool is_allowed, const char* prohibition)
    {
        return is_available                                        ? nullptr
               : !is_allowed                                       ? prohibition
               : is_editor(application.game_states->current_index) ? "Leave the editor first."
                                                                   : "Your character must be in the world and alive.";
    };
    const std::pair<e_pause_menu_action, const char*> entries[] = {
        {pause_action_save, // A client has only part of the world.
         get_obstacle(g_is_server, false, "The server saves the world by itself.")},
        {pause_action_load, get_obstacle(g_is_server, false, "Only the host of a session can load a world.")},
        {pause_action_photo_mode,
         get_obstacle(can_enter_photo_mode(), rules.photo_mode, "The rules of this world forbid it.")},
        {pause_action_custom_menu, get_obstacle(can_open_creative_menu(), rules.creative_menu,
                                                "The rules of this world forbid it (settings_menu).")},
        {pause_action_addon_editor, get_obstacle(has_addon_editor && can_open_creative_menu_as_host(network),
                                                 has_addon_editor && g_is_server && rules.creative_menu,
                                                 "Only the host of a session can edit addons.")}};
    for (const auto& [action, obstacle] : entries)
        pause_menu->main_panel->set_obstacle(ui->context, action, obstacle);
}

// ---- Opening and closing ----

static void release_held_input(c_application_state_game& application)
{
    if (application.game_states->current)
        application.game_states->current->release_input();
    application.simulation->release_controls(application.get_state_context());
}

void c_menu_controller::toggle_pause_menu()
{
    ui->clear_interaction();
    release_held_input(application);
    if (!application.simulation->is_world_ready())
        return mission_map->go_back();

    if (!pause_menu->is_open() && application.simulation->photo_mode_active)
        post_event(application.game_to_logic_queue, c_event_game_to_logic_set_is_photo_mode{false});
    else if (application.simulation->creative_menu_visible && !pause_menu->is_open())
        application.simulation->creative_menu_visible = false;
    else if (session.application_data.join_requested)
        session.application_data.is_exit_requested = true;
    else if (!pause_menu->is_open())
        open_pause_menu(session.network);
    else if (!pause_menu->is_confirming())
        close_pause_menu();
    application.input->reset_character_input();
    if (application.simulation->is_keypad_open())
        application.simulation->close_keypad(application.get_state_context());
}

void c_menu_controller::open_pause_menu(const mm_network_api& network)
{
    pause_menu->set_state(ui->context, e_pause_menu_state::main_page);
    refresh_pause_menu_entries(network);
    if (!g_is_dedicated_server)
        post_event(application.game_to_logic_queue, c_event_game_to_logic_set_is_simulation_paused{true});
}

void c_menu_controller::close_pause_menu()
{
    pause_menu->set_state(ui->context, e_pause_menu_state::closed);
    post_event(application.game_to_logic_queue, c_event_game_to_logic_set_is_simulation_paused{false});
}

void c_menu_controller::close_map()
{
    if (!application.simulation->is_world_ready() || !mission_map->is_minimised())
        mission_map->close();
}

void c_menu_controller::enter_photo_mode()
{
    if (!can_enter_photo_mode())
        return;
    close_map();
    close_pause_menu();
    application.simulation->release_controls(application.get_state_context());
    post_event(application.game_to_logic_queue, c_event_game_to_logic_set_is_photo_mode{true});
    application.input->reset_character_input();
}

void c_menu_controller::toggle_creative_menu()
{
    if (!can_open_creative_menu())
        return;
    close_map();
    close_pause_menu();
    application.simulation->release_controls(application.get_state_context());
    application.simulation->creative_menu_visible = !application.simulation->creative_menu_visible;
    application.input->reset_character_input();
}

// ---- The chat ----

void c_menu_controller::begin_chat_entry()
{
    // Clicking outside the input line leaves chat entry open but unfocused, so it may be entered again.
    if (pause_menu->is_open() && pause_menu->get_state() != e_pause_menu_state::chat_entry)
        return;
    pause_menu->set_state(ui->context, e_pause_menu_state::chat_entry);
    // The input line will consume the release of keys that are down.
    release_held_input(application);
    application.input->reset_character_input();
}

mm_string c_menu_controller::end_chat_entry()
{
    pause_menu->set_state(ui->context, e_pause_menu_state::closed);
    pause_menu->chat_fade_timer = c_ui_pause_menu_interface::chat_shown_updates;
    return pause_menu->chat_box->take_line(ui->context);
}

void c_menu_controller::show_new_chat_message()
{
    has_unseen_chat |= session.application_data.settings.show_new_chat_messages;
}

void c_menu_controller::hide_chat()
{
    if (!pause_menu || pause_menu->get_state() == e_pause_menu_state::main_page)
        return;
    has_unseen_chat |= pause_menu->chat_fade_timer != 0;
    pause_menu->chat_fade_timer = 0;
}

void c_menu_controller::hold_hidden_messages()
{
    const e_pause_menu_state page = pause_menu->get_state();
    c_game_state_simulation& simulation = *application.simulation;
    simulation.is_interface_covered = simulation.widgets.multiplayer_waiting->is_open() ||
                                      (page != e_pause_menu_state::closed && page != e_pause_menu_state::chat_entry);
    const bool is_chat_hidden = simulation.is_interface_covered || is_editor(application.game_states->current_index) ||
                                simulation.photo_mode_active || simulation.creative_menu_visible ||
                                simulation.is_player_list_open();
    if (page == e_pause_menu_state::main_page) // It shows the chat by itself.
        has_unseen_chat = false;
    else if (!is_chat_hidden && std::exchange(has_unseen_chat, false))
        pause_menu->chat_fade_timer = c_ui_pause_menu_interface::chat_shown_updates;
}

void c_menu_controller::show_gamepad_notice()
{
    constexpr uint32_t shown_frames = 6000 / c_application_state_game::frame_ms;
    const mm_input_action& back = get_input_action_table().actions[action_ui_back];
    const mm_string way_out = back.pad_button != no_pad_button
                                  ? " Press " + get_pad_button_name(back.pad, back.pad_button) + " to leave."
                                  : "";
    const bool has_panels = application.game_states->current_index == e_game_state::vehicle_editor;
    gamepad_notice->set_text(ui->context, mm_string(has_panels ? "Building" : "This editor") +
                                              " needs a mouse and a keyboard." + way_out);
    gamepad_notice_frames = shown_frames;
}

// ---- Menu actions ----

void c_menu_controller::handle_ui_actions()
{
    const mm_ring_queue<uint32_t> ui_actions = std::move(ui->context.actions);
    for (const uint32_t action : ui_actions)
        handle_ui_action(action);
}

void c_menu_controller::handle_ui_action(uint32_t action)
{
    const auto show = [this](e_pause_menu_state page) { pause_menu->set_state(ui->context, page); };
    switch (action)
    {
    case pause_action_resume:
        return close_pause_menu();
    case pause_action_back:
        if (pause_menu->settings_view->close_dialog())
            return;
        return pause_menu->get_state() == e_pause_menu_state::chat_entry ? close_pause_menu()
                                                                         : show(e_pause_menu_state::main_page);
    case pause_action_save:
        return show(e_pause_menu_state::save_name);
    case pause_action_confirm_save:
        take_save_name();
        application.post_game_to_logic_save_scene();
        return show(e_pause_menu_state::main_page);
    case pause_action_load:
        pause_menu->load_view->refresh(ui->context);
        return show(e_pause_menu_state::load_game);
    case pause_action_open_save:
        return show(e_pause_menu_state::confirm_open_save);
    case pause_action_confirm_open_save:
        return application.request_save(pause_menu->load_view->get_chosen_name());
    case pause_action_delete_save:
        return show(e_pause_menu_state::confirm_delete_save);
    case pause_action_confirm_delete_save:
        session.logic.wait_for_save(); // it may be writing the same folder
        pause_menu->load_view->delete_chosen(ui->context);
        return show(e_pause_menu_state::load_game);
    case pause_action_settings:
        pause_menu->settings_view->on_open(ui->context, session.application_data);
        return show(e_pause_menu_state::settings);
    case pause_action_apply_settings:
        return apply_settings();
    case pause_action_photo_mode:
        return enter_photo_mode();
    case pause_action_custom_menu:
        return toggle_creative_menu();
    case pause_action_addon_editor:
    case pause_action_confirm_addon_editor:
        application.game_states->requested_index = e_game_state::mission_editor;
        return close_pause_menu();
    case pause_action_quit:
        return show(g_is_server ? e_pause_menu_state::confirm_unsaved_progress : e_pause_menu_state::confirm_quit);
    case pause_action_save_and_quit:
        return save_and_quit();
    case pause_action_confirm_quit:
        session.application_data.is_exit_requested = true;
        return;
    case pause_action_send_chat:
        if (mm_string line = end_chat_entry(); !line.trim_right().empty())
            application.client->chat_lines.push_back(std::move(line));
        return;
    }
}

void c_menu_controller::apply_settings()
{
    pause_menu->settings_view->apply(session.application_data);
    pause_menu->main_panel->set_audio_volumes(ui->context, session.application_data.settings.volumes);
    pause_menu->settings_view->show_result(ui->context, application.apply_player_settings());
}

void c_menu_controller::take_save_name()
{
    session.scene.requested_save_name = pause_menu->save_dialog->name_box->get_text().trim_right();
    session.scene.is_named_save_requested = true;
}

// Saves synchronously, since the session ends before the logic would handle a save event. Doesn't quit if the save
// fails.
void c_menu_controller::save_and_quit()
{
    c_game_logic& logic = session.logic;
    logic.wait_for_save();
    take_save_name();
    logic.start_save(session.platform.file_system, "");
    session.application_data.is_exit_requested = logic.wait_for_save();
}
