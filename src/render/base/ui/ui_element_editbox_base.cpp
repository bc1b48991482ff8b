#include "render/base/ui/ui_element_editbox_base.h"

#include "platform/input/key_codes.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui.h"

#include <algorithm>
#include <limits>

static constexpr uint32_t caret_blink_steps = 32; // The caret is shown, then hidden, for this many updates.
static constexpr uint32_t double_click_steps = 31;
static constexpr float caret_width = 0.005f;
// Caret and selection, as fractions of the box height.
static constexpr float band_bottom = 0.075f, band_height = 0.775f;
static constexpr float usable_width = 0.95f; // Fraction of the box width.

mm_ui_element_editbox::mm_ui_element_editbox(mm_vec2 size, const mm_string& text, const mm_ui_editbox_colors& colors,
                                             uint32_t enter_action)
    : mm_ui_element({}, size, e_ui_anchor::centre), enter_action(enter_action), text(text), colors(colors)
{
    geometry.scale = 0.0005f;
    geometry.line_spacing = 0.6f;
    geometry.alignment = e_ui_anchor::centre;
    geometry.box = {std::numeric_limits<float>::max(), size.y}; // lines don't wrap
    for (mm_text_geometry::style& style : geometry.styles)
        style.color = colors.text;
}

void mm_ui_element_editbox::init(mm_ui_draw_context& ui)
{
    geometry.font = ui.primary_font.get();
    show_text(ui);
}

void mm_ui_element_editbox::set_text(mm_ui_draw_context& ui, const mm_string& new_text)
{
    if (text == new_text)
        return;
    text = new_text.view().substr(0, max_length);
    cursor = text.length();
    selection_length = 0;
    show_text(ui);
}

void mm_ui_element_editbox::set_text_color(mm_ui_draw_context& ui, mm_color8 color)
{
    geometry.styles[0].color = color;
    show_text(ui);
}

// ---- Layout and drawing ----

void mm_ui_element_editbox::layout_text(mm_ui_draw_context& ui, const mm_string& shown)
{
    geometry.set_text(ui.resource_manager, escape_style_tags(shown));
}

void mm_ui_element_editbox::show_text(mm_ui_draw_context& ui)
{
    float width = 0;
    for (first_shown = text.length(); first_shown > 0; --first_shown)
    {
        width += get_advance(first_shown - 1);
        if (width > usable_width * size.x)
            break;
    }
    layout_text(ui, text.substr(first_shown));
}

float mm_ui_element_editbox::get_advance(uint32_t index) const
{
    const mm_font_glyph* const glyph =
        geometry.font ? geometry.font->find_glyph(static_cast<uint8_t>(text[index])) : nullptr;
    return glyph ? static_cast<float>(glyph->x_advance) * geometry.scale : 0;
}

float mm_ui_element_editbox::caret_x(uint32_t index) const
{
    if (index >= text.length())
        return geometry.widest_line / 2;
    float x = -geometry.widest_line / 2;
    for (uint32_t i = first_shown; i < index; ++i)
        x += get_advance(i);
    return x;
}

uint32_t mm_ui_element_editbox::index_at_pointer() const
{
    const auto distance = [&](uint32_t index) { return std::abs(size.x / 2 + caret_x(index) - pointer_x); };
    uint32_t nearest = first_shown;
    for (uint32_t i = first_shown + 1; i <= text.length(); ++i)
    {
        if (distance(i) < distance(nearest))
            nearest = i;
    }
    return nearest;
}

void mm_ui_element_editbox::update(mm_ui_draw_context& ui)
{
    blink_counter = (blink_counter + 1) % (2 * caret_blink_steps);
    if (double_click_steps_left != 0)
        --double_click_steps_left;
}

void mm_ui_element_editbox::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    const mm_color8 box = is_hovered && is_enabled ? colors.hover : is_editing ? colors.editing : colors.normal;
    ui.draw({origin, size, with_opacity(box, opacity)});

    const auto draw_band = [&](float x, float width, mm_color8 color)
    {
        ui.draw({origin + mm_vec2{size.x / 2 + x, band_bottom * size.y},
                 {width, band_height * size.y},
                 with_opacity(color, opacity)});
    };
    const float start = caret_x(cursor), end = caret_x(cursor + selection_length);
    if (selection_length != 0)
        draw_band(start, end - start, colors.selection);
    if (is_editing && is_enabled && blink_counter < caret_blink_steps)
        draw_band(is_selection_at_start ? start : end, caret_width, colors.caret);
    ui.draw_text(origin, size, geometry.geometry, opacity);
}

// ---- The pointer ----

void mm_ui_element_editbox::select_all()
{
    cursor = 0;
    selection_length = text.length();
}

void mm_ui_element_editbox::on_select_begin(mm_ui_draw_context& ui)
{
    if (!is_enabled)
        return;
    if (!std::exchange(is_editing, true))
    {
        select_all();
        is_first_click = selects_all_on_click;
    }
    ui.is_text_entry_active = true;
}

void mm_ui_element_editbox::on_select_end(mm_ui_draw_context& ui)
{
    ui.is_text_entry_active = false;
    is_editing = is_shift_held = false; // The shift release will go to another element.
    selection_length = 0;
    if (is_enabled && end_action != 0)
        ui.actions.push_back(end_action);
}

void mm_ui_element_editbox::on_press(mm_ui_draw_context& ui, mm_vec2 point)
{
    if (!is_enabled)
        return;
    pointer_x = point.x;
    const bool was_all_selected = selection_length == text.length();
    is_first_click &= was_all_selected; // Not after typing.
    const uint32_t previous = std::exchange(cursor, index_at_pointer());
    selection_length = blink_counter = 0;
    if (double_click_steps_left != 0 && (cursor == previous || was_all_selected))
        select_all();
    double_click_steps_left = double_click_steps;
}

void mm_ui_element_editbox::on_release(mm_ui_draw_context& ui, mm_vec2 point)
{
    if (selection_length == 0 && std::exchange(is_first_click, false)) // Dragging selects a part.
        select_all();
}

void mm_ui_element_editbox::on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps)
{
    if (!is_enabled || !is_pressed)
        return;
    pointer_x += moved.x;
    const uint32_t fixed_end = is_selection_at_start ? cursor + selection_length : cursor;
    const uint32_t moving_end = index_at_pointer();
    is_selection_at_start = moving_end <= fixed_end;
    cursor = std::min(fixed_end, moving_end);
    selection_length = std::max(fixed_end, moving_end) - cursor;
    blink_counter = 0;
}

// ---- Keys ----

void mm_ui_element_editbox::delete_selection()
{
    for (; selection_length != 0; --selection_length)
        text.erase_char(cursor);
}

void mm_ui_element_editbox::insert(char character)
{
    delete_selection();
    if (text.length() < max_length)
        text.insert_char(character, cursor++);
}

bool mm_ui_element_editbox::handle_char(mm_ui_draw_context& ui, uint32_t character)
{
    if (!is_enabled || character > 127)
        return false;
    insert(static_cast<char>(character));
    show_text(ui);
    return true;
}

void mm_ui_element_editbox::move_left()
{
    if (!is_shift_held && selection_length != 0)
        selection_length = 0;
    else if (cursor != 0)
    {
        --cursor;
        selection_length += is_shift_held;
        is_selection_at_start = true;
    }
}

void mm_ui_element_editbox::move_right()
{
    if (!is_shift_held && selection_length != 0)
        cursor += std::exchange(selection_length, 0);
    else if (cursor + selection_length < text.length())
    {
        ++(is_shift_held ? selection_length : cursor);
        is_selection_at_start = false;
    }
}

// Handles the keys that auto-repeat.
void mm_ui_element_editbox::edit(mm_ui_draw_context& ui, int32_t key)
{
    blink_counter = 0;
    if (key == key_left)
        move_left();
    else if (key == key_right)
        move_right();
    else if (key == key_home || key == key_end)
    {
        for (uint32_t i = 0; i <= text.length(); ++i) // The first step may only drop the selection.
            key == key_home ? move_left() : move_right();
    }
    else if (key == key_backspace || key == key_delete)
    {
        if (selection_length != 0)
            delete_selection();
        else if (key == key_backspace && cursor != 0)
            text.erase_char(--cursor);
        else if (key == key_delete && cursor < text.length())
            text.erase_char(cursor);
        show_text(ui);
    }
}

bool mm_ui_element_editbox::handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action)
{
    if (!is_enabled)
        return false;
    if (key == key_left_shift || key == key_right_shift)
        is_shift_held = action == press_action;
    if (action != press_action)
        return true;
    edit(ui, key);
    if (is_enter_key(key) && enter_action != 0)
        ui.actions.push_back(enter_action);
    if (key == key_escape && ui.focus_element == this)
        ui.set_focus(nullptr);
    return true;
}

bool mm_ui_element_editbox::handle_key_repeat(mm_ui_draw_context& ui, int32_t key)
{
    if (is_enabled)
        edit(ui, key);
    return is_enabled;
}

bool mm_ui_element_editbox::handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action)
{
    if (!is_enabled || action != press_action || !(ui.gamepad_flags & (ui_gamepad_select | ui_gamepad_back)))
        return false;
    const bool is_confirmed = ui.gamepad_flags & ui_gamepad_select;
    if (is_confirmed && enter_action != 0)
        ui.actions.push_back(enter_action);
    if (ui.focus_element == this)
        ui.set_focus(nullptr);
    return is_confirmed; // Back then closes the menu, like Escape.
}
