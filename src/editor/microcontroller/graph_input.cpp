// Pointer and keyboard input of the microcontroller editor.
#include "editor/microcontroller/editor_panel.h"
#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/component_hotbar.h"
#include "platform/input/key_codes.h"
#include "render/base/ui/ui.h"
#include "ui/widgets/properties/ui_properties_panel.h"

namespace
{
constexpr int32_t key_minus = 3, key_equals = 7, key_digit_0 = 12, key_digit_9 = 21, key_y = 46, key_z = 47,
                  key_keypad_minus = 92, key_keypad_plus = 93, key_left_control = 97, key_left_alt = 98,
                  key_left_super = 99, key_right_control = 101, key_right_alt = 102, key_right_super = 103;
constexpr int32_t left_mouse_button = 0, middle_mouse_button = 2;
constexpr float zoom_step = 0.15f;
constexpr float click_travel = 0.01f; // A press that travels further is a drag.
} // namespace

bool c_microprocessor_editor::is_pointer_blocked() const
{
    return screen != e_microprocessor_screen::logic || panel->chooser->is_open() ||
           (panel->properties->is_open() &&
            panel->properties->contains_screen_point(ui->context.platform, screen_pointer));
}

bool c_microprocessor_editor::is_in_selection(const c_microprocessor_component_base& component) const
{
    if (!is_box_selecting)
        return graph.is_selected(component.id);
    const mm_vec2 low = component.position, high = low + get_microprocessor_component_size(component);
    return low.x >= std::min(press_point.x, pointer.x) && high.x <= std::max(press_point.x, pointer.x) &&
           low.y >= std::min(press_point.y, pointer.y) && high.y <= std::max(press_point.y, pointer.y);
}

void c_microprocessor_editor::clear_pointer_state()
{
    hovered = pressed = dragged = 0;
    hovered_node.reset();
    link_source.reset();
    refused_link.reset();
    is_graph_pressed = is_box_selecting = false;
}

void c_microprocessor_editor::update_hover()
{
    update_hover(/*can_hover_nodes*/ !inspected && graph.selection.empty());
}

void c_microprocessor_editor::update_hover(bool can_hover_nodes)
{
    const mm_vec2 half = get_view_half_size();
    pointer = view_position + mm_vec2{screen_pointer.x * half.x, -screen_pointer.y * half.y};
    hovered = 0;
    hovered_node.reset();
    if (is_pointer_blocked() || dragged || is_box_selecting)
        return refused_link.reset();
    std::optional<c_graph_node> unfit; // the node in reach that can't take the dragged link
    float nearest = INFINITY, nearest_unfit = INFINITY;
    for (const c_microprocessor_component_base* const component : graph.get_boxes())
    {
        const mm_vec2 local = pointer - component->position, size = get_microprocessor_component_size(*component);
        if (local.x > 0 && local.y > 0 && local.x < size.x && local.y < size.y)
            hovered = component->id;
        if (!can_hover_nodes || local.x < -graph_cell || local.x > size.x + graph_cell)
            continue;
        for (const c_graph_node& node : get_graph_nodes(*component))
        {
            const float distance = vec2_length_squared(pointer - node.position);
            const float reach = node.is_input || component->is_bridge() ? 0.0125f : 0.0078125f;
            const bool fits =
                !link_source || (node.type == link_source->type && node.is_input != link_source->is_input);
            if (distance < std::min(reach, fits ? nearest : nearest_unfit))
            {
                (fits ? nearest : nearest_unfit) = distance;
                (fits ? hovered_node : unfit) = node;
            }
        }
    }
    if (link_source && unfit && !hovered_node && !unfit->is_same(*link_source))
        refused_link = {*link_source, *unfit};
    else if (link_source || !refused_link || !hovered_node || !hovered_node->is_same(refused_link->second))
        refused_link.reset();
    if (hovered_node || link_source)
        hovered = 0;
}

void c_microprocessor_editor::on_mouse_move(mm_vec2 position, mm_vec2 moved, int32_t wheel_steps)
{
    screen_pointer = position;
    if (is_left_held && !is_alt_held)
        drag_distance += std::abs(moved.x) + std::abs(moved.y);
    if (is_left_held)
        panel->drag_icon->on_pointer_move(ui->context, position, moved);
    const bool is_captured = ui->handle_mouse_move(position, moved, wheel_steps);
    update_hover();
    if (is_captured || screen != e_microprocessor_screen::logic)
        return;
    const mm_vec2 half = get_view_half_size();
    if (is_middle_held || (is_left_held && is_alt_held))
        view_target += mm_vec2{-moved.x * half.x, moved.y * half.y};
    if (!is_pointer_blocked())
        zoom_target -= static_cast<float>(wheel_steps) * zoom_step;
    if (is_graph_pressed && drag_distance > click_travel)
        update_drag();
}

void c_microprocessor_editor::update_drag()
{
    const c_microprocessor_component_base* const component = pressed ? definition.find_component(pressed) : nullptr;
    if (!component)
    {
        is_box_selecting |=
            graph.selection.empty() && !hovered_node && !link_source && !picked && !is_pointer_blocked();
        return;
    }
    if (!dragged)
    {
        if (!graph.is_selected(pressed))
            graph.selection.clear();
        close_inspector();
        dragged = pressed;
        drag_origin = component->position;
    }
    graph.move(graph.selection.empty() ? std::vector{dragged} : graph.selection,
               pointer - grab_offset - component->position);
}

bool c_microprocessor_editor::on_mouse_button(int32_t button, int32_t action)
{
    const bool is_press = action == press_action;
    if (button == middle_mouse_button)
        is_middle_held = is_press;
    if (button == left_mouse_button)
    {
        is_left_held = is_press;
        if (is_press)
            drag_distance = 0;
        panel->drag_icon->drop(ui->context, screen_pointer);
    }
    const bool is_captured = ui->handle_mouse_button(screen_pointer, button, action);
    if (button != left_mouse_button || screen != e_microprocessor_screen::logic)
        return is_captured;
    if (is_press && !is_captured && !is_alt_held)
        press_on_graph();
    else if (!is_press && std::exchange(is_graph_pressed, false))
        release_on_graph();
    return is_captured;
}

void c_microprocessor_editor::press_on_graph()
{
    if (const c_microprocessor_component_descriptor* const type = get_picked_type())
    {
        if (graph.place(type->type, get_graph_cell_at(pointer)) == 0)
            return;
        if (is_shift_held)
            is_placing_several = true;
        else
            pick_item(nullptr);
        return;
    }
    // Nodes don't react to the pointer while a component is inspected or selected, but a press on one starts a link.
    if (!graph.is_selected(hovered))
        update_hover(/*can_hover_nodes*/ true);
    if (hovered_node)
    {
        close_inspector();
        graph.selection.clear();
    }
    is_graph_pressed = true;
    press_point = pointer;
    pressed = hovered;
    if (const c_microprocessor_component_base* const component = pressed ? definition.find_component(pressed) : nullptr)
        grab_offset = pointer - component->position;
    else if (hovered_node && !link_source)
        link_source = hovered_node;
    else
        graph.selection.clear();
}

void c_microprocessor_editor::release_on_graph()
{
    close_inspector();
    if (const c_microprocessor_component_base* const component = dragged ? definition.find_component(dragged) : nullptr)
        graph.record_move(graph.selection.empty() ? std::vector{dragged} : graph.selection,
                          component->position - drag_origin);
    else if (pressed)
    {
        graph.selection.clear();
        inspect_component(pressed);
    }
    if (link_source && hovered_node)
        graph.toggle_link(*link_source, *hovered_node);
    if (!is_control_held)
        link_source.reset();
    if (is_box_selecting)
    {
        for (const c_microprocessor_component_base* const component : graph.get_boxes())
        {
            if (is_in_selection(*component))
                graph.selection.push_back(component->id);
        }
    }
    is_box_selecting = false;
    pressed = dragged = 0;
}

void c_microprocessor_editor::release_input()
{
    if (dragged)
        release_on_graph(); // Records the move.
    clear_pointer_state();
    if (panel)
        panel->drag_icon->drop(ui->context, screen_pointer);
    is_left_held = is_middle_held = is_control_held = is_alt_held = is_shift_held = false;
}

// ---- Keys ----

bool c_microprocessor_editor::on_key(int32_t key, int32_t action)
{
    // Modifiers come first: an edit box consumes every key, and a missed release would leave one held.
    const bool is_press = action == press_action;
    if (key == key_left_shift || key == key_right_shift)
    {
        is_shift_held = is_press;
        if (!is_press && is_placing_several)
            pick_item(nullptr);
    }
    else if (key == key_left_alt || key == key_right_alt)
        is_alt_held = is_press;
    else if (key == key_left_control || key == key_right_control || key == key_left_super || key == key_right_super)
    {
        is_control_held = is_press;
        if (!is_press && !is_left_held)
            link_source.reset();
    }

    const bool is_logic = screen == e_microprocessor_screen::logic;
    if (is_press && is_logic && key == key_escape && cancel_drag())
        return true;
    if (is_press && is_logic && key == key_tab)
    {
        toggle_chooser();
        return true;
    }
    const bool is_file_page = screen == e_microprocessor_screen::save || screen == e_microprocessor_screen::save_as ||
                              screen == e_microprocessor_screen::load;
    if (is_press && key == key_escape && is_file_page && ui->context.escape_action == 0) // No message covers the page.
    {
        ui->context.actions.push_back(mc_action_cancel);
        return true;
    }
    if (ui->handle_key(key, action))
        return true;
    if (is_press && key == key_escape && is_logic && cancel_selection())
        return true;
    if (is_press && is_enter_key(key) && screen == e_microprocessor_screen::confirm_overwrite)
        ui->context.actions.push_back(mc_action_confirm_overwrite);
    if (is_press && is_logic)
        handle_shortcut(key);
    // Enter would open the chat behind a page or question.
    return is_press && is_enter_key(key) && !is_logic && screen != e_microprocessor_screen::design;
}

bool c_microprocessor_editor::cancel_drag()
{
    if (panel->drag_icon->cancel(ui->context))
        return true;
    if (!dragged && !is_box_selecting && !link_source)
        return false;
    if (const c_microprocessor_component_base* const component = dragged ? definition.find_component(dragged) : nullptr)
        graph.move(graph.selection.empty() ? std::vector{dragged} : graph.selection, drag_origin - component->position);
    clear_pointer_state();
    return true;
}

bool c_microprocessor_editor::cancel_selection()
{
    if (!picked && !inspected && graph.selection.empty())
        return false;
    pick_item(nullptr);
    close_inspector();
    graph.selection.clear();
    return true;
}

void c_microprocessor_editor::handle_shortcut(int32_t key)
{
    if (key == key_minus || key == key_keypad_minus)
        zoom_target += zoom_step;
    else if (key == key_equals || key == key_keypad_plus)
        zoom_target -= zoom_step;
    else if (key == key_delete)
        graph.remove(inspected ? std::vector{inspected} : std::exchange(graph.selection, {}));
    else if (is_control_held && (key == key_z || key == key_y))
        step_history(key == key_y || is_shift_held);
    else if (is_control_held && key == key_v)
        paste(pointer);
    else if (is_control_held && (key == key_c || key == key_x))
        handle_graph_action(key == key_c ? mc_action_copy : mc_action_cut);
    else if (!inspected && key >= key_digit_0 && key <= key_digit_9)
    {
        const auto slot = static_cast<uint32_t>(key == key_digit_0 ? 9 : key - key_digit_0 - 1);
        if (panel->hotbar->get_item(slot))
            select_hotbar_slot(slot);
    }
}
