// The application's own interface: when the pause menu, the chat, photo mode and the creative menu open and close, and
// what the menu's buttons do.
#include "server/application/application_state_game.h"

#include "game_states/game_state_set.h"
#include "game_states/hud/ui_element_rogue_mode_end_screen.h"
#include "game_states/hud/ui_network_debug.h"
#include "game_states/pause_menu/ui_element_chat_box.h"
#include "game_states/pause_menu/ui_element_save_game_dialog.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/pause_menu/ui_pause_menu_main_panel.h"
#include "game_states/pause_menu/ui_pause_menu_multiplayer_waiting.h"
#include "game_states/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/machine/crash_handler.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/ui/ui.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/ui_images.h"

static void register_pictures(mm_file_system& files, mm_ui_draw_context& ui)
{
    ui.add_sprite("slider_bar", ui.add_atlas("graphics/ui/slider/slider_bar_d.txtr", 512, 512), 16, 496, 236, 260);
    ui.load_atlas(files, "graphics/ui/boxes/atlas_box_icon.xml");
    ui.load_atlas(files, "graphics/ui/map/atlas_mapicons.xml");
    register_main_ui_images(files, ui);
}

static std::unique_ptr<c_ui_element_text> create_version_label()
{
    constexpr mm_vec2 position = {0.03f, 0.01f}, size = {2, 0.1f};
    constexpr c_ui_text_look look = {.scale = 0.00035f, .line_spacing = 1.1f, .alignment = e_ui_anchor::bottom_left};
    return std::make_unique<c_ui_element_text>(position, size, e_ui_anchor::bottom_left, g_application_version, look);
}

void c_application_state_game::create_interface(const c_session& session)
{
    const c_application_data& application_data = session.application_data;
    ui = std::make_unique<mm_ui>(session.platform, *resource_manager, application_data.interface_font.font);
    mm_ui_draw_context& context = ui->context;
    register_pictures(session.platform.file_system, context);

    pause_menu = &ui->add_child(context, std::make_unique<c_ui_pause_menu_interface>());
    pause_menu->main_panel->set_audio_volumes(context, application_data.settings.volumes);
    if (!application_data.save_name.empty() && application_data.save_name != "autosave")
        pause_menu->save_dialog->name_box->set_text(context, application_data.save_name);
    auto& end_screen =
        ui->add_child(context, std::make_unique<c_ui_element_rogue_mode_end_screen>(pause_action_confirm_quit));
    auto& waiting =
        ui->add_child(context, std::make_unique<c_ui_pause_menu_multiplayer_waiting>(pause_action_confirm_quit));
    simulation->widgets = {&context, pause_menu->chat_box, &waiting, &end_screen};
    refresh_pause_menu_entries(session.network);

    ui->add_child(context, create_version_label());
    ui->add_child(context, std::make_unique<c_ui_network_debug>(mm_vec2{0.05f, -0.05f}, mm_vec2{1.8f, 0.075f},
                                                                e_ui_anchor::top_left))
        .is_visible = false;
}

void c_application_state_game::release_interface()
{
    simulation->widgets = {};
    pause_menu = nullptr;
    ui.reset();
}

void c_application_state_game::update_interface(const c_session& session, uint32_t now_ms)
{
    if (!ui->context.actions.empty())
    {
        const mm_ticket_lock world = hold_world();
        handle_ui_actions(session);
    }
    ui->update(now_ms);
    const c_ui_pause_menu_main_panel& page = *pause_menu->main_panel;
    if (page.is_open() && page.take_moved_volumes(session.application_data.settings.volumes))
        post_game_to_logic_set_audio_volumes(session.application_data);
}

// ---- What may be opened ----

bool c_application_state_game::can_leave_the_play() const
{
    const c_ui_pause_menu_multiplayer_waiting& waiting = *simulation->widgets.multiplayer_waiting;
    return game_states->current_index == e_game_state::simulation && !simulation->rogue_mode_ended &&
           !simulation->death_screen_active && (!waiting.is_open() || waiting.has_spinner());
}

bool c_application_state_game::can_enter_photo_mode() const
{
    return can_leave_the_play() && !simulation->creative_menu_visible && get_game_mode_settings().photo_mode;
}

bool c_application_state_game::can_open_creative_menu() const
{
    return can_leave_the_play() && !simulation->photo_mode_active && get_game_mode_settings().creative_menu;
}

bool c_application_state_game::can_open_creative_menu_as_host(const mm_network_api& network) const
{
    const mm_network_peer_info* const player = network.local_player;
    return can_open_creative_menu() && g_is_server && player && (player->is_admin || player->is_authorized);
}

void c_application_state_game::refresh_pause_menu_entries(const mm_network_api& network)
{
    const bool has_addon_editor = game_states->states[static_cast<uint32_t>(e_game_state::mission_editor)] != nullptr;
    const std::pair<e_pause_menu_action, bool> entries[] = {
        {pause_action_save, g_is_server}, // a client has only a part of the world
        {pause_action_load, false},       // the menu has no page for it, as for the next one
        {pause_action_settings, false},
        {pause_action_photo_mode, can_enter_photo_mode()},
        {pause_action_custom_menu, can_open_creative_menu()},
        {pause_action_addon_editor, has_addon_editor && can_open_creative_menu_as_host(network)}};
    for (const auto& [action, is_available] : entries)
        pause_menu->main_panel->set_available(ui->context, action, is_available);
}

// ---- Opening and closing ----

void c_application_state_game::toggle_pause_menu(const c_session& session)
{
    ui->clear_interaction();
    if (!simulation->is_world_ready())
        return close_map();

    if (!pause_menu->is_open() && simulation->photo_mode_active)
        post_event(game_to_logic_queue, c_event_game_to_logic_set_is_photo_mode{false});
    else if (simulation->creative_menu_visible && !pause_menu->is_open())
        simulation->creative_menu_visible = false;
    else if (session.application_data.join_requested)
        session.application_data.is_exit_requested = true;
    else if (!pause_menu->is_open())
        open_pause_menu(session.network);
    else if (!pause_menu->is_confirming())
        close_pause_menu();
    reset_character_input();
}

void c_application_state_game::open_pause_menu(const mm_network_api& network)
{
    pause_menu->set_state(ui->context, e_pause_menu_state::main_page);
    refresh_pause_menu_entries(network);
    if (!g_is_dedicated_server)
        post_event(game_to_logic_queue, c_event_game_to_logic_set_is_simulation_paused{true});
}

void c_application_state_game::close_pause_menu()
{
    pause_menu->set_state(ui->context, e_pause_menu_state::closed);
    post_event(game_to_logic_queue, c_event_game_to_logic_set_is_simulation_paused{false});
}

void c_application_state_game::close_map()
{
    if (!simulation->is_world_ready())
        post_event(game_to_logic_queue, c_event_game_to_logic_set_map_minimised{true});
}

void c_application_state_game::enter_photo_mode()
{
    if (!can_enter_photo_mode())
        return;
    close_map();
    close_pause_menu();
    post_event(game_to_logic_queue, c_event_game_to_logic_set_is_photo_mode{true});
    reset_character_input();
}

void c_application_state_game::toggle_creative_menu()
{
    if (!can_open_creative_menu())
        return;
    close_map();
    close_pause_menu();
    simulation->creative_menu_visible = !simulation->creative_menu_visible;
    reset_character_input();
}

// ---- The chat ----

void c_application_state_game::begin_chat_entry()
{
    // A click beside the line leaves it open, but without the keys.
    if (pause_menu->is_open() && pause_menu->get_state() != e_pause_menu_state::chat_entry)
        return;
    pause_menu->set_state(ui->context, e_pause_menu_state::chat_entry);
    reset_character_input(); // the line will keep the release of what is held
}

mm_string c_application_state_game::end_chat_entry()
{
    pause_menu->set_state(ui->context, e_pause_menu_state::closed);
    pause_menu->chat_fade_timer = c_ui_pause_menu_interface::chat_shown_updates;
    return pause_menu->chat_box->take_line(ui->context);
}

void c_application_state_game::wake_chat(const c_application_data& application_data)
{
    if (!pause_menu || pause_menu->get_state() == e_pause_menu_state::main_page)
        return;
    const bool is_in_the_way =
        is_editor(game_states->current_index) || simulation->photo_mode_active || simulation->creative_menu_visible;
    if (!is_in_the_way && application_data.settings.show_new_chat_messages)
        pause_menu->chat_fade_timer = c_ui_pause_menu_interface::chat_shown_updates;
}

// ---- The menu's buttons ----

void c_application_state_game::handle_ui_actions(const c_session& session)
{
    const mm_ring_queue<uint32_t> ui_actions = std::move(ui->context.actions);
    for (const uint32_t action : ui_actions)
        handle_ui_action(session, action);
}

void c_application_state_game::handle_ui_action(const c_session& session, uint32_t action)
{
    const auto show = [this](e_pause_menu_state page) { pause_menu->set_state(ui->context, page); };
    switch (action)
    {
    case pause_action_resume:
        return close_pause_menu();
    case pause_action_back:
        return pause_menu->get_state() == e_pause_menu_state::chat_entry ? close_pause_menu()
                                                                         : show(e_pause_menu_state::main_page);
    case pause_action_save:
        return show(e_pause_menu_state::save_name);
    case pause_action_confirm_save:
        take_save_name();
        post_game_to_logic_save_scene();
        return show(e_pause_menu_state::main_page);
    case pause_action_photo_mode:
        return enter_photo_mode();
    case pause_action_custom_menu:
        return toggle_creative_menu();
    case pause_action_addon_editor:
    case pause_action_confirm_addon_editor:
        game_states->requested_index = e_game_state::mission_editor;
        return close_pause_menu();
    case pause_action_quit:
        return show(g_is_server ? e_pause_menu_state::confirm_unsaved_progress : e_pause_menu_state::confirm_quit);
    case pause_action_save_and_quit:
        return save_and_quit(session);
    case pause_action_confirm_quit:
        session.application_data.is_exit_requested = true;
        return;
    case pause_action_send_chat:
        if (mm_string line = end_chat_entry(); !line.trim_right().empty())
            chat_lines.push_back(std::move(line));
        return;
    }
}

void c_application_state_game::take_save_name()
{
    scene->requested_save_name = pause_menu->save_dialog->name_box->get_text().trim_right();
    scene->is_named_save_requested = true;
}

// The session ends before the logic would get to it, so the save is made here. Whoever can't save stays in his world.
void c_application_state_game::save_and_quit(const c_session& session)
{
    c_game_logic& logic = simulation->game_logic;
    logic.wait_for_save();
    take_save_name();
    logic.start_save(session.platform.file_system, "");
    session.application_data.is_exit_requested = logic.wait_for_save();
}
