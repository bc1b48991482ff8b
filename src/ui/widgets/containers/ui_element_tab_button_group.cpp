#include "ui/widgets/containers/ui_element_tab_button_group.h"

#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text.h"
#include "ui/widgets/ui_style.h"

static constexpr float tab_width = 0.35f;
static constexpr float unselected_tab_shrink = 0.02f;
static constexpr mm_color8 tab_color = {38, 96, 122, 255}; // dark enough for the small label

c_ui_element_tab_button_group::button::button(float height, const mm_string& label, uint32_t action_id)
    : c_ui_element_clip_container({}, {tab_width, height}, e_ui_anchor::top_left), label(label), action_id(action_id)
{
}

// The button and the outline are taller than the tab, so that only their top corners are round.
void c_ui_element_tab_button_group::button::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    const c_button_colors colors = {tab_color, tab_color, ui_color::dark_orange};
    hit_button = &add<c_ui_element_rectangle_button>(ui, {}, {size.x, size.y + ui_size::button}, corner, action_id,
                                                     colors, true);
    label_text = &add<c_ui_element_text>(ui, {}, size, corner, label, ui_look::plain(e_ui_anchor::centre));
    outline =
        &add<c_ui_element_rounded_rectangle>(ui, {}, {size.x, 2 * size.y}, corner, ui_color::orange, outline_sprite);
    outline->set_visible(ui, 0);
    add<c_ui_element_capsule>(ui, {0, ui_size::track / 2 - size.y}, {0.95f * size.x, ui_size::track}, e_ui_anchor::top,
                              ui_color::orange);
}

void c_ui_element_tab_button_group::button::update(mm_ui_draw_context& ui)
{
    c_ui_element_clip_container::update(ui);
    outline->set_visible(ui, hit_button->is_hovered ? opacity : 0);
}

void c_ui_element_tab_button_group::button::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    set_children_visible(ui, opacity);
    outline->set_visible(ui, hit_button->is_hovered ? opacity : 0);
}

void c_ui_element_tab_button_group::init(mm_ui_draw_context& ui)
{
    underline =
        &add<c_ui_element_rectangle>(ui, {}, {size.x, ui_size::line}, e_ui_anchor::bottom_left, ui_color::faint);
    tab_shelf = &add<c_ui_element_tool_shelf>(ui, {}, size.y, e_ui_anchor::top_left);
}

c_ui_element_tab_button_group::button&
c_ui_element_tab_button_group::add_tab(mm_ui_draw_context& ui, const mm_string& label, uint32_t action_id)
{
    button& tab = tab_shelf->add_tool(ui, std::make_unique<button>(size.y, label, action_id), 0, ui_size::gap);
    tab.selected = tabs.empty();
    tabs.push_back(&tab);
    return tab;
}

void c_ui_element_tab_button_group::select(size_t index)
{
    for (size_t i = 0; i < tabs.size(); ++i)
        tabs[i]->selected = i == index;
}

size_t c_ui_element_tab_button_group::get_selected_index() const
{
    return static_cast<size_t>(std::ranges::find(tabs, true, &button::selected) - tabs.begin());
}

void c_ui_element_tab_button_group::update(mm_ui_draw_context& ui)
{
    for (button* const tab : tabs)
        ease_towards(tab->size.y, tab->selected ? size.y : size.y - unselected_tab_shrink);
    c_ui_element_composite_ext::update(ui);
}

bool c_ui_element_tab_button_group::step(mm_ui_draw_context& ui, size_t count)
{
    const size_t current = get_selected_index();
    if (current == tabs.size())
        return false;
    const size_t next = (current + count) % tabs.size();
    select(next);
    c_ui_element_rectangle_button& hit_button = *tabs[next]->hit_button;
    ui.set_hover(&hit_button);
    hit_button.on_press(ui, {});
    hit_button.on_release(ui, {});
    return true;
}

void c_ui_element_tab_button_group::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    underline->set_visible(ui, opacity);
    for (button* const tab : tabs)
        tab->set_visible(ui, opacity);
    is_visible = opacity != 0;
}

void c_ui_element_tab_button_group::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                     uint32_t flag)
{
    for (button* const tab : tabs)
        tab->selected = tab == &child;
}
