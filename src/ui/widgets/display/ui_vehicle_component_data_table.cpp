#include "ui/widgets/display/ui_vehicle_component_data_table.h"

#include "ui/widgets/display/ui_element_shapes.h"

static constexpr float table_row_height = 0.05625f, table_spacing = 0.0125f, badge_margin = 0.018f;

void c_ui_vehicle_component_data_table::add_entry(mm_ui_draw_context& ui, const mm_string& badge,
                                                  const mm_string& value, mm_color8 badge_color,
                                                  mm_color8 badge_text_color)
{
    using enum e_ui_anchor;
    const auto count = static_cast<float>(columns);
    const mm_vec2 place = {size.x / count * static_cast<float>(column), -cursor},
                  badge_size = {badge_width, table_row_height};
    auto& capsule = add<c_ui_element_capsule>(ui, place, badge_size, top_left, badge_color);
    auto& label =
        add<c_ui_element_text>(ui, place, badge_size, top_left, badge,
                               c_ui_text_look{badge_text_color, value_look.scale, value_look.line_spacing, centre});
    capsule.set_width(std::max(badge_width, label.get_text_width() + 2 * badge_margin));
    label.set_size(ui, capsule.size);
    const float value_x = std::max(badge_width + ui_size::gap, capsule.size.x + table_spacing);
    const float value_width = (size.x - (count - 1) * table_spacing) / count - value_x;
    c_ui_text_look look = value_look;
    look.fits_height = true;
    const auto& text = add<c_ui_element_text>(ui, {place.x + value_x, place.y}, {value_width, table_row_height},
                                              top_left, value, look);
    size.y = std::max(size.y, cursor + std::max(table_row_height, text.size.y));
    if (++column == columns)
        end_row();
}

void c_ui_vehicle_component_data_table::end_row()
{
    cursor = size.y + table_spacing;
    column = 0;
}

void c_ui_vehicle_component_data_table::add_heading(mm_ui_draw_context& ui, const mm_string& text)
{
    if (column != 0)
        end_row();
    cursor += has_heading_gap ? ui_size::gap : 0;
    c_ui_text_look look = heading_look;
    look.fits_height = true;
    auto& heading =
        add<c_ui_element_text>(ui, {0, -cursor}, {size.x, table_row_height}, e_ui_anchor::top_left, text, look);
    heading.geometry.styles[1].color = {0, 0, 0, 160};
    heading.geometry.styles[2].color = ui_color::good;
    heading.geometry.styles[3].color = ui_color::error;
    heading.update_layout(ui);
    cursor += heading.size.y;
    size.y = std::max(size.y, cursor);
}

void c_ui_vehicle_component_data_table::clear(mm_ui_draw_context& ui)
{
    mm_ui_element_composite::release(ui);
    size.y = cursor = 0;
    column = 0;
}
