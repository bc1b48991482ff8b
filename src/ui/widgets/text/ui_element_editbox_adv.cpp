#include "ui/widgets/text/ui_element_editbox_adv.h"

#include "platform/input/key_codes.h"
#include "platform/platform_api.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

static constexpr std::string_view editor_characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789 _"
                                                      ":!$%&^*()-+=/?|\\@#~'\"[].,<>{};\n\t";
static constexpr int16_t editor_tab_width = 4; // Spaces.
static constexpr uint32_t editor_blink_period = 61, editor_blink_shown = 30;
static constexpr float editor_margin = 0.025f, editor_scroll_bar_width = 0.02f;

// Indexed by the styles of mm_rich_text_layout::color_lua.
static constexpr mm_text_geometry::style code_styles[] = {
    {ui_color::light},  {{244, 60, 160, 255}}, {{255, 255, 255, 100}},
    {ui_color::orange}, {{60, 244, 130, 255}}, {{244, 60, 160, 255}},
    {ui_color::light},  {{60, 244, 244, 255}}, {{255, 255, 255, 100}, true}};

c_ui_element_editbox_adv_text::c_ui_element_editbox_adv_text(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                             bool code_mode, bool read_only)
    : c_ui_element_composite_ext(position, size, anchor), code_mode(code_mode), read_only(read_only)
{
    layout.scale = 0.0005f;
    layout.line_spacing = 0.8f;
    std::ranges::copy(code_styles, layout.styles);
}

void c_ui_element_editbox_adv_text::init(mm_ui_draw_context& ui)
{
    layout.font = (code_mode ? ui.secondary_font : ui.primary_font).get();
    if (const mm_font_glyph* const space = layout.font ? layout.font->find_glyph(' ') : nullptr)
    {
        layout.newline_glyph = layout.tab_glyph = *space;
        layout.tab_glyph.width *= editor_tab_width;
        layout.tab_glyph.x_advance *= editor_tab_width;
    }
    update_layout(ui);
}

void c_ui_element_editbox_adv_text::release_pages(mm_ui_draw_context& ui)
{
    for (mm_resource_geometry* const page : std::exchange(pages, {}))
        ui.resource_manager.release_geometry(page);
}

void c_ui_element_editbox_adv_text::release(mm_ui_draw_context& ui)
{
    release_pages(ui);
    c_ui_element_composite_ext::release(ui);
}

void c_ui_element_editbox_adv_text::update_layout(mm_ui_draw_context& ui)
{
    layout.box.x = size.x;
    layout.map_characters(text);
    layout.break_lines();
    if (code_mode)
        layout.color_lua();
    finish_layout(ui);
}

void c_ui_element_editbox_adv_text::finish_layout(mm_ui_draw_context& ui)
{
    size.y = layout.box.y = layout.total_height;
    build_pages(ui);
    move_cursor(cursor, true);
}

void c_ui_element_editbox_adv_text::build_pages(mm_ui_draw_context& ui)
{
    const uint32_t margin = end_visible_row - first_visible_row;
    first_page_row = first_visible_row - std::min(first_visible_row, margin);
    end_page_row = end_visible_row + margin;
    release_pages(ui);
    for (mm_geometry_data<mm_vf_pos_uv_clr>& chunk : layout.build_quads(first_page_row, end_page_row))
    {
        pages.push_back(ui.resource_manager.create_geometry());
        pages.back()->take_data(chunk);
        ui.resource_manager.geometries.mark_changed(pages.back());
    }
}

void c_ui_element_editbox_adv_text::show_range(mm_ui_draw_context& ui, float top, float bottom)
{
    first_visible_row = layout.line_at_y(size.y / 2 - top);
    end_visible_row = layout.line_at_y(size.y / 2 - bottom) + 1;
    if (first_visible_row < first_page_row || end_visible_row > end_page_row)
        build_pages(ui);
}

void c_ui_element_editbox_adv_text::set_text(mm_ui_draw_context& ui, const mm_string& new_text)
{
    uint32_t length = std::min(new_text.length(), max_length);
    while (length > 0 && length < new_text.length() && (static_cast<uint8_t>(new_text[length]) & 0xC0) == 0x80)
        --length; // Don't split a character.
    const std::string_view kept = new_text.view().substr(0, length);
    if (text == kept)
        return;
    text.assign(kept);
    cursor = selection_anchor = 0;
    update_layout(ui);
}

void c_ui_element_editbox_adv_text::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    if (std::exchange(size, new_size) != new_size)
        update_layout(ui);
}

// ---- The caret ----

uint32_t c_ui_element_editbox_adv_text::to_source_index(uint32_t byte) const
{
    uint32_t index = 0;
    for (uint32_t i = 0; i < byte; i += get_utf8_length(text[i]))
        ++index;
    return index;
}

uint32_t c_ui_element_editbox_adv_text::to_byte(uint32_t source_index) const
{
    uint32_t byte = 0;
    for (; source_index > 0 && byte < text.length(); --source_index)
        byte += get_utf8_length(text[byte]);
    return std::min(byte, text.length());
}

uint32_t c_ui_element_editbox_adv_text::step_from_cursor(bool is_forwards) const
{
    const uint32_t index = to_source_index(cursor);
    return to_byte(is_forwards ? index + 1 : std::max(index, 1u) - 1);
}

uint32_t c_ui_element_editbox_adv_text::get_line_edge(bool is_end) const
{
    constexpr float far_away = std::numeric_limits<float>::max();
    return to_byte(layout.index_at_point({is_end ? far_away : -far_away, caret.y}));
}

void c_ui_element_editbox_adv_text::move_cursor(uint32_t byte, bool extends_selection)
{
    cursor = byte;
    if (!extends_selection)
        selection_anchor = cursor;
    caret = layout.caret_position(to_source_index(cursor));
    preferred_x = caret.x;
    blink = 0;
}

void c_ui_element_editbox_adv_text::move_vertically(float lines_up)
{
    const float column = preferred_x;
    move_cursor(to_byte(layout.index_at_point({column, caret.y + lines_up * layout.get_line_pitch()})), is_shift_held);
    preferred_x = column;
}

void c_ui_element_editbox_adv_text::on_select_begin(mm_ui_draw_context& ui)
{
    is_focused = true;
    blink = 0;
}

void c_ui_element_editbox_adv_text::on_press(mm_ui_draw_context& ui, mm_vec2 point)
{
    move_cursor(to_byte(layout.index_at_point(point - size * 0.5f)), false);
}

void c_ui_element_editbox_adv_text::on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved,
                                                    int32_t wheel_steps)
{
    if (is_pressed)
        move_cursor(to_byte(layout.index_at_point(point - size * 0.5f)), true);
    c_ui_element_composite_ext::on_pointer_move(ui, point, moved, wheel_steps);
}

// ---- Editing ----

mm_string c_ui_element_editbox_adv_text::get_selected_text() const
{
    const auto [first, end] = std::minmax(cursor, selection_anchor);
    return text.view().substr(first, end - first);
}

void c_ui_element_editbox_adv_text::replace_selection(mm_ui_draw_context& ui, std::string_view inserted)
{
    const uint32_t first = std::min(cursor, selection_anchor), end = std::max(cursor, selection_anchor);
    const uint32_t first_index = to_source_index(first), removed = to_source_index(end) - first_index;
    text = mm_string(text.view().substr(0, first)) + inserted + text.view().substr(end);
    const auto length = static_cast<uint32_t>(inserted.size());
    cursor = selection_anchor = first + length;
    layout.replace_text(text, first, length, first_index, removed, code_mode);
    finish_layout(ui);
}

// A full text takes nothing, not even in place of a selection.
void c_ui_element_editbox_adv_text::insert(mm_ui_draw_context& ui, const mm_string& typed)
{
    const mm_string accepted = typed.keep_chars(editor_characters);
    if (!accepted.empty() && text.length() < max_length)
        replace_selection(ui, accepted.view().substr(0, max_length - text.length() + get_selected_text().length()));
}

// Returns the leading tabs and spaces of the line, as far as they are before the caret or selection.
mm_string c_ui_element_editbox_adv_text::get_indentation() const
{
    std::string_view line = text.view().substr(0, std::min(cursor, selection_anchor));
    line.remove_prefix(line.rfind('\n') + 1);
    return line.substr(0, line.find_first_not_of("\t "));
}

bool c_ui_element_editbox_adv_text::handle_char(mm_ui_draw_context& ui, uint32_t character)
{
    if (read_only)
        return false;
    if (character <= 127)
        insert(ui, std::string(1, static_cast<char>(character)));
    return true;
}

// Returns true only for a paste.
bool c_ui_element_editbox_adv_text::handle_shortcut(mm_ui_draw_context& ui, int32_t key)
{
    const bool is_cut = key == key_x && !read_only;
    if ((key == key_c || is_cut) && cursor != selection_anchor)
    {
        set_clipboard_text(get_selected_text());
        if (is_cut)
            replace_selection(ui, "");
    }
    else if (key == key_a && !read_only)
    {
        selection_anchor = 0;
        move_cursor(text.length(), true);
    }
    else if (mm_string pasted; key == key_v && !read_only && get_clipboard_text(pasted))
    {
        insert(ui, pasted);
        return true;
    }
    return false;
}

bool c_ui_element_editbox_adv_text::handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action)
{
    if (key == key_left_shift || key == key_right_shift)
        is_shift_held = action == press_action;
    if (action != press_action)
        return false;
    if ((ui.platform.input.modifier_held && handle_shortcut(ui, key)) || handle_key_repeat(ui, key))
        return true;
    return !read_only && key != key_escape; // Typing must not trigger the actions that the keys are bound to.
}

bool c_ui_element_editbox_adv_text::handle_key_repeat(mm_ui_draw_context& ui, int32_t key)
{
    if (read_only)
        return false;
    switch (key)
    {
    case key_enter:
    case key_keypad_enter:
        insert(ui, "\n" + (code_mode ? get_indentation() : mm_string()));
        return true;
    case key_tab:
        insert(ui, "\t");
        return true;
    case key_backspace:
    case key_delete:
        if (cursor == selection_anchor)
            selection_anchor = step_from_cursor(key == key_delete);
        replace_selection(ui, "");
        return true;
    case key_left:
    case key_right:
        if (cursor != selection_anchor && !is_shift_held)
            move_cursor(key == key_left ? std::min(cursor, selection_anchor) : std::max(cursor, selection_anchor),
                        false);
        else
            move_cursor(step_from_cursor(key == key_right), is_shift_held);
        return true;
    case key_up:
    case key_down:
        move_vertically(key == key_up ? 1 : -1);
        return true;
    case key_home:
    case key_end:
        move_cursor(get_line_edge(key == key_end), is_shift_held);
        return true;
    default:
        return false;
    }
}

// ---- Drawing ----

void c_ui_element_editbox_adv_text::update(mm_ui_draw_context& ui)
{
    if (is_focused)
        blink = (blink + 1) % editor_blink_period;
}

void c_ui_element_editbox_adv_text::render_selection(mm_ui_draw_context& ui, mm_vec2 centre) const
{
    constexpr mm_color8 color = {0, 128, 255, 127};
    const float pitch = layout.get_line_pitch();
    const uint32_t first = to_source_index(std::min(cursor, selection_anchor));
    const uint32_t end = to_source_index(std::max(cursor, selection_anchor));
    const uint32_t last_row = layout.line_at_y(layout.caret_position(end).y);
    for (uint32_t row = layout.line_at_y(layout.caret_position(first).y); row <= last_row && row < layout.lines.size();
         ++row)
    {
        const float left = layout.x_in_line(first, layout.lines[row]), right = layout.x_in_line(end, layout.lines[row]);
        ui.draw({centre + mm_vec2{left, layout.line_centre_y(row) - pitch / 2}, {right - left, pitch}, color});
    }
}

void c_ui_element_editbox_adv_text::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    constexpr float caret_width = 0.004f;
    const mm_vec2 centre = origin + size * 0.5f;
    const float pitch = layout.get_line_pitch();
    const bool is_editing = is_focused && !read_only, has_selection = cursor != selection_anchor;
    if (is_editing && code_mode && !has_selection)
        ui.draw({{origin.x, centre.y + caret.y - 0.75f * pitch},
                 {size.x, pitch},
                 {0, 0, 0, combine_opacities(32, opacity)}});
    for (const mm_resource_geometry* const page : pages)
        ui.draw({origin,
                 size,
                 {255, 255, 255, opacity},
                 page,
                 {code_mode ? ui.secondary_font_texture : ui.primary_font_texture}});
    if (is_focused && has_selection)
        render_selection(ui, centre);
    if (is_editing && blink < editor_blink_shown)
        ui.draw({centre + caret - mm_vec2{caret_width, pitch} * 0.5f, {caret_width, pitch}, {255, 255, 255, opacity}});
}

// ---- The frame ----

c_ui_element_editbox_adv::c_ui_element_editbox_adv(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, bool code_mode,
                                                   bool read_only)
    : c_ui_element_composite_ext(position, size, anchor), code_mode(code_mode), read_only(read_only)
{
}

void c_ui_element_editbox_adv::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    add<c_ui_element_rectangle>(ui, {}, size, corner,
                                read_only   ? ui_color::none
                                : code_mode ? ui_color::dark
                                            : ui_color::grey);
    scroll = &add<c_ui_element_scroll_container>(ui, {}, size, corner, 0.1f);
    scroll->hides_unused_track = true;
    content = &scroll->add_content(ui, std::make_unique<c_ui_element_composite_ext>(
                                           mm_vec2(), mm_vec2{size.x - editor_scroll_bar_width, size.y}, corner));
    editor = &content->add<c_ui_element_editbox_adv_text>(
        ui, {}, content->size - mm_vec2{editor_margin, editor_margin} * 2, e_ui_anchor::centre, code_mode, read_only);
}

void c_ui_element_editbox_adv::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    content->size.y = editor->size.y + 2 * editor_margin;
    scroll->layout_children(ui);
    if (std::exchange(last_cursor, editor->get_cursor()) != editor->get_cursor())
    {
        const float caret_depth = content->size.y / 2 - editor->get_caret().y; // Below the content's top.
        const float clearance = editor->get_layout().get_line_pitch() + 0.02f;
        if (caret_depth - clearance < scroll->get_scroll())
            scroll->set_target(caret_depth - clearance);
        else if (caret_depth + clearance > scroll->get_scroll() + size.y)
            scroll->set_target(caret_depth + clearance - size.y);
    }
    const float top = std::max(scroll->get_scroll() - editor_margin, 0.0f);
    editor->show_range(ui, top, top + size.y);
    set_visible(ui, opacity); // Follows `enabled`.
}

mm_ui_element* c_ui_element_editbox_adv::find_element_at(mm_vec2 point)
{
    if (opacity != 0 && contains(point) && point.x < size.x - editor_scroll_bar_width)
        return editor;
    return c_ui_element_composite_ext::find_element_at(point);
}

void c_ui_element_editbox_adv::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    set_children_visible(ui, opacity);
    editor->set_visible(ui, enabled ? opacity : combine_opacities(opacity, 128));
}
