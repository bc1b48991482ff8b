// The game's edit box: adds a character filter, clipboard shortcuts and formula coloring to the engine's.
#pragma once

#include "render/base/ui/ui_element_editbox_base.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_editbox final : public c_ui_element_composite_ext
{
public:
    class editbox_content final : public mm_ui_element_editbox
    {
    public:
        editbox_content(c_ui_element_editbox& owner, const mm_string& text, uint32_t action_id);

        bool handle_char(mm_ui_draw_context& ui, uint32_t character) override;
        bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override;
        void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override;

        // If this contains a line feed and there is no enter action, Enter inserts a line break.
        mm_string accepted_characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789 _";

        // Formula coloring uses style 0 for values, 1 for functions, 2 for brackets and the rest, and 3 for operators.
        bool numeric_expression_coloring = false;
        bool logic_expression_coloring = false;

    private:
        void layout_text(mm_ui_draw_context& ui, const mm_string& shown) override;
        bool accepts(uint32_t character) const;
        bool handle_shortcut(mm_ui_draw_context& ui, int32_t key);
        bool paste(mm_ui_draw_context& ui);

        c_ui_element_editbox& owner;
    };

    // `action_id` is posted when the player confirms the text.
    c_ui_element_editbox(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& text, uint32_t action_id);

    const mm_string& get_text() const { return content->get_text(); }
    void set_text(mm_ui_draw_context& ui, const mm_string& text) { content->set_text(ui, text); }
    void set_text_color(mm_ui_draw_context& ui, mm_color8 color) { content->set_text_color(ui, color); }
    void unfocus(mm_ui_draw_context& ui); // Posts no action.

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

    editbox_content* content = nullptr;

private:
    const mm_string initial_text;
    const uint32_t action_id;
};
