#include "editor/panels/editor_tooltips.h"

#include "editor/panels/component_info_panel.h"
#include "editor/panels/component_item.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_component_list.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "vehicle/framework/definition/component_definition.h"

static constexpr float tooltip_margin = 0.0425f, node_tooltip_margin = 0.02125f, node_badge_height = 0.05625f;

// Adds a title, a line and a description, and returns the bottom edge of the description.
static float add_tooltip_texts(mm_ui_draw_context& ui, c_ui_screen_part& tooltip, const mm_string& title,
                               const mm_string& description)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    const float width = tooltip.size.x - 2 * tooltip_margin;
    float y = -tooltip_margin;
    y -= tooltip
             .add<c_ui_element_text>(ui, {tooltip_margin, y}, {width, 0}, corner, title,
                                     ui_look::wrapped(e_ui_anchor::top, ui_color::orange))
             .size.y +
         ui_size::gap;
    tooltip.add<c_ui_element_rectangle>(ui, {tooltip_margin, y}, {width, ui_size::line}, corner, ui_color::grey);
    y -= ui_size::gap;
    auto& text = tooltip.add<c_ui_element_text>(ui, {tooltip_margin, y}, {width, 0}, corner, description,
                                                ui_look::wrapped(corner));
    text.geometry.styles[1].color = ui_color::error;
    text.update_layout(ui);
    return y - text.size.y;
}

void c_ui_vehicle_editor_basic_tool_tooltip::init(mm_ui_draw_context& ui)
{
    size.y = tooltip_margin - add_tooltip_texts(ui, *this, title, description);
}

void c_ui_hotbar_tooltip_content::init(mm_ui_draw_context& ui)
{
    float y = add_tooltip_texts(ui, *this, to_capitals(item.get_name()), item.get_short_description()) - ui_size::gap;
    const float width = size.x - 2 * tooltip_margin;
    auto& price = add_child(ui, create_price_label(item, {tooltip_margin, y}, width));
    price.set_colors(affordable_color, ui_color::dark);
    y -= price.size.y + ui_size::gap;
    y -= add<c_ui_element_text>(ui, {tooltip_margin, y}, {width, 0}, e_ui_anchor::top_left,
                                get_localized_text(e_text::double_click_to_expand),
                                ui_look::wrapped(e_ui_anchor::top, ui_color::muted))
             .size.y;
    size.y = tooltip_margin - y;
}

// ---- Logic nodes ----

void c_ui_vehicle_editor_logic_tooltip_content::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    const float width = size.x - 2 * node_tooltip_margin, half = width / 2;
    const auto add_text = [&](mm_color8 color, e_ui_anchor alignment)
    {
        c_ui_text_look look = ui_look::small(alignment, color);
        look.fits_height = true;
        return &add<c_ui_element_text>(ui, {node_tooltip_margin, 0}, {width, 0}, corner, "", look);
    };
    component_text = add_text(ui_color::muted, e_ui_anchor::top);
    label_text = add_text(ui_color::orange, e_ui_anchor::top);
    description_text = add_text(ui_color::light, corner);
    const auto add_badge = [&](float x, c_ui_element_capsule*& badge, c_ui_element_text*& text)
    {
        const mm_vec2 badge_size = {half, node_badge_height};
        badge = &add<c_ui_element_capsule>(ui, {x, 0}, badge_size, corner, ui_color::grey);
        text = &add<c_ui_element_text>(ui, {x, 0}, badge_size, corner, "", ui_look::small(e_ui_anchor::centre));
    };
    add_badge(node_tooltip_margin, type_badge, type_text);
    add_badge(node_tooltip_margin + half, mode_badge, mode_text);
}

void c_ui_vehicle_editor_logic_tooltip_content::set_texts(mm_ui_draw_context& ui, const mm_string& component_title,
                                                          const mm_string& label, e_logic_node_type type,
                                                          e_logic_node_mode mode, const mm_string& description)
{
    using enum e_logic_node_type;
    has_mode = type != power && type != fluid && type != electric && type != rope;
    const float width = size.x - 2 * node_tooltip_margin;
    component_text->set_text(ui, component_title);
    label_text->set_text(ui, label);
    type_text->set_text(ui, get_logic_node_type_name(type));
    type_badge->color = get_logic_node_type_color(type);
    type_text->set_color(ui, get_contrasting_color(type_badge->color));
    type_badge->set_size(ui, {has_mode ? width / 2 : width, node_badge_height});
    type_text->set_size(ui, type_badge->size);
    mode_text->set_text(ui, get_localized_text(mode == e_logic_node_mode::input ? e_text::input : e_text::output));
    mode_text->set_color(ui, get_contrasting_color(mode_badge->color));
    description_text->set_text(ui, description);

    float y = -node_tooltip_margin;
    const auto place = [&](c_ui_element_text& text)
    {
        text.position.y = y;
        y -= text.text.empty() ? 0 : text.size.y;
    };
    place(*component_text);
    place(*label_text);
    for (mm_ui_element* const part :
         std::initializer_list<mm_ui_element*>{type_badge, type_text, mode_badge, mode_text})
        part->position.y = y;
    mode_badge->is_visible = mode_text->is_visible = has_mode;
    y -= node_badge_height;
    place(*description_text);
    size.y = node_tooltip_margin - y;
}

void c_ui_vehicle_editor_logic_tooltip_content::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    c_ui_screen_part::set_visible(ui, opacity);
    set_all_visible(ui, has_mode ? opacity : 0, {mode_badge, mode_text});
}

void c_ui_vehicle_editor_logic_tooltip_content::set_component_node(mm_ui_draw_context& ui,
                                                                   const mm_string& component_title,
                                                                   const c_logic_node_definition& node,
                                                                   const c_vehicle_component_definition* definition,
                                                                   uint32_t node_index)
{
    const bool has_own_texts = !definition || definition->is_microprocessor();
    set_texts(ui, component_title,
              has_own_texts ? escape_style_tags(node.label) : get_localised_label(definition->name, node_index),
              node.type, node.mode,
              has_own_texts ? escape_style_tags(node.description)
                            : get_localised_description(definition->name, node_index));
}

void c_ui_vehicle_editor_logic_tooltip_content::set_microprocessor_node(
    mm_ui_draw_context& ui, const c_microprocessor_component_descriptor& descriptor, uint32_t node_index, bool is_input)
{
    const c_microprocessor_component_node_info& node =
        is_input ? descriptor.inputs[node_index] : descriptor.outputs[node_index];
    set_texts(ui, to_capitals(descriptor.name), to_capitals(node.label), node.type,
              is_input ? e_logic_node_mode::input : e_logic_node_mode::output, "");
}

mm_string describe_node_mismatch(e_logic_node_type from, e_logic_node_type to, e_logic_node_mode mode)
{
    if (from != to)
        return "Can't link " + get_logic_node_type_name(from) + " to " + get_logic_node_type_name(to) +
               ". Both ends need the same type.";
    return mode == e_logic_node_mode::input ? "Two inputs can't be linked. Link an input to an output."
                                            : "Two outputs can't be linked. Link an output to an input.";
}

mm_string describe_conversion(e_logic_node_type from, bool is_from_receiving, e_logic_node_type to,
                              bool is_to_receiving)
{
    using enum e_logic_node_type;
    using component = e_microprocessor_component_type;
    constexpr struct
    {
        e_logic_node_type sent, received;
        component converter;
        const char* setting = "";
    } conversions[] = {{composite, number, component::c_microprocessor_component_composite_read_f32},
                       {composite, on_off, component::c_microprocessor_component_composite_read_bool},
                       {number, composite, component::c_microprocessor_component_composite_write_f32},
                       {on_off, composite, component::c_microprocessor_component_composite_write_bool},
                       {number, on_off, component::c_microprocessor_component_threshold, " and set its limits"},
                       {on_off, number, component::c_microprocessor_component_numerical_switchbox,
                        " and link a number to its On Value"}};
    if (is_from_receiving == is_to_receiving)
        return {};
    if (is_from_receiving)
        std::swap(from, to);
    for (const auto& [sent, received, converter, setting] : conversions)
        if (sent == from && received == to)
        {
            // The other two also exist as logic blocks.
            const bool needs_microcontroller = sent == composite || received == composite;
            return " To convert it, use " + get_microprocessor_catalogue()[static_cast<uint32_t>(converter)].name +
                   setting + (needs_microcontroller ? " in a microcontroller." : ".");
        }
    return {};
}
