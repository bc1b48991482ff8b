// A single-line text field with centered text, a caret and a selection. Each byte is one character.
#pragma once

#include "render/base/ui/text_geometry.h"
#include "render/base/ui/ui_draw_context.h"
#include "render/base/ui/ui_element.h"

struct mm_ui_editbox_colors
{
    mm_color8 text;
    mm_color8 normal; // normal, hover and editing are background colors.
    mm_color8 hover;
    mm_color8 editing;
    mm_color8 selection;
    mm_color8 caret;
};

class mm_ui_element_editbox : public mm_ui_element
{
public:
    mm_ui_element_editbox(mm_vec2 size, const mm_string& text, const mm_ui_editbox_colors& colors,
                          uint32_t enter_action);

    const mm_string& get_text() const { return text; }
    // Truncates to max_length and moves the caret to the end.
    void set_text(mm_ui_draw_context& ui, const mm_string& new_text);
    void set_text_color(mm_ui_draw_context& ui, mm_color8 color);
    mm_string get_selected_text() const { return text.substr(cursor, static_cast<int32_t>(selection_length)); }

    void init(mm_ui_draw_context& ui) override;
    void release(mm_ui_draw_context& ui) override { geometry.release(ui.resource_manager); }
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }
    bool opens_navigation_entry() const override { return is_navigation_target(); }
    bool is_navigation_target() const override { return is_enabled && is_visible; }

    void on_hover_end(mm_ui_draw_context& ui) override { ui.is_text_entry_active = false; }
    void on_select_begin(mm_ui_draw_context& ui) override;
    void on_select_end(mm_ui_draw_context& ui) override;
    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override;
    bool handle_char(mm_ui_draw_context& ui, uint32_t character) override;
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override;
    bool handle_key_repeat(mm_ui_draw_context& ui, int32_t key) override;
    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override;

    uint32_t enter_action;   // Posted by Enter and by gamepad select; 0 for none.
    uint32_t end_action = 0; // Posted when the box loses the focus.
    uint32_t max_length = 128;
    bool is_enabled = true;
    bool selects_all_on_click = false; // The first click selects the text, so that typing replaces it.
    uint8_t opacity = 255;
    mm_text_geometry geometry; // Its styles color the tagged parts of the text.

protected:
    // Lays out the visible part of the text. Subclasses insert style tags to color it.
    virtual void layout_text(mm_ui_draw_context& ui, const mm_string& shown);

    void select_all();
    void insert(char character);
    void delete_selection();
    void show_text(mm_ui_draw_context& ui); // Call after each change of the text.

private:
    float caret_x(uint32_t index) const; // Relative to the center of the box.
    float get_advance(uint32_t index) const;
    uint32_t index_at_pointer() const;
    void edit(mm_ui_draw_context& ui, int32_t key);
    void move_left();
    void move_right();

    mm_string text;
    mm_ui_editbox_colors colors;
    uint32_t first_shown = 0; // A text that is too wide is scrolled to its end.
    uint32_t cursor = 0;      // Also the start of the selection.
    uint32_t selection_length = 0;
    bool is_selection_at_start = false; // The caret is at the start of the selection.
    bool is_editing = false;
    bool is_first_click = false; // The next click selects the text.
    bool is_shift_held = false;
    float pointer_x = 0;
    uint32_t blink_counter = 0;
    uint32_t double_click_steps_left = 0;
};
