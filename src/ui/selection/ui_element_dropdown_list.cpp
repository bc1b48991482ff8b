#include "ui/selection/ui_element_dropdown_list.h"

#include "foundation/math/values.h"
#include "platform/input/key_codes.h"
#include "platform/platform_api.h"
#include "render/base/ui/ui.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_view_container.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_pictures.h"

static constexpr float dropdown_text_margin = 0.02f;
static constexpr uint32_t dropdown_search_updates = 60; // The typed prefix is forgotten after this many idle updates.
static constexpr const char* square_outline_sprite = "main_ui_rectangle_outline";

class c_ui_element_dropdown_list_base::list_item final : public c_ui_element_composite_ext
{
public:
    list_item(float width, const mm_string& label, uint32_t action_id)
        : c_ui_element_composite_ext({}, {width, ui_size::row}, e_ui_anchor::top_left),
          label(label),
          action_id(action_id)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        const c_button_colors colors = {ui_color::none, ui_color::blue, ui_color::dark_orange};
        auto& button = add<c_ui_element_rectangle_button>(ui, {}, size, anchor, action_id, colors, false);
        const auto& text =
            add<c_ui_element_text>(ui, {dropdown_text_margin, 0}, {size.x - 2 * dropdown_text_margin, size.y},
                                   e_ui_anchor::left, label, ui_look::wrapped(e_ui_anchor::left));
        size.y = std::max(size.y, text.size.y);
        button.set_size(ui, size);
        highlight = &add<c_ui_element_capsule>(ui, {}, size, anchor, ui_color::orange, square_outline_sprite);
        highlight->set_visible(ui, 0);
    }

    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override
    {
        set_children_visible(ui, opacity);
        highlight->set_visible(ui, is_highlighted ? opacity : 0);
    }

    const mm_string label;
    bool is_highlighted = false;

private:
    const uint32_t action_id;
    c_ui_element_capsule* highlight = nullptr;
};

// The open list. It is drawn in the overlay pass, outside all clip rectangles.
class c_ui_element_dropdown_list_base::list_box final : public c_ui_element_view_container
{
public:
    using c_ui_element_view_container::c_ui_element_view_container;

    void init(mm_ui_draw_context& ui) override
    {
        c_ui_element_view_container::init(ui);
        background = &add<c_ui_element_rectangle>(ui, {}, size, e_ui_anchor::top_left,
                                                  with_opacity(ui_color::backdrop, 255)); // It covers other texts.
        entries = &add<c_ui_element_scroll_container>(ui, {}, size, e_ui_anchor::top_left, 0.0f);
        set_open(false, true);
    }

    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override
    {
        size = background->size = new_size;
        entries->set_size(ui, size);
    }

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override {}

    void render_overlay(mm_ui_draw_context& ui, mm_vec2 origin) override
    {
        const mm_ui_scissor::state saved = ui.scissor.save_scissor_state();
        ui.scissor.clear_scissor_stack();
        c_ui_element_view_container::render(ui, origin);
        c_ui_element_view_container::render_overlay(ui, origin);
        ui.scissor.restore_scissor_state(saved);
    }

    c_ui_element_scroll_container* entries = nullptr;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override
    {
        set_all_visible(ui, content_opacity, {entries, background});
    }

    c_ui_element_rectangle* background = nullptr;
};

c_ui_element_dropdown_list_base::c_ui_element_dropdown_list_base(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                                 uint32_t action_id, float max_list_height)
    : c_ui_element_composite_ext(position, size, anchor), action_id(action_id), max_list_height(max_list_height)
{
}

void c_ui_element_dropdown_list_base::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    constexpr float strip_width = ui_size::row;
    const c_button_colors colors = {{{255, 255, 255, 32}, {255, 255, 255, 96}, {255, 255, 255, 128}}};

    // The transparent backdrop catches clicks outside the open list.
    backdrop = &add<c_ui_element_background>(ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, ui_color::none, true);
    backdrop->is_visible = false;
    closed_box = &add<c_ui_element_rectangle>(ui, {}, size, corner, ui_color::backdrop);
    open_button = &add<c_ui_element_rectangle_button>(ui, {}, size, corner, 0u, colors, false);
    open_button->callback = [this](mm_ui_draw_context& context) { toggle_list(context); };
    accent_strip = &add<c_ui_element_rectangle>(ui, {}, {strip_width, size.y}, e_ui_anchor::top_right, ui_color::blue);
    auto& triangle = accent_strip->add<c_ui_element_rotation_image>(ui, {}, strip_width / 2, e_ui_anchor::centre,
                                                                    "resume", ui_color::light);
    triangle.angle = -pi / 2;
    arrow = &triangle;
    outline = &add<c_ui_element_icon_rectangle>(ui, {}, strip_width, e_ui_anchor::top_right, square_outline_sprite,
                                                ui_color::none);
    closed_text = &add<c_ui_element_text>(ui, {dropdown_text_margin, 0},
                                          {size.x - strip_width - 2 * dropdown_text_margin, size.y}, corner, "item_01",
                                          ui_look::plain(e_ui_anchor::left));
    list = &add<list_box>(ui, {0, -size.y}, {size.x, 0}, corner);
}

void c_ui_element_dropdown_list_base::add_label(mm_ui_draw_context& ui, const mm_string& label)
{
    constexpr float scroll_bar_width = 0.02f;
    rows.push_back(
        &list->entries->add_content(ui, std::make_unique<list_item>(size.x - scroll_bar_width, label, action_id)));
    if (rows.size() == 1)
        closed_text->set_text(ui, label);
    list->set_size(ui, {size.x, std::min(max_list_height, static_cast<float>(rows.size()) * ui_size::row)});
}

void c_ui_element_dropdown_list_base::set_index(mm_ui_draw_context& ui, uint32_t index)
{
    if (index >= rows.size())
        return;
    selected_index = index;
    closed_text->set_text(ui, rows[index]->label);
}

void c_ui_element_dropdown_list_base::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {closed_box, open_button, accent_strip, arrow, closed_text, list, outline});
    if (opacity == 0)
        close_list(ui); // An invisible backdrop would block the whole screen.
}

// ---- Opening and closing ----

bool c_ui_element_dropdown_list_base::is_open() const
{
    return list->is_open();
}

void c_ui_element_dropdown_list_base::toggle_list(mm_ui_draw_context& ui)
{
    backdrop->is_visible = !is_open();
    list->set_open(!is_open(), true);
    reset_search();
    ui.navigation_scope = this;
    ui.preferred_hover = open_button;
}

void c_ui_element_dropdown_list_base::close_list(mm_ui_draw_context& ui)
{
    backdrop->is_visible = false;
    list->set_open(false, true);
    reset_search();
    if (ui.navigation_scope == this)
        ui.navigation_scope = nullptr;
}

void c_ui_element_dropdown_list_base::show_button_state(mm_ui_draw_context& ui)
{
    const bool is_enabled = open_button->is_enabled();
    const bool is_down = is_enabled && open_button->is_pressed, is_over = is_enabled && open_button->is_hovered;
    const uint8_t alpha = is_enabled ? 255 : 127;
    arrow->color = with_opacity(is_down ? ui_color::blue : is_over ? ui_color::orange : ui_color::light, alpha);
    accent_strip->color = with_opacity(is_down ? ui_color::orange : ui_color::blue, alpha);
    outline->color = is_down || is_over ? ui_color::orange : ui_color::none;
    closed_text->set_color(ui, with_opacity(ui_color::light, alpha));
}

void c_ui_element_dropdown_list_base::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    show_button_state(ui);
    if (is_open())
    {
        if (++idle_updates > dropdown_search_updates)
            reset_search();
        ui.navigation_scope = this;
    }
    const float space_below = -screen_to_local(ui.platform, {-1, 1}).y;
    list->position.y = space_below < size.y + list->size.y ? list->size.y : -size.y;
}

void c_ui_element_dropdown_list_base::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                       uint32_t flag)
{
    if (&child == list)
    {
        set_index(ui, static_cast<uint32_t>(std::ranges::find(rows, list->entries->clicked_item) - rows.begin()));
        if (change_callback)
            change_callback(ui);
    }
    if (&child == list || &child == backdrop)
        close_list(ui);
    c_ui_element_composite_ext::on_child_clicked(ui, child, 0);
}

void c_ui_element_dropdown_list_base::on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                    int32_t amount)
{
    if (!is_open())
        c_ui_element_composite_ext::on_child_drag(ui, child, amount);
}

bool c_ui_element_dropdown_list_base::handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button,
                                                            int32_t action)
{
    if (!is_open() || ui.navigation_scope != this || action != press_action || !(ui.gamepad_flags & ui_gamepad_back))
        return false;
    close_list(ui);
    return true;
}

// ---- Keyboard ----

void c_ui_element_dropdown_list_base::reset_search()
{
    search_text = "";
    idle_updates = 0;
    for (list_item* const row : rows)
        row->is_highlighted = false;
}

void c_ui_element_dropdown_list_base::scroll_to_selected()
{
    const list_item& row = *rows[selected_index];
    list->entries->set_target((row.size.y - list->entries->size.y) / 2 - row.position.y);
}

void c_ui_element_dropdown_list_base::select_by_key(mm_ui_draw_context& ui, uint32_t index)
{
    set_index(ui, index);
    scroll_to_selected();
    idle_updates = 0;
    for (list_item* const row : rows)
        row->is_highlighted = row == rows[index];
    if (change_callback)
        change_callback(ui);
    ui.post_action(action_id);
}

void c_ui_element_dropdown_list_base::search(mm_ui_draw_context& ui, const mm_string& typed)
{
    search_text += typed.to_lower();
    for (uint32_t i = 0; i < rows.size() && !search_text.empty(); ++i)
    {
        if (rows[i]->label.to_lower().view().starts_with(search_text.view()))
            return select_by_key(ui, i);
    }
    reset_search();
}

bool c_ui_element_dropdown_list_base::handle_char(mm_ui_draw_context& ui, uint32_t character)
{
    if (!is_open())
        return false;
    mm_string typed;
    typed.append_utf8(character);
    search(ui, typed);
    return true;
}

bool c_ui_element_dropdown_list_base::handle_key_repeat(mm_ui_draw_context& ui, int32_t key)
{
    if (!is_open() || (key != key_up && key != key_down))
        return false;
    if (const uint32_t count = get_entry_count())
        select_by_key(ui, (selected_index + (key == key_down ? 1 : count - 1)) % count);
    return true;
}

bool c_ui_element_dropdown_list_base::handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action)
{
    if (!is_open() || action != press_action)
        return is_open();
    mm_string pasted;
    if (!ui.platform.input.modifier_held)
    {
        if (is_enter_key(key) || key == key_escape)
            close_list(ui);
        else
            handle_key_repeat(ui, key);
    }
    else if (key == key_v && get_clipboard_text(pasted))
        search(ui, pasted);
    else if (key == key_c && !rows.empty())
        set_clipboard_text(rows[selected_index]->label);
    return true;
}
