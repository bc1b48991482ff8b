// The view of the node graph. It is drawn as interface drawing records in graph units, through its own camera.
#include <algorithm>

#include "editor/microcontroller/editor_panel.h"
#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/panels/editor_tooltips.h"
#include "foundation/math/values.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "platform/platform_api.h"
#include "render/base/opengl.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui.h"
#include "render/base/ui/ui_drawer.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

namespace
{
constexpr float graph_extent = 32; // The view's center stays this close to the origin.
constexpr mm_vec2 label_box = {0.8f, 0.2f};
constexpr mm_color8 selection_box_color = {0, 150, 255, 255};

mm_color8 with_alpha(mm_color8 color, float alpha)
{
    return with_opacity(color, static_cast<uint8_t>(alpha * 255));
}

void draw_graph_sprite(mm_ui_draw_context& ui, const mm_string& name, mm_vec2 center, float side, mm_color8 color)
{
    if (const mm_ui_sprite* const sprite = ui.find_sprite(name))
        ui.draw({center - mm_vec2{side, side} / 2, {side, side}, color, nullptr, sprite->picture});
}

void draw_graph_body(mm_ui_draw_context& ui, mm_vec2 corner, mm_vec2 size, mm_color8 color, float alpha)
{
    constexpr mm_vec2 border = {0.015f, 0.015f};
    ui.draw({corner, size, with_alpha(color, alpha)});
    ui.draw({corner + border, size - border * 2, with_alpha(color8_lerp(ui_color::black, color, 0.25f), alpha)});
}

void draw_graph_node(mm_ui_draw_context& ui, const c_graph_node& node, bool is_small, mm_color8 color)
{
    const float side = is_small ? 0.1f : node.is_input ? 0.15f : 0.1875f;
    draw_graph_sprite(ui, node.is_input && !is_small ? "logic_input" : "logic_output", node.position, side, color);
}

// Draws a bar with dots that travel from the output to the input.
void draw_graph_link(mm_ui_draw_context& ui, mm_vec2 from, mm_vec2 to, mm_color8 color, uint32_t time_ms)
{
    constexpr uint32_t period_ms = 2400;
    constexpr float dot_spacing = 0.5f, max_dotted_length = 8 * graph_extent; // A file can put components anywhere.
    const float length = std::sqrt(vec2_length_squared(to - from));
    if (!(length > 0.00001f) || !std::isfinite(length))
        return;
    const mm_vec2 direction = (to - from) / length, size = {length, 0.025f};
    ui.draw({.position = (from + to - size) / 2,
             .size = size,
             .color = color,
             .angle = std::atan2(direction.y, direction.x)});
    const float phase = static_cast<float>(time_ms % period_ms) / period_ms;
    const float dot_size = 0.1f * (std::sin(phase * pi) * 0.5f + 0.5f);
    for (float along = phase * dot_spacing; along < std::min(length, max_dotted_length); along += dot_spacing)
        draw_graph_sprite(ui, filled_sprite, from + direction * along,
                          dot_size * std::min(std::min(length - along, along) * 8, 1.0f), color);
}

// Types without an icon of their own show their category's.
mm_string get_graph_icon(const mm_ui_draw_context& ui, const c_microprocessor_component_base& component)
{
    constexpr uint32_t bridge_icon_type = 16;
    const uint32_t type = component.is_bridge() ? bridge_icon_type : component.get_type();
    const mm_string icon = get_microprocessor_component_icon_name(type);
    const auto category = static_cast<uint32_t>(get_microprocessor_catalogue()[type].category);
    return ui.find_sprite(icon) ? icon : get_microprocessor_component_category_name(category);
}
} // namespace

mm_vec2 c_microprocessor_editor::get_view_half_size() const
{
    const float aspect = ui->context.platform.aspect_ratio;
    return (aspect > 1 ? mm_vec2{aspect, 1} : mm_vec2{1, 1 / aspect}) * (3 * zoom);
}

mm_vec2 c_microprocessor_editor::graph_to_screen(mm_vec2 point) const
{
    const mm_vec2 half = get_view_half_size();
    return {(point.x - view_position.x) / half.x, (view_position.y - point.y) / half.y};
}

void c_microprocessor_editor::show_whole_graph()
{
    mm_vec2 low, high; // New nodes appear at the origin.
    for (const c_microprocessor_component_base* const component : graph.get_boxes())
    {
        const mm_vec2 corner = component->position, end = corner + get_microprocessor_component_size(*component);
        low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
        high = {std::max(high.x, end.x), std::max(high.y, end.y)};
    }
    const auto limit = [](mm_vec2 point) {
        return mm_vec2{std::clamp(point.x, -graph_extent, graph_extent),
                       std::clamp(point.y, -graph_extent, graph_extent)};
    };
    low = limit(low);
    high = limit(high);
    constexpr float margin = 1.3f; // The toolbar and the hotbar cover the edges.
    const mm_vec2 half = get_view_half_size() / zoom;
    zoom = zoom_target =
        std::clamp(margin / 2 * std::max((high.x - low.x) / half.x, (high.y - low.y) / half.y), 1.0f, 6.0f);
    view_position = view_target = (low + high) / 2;
}

void c_microprocessor_editor::update_view()
{
    zoom_target = std::clamp(zoom_target, 0.25f, 6.0f);
    zoom += (zoom_target - zoom) * 0.28f;
    view_target = {std::clamp(view_target.x, -graph_extent, graph_extent),
                   std::clamp(view_target.y, -graph_extent, graph_extent)};
    view_position += (view_target - view_position) * 0.55f;
    label_fade = std::clamp(label_fade + (zoom_target > 1.5f ? 1.0f : -1.0f) / 30, 0.0f, 1.0f);
}

// ---- Texts ----

void c_microprocessor_editor::release_labels()
{
    for (auto& [id, label] : labels)
    {
        label.name_mesh.release(ui->context.resource_manager);
        label.summary_mesh.release(ui->context.resource_manager);
    }
    labels.clear();
    labels_revision.reset();
}

// Rebuilds the meshes whose text has changed. Between edits, only the inspected component's can.
void c_microprocessor_editor::update_labels()
{
    mm_ui_draw_context& context = ui->context;
    const auto set_text = [&](mm_text_geometry& mesh, mm_string& shown, const mm_string& text, float scale)
    {
        if (shown == text.view())
            return;
        mesh.font = context.primary_font.get();
        mesh.box = label_box;
        mesh.scale = scale;
        mesh.line_spacing = 0.8f;
        mesh.styles[1].color = {128, 203, 255, 255};
        mesh.set_text(context.resource_manager, shown = text);
    };
    const bool is_stale = std::exchange(labels_revision, graph.revision) != graph.revision;
    if (is_stale && labels.size() > 2 * (definition.group.components.size() + definition.nodes.size()))
    {
        release_labels(); // Most belong to deleted components.
        labels_revision = graph.revision;
    }
    for (const c_microprocessor_component_base* const component : graph.get_boxes())
    {
        if (!is_stale && component->id != inspected)
            continue;
        const c_microprocessor_definition_node* const node =
            component->is_bridge() ? graph.find_bridge_node(component->id) : nullptr;
        const mm_string& name = node ? node->node.label : get_microprocessor_catalogue()[component->get_type()].name;
        c_microprocessor_property_summary summary;
        component->describe_properties(summary);
        component_label& label = labels[component->id];
        set_text(label.name_mesh, label.name, escape_style_tags(name), 0.0011f);
        set_text(label.summary_mesh, label.summary, summary.to_text(), 0.0008f);
    }
}

void c_microprocessor_editor::update_node_tooltip()
{
    const c_microprocessor_component_base* const component =
        hovered_node ? definition.find_component(hovered_node->component_id) : nullptr;
    c_ui_vehicle_editor_logic_tooltip_content& tooltip = *panel->node_tooltip;
    tooltip.is_visible = component != nullptr;
    if (!component)
        return;
    if (const c_microprocessor_definition_node* const node = graph.find_bridge_node(component->id))
        tooltip.set_component_node(ui->context, "", node->node, nullptr, 0);
    else if (!component->is_bridge())
        tooltip.set_microprocessor_node(ui->context, get_microprocessor_catalogue()[component->get_type()],
                                        hovered_node->index, hovered_node->is_input);
    const mm_vec2 at = graph_to_screen(hovered_node->position);
    tooltip.position = {at.x * ui->size.x / 2, -at.y * ui->size.y / 2};
    const float side = tooltip.position.y + tooltip.size.y > 0.86f ? -1.0f : 1.0f;
    tooltip.position.y += side * (tooltip.size.y / 2 + 2 * ui_size::gap);
}

// Returns why the dragged link can't end at the node under the pointer, or which link it would remove there.
mm_string c_microprocessor_editor::describe_link()
{
    if (refused_link)
    {
        const auto& [from, to] = *refused_link;
        // As in the tooltips: an input of the microcontroller is one, although it sends its value into the program.
        const auto get_mode = [&](const c_graph_node& node)
        {
            const c_microprocessor_definition_node* const bridge_node = graph.find_bridge_node(node.component_id);
            return bridge_node     ? bridge_node->node.mode
                   : node.is_input ? e_logic_node_mode::input
                                   : e_logic_node_mode::output;
        };
        if (from.type == to.type && get_mode(from) != get_mode(to))
            return to.is_input ? "Both ends receive a value. One end must send it."
                               : "Both ends send a value. One end must receive it.";
        return describe_node_mismatch(from.type, to.type, get_mode(to)) +
               describe_conversion(from.type, from.is_input, to.type, to.is_input);
    }
    if (!link_source || !hovered_node)
        return "";
    if (is_linked_to_hovered(*link_source))
        return link_removal_text;
    const c_graph_node& to = link_source->is_input ? *link_source : *hovered_node;
    const c_microprocessor_component_base* const receiver = definition.find_component(to.component_id);
    const bool is_taken =
        receiver && to.index < receiver->inputs.size() && receiver->inputs[to.index]->link_component_id;
    return is_taken ? link_replacement_text : "";
}

// ---- The frame ----

bool c_microprocessor_editor::is_linked_to_hovered(const c_graph_node& node)
{
    if (!hovered_node || hovered_node->is_input == node.is_input)
        return false;
    const c_graph_node &to = node.is_input ? node : *hovered_node, &from = node.is_input ? *hovered_node : node;
    const c_microprocessor_component_base* const receiver = definition.find_component(to.component_id);
    return receiver && to.index < receiver->inputs.size() &&
           receiver->inputs[to.index]->link_component_id == from.component_id &&
           receiver->inputs[to.index]->link_node_index == from.index;
}

void c_microprocessor_editor::draw_component(const c_microprocessor_component_base& component)
{
    mm_ui_draw_context& context = ui->context;
    const bool is_selected = is_in_selection(component), is_picking = picked != nullptr;
    const bool is_dimmed = (dragged && dragged != component.id && !is_selected) ||
                           (inspected && inspected != component.id) ||
                           ((is_box_selecting || !graph.selection.empty()) && !is_selected);
    const float alpha = is_dimmed ? 0.5f : 1;
    mm_color8 color = ui_color::pure_white;
    if (component.id != inspected && component.id == hovered && !is_picking)
        color = is_left_held ? ui_color::orange : ui_color::blue;
    else if (component.id != inspected && is_selected)
        color = is_box_selecting ? selection_box_color : mm_color8{128, 203, 255, 255};
    const mm_vec2 corner = component.position, size = get_microprocessor_component_size(component);
    draw_graph_body(context, corner, size, color, alpha);

    const float plate = 0.1f + 0.275f * label_fade;
    const mm_vec2 near_center = {0.1f, size.y - 0.1f};
    const mm_vec2 center = corner + near_center + (size / 2 - near_center) * label_fade;
    context.draw({center - mm_vec2{plate, plate} / 2, {plate, plate}, with_alpha({128, 128, 128, 255}, alpha)});
    draw_graph_sprite(context, get_graph_icon(context, component), center, 0.9f * plate,
                      with_alpha({220, 220, 220, 255}, alpha));
    if (const auto found = labels.find(component.id); found != labels.end() && label_fade < 1)
    {
        const component_label& label = found->second;
        const auto opacity = static_cast<uint8_t>((1 - label_fade) * alpha * 255);
        const mm_vec2 origin = corner + mm_vec2{0.175f, size.y - 0.05f - label_box.y};
        context.draw_text(origin, label_box, label.name_mesh.geometry, opacity);
        context.draw_text(origin - mm_vec2{0, label.name_mesh.total_height}, label_box, label.summary_mesh.geometry,
                          opacity);
    }

    const auto pulse = static_cast<float>(std::sin(time_ms * 0.005) * 0.5 + 0.5);
    for (const c_graph_node& node : get_graph_nodes(component))
    {
        if (link_source && node.type != link_source->type)
            continue;
        const bool is_small = link_source && node.is_input == link_source->is_input;
        mm_color8 node_color = get_logic_node_type_color(node.type);
        if (!is_small && !is_picking && hovered_node && (node.is_same(*hovered_node) || is_linked_to_hovered(node)))
            node_color = ui_color::pure_white;
        else if (link_source && !is_small)
            node_color = color8_lerp(node_color, ui_color::pure_white, pulse);
        draw_graph_node(context, node, is_small, with_alpha(node_color, alpha));
    }
}

void c_microprocessor_editor::draw_links(const std::vector<c_microprocessor_component_base*>& boxes)
{
    for (const c_microprocessor_component_base* const component : boxes)
    {
        for (const c_graph_node& to : get_graph_nodes(*component))
        {
            const c_microprocessor_logic_node_output* const source =
                to.is_input ? component->inputs[to.index]->get_link() : nullptr;
            if (!source || (link_source && to.type != link_source->type))
                continue;
            for (const c_graph_node& from : get_graph_nodes(source->owner))
            {
                if (from.is_input || from.index != source->index)
                    continue;
                const bool is_lit =
                    hovered_node && !picked && (hovered_node->is_same(from) || hovered_node->is_same(to));
                draw_graph_link(ui->context, from.position, to.position,
                                is_lit ? ui_color::pure_white : get_logic_node_type_color(to.type), time_ms);
            }
        }
    }
    if (link_source)
        draw_graph_link(ui->context, link_source->is_input ? pointer : link_source->position,
                        link_source->is_input ? link_source->position : pointer,
                        get_logic_node_type_color(link_source->type), time_ms);
}

void c_microprocessor_editor::draw_graph()
{
    mm_ui_draw_context& context = ui->context;
    const float thickness = 0.012f * zoom; // More than a pixel at 720 lines.
    for (float line = -graph_extent; line <= graph_extent; line += graph_cell)
    {
        const mm_color8 color = with_alpha(ui_color::pure_white, line == std::floor(line) ? 0.3f : 0.12f);
        context.draw({{line, -graph_extent}, {thickness, 2 * graph_extent}, color});
        context.draw({{-graph_extent, line}, {2 * graph_extent, thickness}, color});
    }
    const std::vector<c_microprocessor_component_base*> boxes = graph.get_boxes();
    for (const c_microprocessor_component_base* const component : boxes)
        draw_component(*component);
    draw_links(boxes);

    if (const c_microprocessor_component_descriptor* const type = get_picked_type())
    {
        const auto preview = create_microprocessor_component(type->type);
        preview->position = get_graph_cell_at(pointer);
        draw_graph_body(context, preview->position, get_microprocessor_component_size(*preview), ui_color::pure_white,
                        0.5f);
        for (const c_graph_node& node : get_graph_nodes(*preview))
            draw_graph_node(context, node, false, with_alpha(get_logic_node_type_color(node.type), 0.5f));
    }
    if (is_box_selecting)
    {
        const mm_vec2 size = {std::abs(pointer.x - press_point.x), std::abs(pointer.y - press_point.y)};
        context.draw({(pointer + press_point - size) / 2, size, with_alpha(selection_box_color, 0.25f)});
    }
}

void c_microprocessor_editor::render()
{
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glClearColor(104 / 255.0f, 186 / 255.0f, 200 / 255.0f, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glClearColor(0, 0, 0, 1);
    if (screen == e_microprocessor_screen::logic)
    {
        const mm_vec2 half = get_view_half_size();
        camera.set_bounds(-half.x, half.x, -half.y, half.y);
        mat4d_get_translation(camera.transform) = {view_position.x, view_position.y, -1};
        camera.update();
        ui->context.drawings.clear();
        draw_graph();
        ui->drawer->draw(ui->context.drawings, camera.view_projection);
    }
    ui->render();
}
