#include "game_states/pause_menu/ui_pause_menu_interface.h"

#include "game_states/pause_menu/ui_element_chat_box.h"
#include "game_states/pause_menu/ui_element_save_game_dialog.h"
#include "game_states/pause_menu/ui_pause_menu_main_panel.h"
#include "platform/platform_api.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/screens/load/ui_main_menu_load_game_view.h"
#include "ui/screens/settings/ui_main_menu_settings_view.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_element_shapes.h"

namespace
{

constexpr mm_vec2 size_of_parent = {-1, -1};
constexpr float min_chat_width = 0.6f;
constexpr mm_vec2 chat_position = {0.05f, 0.22f}, chat_size = {1.28f, 0.6f};

} // namespace

c_ui_pause_menu_interface::c_ui_pause_menu_interface(mm_file_system& files)
    : c_ui_element_clip_container({}, size_of_parent, e_ui_anchor::centre), files(files)
{
}

void c_ui_pause_menu_interface::init(mm_ui_draw_context& ui)
{
    background =
        &add<c_ui_element_background>(ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, ui_color::backdrop, false);
    main_panel = &add<c_ui_pause_menu_main_panel>(ui, {}, size_of_parent, e_ui_anchor::centre);
    chat_box =
        &add<c_ui_element_chat_box>(ui, chat_position, chat_size, e_ui_anchor::bottom_left, pause_action_send_chat);
    save_dialog =
        &add_child(ui, std::make_unique<c_ui_element_save_game_dialog>(pause_action_confirm_save, pause_action_back));
    load_view = &add_child(ui, std::make_unique<c_ui_main_menu_load_game_view>(
                                   files, pause_action_open_save, pause_action_delete_save, pause_action_back));
    settings_view = &add_child(ui, std::make_unique<c_ui_main_menu_settings_view>(files, pause_action_apply_settings,
                                                                                  pause_action_back, false));
    add_confirmations(ui);
}

void c_ui_pause_menu_interface::add_confirmations(mm_ui_draw_context& ui)
{
    const auto add_dialog = [&](e_text title, const mm_string& message, uint32_t confirm, uint32_t cancel)
    {
        return &add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog_basic>(get_localized_text(title),
                                                                                         message, confirm, cancel));
    };
    delete_confirmation = add_dialog(e_text::delete_save_data, get_localized_text(e_text::delete_save_question),
                                     pause_action_confirm_delete_save, pause_action_load);
    open_confirmation = add_dialog(e_text::unsaved_progress, get_localized_text(e_text::autosave_may_be_lost),
                                   pause_action_confirm_open_save, pause_action_load);
    quit_confirmation = add_dialog(e_text::quit_to_menu_title, "", pause_action_confirm_quit, pause_action_back);
    unsaved_confirmation = add_dialog(e_text::unsaved_progress,
                                      get_localized_text(e_text::save_before_quitting_question) + "\n\n" +
                                          get_localized_text(e_text::autosave_may_be_lost),
                                      pause_action_save_and_quit, pause_action_confirm_quit);
    unsaved_confirmation->escape_action = pause_action_back; // Its other button quits.
    unsaved_confirmation->set_confirm_tooltip(ui, get_localized_text(e_text::save_and_quit), "save");
    unsaved_confirmation->set_cancel_tooltip(ui, get_localized_text(e_text::quit_without_saving), "mainmenu");
    addon_editor_confirmation =
        add_dialog(e_text::return_to_addon_editor, get_localized_text(e_text::mission_is_being_tested),
                   pause_action_confirm_addon_editor, pause_action_back);
}

bool c_ui_pause_menu_interface::is_confirming() const
{
    return quit_confirmation->is_open() || unsaved_confirmation->is_open() || addon_editor_confirmation->is_open() ||
           delete_confirmation->is_open() || open_confirmation->is_open() ||
           (state == e_pause_menu_state::settings && settings_view->is_modal());
}

void c_ui_pause_menu_interface::set_state(mm_ui_draw_context& ui, e_pause_menu_state new_state)
{
    using enum e_pause_menu_state;
    state = new_state;

    // Otherwise a button of the old page would stay highlighted and keep the keyboard focus.
    ui.set_focus(nullptr);
    ui.set_hover(nullptr);
    ui.escape_action = 0;

    background->set_shown(state != closed && state != chat_entry);
    main_panel->set_open(state == main_page, false);
    save_dialog->set_open(state == save_name, false);
    load_view->set_open(state == load_game, false);
    settings_view->set_open(state == settings, false);
    delete_confirmation->set_open(state == confirm_delete_save, false);
    open_confirmation->set_open(state == confirm_open_save, false);
    quit_confirmation->set_open(state == confirm_quit, false);
    unsaved_confirmation->set_open(state == confirm_unsaved_progress, false);
    addon_editor_confirmation->set_open(state == confirm_addon_editor, false);
    chat_box->set_chat_entry(ui, state == chat_entry);
    if (state == save_name)
        ui.set_focus(save_dialog->name_box->content);
    if (state == confirm_delete_save)
        delete_confirmation->set_subject(ui, load_view->get_chosen_caption());
    if (state == confirm_open_save)
        open_confirmation->set_subject(ui, load_view->get_chosen_caption());
    if (state == confirm_quit)
        quit_confirmation->set_message(
            ui, get_localized_text(g_is_server ? e_text::quit_question : e_text::disconnect_question), ui_color::light);
}

void c_ui_pause_menu_interface::update(mm_ui_draw_context& ui)
{
    c_ui_element_clip_container::update(ui);
    fade_chat(ui);
}

void c_ui_pause_menu_interface::fade_chat(mm_ui_draw_context& ui)
{
    if (state == e_pause_menu_state::chat_entry)
        chat_fade_timer = chat_shown_updates;
    if (chat_fade_timer != 0)
        --chat_fade_timer;
    // It would lie under the controls of the other pages.
    const bool is_on_page = state == e_pause_menu_state::main_page && !chat_box->is_empty();
    const bool is_in_play =
        state == e_pause_menu_state::chat_entry || (state == e_pause_menu_state::closed && !chat_box->is_empty());
    const uint32_t left = is_on_page ? chat_fade_updates : is_in_play ? chat_fade_timer : 0;
    const float room = ui.platform.aspect_ratio - c_ui_pause_menu_main_panel::column_width / 2; // beside the menu
    const float width_on_page = std::clamp(room - 2 * chat_position.x, min_chat_width, chat_size.x);
    // Above a seat's controls it is low, because it would hide the view ahead.
    const bool is_above_controls = !is_on_page && controls_top != 0;
    const float height = is_above_controls ? 4 * ui_size::row : chat_size.y;
    chat_box->set_history_size(ui, {is_on_page ? width_on_page : chat_size.x, height});
    chat_box->position.y = is_above_controls ? controls_top + ui_size::gap : chat_position.y;
    if (left != 0 || chat_box->is_visible)
        chat_box->set_visible(ui, static_cast<uint8_t>(std::min(left, chat_fade_updates) * 255 / chat_fade_updates));
}

// A closed menu that is still fading out must not capture the pointer.
mm_ui_element* c_ui_pause_menu_interface::find_element_at(mm_vec2 point)
{
    return is_open() ? c_ui_element_clip_container::find_element_at(point) : nullptr;
}
