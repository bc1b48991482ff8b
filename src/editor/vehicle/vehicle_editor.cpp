// The editor's tick, tools and input.
#include "editor/vehicle/vehicle_editor.h"

#include "logic/microprocessor/vehicle_microprocessor.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
constexpr float max_click_travel = 0.001f;
constexpr int32_t key_digit_0 = 12, key_s = 40, key_y = 46, key_z = 47, key_right_super = 103;
constexpr mm_mat3i quarter_turns[3] = {
    {{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}}}, {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}}, {{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}}};

bool is_bound_to(int32_t key, uint32_t action)
{
    return key != no_key && get_input_action_table().actions[action].key == key;
}
} // namespace

c_vehicle_editor::c_vehicle_editor(c_vehicle_component_definition_library& library, c_vehicle_editor_options& options,
                                   mm_file_system& file_system, uint32_t& backup_slot)
    : document(library, options),
      camera(options),
      placement(document),
      logic(document),
      paint(document),
      grid(document),
      files(file_system, backup_slot)
{
}

// ---- Tools ----

bool c_vehicle_editor::is_building_tool() const
{
    return tool == e_editor_tool::place || tool == e_editor_tool::erase || tool == e_editor_tool::paint;
}

bool c_vehicle_editor::is_drag_measured() const
{
    const bool has_preview =
        tool == e_editor_tool::place ? !placement.ghost_entries.empty() : tool == e_editor_tool::erase;
    return document.options.toggles[show_measurements] && has_preview && is_dragging() &&
           placement.drag_box_start.origin.voxel != placement.drag_box_end.origin.voxel;
}

// It keeps its size on the screen, a little below the vehicle's bow.
std::optional<c_front_arrow> c_vehicle_editor::get_front_arrow() const
{
    constexpr double gap = 0.06, drop = 0.1, length = 0.09; // for each meter from the camera
    if (!document.options.toggles[show_direction_arrows] || surroundings.is_interface_hidden ||
        document.edit_grid.is_static || document.is_empty())
        return {};
    mm_vec3d bow = (document.bounds.min + document.bounds.max) / 2;
    bow.z = document.bounds.max.z;
    bow = document.vehicle->transform * bow;
    const double distance = vec3d_distance(bow, camera.get_position());
    return c_front_arrow{bow + mm_vec3d{0, -drop, gap} * distance, length * distance};
}

// Records a paint stroke and abandons a drag, before something else changes the vehicle or the tool.
void c_vehicle_editor::end_gesture()
{
    paint.end_stroke();
    document.record_move();
    placement.clear_preview();
    is_tool_pressed = false;
}

void c_vehicle_editor::refresh_grid()
{
    if (tool != e_editor_tool::selection_grid)
        return;
    if (grid.has_content)
        return grid.update_open_face_markers();
    grid.update_cells();
    grid.copy_box(/*cuts*/ false);
}

void c_vehicle_editor::set_tool(e_editor_tool new_tool)
{
    end_gesture();
    if (tool == e_editor_tool::move)
        document.section.transform = {};
    if (tool == e_editor_tool::microcontroller)
        set_page(e_editor_page::main);
    if (new_tool == e_editor_tool::microcontroller)
        set_page(e_editor_page::none);
    else
        selected_component.reset();
    logic.hovered = logic.selected = std::nullopt;
    merge_body.reset();
    tool = new_tool;
    document.symmetry.mode = is_building_tool() ? symmetry_choice : 0;
    refresh_grid();
}

void c_vehicle_editor::set_symmetry(uint32_t mode)
{
    symmetry_choice = mode;
    document.symmetry.mode = is_building_tool() ? mode : 0;
    document.clamp_plane(document.symmetry);
}

void c_vehicle_editor::apply_microcontroller(c_microprocessor_definition& design)
{
    constexpr e_editor_page pages[] = {e_editor_page::main, e_editor_page::microcontroller_too_large,
                                       e_editor_page::no_microcontroller, e_editor_page::microcontroller_refused};
    std::optional<c_editor_cell> cell = selected_component;
    set_tool(e_editor_tool::place);
    if (!cell)
        return set_page(e_editor_page::main);
    const e_replacement_result result = replace_microcontroller(document, *cell, design);
    if (result == e_replacement_result::replaced)
    {
        set_tool(e_editor_tool::select);
        selected_component = cell;
    }
    set_page(pages[static_cast<uint32_t>(result)]);
}

// ---- The tick ----

c_editor_pick c_vehicle_editor::pick(mm_vec2 position) const
{
    return {document, camera.camera, camera.camera.screen_to_ray(position, surroundings.aspect), is_building_tool()};
}

bool c_vehicle_editor::is_in_sight(const c_editor_component& component) const
{
    const mm_vec2 place = camera.camera.project_to_screen(mat4d_get_translation(document.get_transform(component)));
    const c_editor_pick result = pick({place.x, -place.y});
    return !result.hits.empty() && result.hits[0].component == &component;
}

void c_vehicle_editor::update()
{
    if (tool == e_editor_tool::microcontroller || wants_to_leave)
        return;
    logic.phase += 0.15f;
    placement.placement.step_transition();
    camera.update(document.edit_grid, surroundings.aspect, shift_down);
    ++autosave_ticks;
    ++recovery_ticks;
    if (!buttons_down[0] && !surroundings.holds_autosave)
    {
        if (autosave_ticks > autosave_interval)
            autosave();
        else if (recovery_ticks > recovery_interval)
            write_recovery_copy();
    }
    update_tool();
}

void c_vehicle_editor::update_tool()
{
    hovered_component = hovered_voxel = std::nullopt;
    logic.hovered.reset();
    placement.clear_preview();
    const mm_vec2 last_position = std::exchange(brush_position, pointer_position);
    if (is_pointer_blocked())
        return logic.refused.reset();
    const c_editor_pick result = pick(pointer_position);
    if (!result.hits.empty())
    {
        hovered_component = editing::get_cell(*result.hits[0].component);
        hovered_voxel = {result.hits[0].voxel, result.hits[0].body->unique_id};
    }
    if (tool == e_editor_tool::place)
    {
        placement.update_place(result, is_dragging(), shift_down);
        if (!result.hits.empty() && !is_dragging() && placement.definition)
            logic.update_port_hover(result.hits[0]);
    }
    else if (tool == e_editor_tool::erase)
        placement.update_erase(result, is_dragging());
    else if (tool == e_editor_tool::logic)
        logic.update_hover(result.ray);
    else if (tool == e_editor_tool::paint)
    {
        placement.update_erase(result, /*is_dragging*/ false); // marks the body under the brush
        paint_stroke(last_position);
    }
    else if (tool == e_editor_tool::select)
        for (const c_vehicle_voxel_hit& hit : result.hits)
            if (hit.component->can_rename())
            {
                hovered_component = editing::get_cell(*hit.component);
                break;
            }
}

// A fast pointer passes many components between two ticks.
void c_vehicle_editor::paint_stroke(mm_vec2 start)
{
    if (!paint.painting)
        return;
    constexpr float step = 0.01f;
    const mm_vec2 way = pointer_position - start;
    const auto steps = static_cast<int32_t>(std::ceil(max(1.0f, std::sqrt(vec2_length_squared(way)) / step)));
    for (int32_t i = 1; i <= steps && paint.painting; ++i)
        paint.apply(pick(start + way * (static_cast<float>(i) / static_cast<float>(steps))));
    document.rebuild_changed_meshes();
}

// ---- The mouse ----

void c_vehicle_editor::release_input()
{
    end_gesture();
    ctrl_down = alt_down = shift_down = false;
    std::ranges::fill(buttons_down, false);
    std::ranges::fill(camera.move_keys, false);
}

void c_vehicle_editor::on_mouse_move(mm_vec2 position, mm_vec2 delta, int32_t wheel_steps, bool is_taken)
{
    pointer_position = position;
    if (buttons_down[0])
        press_travel += std::abs(delta.x) + std::abs(delta.y);
    if (is_taken || page != e_editor_page::main)
        return;
    if (buttons_down[1] || (buttons_down[0] && shift_down && !is_tool_pressed))
        camera.look({delta.x * surroundings.look_signs.x, delta.y * surroundings.look_signs.y},
                    surroundings.free_look_speed, surroundings.horizontal_look_factor);
    if (buttons_down[2] || (buttons_down[0] && alt_down))
        camera.pan(delta);
    if (wheel_steps != 0 && !is_pointer_blocked())
        camera.zoom(wheel_steps);
}

void c_vehicle_editor::on_mouse_button(int32_t button, bool is_press, bool is_taken)
{
    if (button < 0 || button >= std::ssize(buttons_down))
        return;
    buttons_down[button] = is_press && !is_taken;
    if (button != 0 || tool == e_editor_tool::microcontroller)
        return;
    if (is_taken)
        return end_gesture();
    if (is_press)
    {
        end_gesture();
        press_travel = 0;
    }
    update_tool(); // the pointer or the vehicle may have changed since the last tick
    if (is_press)
        return press_tool();
    if (!is_pointer_blocked())
        release_tool();
    end_gesture();
}

void c_vehicle_editor::press_tool()
{
    if (tool == e_editor_tool::logic)
        logic.press(ctrl_down);
    if (!ctrl_down || (tool != e_editor_tool::place && tool != e_editor_tool::paint))
    {
        is_tool_pressed = !shift_down && !alt_down && (hovered_component || logic.hovered);
        placement.begin_drag();
        paint.painting = is_tool_pressed && tool == e_editor_tool::paint;
        return;
    }
    const bool is_placing = tool == e_editor_tool::place;
    const auto sample =
        paint.pick_color(pick(pointer_position), !is_placing && paint.get_mode() == e_paint_mode::additive, is_placing);
    if (!sample || is_pointer_blocked())
        return;
    paint.color = sample->color;
    if (!is_placing)
        return;
    c_editor_component& owner = editing::get_owner(*sample->component);
    if (c_scene_vehicle_component_microprocessor* const carrier = owner.as_microprocessor())
        placement.choose_microcontroller(carrier->design);
    placement.choose_definition(*owner.definition);
}

void c_vehicle_editor::release_tool()
{
    c_editor_component* const hovered = hovered_component ? document.find(*hovered_component) : nullptr;
    if (tool == e_editor_tool::logic)
        return logic.release(ctrl_down);
    if (tool == e_editor_tool::selection_grid && hovered && !grid.has_content && (ctrl_down || shift_down))
        return grid.fit_to(*hovered, /*keeps_box*/ !ctrl_down);
    if (ctrl_down || (!is_tool_pressed && (alt_down || shift_down || is_building_tool())))
        return;
    if (tool == e_editor_tool::place && press_travel >= max_click_travel)
        placement.place_drag(paint.color);
    else if (tool == e_editor_tool::place && hovered)
        placement.place_click(paint.color);
    else if (tool == e_editor_tool::erase)
        placement.erase();
    else if (tool == e_editor_tool::merge)
        click_merge();
    else if (tool == e_editor_tool::select)
        selected_component = hovered && hovered->can_rename() && hovered_component != selected_component
                                 ? hovered_component
                                 : std::nullopt;
}

void c_vehicle_editor::click_merge()
{
    is_merge_refused = false;
    if (hovered_component && !merge_body)
        merge_body = hovered_component->body_id;
    else if (!hovered_component || *merge_body == hovered_component->body_id ||
             document.merge(*merge_body, hovered_component->body_id))
        merge_body.reset();
    else
        is_merge_refused = true;
}

bool c_vehicle_editor::cancel_drag()
{
    if (page != e_editor_page::main || !is_tool_pressed || !is_building_tool())
        return false;
    const uint32_t last_commit = document.commit_count;
    end_gesture();
    if (document.commit_count != last_commit) // a paint stroke
        document.undo();
    return true;
}

bool c_vehicle_editor::cancel()
{
    if (page != e_editor_page::main)
        return false;
    if (cancel_drag())
        return true;
    if (selected_component || logic.selected || merge_body)
    {
        selected_component.reset();
        logic.selected.reset();
        merge_body.reset();
        return true;
    }
    if (tool == e_editor_tool::selection_grid && grid.has_content)
        grid.drop();
    else if (tool == e_editor_tool::place && placement.definition)
        placement.put_away();
    else
        return false;
    return true;
}

// ---- The keyboard ----

void c_vehicle_editor::on_key(int32_t key, bool is_press)
{
    if (key >= key_left_shift && key <= key_right_super) // shift, ctrl, alt and super, left and then right
    {
        bool* const modifiers[] = {&shift_down, &ctrl_down, &alt_down, &ctrl_down};
        bool* const modifier = modifiers[(key - key_left_shift) % 4];
        *modifier = is_press;
        if (modifier == &ctrl_down && !is_press && !buttons_down[0])
            logic.selected.reset();
    }
    const bool is_shortcut = is_press && page == e_editor_page::main;
    for (uint32_t i = 0; i < 6; ++i)
        if (camera.is_free() && is_bound_to(key, action_editor_camera_forward + i))
            camera.move_keys[i] = is_shortcut;
    if (is_shortcut)
        on_shortcut(key);
}

void c_vehicle_editor::on_shortcut(int32_t key)
{
    using enum e_editor_action;
    const bool is_grid_tool = tool == e_editor_tool::selection_grid;
    if (key >= key_digit_0 && key < key_digit_0 + 10)
        choose_hotbar_slot((key - key_digit_0 + 9) % 10);
    if (ctrl_down && (key == key_z || key == key_y))
        handle_action(key == key_y || shift_down ? redo : undo);
    if (ctrl_down && key == key_s && !camera.is_free())
        handle_action(is_grid_tool && grid.has_content ? grid_save : open_save);
    if (ctrl_down && is_grid_tool && (key == key_c || key == key_x || key == key_v))
        handle_action(key == key_c ? grid_copy : key == key_x ? grid_cut : grid_paste);

    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const bool rotates = is_bound_to(key, action_editor_rotate_x + axis);
        const bool flips = is_bound_to(key, action_editor_flip_x + axis);
        if (rotates && !is_dragging() && tool == e_editor_tool::place && placement.ghost_entries.size() == 1)
            placement.rotate(quarter_turns[axis]);
        if (flips && !is_dragging())
            placement.flip(axis);
        if (rotates && is_grid_tool && grid.has_content)
            grid.rotate(quarter_turns[axis]);
        if (flips && is_grid_tool && grid.has_content)
            grid.flip(axis);
    }
    if (is_bound_to(key, action_editor_camera_set_origin))
        focus_on_pointer();
    if (is_bound_to(key, action_editor_camera_zoom_in))
        camera.zoom(1);
    if (is_bound_to(key, action_editor_camera_zoom_out))
        camera.zoom(-1);
    if (is_bound_to(key, action_editor_show_rotation_ui))
        document.options.toggles[show_rotation_labels] ^= true;
    if (is_bound_to(key, action_editor_toggle_eraser) && !ctrl_down)
        set_tool(tool == e_editor_tool::erase ? e_editor_tool::place : e_editor_tool::erase);
    if (is_bound_to(key, action_editor_show_hide_vehicle) && is_grid_tool && !grid.has_content)
        grid.is_vehicle_solid ^= true;
}

// The panels resolve slots that name a stored microcontroller, since they own the list of those.
void c_vehicle_editor::choose_hotbar_slot(uint32_t slot)
{
    set_tool(e_editor_tool::place);
    if (slot < document.options.slot_names.size())
        if (const auto* const definition = document.library.find_definition(document.options.slot_names[slot]))
            placement.choose_definition(*definition);
}

void c_vehicle_editor::focus_on_pointer()
{
    if (tool == e_editor_tool::selection_grid)
    {
        camera.target.focus = document.vehicle->transform * (grid.transform * ((grid.box.min + grid.box.max) / 2));
        return;
    }
    std::optional<c_editor_cell> cell = hovered_voxel;
    if (tool == e_editor_tool::select)
        cell = hovered_component;
    else if (tool == e_editor_tool::logic)
        cell = logic.hovered ? std::optional(logic.hovered->cell) : std::nullopt;
    const c_editor_component* const component = cell ? document.find(*cell) : nullptr;
    if (component && (tool != e_editor_tool::select || component->can_rename()))
        camera.target.focus = document.to_world(*cell);
}
