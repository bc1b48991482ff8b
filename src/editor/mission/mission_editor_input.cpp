// The addon editor's camera, gizmos, picking and keys.
#include "editor/mission/mission_editor_state.h"

#include "editor/mission/mission_editor_world.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "foundation/math/values.h"
#include "platform/input/input_control.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "platform/platform_api.h"
#include "render/base/ui/ui.h"
#include "scripting/addons/addon_component_editing.h"
#include "ui/widgets/properties/ui_properties_panel.h"

c_gizmo_pointer c_game_state_mission_editor::make_pointer(const c_game_state_context& context) const
{
    return {camera, camera.screen_to_ray(pointer_position, context.platform.aspect_ratio)};
}

// ---- The mouse ----

// Returns true while the gizmo is dragged.
bool c_game_state_mission_editor::update_gizmo(const c_gizmo_pointer& pointer)
{
    switch (gizmo)
    {
    case e_gizmo::move:
        move_gizmo.update_pointer(pointer, {}, gizmo_transform, 0);
        return move_gizmo.is_dragging;
    case e_gizmo::rotate:
        rotate_gizmo.update_pointer(pointer, gizmo_transform);
        return rotate_gizmo.is_dragging;
    case e_gizmo::scale:
        scale_gizmo.update_pointer(pointer, gizmo_transform, gizmo_bounds);
        return scale_gizmo.is_dragging;
    }
    return false;
}

bool c_game_state_mission_editor::press_gizmo(const c_gizmo_pointer& pointer, int32_t button, bool is_press)
{
    switch (gizmo)
    {
    case e_gizmo::move:
        return move_gizmo.handle_mouse_button(pointer, button, is_press, {}, gizmo_transform);
    case e_gizmo::rotate:
        return rotate_gizmo.handle_mouse_button(pointer, button, is_press, gizmo_transform);
    case e_gizmo::scale:
        return scale_gizmo.handle_mouse_button(pointer, button, is_press, gizmo_transform);
    }
    return false;
}

bool c_game_state_mission_editor::cancel_drag()
{
    c_addon_component* const selection = document->find(selected);
    if (!selection || (!move_gizmo.is_dragging && !rotate_gizmo.is_dragging && !scale_gizmo.is_dragging))
        return false;
    move_gizmo.is_dragging = rotate_gizmo.is_dragging = scale_gizmo.is_dragging = false;
    selection->spawn_transform = drag_start.transform;
    selection->spawn_bounds = drag_start.bounds;
    selection->zone_radius = drag_start.zone_radius;
    document->is_changed = drag_start.was_changed;
    refresh_selection();
    return true;
}

void c_game_state_mission_editor::on_mouse_move(const c_game_state_context& context, const mm_pointer_event& event,
                                                float dx, float dy, int32_t wheel_steps)
{
    constexpr float min_distance = 2, max_distance = 1000, turn_speed = 1.5f, pan_speed = 0.75f;
    if (!ui)
        return;
    pointer_position = event.position;
    if (ui->handle_mouse_move(event.position, {dx, dy}, wheel_steps) ||
        panel->is_blocking(context.platform, event.position))
        return;
    if (buttons_held[2])
    {
        const double scale = pan_speed * vec3d_length(mat4d_get_translation(camera.transform) - pivot_target);
        const mm_mat4d& axes = camera.transform;
        pivot_target = pivot_target - axes.columns[0].xyz * (dx * scale) + axes.columns[1].xyz * (dy * scale);
        pivot_target = {std::clamp(pivot_target.x, -500.0, 500.0), std::clamp(pivot_target.y, -150.0, 500.0),
                        std::clamp(pivot_target.z, -500.0, 500.0)};
    }
    if (buttons_held[1])
    {
        yaw.target += dx * turn_speed;
        pitch.target = std::clamp(pitch.target + dy * turn_speed, -pi / 2, pi / 2); // Beyond, the view is upside down.
    }
    const float steps = 0.2f * static_cast<float>(std::abs(wheel_steps));
    distance.target = std::clamp(wheel_steps > 0 ? distance.target / (1 + steps) : distance.target * (1 + steps),
                                 min_distance, max_distance);

    const c_gizmo_pointer pointer = make_pointer(context);
    if (selected != 0 && mode == e_mission_editor_mode::component && update_gizmo(pointer))
        apply_gizmo();
    else if (mode == e_mission_editor_mode::place)
        focus_point = world->raycast(pointer.ray).value_or(focus_point);
}

void c_game_state_mission_editor::on_mouse_button(const c_game_state_context& context, const mm_pointer_event& event,
                                                  int32_t button, int32_t action)
{
    if (!ui)
        return;
    const bool is_press = action == press_action;
    if (button >= 0 && button < std::ssize(buttons_held))
        buttons_held[button] = is_press;
    pointer_position = event.position;
    if (ui->handle_mouse_button(event.position, button, action) || panel->is_blocking())
        return;
    const c_gizmo_pointer pointer = make_pointer(context);
    if (selected != 0 && mode == e_mission_editor_mode::component && press_gizmo(pointer, button, is_press))
    {
        if (const c_addon_component* const selection = is_press ? document->find(selected) : nullptr)
            drag_start = {selection->spawn_transform, selection->spawn_bounds, selection->zone_radius,
                          document->is_changed};
        return;
    }
    if (button == 0 && is_press)
        click(pointer);
}

void c_game_state_mission_editor::click(const c_gizmo_pointer& pointer)
{
    using enum e_mission_editor_mode;
    constexpr double max_pick_distance = 10000;
    c_addon_location* const location = document->get_location();
    if (!location)
        return;
    if (mode == place)
    {
        focus_point = world->raycast(pointer.ray).value_or(focus_point);
        return add_component();
    }
    const mm_vec3d end = pointer.ray.origin + vec3d_init_from_vec3(pointer.ray.direction) * max_pick_distance;
    std::vector<c_addon_component_hit> hits = pick_addon_components(*location, {pointer.ray.origin, end});
    // Returns the hit behind that of the component, or the nearest one.
    const auto get_next = [&](uint32_t id)
    {
        const auto current = std::ranges::find(hits, id, &c_addon_component_hit::component_id);
        return current == hits.end() || current + 1 == hits.end() ? hits.front().component_id
                                                                  : (current + 1)->component_id;
    };
    const auto keep_only = [&](e_addon_component_type type)
    { std::erase_if(hits, [&](const c_addon_component_hit& hit) { return hit.component_type != type; }); };
    switch (mode)
    {
    case browse:
    case component:
        if (hits.empty())
        {
            select_component(0);
            return set_mode(browse);
        }
        select_component(get_next(selected));
        return set_mode(component);
    case pick_parent:
        keep_only(e_addon_component_type::vehicle);
        if (hits.empty())
            return return_to_previous_mode();
        if (c_addon_component* const selection = document->find(selected))
        {
            selection->vehicle_parent_id = get_next(selection->vehicle_parent_id);
            document->is_changed = true;
        }
        return;
    case link_nodes:
        keep_only(e_addon_component_type::graph_node);
        if (hits.empty())
            return return_to_previous_mode();
        return document->toggle_graph_link(selected, hits.front().component_id);
    default:
        return;
    }
}

void c_game_state_mission_editor::release_input()
{
    if (ui)
        ui->clear_interaction();
    std::ranges::fill(buttons_held, false);
    is_shift_held = is_ctrl_held = false;
    move_gizmo.is_dragging = rotate_gizmo.is_dragging = scale_gizmo.is_dragging = false;
}

// ---- The keyboard ----

bool c_game_state_mission_editor::on_char_input(const c_game_state_context& context, uint32_t character)
{
    return ui && ui->handle_char(character);
}

void c_game_state_mission_editor::on_key_repeat(const c_game_state_context& context, int32_t key)
{
    if (ui)
        ui->handle_key_repeat(key);
}

bool c_game_state_mission_editor::on_key(const c_game_state_context& context, int32_t key, int32_t action)
{
    constexpr int32_t key_f = 27, left_control = 97, left_super = 99, right_control = 101, right_super = 103;
    if (!ui)
        return false;
    const bool is_press = action == press_action;
    if (key == key_left_shift || key == key_right_shift)
        is_shift_held = is_press;
    if (key == left_control || key == right_control || key == left_super || key == right_super)
        is_ctrl_held = is_press;
    if (is_press && key == key_escape && cancel_drag())
        return true;
    if (ui->handle_key(key, action)) // An edit box consumes every key; a button that was clicked keeps the focus.
        return true;
    if (!is_press || panel->is_blocking())
        return false;
    const bool has_selection = mode == e_mission_editor_mode::place || mode == e_mission_editor_mode::component ||
                               mode == e_mission_editor_mode::pick_parent || mode == e_mission_editor_mode::link_nodes;
    if ((key == key_enter && mode == e_mission_editor_mode::place) || (key == key_escape && has_selection))
    {
        if (mode == e_mission_editor_mode::component)
            select_component(0);
        return_to_previous_mode();
        return true; // The same keys open the chat and the pause menu.
    }
    if (key == key_f)
    {
        const c_addon_component* const selection = document->find(selected);
        pivot_target = selection ? mat4d_get_translation(get_addon_component_transform(*selection)) : focus_point;
    }
    else if (is_ctrl_held && key == key_c && selected != 0)
        set_clipboard_text(document->copy_component(selected));
    else if (is_ctrl_held && key == key_v)
        paste();
    else if (key == key_delete && selected != 0)
        set_mode(e_mission_editor_mode::delete_component);
    return false;
}

void c_game_state_mission_editor::on_gamepad_buttons(const c_game_state_context& context,
                                                     const mm_joystick_state& gamepad, int32_t button, int32_t action)
{
    if (ui && action == press_action &&
        c_input_control{.pad = gamepad.id, .pad_button = button}.is_bound_to(action_ui_back))
        ui->context.actions.push_back(mission_action_back);
}
