// The settings page, with tabs for graphics, audio, controls, general options and the language.
//
// The controls edit copies. Nothing takes effect until the owner calls `apply`.
#pragma once

#include <functional>
#include <map>

#include "platform/settings/graphics_settings.h"
#include "platform/settings/user_settings.h"
#include "ui/screens/settings/key_binding.h"
#include "ui/screens/settings/translation_files.h"

class c_application_data;
class c_ui_element_editbox;
class c_ui_element_scroll_container;
class c_ui_element_tab_button_group;
enum class e_text : uint32_t;

class c_ui_main_menu_settings_view final : public c_ui_screen_view
{
public:
    enum e_tab : uint32_t
    {
        graphics_tab,
        audio_tab,
        controls_tab,
        general_tab,
        language_tab,
        tab_count
    };

    // Only a main menu's view can change the language.
    c_ui_main_menu_settings_view(mm_file_system& files, uint32_t apply_action, uint32_t back_action, bool is_main_menu)
        : c_ui_screen_view({}, {2.4f, 1.8f}, e_ui_anchor::centre),
          files(files),
          apply_action(apply_action),
          back_action(back_action),
          is_main_menu(is_main_menu)
    {
    }

    void on_open(mm_ui_draw_context& ui, const c_application_data& application_data); // Shows the current settings.
    void apply(c_application_data& application_data);        // Also replaces the process's input bindings.
    void show_result(mm_ui_draw_context& ui, bool is_saved); // For three seconds.
    bool is_modal() const;                                   // A dialog is open, or a binding is being captured.
    bool close_dialog(); // The back action does this first. Returns false if none is open.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_element_tab_button_group* tab_bar = nullptr;
    std::map<e_text, c_ui_element_composite_ext*> controls; // By their caption.
    std::array<c_ui_key_row*, input_action_count> key_rows = {};
    c_ui_key_target* key_target = nullptr;
    c_ui_element_point_button *apply_button = nullptr, *reset_button = nullptr;
    c_ui_element_point_button *confirm_button = nullptr, *cancel_button = nullptr; // Of the dialog.
    c_ui_element_text* result_text = nullptr;                                      // Of the last saving.
    c_ui_element_text* language_notice = nullptr;                                  // Null in a main menu.
    std::vector<c_ui_label_button*> language_buttons;                              // English first.

private:
    class panel;
    struct column;
    using callback = std::function<void(mm_ui_draw_context&)>;

    struct values
    {
        c_user_settings user;
        c_persistent_data_graphics::data graphics;
        float physics_rate = 0;
        bool wildlife_enabled = true;
        uint32_t fish_spawn_rate = 2;
    };

    // Copies between a control and its field of `edited`.
    struct binding
    {
        callback show;
        std::function<void()> read;
    };

    void build_graphics_tab(mm_ui_draw_context& ui);
    void build_audio_tab(mm_ui_draw_context& ui);
    void build_controls_tab(mm_ui_draw_context& ui);
    void build_general_tab(mm_ui_draw_context& ui);
    void build_language_tab(mm_ui_draw_context& ui);
    void build_dialog(mm_ui_draw_context& ui);
    void list_languages(mm_ui_draw_context& ui);
    void show_values(mm_ui_draw_context& ui);
    void open_dialog(mm_ui_draw_context& ui, e_text title_id, const mm_string& message, callback on_confirm,
                     bool asks_for_name = false);

    mm_file_system& files;
    const uint32_t apply_action, back_action;
    const bool is_main_menu;
    values edited;
    mm_input_action_table actions;
    std::vector<binding> bindings;
    std::array<panel*, tab_count> tabs = {};
    std::vector<c_translation> translations;
    c_ui_element_scroll_container* language_list = nullptr;
    c_ui_element_text* language_warning = nullptr;

    uint32_t result_updates = 0; // For which the result stays.
    c_ui_element_background* background = nullptr;
    panel* dialog = nullptr;
    c_ui_element_text *dialog_title = nullptr, *dialog_message = nullptr;
    c_ui_element_editbox* name_box = nullptr;
    c_ui_screen_part* name_row = nullptr;
    callback confirmed;
};
