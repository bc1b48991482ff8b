#include "ui/widgets/properties/ui_properties_collapsible_section.h"

#include "foundation/math/values.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_pictures.h"

static constexpr uint8_t section_header_opacity = 64;

c_ui_properties_collapsible_section::c_ui_properties_collapsible_section(float width, const mm_string& title)
    : c_ui_element_clip_container({}, {width, ui_size::row}, e_ui_anchor::top_left),
      title(title),
      openness(/*duration*/ 10, 0, /*ease-in-out*/ 3)
{
}

void c_ui_properties_collapsible_section::init(mm_ui_draw_context& ui)
{
    const c_button_colors colors = {ui_color::blue, ui_color::dark_orange, ui_color::dark};
    header = &add<c_ui_element_rectangle_button>(ui, {}, size, e_ui_anchor::top_left, 0u, colors, false);
    header->callback = [this](mm_ui_draw_context&) { collapsed = !collapsed; };
    arrow = &add<c_ui_element_rotation_image>(ui, {-size.y / 4, -size.y / 4}, size.y / 2, e_ui_anchor::top_right,
                                              "resume", ui_color::light);
    add<c_ui_element_text>(ui, {ui_size::gap, 0}, {size.x - ui_size::gap - size.y / 2, size.y}, e_ui_anchor::top_left,
                           title, ui_look::plain(e_ui_anchor::left));
    bottom_line =
        &add<c_ui_element_rectangle>(ui, {}, {size.x, ui_size::line}, e_ui_anchor::bottom_left, ui_color::faint);
    set_visible(ui, 255);
}

void c_ui_properties_collapsible_section::stack_rows()
{
    float stack_height = ui_size::gap;
    for (c_ui_element_composite_ext* const row : rows)
    {
        if (!row->is_visible)
            continue;
        row->position.y = -header->size.y - stack_height - ui_size::gap;
        stack_height += ui_size::gap + row->size.y;
    }
    size.y = header->size.y + (stack_height + ui_size::gap) * openness.current;
}

void c_ui_properties_collapsible_section::update(mm_ui_draw_context& ui)
{
    openness.update();
    openness.set_target(collapsed ? 0 : 1);
    arrow->angle = openness.current * -pi / 2;
    stack_rows();
    bottom_line->is_visible = !collapsed;
    c_ui_element_clip_container::update(ui);
}

// A gamepad must not reach the rows that are clipped away.
void c_ui_properties_collapsible_section::collect_navigable(mm_vec2 origin, const mm_ui_region& region,
                                                            std::vector<mm_ui_navigation_entry>& out)
{
    mm_ui_region shown = region;
    shown.min.y = std::max(shown.min.y, origin.y);
    c_ui_element_clip_container::collect_navigable(origin, shown, out);
}

void c_ui_properties_collapsible_section::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_children_visible(ui, opacity);
    header->set_visible(ui, combine_opacities(opacity, section_header_opacity));
    bottom_line->is_visible = !collapsed;
}
