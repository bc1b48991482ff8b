#include "editor/panels/vehicle/vehicle_editor_overlay.h"

#include "editor/panels/editor_tooltips.h"
#include "editor/vehicle/dead_ends.h"
#include "editor/vehicle/loose_bodies.h"
#include "platform/input/input_action.h"
#include "platform/platform_api.h"
#include "platform/settings/palette.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "vehicle/assembly/flotation.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

#include <map>
#include <ranges>

namespace
{
// Hints with a key name it instead of listing actions.
constexpr struct
{
    e_text text;
    const char* key = nullptr;
    uint32_t first_action = 0, action_count = 0;
} hint_rows[] = {{e_text::press_to_focus_on_blocks, nullptr, action_editor_camera_set_origin, 1},
                 {e_text::press_to_focus_on_components, nullptr, action_editor_camera_set_origin, 1},
                 {e_text::press_to_focus_on_logic_nodes, nullptr, action_editor_camera_set_origin, 1},
                 {e_text::hold_to_multi_link, "ctrl"},
                 {e_text::press_to_rotate_selection, nullptr, action_editor_rotate_x, 3},
                 {e_text::press_to_flip_selection, nullptr, action_editor_flip_x, 3},
                 {e_text::press_to_toggle_vehicle, nullptr, action_editor_show_hide_vehicle, 1},
                 {e_text::hold_to_eyedrop_component, "ctrl"},
                 {e_text::hold_to_eyedrop_color, "ctrl"},
                 {e_text::hold_to_select_component, "ctrl"},
                 {e_text::hold_to_expand_to_component, "shift"},
                 {e_text::hold_to_change_drag_plane, "shift"}};

// Lighter than the axis itself: pure blue can't be read on a dark plate.
mm_color8 get_axis_text_color(uint32_t axis)
{
    mm_color8 color = get_palette_color(palette_slot_gizmo_red + axis);
    for (uint8_t* const channel : {&color.r, &color.g, &color.b})
        *channel = static_cast<uint8_t>(155 + *channel * 100 / 255);
    return color;
}

// Returns nothing for a boat that stays upright and has its propeller in the water.
mm_string describe_flotation(const c_flotation& flotation)
{
    const mm_string tank_advice = " with what fills its compartment tanks. Lower the fluid level of their ports.";
    if (flotation.sinks() && flotation.mass - flotation.tank_mass <= flotation.carried_mass)
        return "Sinks" + tank_advice;
    if (flotation.sinks())
        return "Sinks: its mass is " + mm_string::from_float(flotation.mass, "%.0f") + ", but water carries only " +
               mm_string::from_float(flotation.carried_mass, "%.0f") + " of it. " +
               (flotation.has_propeller ? "" : "A land vehicle needs a workbench on land. ") +
               "An open hull fills with water: close it with a deck, make it larger or add floats.";
    switch (flotation.posture)
    {
    case c_flotation::e_posture::on_stern:
        return "Its stern sinks" + (flotation.is_tilted_by_tanks
                                        ? tank_advice
                                        : ". Only closed hull and floats carry a boat: add them there, or move "
                                          "heavy parts forward.");
    case c_flotation::e_posture::on_bow:
        return "Its bow sinks" +
               (flotation.is_tilted_by_tanks
                    ? tank_advice
                    : ". Only closed hull and floats carry a boat: add them there, or move heavy parts back.");
    case c_flotation::e_posture::capsized:
        return "Capsizes" +
               (flotation.is_tilted_by_tanks ? tank_advice : ". Move heavy parts down, or make the hull wider.");
    case c_flotation::e_posture::upright:
        break;
    }
    if (flotation.propeller_height > 0)
    {
        constexpr float block = voxel_size, min_depth = 0.1f; // in m
        const auto blocks = static_cast<int32_t>(std::ceil((flotation.propeller_height + min_depth) / block));
        return "Won't move: the boat floats with its propeller above the water. Place it at least " +
               mm_string::from_int(blocks, "%d") + (blocks == 1 ? " block" : " blocks") + " lower.";
    }
    return flotation.rolls_over_in_turns
               ? "Can roll over at launch or in fast turns. Move heavy parts down, or make the hull wider."
               : "";
}

mm_string describe_piece(const c_loose_piece& piece)
{
    const mm_string name = escape_style_tags(piece.part->get_name());
    const auto others = static_cast<int32_t>(piece.part_count) - 1;
    if (others == 0)
        return name;
    return piece.is_uniform
               ? name + " x " + mm_string::from_int(others + 1, "%d")
               : name + " and " + mm_string::from_int(others, "%d") + " more part" + (others == 1 ? "" : "s");
}

mm_string describe_dead_end(const c_dead_end& dead_end)
{
    const mm_string part = escape_style_tags(dead_end.part->get_name()),
                    obstacle = escape_style_tags(dead_end.obstacle->get_name());
    return "Dead end: the line from the " + part + " meets a closed side of the " + obstacle + ". " +
           (dead_end.can_turn ? "Erase the " + obstacle + " and place it again, so that it turns to its neighbors."
                              : "Only round ends that face each other connect.");
}

// The sea's level is at a height of 0.
bool is_over_water(const c_edit_grid& workbench)
{
    return workbench.get_position().y - workbench.size.y / 2 < 0;
}

mm_string get_key_text(uint32_t action)
{
    return "[" + get_input_action_table().actions[action].get_binding_text() + "]";
}
} // namespace

mm_string format_block_length(int32_t blocks, const mm_string& prefix)
{
    return prefix + mm_string::from_int(blocks, "%d") + " (" +
           mm_string::from_float(static_cast<float>(blocks) * 0.25f, "%.2fm") + ")";
}

void c_ui_vehicle_editor_overlay::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor centre = e_ui_anchor::centre;
    const auto add_text = [&](mm_vec2 extent, e_ui_anchor anchor, c_ui_text_look look)
    {
        look.has_plate = true;
        auto& text = add<c_ui_element_text>(ui, {}, extent, anchor, "", look);
        text.is_visible = false;
        return &text;
    };
    for (size_t i = 0; i < std::size(hint_rows); ++i)
        hints.push_back(add_text({1.2f, 0.045f}, e_ui_anchor::bottom_left, ui_look::small(e_ui_anchor::left)));
    separate_bodies = add_text({1.2f, 0.045f}, e_ui_anchor::bottom_left, ui_look::small(e_ui_anchor::left));
    separate_bodies->set_text(
        ui, "Parts that nothing joins can't be linked. Their links are grey. Merge them, or use connectors.");

    obstacle = add_text({2, ui_size::row}, e_ui_anchor::bottom, ui_look::plain(centre));
    obstacle->position.y = 0.2f + ui_size::row;
    front = add_text({0.3f, 0.045f}, centre, ui_look::small(centre));
    front->set_text(ui, "FRONT");

    dimensions = add_text({1.2f, ui_size::row}, e_ui_anchor::bottom, ui_look::plain(centre));
    dimensions->position.y = 0.2f;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        dimensions->geometry.styles[axis + 1].color = get_axis_text_color(axis);
        rotation_keys[axis] = add_text({0.3f, 0.1f}, centre, ui_look::small(centre));
        rotation_keys[axis]->look.color = get_axis_text_color(axis);
    }
    placement_count = add_text({0.3f, ui_size::row}, centre, ui_look::plain(centre));

    node_anchor = &add<c_ui_element_composite_ext>(ui, {}, mm_vec2(), centre);
    node_tooltip = &node_anchor->add_child(
        ui, std::make_unique<c_ui_element_capsule_tooltip>(mm_vec2(), mm_vec2(), ui_color::dark, e_ui_side::above));
    node_texts = &node_tooltip->set_content(ui, std::make_unique<c_ui_vehicle_editor_logic_tooltip_content>(0.5f));
}

void c_ui_vehicle_editor_overlay::show_state(mm_ui_draw_context& ui)
{
    is_visible = editor.page == e_editor_page::main;
    show_hints(ui);
    const mm_string reason = describe_obstacle();
    obstacle->is_visible = !reason.empty();
    obstacle->set_text(ui, reason);
    show_front(ui);
    show_sizes(ui);
    show_rotation_keys(ui);
    show_logic_node(ui);
    show_warnings(ui);
}

void c_ui_vehicle_editor_overlay::forget_component(mm_ui_draw_context& ui, const c_editor_component& removed)
{
    const auto warning = warnings.find(&removed);
    if (warning == warnings.end())
        return;
    warning->second.remove(ui);
    warnings.erase(warning);
}

void c_ui_vehicle_editor_overlay::show_hints(mm_ui_draw_context& ui)
{
    using enum e_editor_tool;
    bool has_logic = false, can_select = false;
    editor.document.vehicle->for_each_dynamic_component(
        [&](const c_scene_vehicle_component_dynamic_base& component)
        {
            has_logic |= !component.definition->logic_nodes.empty();
            can_select |= component.can_rename();
        });
    const e_editor_tool tool = editor.tool;
    const bool is_grid = tool == selection_grid, is_empty_grid = is_grid && !editor.grid.has_content,
               is_filled_grid = is_grid && editor.grid.has_content;
    const bool shown[] = {tool == place || tool == erase || tool == paint,
                          tool == select && can_select,
                          tool == logic && has_logic,
                          tool == logic && editor.logic.selected && !editor.ctrl_down,
                          is_filled_grid,
                          is_filled_grid,
                          is_empty_grid,
                          tool == place && !editor.ctrl_down,
                          tool == paint && !editor.ctrl_down,
                          is_empty_grid && !editor.ctrl_down,
                          is_empty_grid && (!editor.shift_down || editor.ctrl_down),
                          tool == place && editor.placement.ghost_entries.size() > 4 && !editor.shift_down};
    static_assert(std::size(shown) == std::size(hint_rows));
    float y = 0.2f;
    for (size_t i = 0; i < std::size(hint_rows); ++i)
    {
        hints[i]->is_visible = shown[i];
        if (!shown[i])
            continue;
        const auto& [text, key, first_action, action_count] = hint_rows[i];
        mm_string keys = key ? mm_string("[") + key + "]" : mm_string();
        for (uint32_t action = first_action; action < first_action + action_count; ++action)
            keys += get_key_text(action);
        hints[i]->set_text(ui, get_localized_text_arg(text, keys));
        hints[i]->position = {0.03f, y};
        y += hints[i]->size.y;
    }
    separate_bodies->is_visible = tool == logic && editor.document.vehicle->body_group_count > 1;
    separate_bodies->position = {0.03f, y};
}

// Returns why a click would do less than the player expects, or nothing.
mm_string c_ui_vehicle_editor_overlay::describe_obstacle() const
{
    using enum e_placement_obstacle;
    const c_editor_placement& placement = editor.placement;
    if (editor.document.is_empty())
        return "Nothing is left to build on. Undo, or start a new vehicle.";
    if (editor.tool == e_editor_tool::merge && editor.merge_body && editor.is_merge_refused)
        return "Only bodies whose faces touch can be merged, and none that a joint connects.";
    if (editor.tool == e_editor_tool::paint && editor.paint.useless_mode == editor.paint.get_mode())
        return "This paint mode doesn't work here. Use the brush.";
    if (editor.tool == e_editor_tool::paint && editor.paint.is_light_kept &&
        editor.paint.get_mode() != e_paint_mode::additive)
        return "To color what shines here, choose the paint mode " + get_localized_text(e_text::additive) + ".";
    if (editor.tool == e_editor_tool::selection_grid && editor.grid.has_content)
        return editor.grid.leaves_parts_out ? "Parts that are outside the build area or locked won't be pasted."
               : editor.grid.replaces_parts ? "Pasting here replaces the marked parts."
                                            : "";
    if (editor.tool == e_editor_tool::logic)
        if (const mm_string reason = describe_link(); !reason.empty())
            return reason;
    const bool is_new = is_new_vehicle(*editor.document.vehicle);
    const mm_string load_hint = get_localized_text(e_text::load_title) + " (the folder above), ";
    const bool is_changed = !is_new && editor.document.history.can_undo();
    const mm_string notice = editor.has_put_away_vehicle && !is_changed
                                 ? "Your last vehicle is kept: " + load_hint + editor.get_put_away_place()
                                 : mm_string();
    if (editor.tool != e_editor_tool::place)
        return notice;
    if (!placement.definition)
    {
        if (!notice.empty())
            return notice;
        const mm_string advice = "Choose a part from the inventory: [tab]";
        if (is_new) // a new player's first visit
            return advice +
                   (is_over_water(editor.document.edit_grid) ? ". A boat needs a closed hull or floats.\n" : ". ") +
                   "For a finished vehicle: " + load_hint + get_localized_text(e_text::example_vehicles) +
                   (editor.has_autosave ? ". For your last one: " + get_localized_text(e_text::autosaves) : "");
        return editor.hovered_component ? advice : "";
    }
    // The hotbar keeps components that were chosen in another world.
    if (c_editor_document::is_locked(*placement.definition))
    {
        const c_research_node* const technology =
            editor.document.library.find_technology_of(placement.definition->name);
        return placement.definition->get_display_name() + " is locked." +
               (technology ? " Research " + technology->get_name() + " on the map." : mm_string());
    }
    const e_placement_obstacle own = placement.find_obstacle(/*is_mirrored*/ false),
                               found = own == none ? placement.find_obstacle(/*is_mirrored*/ true) : own;
    if (found == none)
        return notice;
    const mm_string side = own == none ? "On the mirrored side: " : "";
    return side + (found == other_part ? "Another part is in the way."
                   : found == outside  ? "Outside the build area."
                                       : "Outside the build area. To make room, use \"" +
                                            get_localized_text(e_text::move_vehicle) + "\".");
}

// Returns why the dragged link can't end at the node under the pointer, or which link it would remove there.
mm_string c_ui_vehicle_editor_overlay::describe_link() const
{
    const c_editor_logic& logic = editor.logic;
    if (logic.refused)
    {
        const c_logic_node_definition* const from = logic.find(logic.refused->from);
        const c_logic_node_definition* const to = logic.find(logic.refused->to);
        if (!from || !to)
            return "";
        return editing::can_link(*from, *to)
                   ? "Parts that nothing joins can't be linked. Merge them, or use connectors."
                   : describe_node_mismatch(from->type, to->type, to->mode) +
                         describe_conversion(from->type, from->mode == e_logic_node_mode::input, to->type,
                                             to->mode == e_logic_node_mode::input);
    }
    if (!logic.find(logic.selected) || !logic.find(logic.hovered) || logic.hovered == logic.selected)
        return "";
    const c_editor_logic::link_change change = logic.plan_link(*logic.selected, *logic.hovered);
    if (change.added.empty())
        return change.removed.empty() ? "These rope hooks don't fit together." : link_removal_text;
    return change.removed.empty() ? "" : link_replacement_text;
}

void c_ui_vehicle_editor_overlay::show_front(mm_ui_draw_context& ui)
{
    const std::optional<c_front_arrow> arrow = editor.get_front_arrow();
    front->is_visible = arrow && place_at_world_point(ui, *front, editor.camera.camera,
                                                      arrow->tail + mm_vec3d{0, 0, arrow->length * 1.3});
}

void c_ui_vehicle_editor_overlay::show_sizes(mm_ui_draw_context& ui)
{
    constexpr uint32_t updates_until_shown = 15, updates_until_hidden = 120;
    const c_editor_placement& placement = editor.placement;
    const size_t count = placement.ghost_entries.size();
    const mm_vec3i drag = placement.drag_box_end.origin.voxel - placement.drag_box_start.origin.voxel;
    dimensions->is_visible = editor.is_drag_measured();
    if (dimensions->is_visible)
        dimensions->set_text(ui, format_block_length(std::abs(drag.x) + 1, "<1>") + " <0>x " +
                                     format_block_length(std::abs(drag.y) + 1, "<2>") + " <0>x " +
                                     format_block_length(std::abs(drag.z) + 1, "<3>"));

    if (count <= 4)
    {
        placement_count->is_visible = false;
        return;
    }
    const c_editor_cell& first = placement.ghost_entries.front().cell;
    const c_editor_cell& last = placement.ghost_entries.back().cell;
    const mm_vec3i middle = {(first.voxel.x + last.voxel.x) / 2, (first.voxel.y + last.voxel.y) / 2,
                             (first.voxel.z + last.voxel.z) / 2};
    place_at_world_point(ui, *placement_count, editor.camera.camera, editor.document.to_world({middle, first.body_id}));
    const bool is_still = placement_count->position == std::exchange(last_count_position, placement_count->position);
    still_updates = is_still ? still_updates + 1 : 0;
    placement_count->is_visible =
        !editor.shift_down && still_updates > updates_until_shown && still_updates < updates_until_hidden;
    placement_count->set_text(ui, mm_string::from_int(static_cast<int32_t>(count), "%d"));
}

// Names the keys that turn and mirror the part, next to it, on the side that faces the camera.
void c_ui_vehicle_editor_overlay::show_rotation_keys(mm_ui_draw_context& ui)
{
    constexpr float distance_factor = 0.13f, block = 0.25f;
    const c_editor_placement& placement = editor.placement;
    const bool is_shown =
        !editor.surroundings.is_interface_hidden && editor.document.options.toggles[show_rotation_labels] &&
        editor.tool == e_editor_tool::place && placement.ghost_entries.size() == 1 && placement.definition;
    for (c_ui_element_text* const text : rotation_keys)
        text->is_visible = is_shown;
    if (!is_shown)
        return;
    const mm_camera& camera = editor.camera.camera;
    const mm_vec3d center = editor.document.to_world(placement.ghost_entries[0].cell);
    const auto distance = static_cast<float>(vec3d_length(center - editor.camera.get_position()));
    const c_voxel_box box = c_voxel_box::between(placement.placement.rotation * placement.definition->voxel_min,
                                                 placement.placement.rotation * placement.definition->voxel_max);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const float facing = -(&camera.forward.x)[axis];
        const int32_t side = facing >= 0 ? (&box.max.x)[axis] : (&box.min.x)[axis];
        const float offset = std::abs(static_cast<float>(side)) * block + block / 2 + distance_factor * distance;
        mm_vec3d point = center;
        (&point.x)[axis] += facing >= 0 ? offset : -offset;
        rotation_keys[axis]->is_visible = place_at_world_point(ui, *rotation_keys[axis], camera, point);
        uint32_t own_axis = 0; // A part is turned about the workbench's axes, but flipped along its own.
        while (placement.placement.rotation.columns[own_axis][axis] == 0)
            ++own_axis;
        rotation_keys[axis]->set_text(
            ui, get_localized_text(e_text::rotate_title) + " " + get_key_text(action_editor_rotate_x + axis) + "\n" +
                    get_localized_text(e_text::flip) + " " + get_key_text(action_editor_flip_x + own_axis));
    }
}

// Returns the side where a tooltip of the component under the pointer covers neither the part that is held against it
// nor what the part's open ports point at.
e_ui_side c_ui_vehicle_editor_overlay::get_tooltip_side(e_ui_side usual) const
{
    if (editor.tool != e_editor_tool::place || editor.placement.ghost_entries.size() != 1)
        return usual;
    const vehicle_editor_placement& held = editor.placement.placement;
    const auto project = [&](const mm_vec3i& voxel)
    {
        const mm_vec2 point =
            editor.camera.camera.project_to_screen(editor.document.to_world({voxel, held.hit.body_id}));
        return mm_vec2{point.x * editor.surroundings.aspect, point.y};
    };
    const mm_vec2 start = project(held.hit.voxel);
    std::vector<mm_vec2> ways = {project(held.adjacent.voxel) - start};
    for (const c_round_port& port : editor.placement.list_shown_ports())
        ways.push_back(project(port.beyond) - start);
    constexpr std::pair<e_ui_side, mm_vec2> sides[] = {{e_ui_side::left, {-1, 0}},
                                                       {e_ui_side::right, {1, 0}},
                                                       {e_ui_side::below, {0, -1}},
                                                       {e_ui_side::above, {0, 1}}};
    const auto get_overlap = [&](const std::pair<e_ui_side, mm_vec2>& side)
    {
        float most = std::numeric_limits<float>::lowest();
        for (const mm_vec2& way : ways)
            most = std::max(most, way.x * side.second.x + way.y * side.second.y);
        return most;
    };
    return std::ranges::min_element(sides, {}, get_overlap)->first;
}

void c_ui_vehicle_editor_overlay::show_logic_node(mm_ui_draw_context& ui)
{
    const std::optional<c_editor_node>& hovered = editor.logic.hovered;
    const c_logic_node_definition* const node = editor.logic.find(hovered);
    const c_editor_component* const component = node ? editor.document.find(hovered->cell) : nullptr;
    if (!component)
    {
        shown_node.reset();
        return node_tooltip->hide(false);
    }
    place_at_world_point(ui, *node_anchor, editor.camera.camera,
                         editor.document.get_body_transform(hovered->cell.body_id) *
                             editor.logic.get_marker_place(*component, hovered->index));
    if (shown_node != hovered)
    {
        shown_node = hovered;
        node_texts->set_component_node(ui, escape_style_tags(to_capitals(component->get_name())), *node,
                                       component->definition, hovered->index);
        node_tooltip->update_layout(ui);
    }
    node_tooltip->set_side(ui, get_tooltip_side(e_ui_side::above));
    node_tooltip->show();
}

void c_ui_vehicle_editor_overlay::show_warnings(mm_ui_draw_context& ui)
{
    const bool is_on = is_visible && editor.document.options.toggles[show_editor_warnings];
    const bool is_shown =
        is_on && (editor.tool == e_editor_tool::place || editor.tool == e_editor_tool::logic || is_summary_hovered);
    const bool has_tooltip = !editor.logic.hovered; // else it would cover the node's
    const c_editor_component* hovered =
        has_tooltip && editor.hovered_component ? editor.document.find(*editor.hovered_component) : nullptr;
    // The icon of a component that others hide is the only part of it to point at. But while the player holds a part,
    // they point at the surface to place it on.
    const bool is_placing = editor.tool == e_editor_tool::place && editor.placement.definition;
    if (has_tooltip && !editor.surroundings.is_pointer_blocked)
        for (const auto& [component, warning] : warnings)
            if (warning.is_icon_at(ui, editor.get_pointer()) && !(is_placing && !editor.is_in_sight(*component)))
                hovered = component;
    if (is_summary_hovered && focused_part)
        hovered = editor.document.find(*focused_part);
    if (is_on)
        update_vehicle_warning();
    warning_count = is_on && !vehicle_warning.empty();
    warned_parts.clear();
    std::map<mm_string, uint32_t> names; // with the number of parts
    if (const c_editor_component* const loose = is_on && marked_part ? editor.document.find(*marked_part) : nullptr)
    {
        ++names[loose->get_name()];
        warned_parts.push_back(*marked_part);
    }
    const bool is_logic = editor.tool == e_editor_tool::logic;
    std::vector<mm_vec2> markers; // The icons would cover the nodes that clear their warnings.
    if (is_logic && is_shown)
        for (const c_editor_component* const component : editing::list_components(*editor.document.vehicle))
            for (uint32_t i = 0; i < component->get_logic_nodes().size(); ++i)
                if (editor.logic.shows(component->get_logic_nodes()[i].type))
                    if (const std::optional<mm_vec2> place =
                            find_place_on_screen(ui, editor.camera.camera,
                                                 editor.document.get_body_transform(component->body_id) *
                                                     editor.logic.get_marker_place(*component, i)))
                        markers.push_back(*place);
    const e_ui_side side = is_logic ? e_ui_side::above : get_tooltip_side(e_ui_side::below);
    editor.document.vehicle->for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            const bool is_warned = is_on && component.has_missing_input();
            warning_count += is_warned;
            if (is_warned)
            {
                ++names[component.get_name()];
                warned_parts.push_back({component.voxel_position, component.body_id});
            }
            if (!(is_warned && is_shown) && !warnings.contains(&component))
                return;
            c_ui_component_warning& warning = warnings[&component];
            const mm_camera& camera = editor.camera.camera;
            mm_vec3d position = mat4d_get_translation(editor.document.get_transform(component));
            for (uint32_t i = 0; is_logic && i < component.get_logic_nodes().size(); ++i)
            {
                const mm_vec3d marker =
                    editor.document.get_body_transform(component.body_id) * editor.logic.get_marker_place(component, i);
                if (camera.project_to_screen(marker).y > camera.project_to_screen(position).y)
                    position = marker;
            }
            warning.update_warning_icon(ui, *this, component, position, camera, &component == hovered, is_shown, side,
                                        markers);
            if (&component == hovered)
                warning.update_error_tooltip(ui, component);
        });
    constexpr size_t max_names = 10;
    warning_list = "";
    for (const auto& [name, count] : names | std::views::take(max_names))
        warning_list += (warning_list.empty() ? "" : "\n") + name + (count > 1 ? " x " + std::to_string(count) : "");
    if (names.size() > max_names)
        warning_list += "\n...";
}

void c_ui_vehicle_editor_overlay::focus_next_warning()
{
    if (warned_parts.empty())
        return;
    const auto last = std::ranges::find(warned_parts, focused_part);
    focused_part = last == warned_parts.end() || last + 1 == warned_parts.end() ? warned_parts.front() : last[1];
    editor.camera.target.focus = editor.document.to_world(*focused_part);
}

// The prediction takes longer than an update for a large ship, so it waits for a pause or for the pointer at SPAWN.
void c_ui_vehicle_editor_overlay::update_vehicle_warning()
{
    constexpr uint32_t pause = 30;            // updates
    constexpr uint32_t max_live_parts = 5000; // With more, even a pause is too short.
    const uint32_t commit = editor.document.commit_count;
    updates_since_commit = std::exchange(last_commit, commit) == commit ? updates_since_commit + 1 : 0;
    if (checked_commit == commit || (!is_summary_hovered && updates_since_commit < pause))
        return;
    uint32_t parts = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : editor.document.vehicle->bodies)
        parts += body->components.size();
    if (!is_summary_hovered && parts > max_live_parts)
        return;
    checked_commit = commit;
    marked_part.reset();
    if (const std::optional<c_loose_contact> contact = find_loose_contact(*editor.document.vehicle))
    {
        marked_part = editing::get_cell(*contact->part);
        vehicle_verdict = "Falls apart";
        vehicle_warning = "Falls apart: some parts touch, but belong to separate bodies. To join two bodies, choose "
                          "Merge and click one after the other.";
        return;
    }
    if (const c_editor_component* const part = find_loose_linked_part(*editor.document.vehicle))
    {
        marked_part = editing::get_cell(*part);
        vehicle_verdict = "Falls apart";
        vehicle_warning = "Falls apart: some parts are linked, but nothing holds them together. Fill the gap between "
                          "them with blocks, or remove the links.";
        return;
    }
    const c_edit_grid& grid = editor.document.edit_grid;
    const std::optional<c_flotation> flotation =
        predict_flotation(*editor.document.vehicle, is_over_water(grid) && !grid.is_static);
    vehicle_warning = flotation ? describe_flotation(*flotation) : "";
    vehicle_verdict = flotation && flotation->propeller_height > 0  ? "Won't move"
                      : flotation && flotation->rolls_over_in_turns ? "Unstable"
                                                                    : "Won't float";
    const auto add_warning = [&](const c_editor_component& part, const char* verdict, const mm_string& text)
    {
        if (!marked_part)
            marked_part = editing::get_cell(part);
        if (vehicle_warning.empty())
            vehicle_verdict = verdict;
        else
            vehicle_warning += "\n\n";
        vehicle_warning += text;
    };
    if (const std::optional<c_loose_piece> piece = find_loose_piece(*editor.document.vehicle))
        add_warning(*piece->part, "Loose piece",
                    "Loose piece (" + describe_piece(*piece) +
                        "): nothing holds it. Fill the gap with blocks, or erase it.");
    if (const std::optional<c_dead_end> dead_end = find_dead_end(*editor.document.vehicle))
        add_warning(*dead_end->obstacle, "Dead end", describe_dead_end(*dead_end));
}
