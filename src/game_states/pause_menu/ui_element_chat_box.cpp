#include "game_states/pause_menu/ui_element_chat_box.h"

#include "render/base/ui/bitmap_font.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

#include <cmath>

static constexpr float scroll_bar_space = 0.02f;
static constexpr const char* chat_characters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789 _:!$%&^*()-+=/?|\\@#~'\"[].,";

class c_ui_element_chat_box::chat_message final : public c_ui_element_composite_ext
{
public:
    chat_message(float width, const mm_string& sender, const mm_string& message)
        : c_ui_element_composite_ext({}, {width, ui_size::row}, e_ui_anchor::top_left), sender(sender), message(message)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        constexpr e_ui_anchor corner = e_ui_anchor::top_left;
        sender_text = &add<c_ui_element_text>(ui, {}, {sender_width - sender_gap, size.y}, corner,
                                              escape_style_tags(sender), ui_look::wrapped(corner, ui_color::orange));
        message_text = &add<c_ui_element_text>(ui, {sender_width, 0}, {size.x - sender_width, size.y}, corner,
                                               escape_style_tags(message), ui_look::wrapped(corner));
        size.y = std::max(sender_text->size.y, message_text->size.y);
    }

    void set_width(mm_ui_draw_context& ui, float width)
    {
        size.x = width;
        message_text->size.x = message_text->geometry.box.x = width - sender_width;
        message_text->update_layout(ui);
        size.y = std::max(sender_text->size.y, message_text->size.y);
    }

    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override
    {
        set_all_visible(ui, opacity, {sender_text, message_text});
        is_visible = opacity != 0;
    }

private:
    static constexpr float sender_width = 0.42f;
    static constexpr float sender_gap = 0.035f; // a long word is broken only after the letter that exceeds the width

    const mm_string sender, message;
    c_ui_element_text* sender_text = nullptr;
    c_ui_element_text* message_text = nullptr;
};

c_ui_element_chat_box::c_ui_element_chat_box(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t send_action)
    : c_ui_element_composite_ext(position, size, anchor), send_action(send_action)
{
}

void c_ui_element_chat_box::init(mm_ui_draw_context& ui)
{
    background = &add<c_ui_element_rectangle>(ui, {}, size, e_ui_anchor::top_left, ui_color::backdrop);
    message_list =
        &add<c_ui_element_scroll_container>(ui, {}, {size.x, size.y - ui_size::row}, e_ui_anchor::top_left, 0.0f);
    edit_box = &add<c_ui_element_editbox>(ui, {}, {size.x, ui_size::row}, e_ui_anchor::bottom_left, "", send_action);
    edit_box->content->accepted_characters = chat_characters;
    edit_box->content->selects_all_on_click = true;
    set_visible(ui, 0);
}

void c_ui_element_chat_box::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    edit_box->set_visible(ui, is_chat_entry ? opacity : 0);
    set_all_visible(ui, opacity, {message_list, background});
    is_visible = opacity != 0;
}

void c_ui_element_chat_box::add_message(mm_ui_draw_context& ui, const mm_string& sender, const mm_string& message)
{
    if (!sender.is_valid_utf8() || !message.is_valid_utf8())
        return;
    if (message_list->get_content().size() == max_rows)
        message_list->remove_content(ui, *message_list->get_content().front());
    // The announcement of a ban begins with its sender, which the row shows anyway.
    constexpr std::string_view server = "[Server] ";
    const bool repeats_sender = sender == "[Server]" && message.view().starts_with(server);
    const chat_message& row = message_list->add_content(
        ui, std::make_unique<chat_message>(size.x - scroll_bar_space, sender,
                                           repeats_sender ? message.substr(server.size()) : message));
    // Centers the new row as far as the scroll range allows.
    message_list->scroll_to((row.size.y - message_list->size.y) / 2 - row.position.y);
}

void c_ui_element_chat_box::set_history_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    if (size == new_size)
        return;
    background->size = size = new_size;
    message_list->size = size - mm_vec2{0, ui_size::row};
    for (c_ui_element_composite_ext* const row : message_list->get_content())
        static_cast<chat_message&>(*row).set_width(ui, size.x - scroll_bar_space);
    message_list->layout_children(ui);
    message_list->scroll_to(INFINITY); // The newest message is the last one.
}

bool c_ui_element_chat_box::is_empty() const
{
    return message_list->get_content().empty();
}

void c_ui_element_chat_box::set_chat_entry(mm_ui_draw_context& ui, bool is_typing)
{
    is_chat_entry = is_typing;
    edit_box->set_visible(ui, is_typing ? 255 : 0);
    if (is_typing)
        ui.set_focus(edit_box->content);
    else
        edit_box->unfocus(ui);
}

mm_string c_ui_element_chat_box::take_line(mm_ui_draw_context& ui)
{
    mm_string line = edit_box->get_text();
    edit_box->set_text(ui, "");
    return line;
}
