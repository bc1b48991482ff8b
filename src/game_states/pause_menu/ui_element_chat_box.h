// The chat history, with the local player's input line below it.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_editbox;
class c_ui_element_rectangle;
class c_ui_element_scroll_container;

class c_ui_element_chat_box final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t max_rows = 129;

    c_ui_element_chat_box(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t send_action);

    // Ignores invalid UTF-8.
    void add_message(mm_ui_draw_context& ui, const mm_string& sender, const mm_string& message);
    void set_history_size(mm_ui_draw_context& ui, mm_vec2 new_size); // Wraps the messages again if it has changed.
    bool is_empty() const;
    void set_chat_entry(mm_ui_draw_context& ui, bool is_typing); // Shows and focuses the input line, or hides it.
    mm_string take_line(mm_ui_draw_context& ui);                 // Returns the input line and clears it.

    void init(mm_ui_draw_context& ui) override;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

private:
    class chat_message;

    const uint32_t send_action;
    bool is_chat_entry = false;
    c_ui_element_rectangle* background = nullptr;
    c_ui_element_scroll_container* message_list = nullptr;
    c_ui_element_editbox* edit_box = nullptr;
};
