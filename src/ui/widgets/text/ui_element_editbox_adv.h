// The multi-line text and code editor. Code mode adds the code font, Lua coloring, automatic indentation and a band
// behind the caret's line.
#pragma once

#include "ui/widgets/text/rich_text_layout.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_scroll_container;

// The editing element. It is as high as its text. Positions are byte indices at character boundaries.
class c_ui_element_editbox_adv_text final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t microcontroller_max_length = 8192;
    static constexpr uint32_t unlimited_length = UINT32_MAX;

    c_ui_element_editbox_adv_text(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, bool code_mode, bool read_only);

    const mm_string& get_text() const { return text; }
    // Truncates to max_length and moves the caret to the start. Does nothing if the text is unchanged.
    void set_text(mm_ui_draw_context& ui, const mm_string& new_text);
    uint32_t get_cursor() const { return cursor; }
    mm_vec2 get_caret() const { return caret; } // Relative to the element's center.
    mm_string get_selected_text() const;
    const mm_rich_text_layout& get_layout() const { return layout; }
    // Only lines near the visible ones are drawn. These run from `top` to `bottom`, in units below the element's top.
    void show_range(mm_ui_draw_context& ui, float top, float bottom);

    void init(mm_ui_draw_context& ui) override;
    void release(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }
    void on_select_begin(mm_ui_draw_context& ui) override;
    void on_select_end(mm_ui_draw_context& ui) override { is_focused = is_shift_held = false; }
    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override {}
    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override;
    bool handle_char(mm_ui_draw_context& ui, uint32_t character) override;
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override;
    bool handle_key_repeat(mm_ui_draw_context& ui, int32_t key) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override { opacity = new_opacity; }
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

    uint32_t max_length = 4096; // Bytes. Raise it before set_text, or a longer script loses its end.

private:
    uint32_t to_source_index(uint32_t byte) const;
    uint32_t to_byte(uint32_t source_index) const;
    uint32_t step_from_cursor(bool is_forwards) const;
    uint32_t get_line_edge(bool is_end) const;
    void move_cursor(uint32_t byte, bool extends_selection);
    void move_vertically(float lines_up);
    void replace_selection(mm_ui_draw_context& ui, std::string_view inserted);
    void insert(mm_ui_draw_context& ui, const mm_string& typed);
    mm_string get_indentation() const;
    bool handle_shortcut(mm_ui_draw_context& ui, int32_t key);
    void update_layout(mm_ui_draw_context& ui);
    void finish_layout(mm_ui_draw_context& ui);
    void build_pages(mm_ui_draw_context& ui);
    void release_pages(mm_ui_draw_context& ui);
    void render_selection(mm_ui_draw_context& ui, mm_vec2 centre) const;

    const bool code_mode, read_only;
    mm_string text;
    mm_rich_text_layout layout;
    std::vector<mm_resource_geometry*> pages;
    uint32_t first_visible_row = 0, end_visible_row = 60; // The pages hold as many rows again on both sides.
    uint32_t first_page_row = 0, end_page_row = 0;
    uint32_t cursor = 0;
    uint32_t selection_anchor = 0; // The other end of the selection; equal to `cursor` if there is none.
    mm_vec2 caret;
    float preferred_x = 0; // The column that Up and Down return to.
    uint32_t blink = 0;
    uint8_t opacity = 255;
    bool is_focused = false;
    bool is_shift_held = false;
};

// Frames the editor with a background and a scroll container that follows the caret.
class c_ui_element_editbox_adv final : public c_ui_element_composite_ext
{
public:
    c_ui_element_editbox_adv(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, bool code_mode, bool read_only);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    bool enabled = true; // Otherwise the text is dimmed.
    c_ui_element_editbox_adv_text* editor = nullptr;
    c_ui_element_scroll_container* scroll = nullptr;

private:
    const bool code_mode, read_only;
    c_ui_element_composite_ext* content = nullptr;
    uint32_t last_cursor = 0;
    uint8_t opacity = 255;
};
