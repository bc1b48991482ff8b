#include "editor/vehicle/vehicle_editor_state.h"

#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/panels/component_hotbar.h"
#include "editor/panels/vehicle/vehicle_developer_panel.h"
#include "editor/panels/vehicle/vehicle_editor_pages.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panels.h"
#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/view/vehicle_editor_view.h"
#include "foundation/clock.h"
#include "foundation/log.h"
#include "game/requests/workbench.h"
#include "logic/microprocessor/own_programs.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/input/input_control.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui.h"
#include "render/scene/renderer.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/definition/tile_library.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/widgets/ui_images.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"

#include <map>

c_game_state_vehicle_editor::c_game_state_vehicle_editor(c_resource_manager_deferred& deferred_resources,
                                                         const c_render_resource_set& render_resources)
    : deferred_resources(deferred_resources), render_resources(render_resources)
{
}

c_game_state_vehicle_editor::~c_game_state_vehicle_editor() = default;

static std::pair<uint32_t, uint32_t> get_backup_slots(const c_application_data& application_data)
{
    return {application_data.vehicle_backup_slot, application_data.microcontroller_backup_slot};
}

void c_game_state_vehicle_editor::initialise(mm_platform& platform, mm_resource_manager& resources,
                                             c_application_data& application_data, c_scene& world,
                                             c_logic_to_game_queue& logic_to_game)
{
    notices = &logic_to_game;
    resource_manager = &resources;
    scene = &world;
    editor = std::make_unique<c_vehicle_editor>(*world.tech_tree, application_data.settings.editor_options,
                                                platform.file_system, application_data.vehicle_backup_slot);
    microcontroller =
        std::make_unique<c_microprocessor_editor>(platform.file_system, application_data.microcontroller_backup_slot,
                                                  application_data.settings.editor_options.slot_codes);
    stored_backup_slots = get_backup_slots(application_data);
}

void c_game_state_vehicle_editor::unload(mm_platform& platform, c_application_data& application_data)
{
    if (!ui)
        return;
    view.reset();
    panels.reset();
    microcontroller->release_resources();
    editor->document.release_resources(*editor->document.vehicle);
    editor->document.resources = nullptr;
    ui.reset();
}

void c_game_state_vehicle_editor::create_presentation(const c_game_state_context& context)
{
    ui = std::make_unique<mm_ui>(context.platform, *resource_manager, context.application_data);
    register_main_ui_images(context.platform.file_system, ui->context);
    editor->document.resources = &deferred_resources;
    const c_vehicle_editor_services services = {*editor,
                                                *microcontroller,
                                                *ui,
                                                *scene,
                                                context.platform,
                                                context.application_data,
                                                *resource_manager,
                                                deferred_resources,
                                                render_resources};
    panels = std::make_unique<c_vehicle_editor_panels>(services);
    view = std::make_unique<c_vehicle_editor_view>(services);
}

// ---- Visits ----

// Returns the previous workbench without its default vehicle if the tile has been unloaded.
static c_edit_grid find_workbench(const c_scene& scene, const c_edit_request& request, const c_edit_grid& previous)
{
    const c_scene_tile_definition* const tile = scene.tiles->find_simulating_definition(request.position);
    c_scene_object* const object = tile ? tile->find_object(request.edit_grid_key) : nullptr;
    if (const c_scene_object_edit_grid* const grid = object ? object->as_edit_grid() : nullptr)
        return {grid->id, grid->transform, grid->size, grid->is_static, grid->default_vehicle};
    c_edit_grid edit_grid = previous;
    edit_grid.default_vehicle = "";
    return edit_grid;
}

// Lists the workbenches on the island at this position and on those that the players have bought.
static std::vector<c_editor_workbench> list_workbenches(const c_scene& scene, const mm_vec3d& position)
{
    std::multimap<double, c_editor_workbench> by_distance;
    const c_pseudo_data_tile* const own_tile = scene.tiles->find_tile_at(position);
    for (const c_pseudo_data_tile* const tile : scene.tiles->tiles)
    {
        const c_tile_library_entry* const entry =
            tile == own_tile || tile->is_purchased ? scene.tiles->find_tile_library_entry(tile->name) : nullptr;
        if (!entry)
            continue;
        const mm_string place = tile == own_tile           ? mm_string(" on this island")
                                : tile->map_labels.empty() ? mm_string(" on another of your islands")
                                                           : " at \"" + tile->map_labels[0].text + "\"";
        const double distance = vec3d_distance(tile_index_to_world(tile->index), position);
        for (const c_scene_object_interactable& bench : entry->definition.interactables)
            for (const c_scene_object_edit_grid& area : entry->definition.edit_areas)
                if (bench.interact_type == c_scene_object_interactable::workbench && bench.target_object_id == area.id)
                    by_distance.emplace(
                        tile == own_tile ? 0 : distance,
                        c_editor_workbench{bench.label + place, area.size,
                                           c_edit_grid{area.id, area.transform, area.size}.is_at_sea()});
    }
    std::vector<c_editor_workbench> workbenches;
    for (const auto& [distance, workbench] : by_distance)
        workbenches.push_back(workbench);
    return workbenches;
}

void c_game_state_vehicle_editor::enter(const c_game_state_context& context)
{
    if (!ui)
        create_presentation(context);
    has_confirmed = false;
    update_surroundings(context);
    const c_edit_request request = std::exchange(context.states.edit_request, {});
    editor->surroundings.workbenches = list_workbenches(*scene, request.position);
    microcontroller->restore_recovery_copy();
    editor->enter(find_workbench(*scene, request, editor->document.edit_grid), request.design);
    panels->enter();
    view->enter();
}

void c_game_state_vehicle_editor::leave(const c_game_state_context& context)
{
    if (!ui)
        return;
    awaited.reset();
    const bool is_updating = is_editing_microcontroller() && microcontroller->has_changed_placed();
    microcontroller->leave();
    if (!microcontroller->back_up_changes())
        log_line("The unsaved changes to the microcontroller could not be backed up.");
    // The player can't be asked any more. The first autosave keeps the vehicle without the changes.
    if (is_updating && editor->autosave())
        editor->apply_microcontroller(microcontroller->definition);
    editor->leave();
    const bool is_interrupted = !editor->wants_to_leave; // the player has died or been moved
    std::vector<mm_string> notes = editor->describe_missing_vehicles();
    if (is_interrupted && !editor->has_vehicle_from_world() && !is_new_vehicle(*editor->document.vehicle))
        notes.push_back(get_autosave_hint());
    for (const mm_string& notice : notes)
        post_event(*notices, c_event_logic_to_game_notification{get_localized_text(e_text::warning), notice,
                                                                notification_warning});
    ui->clear_interaction();
    ui->context.actions.clear();
    post_event(*notices, c_event_logic_to_game_save_persistent_data{}); // the hotbars, too
}

static mm_oriented_box get_area(const c_edit_grid& edit_grid)
{
    const mm_vec3d half_size = vec3d_init_from_vec3(edit_grid.size / 2);
    return {edit_grid.transform, {-half_size, half_size}};
}

// Returns whether a vehicle stands on the workbench. Static workbenches also count the static ones. While a vehicle is
// loading, its size isn't known, so its position counts.
static bool is_workbench_blocked(const c_scene& scene, const c_edit_grid& edit_grid)
{
    const mm_oriented_box area = get_area(edit_grid);
    const auto is_loading_there = [&](const std::unique_ptr<c_vehicle_local_container_entry>& entry)
    {
        const mm_vec3d& position = mat4d_get_translation(entry->vehicle->transform);
        return entry->is_loading() && (edit_grid.is_static || !entry->vehicle->force_static) &&
               oriented_box_contains_point(position.x, position.y, position.z, area);
    };
    return std::ranges::any_of(find_vehicles_in(*scene.local_vehicles, area),
                               [&](const c_vehicle_local_container_entry* entry)
                               { return edit_grid.is_static || !entry->vehicle->is_static; }) ||
           std::ranges::any_of(scene.local_vehicles->entries, is_loading_there);
}

void c_game_state_vehicle_editor::update_surroundings(const c_game_state_context& context)
{
    const c_user_settings& settings = context.application_data.settings;
    c_editor_surroundings& surroundings = editor->surroundings;
    surroundings.aspect = context.platform.aspect_ratio;
    surroundings.money = scene->game_data->currency;
    surroundings.is_pointer_blocked = panels->is_pointer_blocked();
    surroundings.holds_autosave = panels->developer->hold_autosave->is_toggled;
    surroundings.is_interface_hidden = panels->developer->hide_interface->is_toggled;
    surroundings.look_signs = {settings.input_flags & input_flag_invert_mouse_x ? -1.0f : 1.0f,
                               settings.input_flags & input_flag_invert_mouse_y ? -1.0f : 1.0f};
    surroundings.free_look_speed = settings.mouse_sensitivity;
    surroundings.horizontal_look_factor = settings.mouse_aspect;
}

bool c_game_state_vehicle_editor::is_editing_microcontroller() const
{
    return editor->tool == e_editor_tool::microcontroller;
}

void c_game_state_vehicle_editor::update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game)
{
    // Without the next slot in the settings file, a session after a crash would overwrite the newest backups.
    const std::pair<uint32_t, uint32_t> backup_slots = get_backup_slots(context.application_data);
    if (std::exchange(stored_backup_slots, backup_slots) != backup_slots)
        post_event(logic_to_game, c_event_logic_to_game_save_persistent_data{});
    const uint32_t now = get_time_milliseconds();
    panels->update();
    if (is_editing_microcontroller())
        microcontroller->update(now);
    else
        ui->update(now);
    dispatch_ui_actions(context, ui->context.actions);
    dispatch_ui_actions(context, panels->developer->root.resources.actions);
    act_on_requests(context);
    if (is_editing_microcontroller() || context.states.requested_index != e_game_state::vehicle_editor)
        return;
    update_surroundings(context);
    editor->update();
    view->is_world_visible = panels->shows_world();
    view->update();
}

static mm_ring_queue<c_spawn_vehicle_entry> list_components(const c_scene_vehicle& vehicle)
{
    const c_vehicle_bill bill(vehicle);
    mm_ring_queue<c_spawn_vehicle_entry> entries;
    for (const auto& [definition, count] : bill.get_counts())
        entries.push_back({definition->name, static_cast<int32_t>(count)});
    return entries;
}

void c_game_state_vehicle_editor::await_spawn()
{
    constexpr uint32_t max_updates = 300;
    awaited = {0, max_updates};
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene->local_vehicles->entries)
        awaited->newest_vehicle_id = std::max(awaited->newest_vehicle_id, entry->vehicle_id);
    editor->set_page(e_editor_page::none); // takes no input
}

// The new vehicle may be another player's. Then the refusal arrives at about the same time.
bool c_game_state_vehicle_editor::has_spawn_ended()
{
    constexpr uint32_t refusal_updates = 20;
    const auto is_new = [&](const c_vehicle_local_container_entry* entry)
    { return entry->vehicle_id > awaited->newest_vehicle_id; };
    if (!awaited || awaited->updates_left == 0)
        return true;
    --awaited->updates_left;
    if (std::ranges::any_of(find_vehicles_in(*scene->local_vehicles, get_area(editor->document.edit_grid)), is_new))
        awaited->updates_left = std::min(awaited->updates_left, refusal_updates);
    return false;
}

bool c_game_state_vehicle_editor::take_refusal(const mm_string& notification)
{
    constexpr std::string_view start = spawn_refusal_start;
    if (!awaited || !std::string_view(notification).starts_with(start))
        return false;
    awaited.reset();
    const mm_string reason = notification.substr(start.size()).replace_all(" " + get_autosave_hint(), "");
    editor->resume(reason.substr(0, 1).to_upper() + reason.substr(1));
    return true;
}

// Sends the spawn message and leaves, once the editor asks for that.
void c_game_state_vehicle_editor::act_on_requests(const c_game_state_context& context)
{
    mm_network_api& network = *context.application_data.network;
    if (const auto spawn = std::exchange(editor->spawn_request, std::nullopt); spawn && network.host_peer)
    {
        remember_own_programs(*editor->document.vehicle);
        queue_message_client_to_server_request_spawn_vehicle(
            network.pending_single_messages, spawn->transform, spawn->edit_grid_id, spawn->edit_grid_position,
            spawn->vehicle_data, list_components(*editor->document.vehicle), network.own_peer_id, spawn->vehicle_name);
        if (!spawn->is_left_behind)
            await_spawn();
    }
    if (editor->wants_to_leave && has_spawn_ended())
        context.states.requested_index = e_game_state::simulation;
}

void c_game_state_vehicle_editor::render(const c_game_state_context& context, const c_frame_output& frame)
{
    frame.create_resources();
    if (is_editing_microcontroller())
    {
        bind_frame_target(context.platform, frame.target);
        return microcontroller->render();
    }
    view->render(frame.renderer, frame.target);
    if (panels->developer->draw_buoyancy->is_toggled)
        draw_vehicle_debug(*editor->document.vehicle, *context.platform.line_drawing, editor->camera.camera,
                           vehicle_debug_bodies | vehicle_debug_hull_volume | vehicle_debug_hull_faces, {});
    if (is_interface_shown())
        ui->render();
    if (panels->developer->is_shown())
        panels->developer->root.render();
}

bool c_game_state_vehicle_editor::is_interface_shown() const
{
    return !editor || !editor->surroundings.is_interface_hidden;
}

// ---- Panel actions ----

void c_game_state_vehicle_editor::open_microcontroller_editor(c_microprocessor_definition* placed)
{
    if (is_editing_microcontroller())
        return;
    editor->release_input(); // The microcontroller editor also receives the releases of what is held now.
    editor->set_tool(e_editor_tool::microcontroller);
    microcontroller->enter(*ui);
    microcontroller->edit_placed(placed);
}

// Opens the editor for the selected microcontroller or for stored ones, and returns from it.
bool c_game_state_vehicle_editor::handle_microcontroller_action(e_editor_action action)
{
    const std::optional<c_editor_cell> selected = editor->selected_component;
    c_editor_component* const component = selected ? editor->document.find(*selected) : nullptr;
    c_scene_vehicle_component_microprocessor* const carrier = component ? component->as_microprocessor() : nullptr;
    switch (action)
    {
    case e_editor_action::open_microcontroller_editor:
        open_microcontroller_editor(nullptr);
        return true;
    case e_editor_action::edit_placed_microcontroller:
        if (carrier)
            editor->set_page(e_editor_page::confirm_microcontroller);
        return true;
    case e_editor_action::confirm_microcontroller:
        if (carrier)
            open_microcontroller_editor(&carrier->design);
        return true;
    case e_editor_action::cancel_microcontroller:
    case e_editor_action::close_microcontroller_editor:
        microcontroller->leave();
        editor->set_tool(carrier ? e_editor_tool::select : e_editor_tool::place);
        editor->set_page(e_editor_page::main);
        if (carrier)
            editor->selected_component = selected;
        return true;
    case e_editor_action::apply_microcontroller:
        microcontroller->leave();
        editor->apply_microcontroller(microcontroller->definition);
        return true;
    default:
        return false;
    }
}

void c_game_state_vehicle_editor::handle_ui_action(const c_game_state_context& context, uint32_t action)
{
    if (!ui || awaited || (is_editing_microcontroller() && microcontroller->handle_ui_action(action)))
        return;
    const auto id = static_cast<e_editor_action>(action);
    if (id == e_editor_action::spawn_if_clear)
        editor->surroundings.is_workbench_blocked = is_workbench_blocked(*scene, editor->document.edit_grid);
    if (!panels->handle_action(action) && !handle_microcontroller_action(id))
        editor->handle_action(id);
}

// ---- Input ----

bool c_game_state_vehicle_editor::on_char_input(const c_game_state_context& context, uint32_t character)
{
    if (!ui)
        return false;
    return (!is_editing_microcontroller() && panels->developer->root.handle_char(character)) ||
           ui->handle_char(character);
}

void c_game_state_vehicle_editor::on_key_repeat(const c_game_state_context& context, int32_t key)
{
    if (ui)
        ui->handle_key_repeat(key);
}

bool c_game_state_vehicle_editor::on_key(const c_game_state_context& context, int32_t key, int32_t action)
{
    if (!ui)
        return false;
    const bool is_press = action == press_action;
    const bool is_repeated_enter = is_press && std::exchange(has_confirmed, is_enter_key(key)) && is_enter_key(key);
    if (is_editing_microcontroller())
        return microcontroller->on_key(key, action);
    if (panels->developer->root.handle_key(key, action))
        return true;
    if (is_press && panels->pages->get_open_message())
        return panels->on_key(key, action) || ui->handle_key(key, action);
    if (is_press && key == key_tab && editor->page == e_editor_page::main)
        ui->context.actions.push_back(static_cast<uint32_t>(e_editor_action::toggle_inventory));
    // An edit box consumes every key, and a missed release would leave one held.
    if (!is_press)
        editor->on_key(key, false);
    if ((is_press && key == key_escape && cancel_drag()) || ui->handle_key(key, action))
        return true;
    if (panels->on_key(key, action) || (is_press && key == key_escape && editor->cancel()))
        return true;
    // Queued like the spawn button's action, which looks for a vehicle on the workbench first. A second Enter often
    // follows one that ended typing or closed a message, and must not spawn the vehicle.
    const bool spawns = is_press && !is_repeated_enter && editor->page == e_editor_page::main &&
                        c_input_control{.key = key}.is_bound_to(action_editor_spawn_vehicle);
    if (spawns)
    {
        has_confirmed = false;
        ui->context.actions.push_back(static_cast<uint32_t>(e_editor_action::spawn_if_clear));
    }
    if (is_press)
        editor->on_key(key, true);
    return spawns || is_repeated_enter; // The same key opens the chat.
}

bool c_game_state_vehicle_editor::cancel_drag()
{
    return panels->panel->drag_icon->cancel(ui->context) || view->gizmos.cancel_drag() || editor->cancel_drag();
}

void c_game_state_vehicle_editor::on_mouse_move(const c_game_state_context& context, const mm_pointer_event& pointer,
                                                float dx, float dy, int32_t wheel_steps)
{
    if (!ui)
        return;
    const mm_vec2 moved = {dx, dy};
    if (is_editing_microcontroller())
        return microcontroller->on_mouse_move(pointer.position, moved, wheel_steps);
    panels->on_mouse_move(pointer.position, moved);
    const bool is_taken = panels->developer->root.handle_mouse_move(pointer.position, moved) ||
                          ui->handle_mouse_move(pointer.position, moved, wheel_steps);
    // The pointer may have reached a panel since the last update, and the wheel then scrolls that.
    editor->surroundings.is_pointer_blocked = panels->is_pointer_blocked();
    editor->on_mouse_move(pointer.position, moved, wheel_steps, is_taken);
    if (!is_taken && editor->page == e_editor_page::main)
        view->on_mouse_move(pointer.position, moved);
}

void c_game_state_vehicle_editor::on_mouse_button(const c_game_state_context& context, const mm_pointer_event& pointer,
                                                  int32_t button, int32_t action)
{
    if (!ui)
        return;
    has_confirmed = false;
    if (is_editing_microcontroller())
    {
        microcontroller->on_mouse_button(button, action);
        return;
    }
    panels->on_mouse_button(button, action);
    const bool is_taken = panels->developer->root.handle_mouse_button(button, action) ||
                          ui->handle_mouse_button(pointer.position, button, action) ||
                          view->on_mouse_button(button, action);
    update_surroundings(context);
    editor->on_mouse_button(button, action == press_action, is_taken);
}

// A gamepad works the panels and the pages, but none of the tools.
void c_game_state_vehicle_editor::on_gamepad_axes(const c_game_state_context& context, const mm_joystick_state& gamepad)
{
    if (const auto stick = read_stick(gamepad, action_axis_ui_navigate_x, action_axis_ui_navigate_y); ui && stick)
        ui->handle_gamepad_axes(*stick);
}

void c_game_state_vehicle_editor::on_gamepad_buttons(const c_game_state_context& context,
                                                     const mm_joystick_state& gamepad, int32_t button, int32_t action)
{
    const uint32_t flags = c_input_control{.pad = gamepad.id, .pad_button = button}.get_ui_gamepad_flags();
    const bool was_typing = ui && ui->context.is_text_entry_active;
    if (!ui || ui->handle_gamepad_buttons(flags, gamepad.id, button, action))
        return;
    if (!(flags & ui_gamepad_back) || action != press_action)
        return;
    // Back closes or cancels what Escape would, or ends typing. Otherwise it leaves.
    const bool is_taken = is_editing_microcontroller()
                              ? microcontroller->on_key(key_escape, press_action)
                              : cancel_drag() || ui->handle_key(key_escape, press_action) || editor->cancel();
    if (!is_taken && !was_typing)
        ui->context.actions.push_back(static_cast<uint32_t>(
            is_editing_microcontroller() ? e_editor_action::close_microcontroller_editor : e_editor_action::exit));
}

void c_game_state_vehicle_editor::release_input()
{
    if (!ui)
        return;
    constexpr int32_t left_mouse_button = 0, release_action = 0;
    microcontroller->release_input();
    panels->on_mouse_button(left_mouse_button, release_action);
    view->on_mouse_button(left_mouse_button, release_action);
    editor->release_input();
    ui->clear_interaction();
}

bool c_game_state_vehicle_editor::is_gameplay_input_enabled() const
{
    return editor && editor->is_turning_free_camera();
}
