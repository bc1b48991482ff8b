// The menu page that lists the saved games, newest first.
#pragma once

#include "ui/screens/screen_parts.h"

class c_ui_element_file_grid;
class c_ui_element_scroll_container;

class c_ui_main_menu_load_game_view final : public c_ui_screen_view
{
public:
    c_ui_main_menu_load_game_view(mm_file_system& files, uint32_t open_action, uint32_t delete_action,
                                  uint32_t back_action)
        : c_ui_screen_view({}, {2.4f, 1.8f}, e_ui_anchor::centre),
          files(files),
          open_action(open_action),
          delete_action(delete_action),
          back_action(back_action)
    {
    }

    void refresh(mm_ui_draw_context& ui); // Reads the folder. Call before opening the page.
    mm_string get_chosen_name() const;    // Of the save that was clicked last; empty if there is none.
    mm_string get_chosen_caption() const; // Its name and date, for a question.
    void delete_chosen(mm_ui_draw_context& ui);

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_file_grid* grid = nullptr;

private:
    mm_file_system& files;
    const uint32_t open_action, delete_action, back_action;
    c_ui_element_scroll_container* scroll = nullptr;
};
