#include "ui/widgets/controls/ui_element_editbox.h"

#include "logic/microprocessor/expression.h"
#include "platform/input/key_codes.h"
#include "platform/platform_api.h"
#include "render/base/ui/bitmap_font.h"
#include "ui/widgets/ui_style.h"

static constexpr mm_ui_editbox_colors editbox_colors = {.text = ui_color::light,
                                                        .normal = ui_color::grey,
                                                        .hover = ui_color::dark_orange,
                                                        .editing = ui_color::grey,
                                                        .selection = ui_color::blue,
                                                        .caret = ui_color::light};

c_ui_element_editbox::c_ui_element_editbox(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& text,
                                           uint32_t action_id)
    : c_ui_element_composite_ext(position, size, anchor), initial_text(text), action_id(action_id)
{
}

void c_ui_element_editbox::init(mm_ui_draw_context& ui)
{
    content = &add_child(ui, std::make_unique<editbox_content>(*this, initial_text, action_id));
}

void c_ui_element_editbox::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    constexpr uint8_t dimmed = 128;
    content->opacity = combine_opacities(content->is_enabled ? 255 : dimmed, opacity);
    is_visible = opacity != 0;
}

void c_ui_element_editbox::unfocus(mm_ui_draw_context& ui)
{
    if (ui.focus_element == content)
    {
        const uint32_t end_action = std::exchange(content->end_action, 0);
        ui.set_focus(nullptr);
        content->end_action = end_action;
    }
    if (ui.hover_element == content)
        ui.set_hover(nullptr);
}

// ---- Input ----

c_ui_element_editbox::editbox_content::editbox_content(c_ui_element_editbox& owner, const mm_string& text,
                                                       uint32_t action_id)
    : mm_ui_element_editbox(owner.size, text, editbox_colors, action_id), owner(owner)
{
}

bool c_ui_element_editbox::editbox_content::accepts(uint32_t character) const
{
    return std::ranges::any_of(accepted_characters,
                               [=](char known) { return static_cast<uint8_t>(known) == character; });
}

bool c_ui_element_editbox::editbox_content::handle_char(mm_ui_draw_context& ui, uint32_t character)
{
    if (character == ',' && !accepts(',') && accepts('.'))
        character = '.'; // the decimal separator of many keyboards
    return accepts(character) && mm_ui_element_editbox::handle_char(ui, character);
}

bool c_ui_element_editbox::editbox_content::paste(mm_ui_draw_context& ui)
{
    mm_string pasted;
    if (!get_clipboard_text(pasted))
        return false;
    for (const char character : pasted.keep_chars(accepted_characters))
        insert(character);
    show_text(ui);
    return true;
}

bool c_ui_element_editbox::editbox_content::handle_shortcut(mm_ui_draw_context& ui, int32_t key)
{
    switch (key)
    {
    case key_a:
        select_all();
        return true;
    case key_c:
        set_clipboard_text(get_selected_text());
        return true;
    case key_x:
        set_clipboard_text(get_selected_text());
        delete_selection();
        show_text(ui);
        return true;
    case key_v:
        return paste(ui);
    default:
        return false;
    }
}

bool c_ui_element_editbox::editbox_content::handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action)
{
    if (is_enabled && action == press_action)
    {
        if (ui.platform.input.modifier_held && handle_shortcut(ui, key))
            return true;
        const bool may_break_line = !ui.platform.input.modifier_held && is_enter_key(key) && enter_action == 0;
        if (may_break_line && !handle_char(ui, '\n') && ui.focus_element == this)
            ui.set_focus(nullptr); // A single line is complete, and the editors' keys work again.
    }
    return mm_ui_element_editbox::handle_key(ui, key, action);
}

void c_ui_element_editbox::editbox_content::on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved,
                                                            int32_t wheel_steps)
{
    if (wheel_steps != 0)
        owner.on_child_drag(ui, owner, wheel_steps);
    else
        mm_ui_element_editbox::on_pointer_move(ui, point, moved, wheel_steps);
}

// ---- Formula coloring ----

static const char* get_style_mark(e_expression_token kind)
{
    using enum e_expression_token;
    if (kind >= sin && kind <= clamp)
        return "<1>";
    if (kind >= multiply && kind <= subtract)
        return "<3>";
    return kind <= pi2 || kind == negate || kind == identity ? "<0>" : "<2>";
}

static const char* get_style_mark(e_expression_token_bool kind)
{
    using enum e_expression_token_bool;
    if (kind >= conjunction && kind <= negate)
        return "<3>";
    return kind <= computed ? "<0>" : "<2>";
}

void c_ui_element_editbox::editbox_content::layout_text(mm_ui_draw_context& ui, const mm_string& shown)
{
    const auto lay_out_marked = [&](auto tokens, auto tokenise)
    {
        tokenise(shown, tokens, false);
        mm_string marked;
        for (const auto& token : tokens)
            marked += get_style_mark(token.kind) + escape_style_tags(token.text);
        geometry.set_text(ui.resource_manager, marked);
    };
    if (numeric_expression_coloring)
        lay_out_marked(c_expression(), tokenise_expression);
    else if (logic_expression_coloring)
        lay_out_marked(c_expression_bool(), tokenise_expression_bool);
    else
        mm_ui_element_editbox::layout_text(ui, shown);
}
