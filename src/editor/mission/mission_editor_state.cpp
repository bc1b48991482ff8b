// The addon editor's visits, modes and actions.
#include "editor/mission/mission_editor_state.h"

#include "editor/microcontroller/script_panel.h"
#include "editor/mission/mission_editor_world.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "editor/vehicle/view/overlay_drawer.h"
#include "foundation/clock.h"
#include "foundation/io/file_name.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/platform_api.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scripting/addons/addon_component_editing.h"
#include "scripting/addons/addon_spawner.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "ui/widgets/ui_helpers.h"
#include "ui/widgets/ui_images.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

using enum e_mission_editor_mode;

c_game_state_mission_editor::c_game_state_mission_editor(c_resource_manager_deferred& deferred_resources)
    : deferred_resources(deferred_resources)
{
    camera.near_distance = 0.025f; // As the renderer's, whose depth hides outlines.
    camera.far_distance = 20100;
    distance.jump(200);
    yaw.jump(pi / 4);
    pitch.jump(pi / 4);
}

c_game_state_mission_editor::~c_game_state_mission_editor() = default;

void c_game_state_mission_editor::initialise(mm_platform& platform, mm_resource_manager& resources,
                                             c_application_data& application_data, c_scene& loaded_scene,
                                             c_logic_to_game_queue& logic_to_game)
{
    resource_manager = &resources;
    scene = &loaded_scene;
    notifications = &logic_to_game;
    document = std::make_unique<c_addon_document>(platform.file_system);
    document->clear();
}

void c_game_state_mission_editor::unload(mm_platform& platform, c_application_data& application_data)
{
    if (panel)
        set_mode(overview); // Takes an open script back.
    if (document)
        write_recovery_copy();
    panel = nullptr;
    ui.reset();
    drawer.reset();
    world.reset();
    document.reset();
}

void c_game_state_mission_editor::enter(const c_game_state_context& context)
{
    release_input();
    if (ui)
        return;
    mm_file_system& files = context.platform.file_system;
    ui = std::make_unique<mm_ui>(context.platform, *resource_manager, context.application_data);
    register_main_ui_images(files, ui->context);
    ui->context.load_atlas(files, "graphics/ui/map/atlas_mapicons.xml");
    world = std::make_unique<c_mission_editor_world>(files, deferred_resources, *scene->tech_tree);
    drawer = std::make_unique<c_overlay_drawer>(files, deferred_resources);
    panel = &ui->add_child(ui->context, std::make_unique<c_ui_mission_editor_panel>(*document, files));
}

void c_game_state_mission_editor::leave(const c_game_state_context& context)
{
    if (!ui)
        return;
    ui->clear_interaction();
    ui->context.actions.clear();
}

void c_game_state_mission_editor::main_thread_update(const c_game_state_context& context)
{
    constexpr float pivot_rate = 0.5f, distance_rate = 0.4f, turn_rate = 0.2f;
    pivot = pivot + (pivot_target - pivot) * pivot_rate;
    distance.step(distance_rate);
    yaw.step(turn_rate);
    pitch.step(turn_rate);
    ++pulse_counter;
    const mm_mat3 rotation = mat3_from_euler(pitch.value, yaw.value, 0);
    mat4d_set_rotation(camera.transform, rotation);
    mat4d_get_translation(camera.transform) = pivot + vec3d_init_from_vec3(rotation * mm_vec3{0, 0, -distance.value});
    camera.update(context.platform.aspect_ratio);

    // The gizmos keep their size on the screen.
    constexpr double min_gizmo_size = 1, gizmo_scale = 0.12;
    const double selection_distance = vec3d_length(mat4d_get_translation(gizmo_transform) - get_eye());
    move_gizmo.gizmo_size = rotate_gizmo.gizmo_size = scale_gizmo.gizmo_size =
        static_cast<float>(std::max(min_gizmo_size, gizmo_scale * selection_distance));
}

void c_game_state_mission_editor::update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game)
{
    if (!ui)
        return;
    ui->update(get_time_milliseconds());
    if (panel->properties->apply_values(ui->context))
    {
        document->is_changed = true;
        refresh_selection();
    }
    dispatch_ui_actions(context, ui->context.actions);
    if (++recovery_ticks > recovery_interval || !document->is_changed)
        write_recovery_copy();
}

// Unloading keeps the copy of a changed addon, and a later session lists it like any other.
void c_game_state_mission_editor::write_recovery_copy()
{
    recovery_ticks = 0;
    take_script();
    if (!document->is_changed)
        document->delete_recovery_copy();
    else if (!document->write_recovery_copy())
        log_line("The unsaved addon \"%s\" can't be written to data/missions/autosave", document->addon.name.c_str());
}

// ---- Modes ----

static bool keeps_selection(e_mission_editor_mode mode)
{
    return mode == delete_component || mode == pick_parent || mode == browse || mode == component || mode == place ||
           mode == link_nodes || mode == choose_vehicle;
}

void c_game_state_mission_editor::show_error_list(e_text title, e_text heading)
{
    constexpr size_t max_lines = 6;
    mm_string text = get_localized_text(heading);
    for (const mm_string& line : std::span(error_lines).first(std::min(error_lines.size(), max_lines)))
        text += "- " + line + "\n";
    if (error_lines.size() > max_lines)
        text += get_localized_text_arg(e_text::number_more, std::to_string(error_lines.size() - max_lines));
    panel->show_message(ui->context, get_localized_text(title), text, ui_color::error);
}

void c_game_state_mission_editor::take_script()
{
    if (mode != script || document->addon.script_source == panel->script_panel->get_script())
        return;
    document->addon.script_source = panel->script_panel->get_script();
    document->is_changed = true;
}

void c_game_state_mission_editor::set_mode(e_mission_editor_mode new_mode)
{
    if (new_mode == mode)
        return;
    take_script();
    previous_mode = std::exchange(mode, new_mode);
    is_overwriting_for_test = false;
    if (mode == overview || mode == browse)
        base_mode = mode;
    if (keeps_selection(previous_mode) && !keeps_selection(mode))
        select_component(0);
    if (mode == delete_component)
    {
        delete_selected();
        return return_to_previous_mode();
    }
    panel->show_mode(ui->context, mode);

    const auto show_text = [&](e_text title, e_text text, mm_color8 color)
    { panel->show_message(ui->context, get_localized_text(title), get_localized_text(text), color); };
    const auto name_file = [&](const c_ui_element_file_thumbnail* file)
    { panel->set_subject(ui->context, mode, file ? file->get_caption() : mm_string()); };
    switch (mode)
    {
    case confirm_overwrite:
        name_file(panel->save_browser->find(pending_name));
        break;
    case confirm_delete_addon:
        name_file(panel->save_browser->grid->find_thumbnail(pending_name));
        break;
    case confirm_delete_location:
        for (const c_addon_location& location : document->addon.locations)
            if (location.id == pending_location)
                panel->set_subject(ui->context, mode, get_short_name(location.name));
        break;
    case script:
        panel->script_panel->open_script(ui->context, document->addon.script_source);
        break;
    case loading:
        show_text(e_text::loading, e_text::loading_please_wait, ui_color::orange);
        break;
    case uploading:
        show_text(e_text::upload_addon, e_text::uploading_to_workshop, ui_color::orange);
        break;
    case upload_failed:
    case upload_update_failed:
        show_text(e_text::workshop_upload_failed,
                  mode == upload_failed ? e_text::addon_upload_failed : e_text::addon_update_failed, ui_color::error);
        break;
    case upload_complete:
    case upload_update_complete:
        show_text(mode == upload_complete ? e_text::addon_upload_complete : e_text::addon_update_complete,
                  mode == upload_complete ? e_text::addon_uploaded : e_text::addon_updated, affordable_color);
        break;
    case upload_errors:
        show_error_list(e_text::cannot_upload_to_workshop, e_text::addon_errors_prevent_upload);
        break;
    case test_errors:
        show_error_list(e_text::cannot_spawn_mission, e_text::mission_errors_prevent_test);
        break;
    default:
        break;
    }
}

void c_game_state_mission_editor::return_to_previous_mode()
{
    switch (mode)
    {
    case confirm_overwrite:
    case save_name:
        return set_mode(e_mission_editor_mode::save);
    case load:
    case e_mission_editor_mode::save:
    case upload_failed:
    case upload_update_failed:
    case upload_complete:
    case upload_update_complete:
    case message:
    case place:
    case component:    // Picking a parent or linking nodes returns to it.
    case confirm_test: // The errors of a failed test return to it.
        return set_mode(base_mode);
    case browse:
        return set_mode(overview);
    case choose_vehicle:
        return set_mode(changed_vehicle && selected ? component : base_mode);
    default:
        return set_mode(previous_mode);
    }
}

// ---- Components ----

void c_game_state_mission_editor::refresh_selection()
{
    const c_addon_component* const selection = document->find(selected);
    if (!selection)
        return;
    using enum e_addon_component_type;
    const e_addon_component_type type = selection->component_type;
    const bool is_radius = type == zone && selection->zone_type == addon_zone_radius;
    gizmo_transform = mat4d_init_from_mat4(selection->spawn_transform);
    gizmo_bounds = selection->spawn_bounds;
    rotate_gizmo.axis_shown[1] = type != button && !is_radius;
    rotate_gizmo.axis_shown[0] = rotate_gizmo.axis_shown[2] = rotate_gizmo.axis_shown[1] && type != character;
    scale_gizmo.axis_shown[0] = is_addon_zone(type);
    scale_gizmo.axis_shown[1] = scale_gizmo.axis_shown[2] = is_addon_zone(type) && !is_radius;

    mm_ui_draw_context& context = ui->context;
    panel->set_enabled(context, mission_action_rotate_gizmo, rotate_gizmo.axis_shown[1]);
    panel->set_enabled(context, mission_action_scale_gizmo, scale_gizmo.axis_shown[0]);
    panel->set_enabled(context, mission_action_link_nodes, type == graph_node);
    panel->set_enabled(context, mission_action_change_vehicle, type == vehicle);
    panel->set_enabled(context, mission_action_pick_parent,
                       type == zone || type == fire || type == button || type == cargo_zone || type == object);
}

void c_game_state_mission_editor::select_component(uint32_t id)
{
    c_addon_component* const selection = document->find(id);
    selected = selection ? id : 0;
    // A drag moves the component that it began with, which may be gone.
    move_gizmo.is_dragging = rotate_gizmo.is_dragging = scale_gizmo.is_dragging = false;
    panel->show_component(ui->context, shows_properties ? selection : nullptr);
    if (gizmo != e_gizmo::move)
        gizmo = e_gizmo::move;
    refresh_selection();
}

// The list's records move, so the property rows must be closed first.
void c_game_state_mission_editor::add_component()
{
    select_component(0);
    c_addon_component* const added = document->add_component(placement_type, vec3_init_from_vec3d(focus_point));
    if (!added)
        return;
    const uint32_t id = added->id;
    if (placement_type == e_addon_component_type::vehicle)
    {
        if (!document->set_vehicle(*added, vehicle_source_path, vehicle_source_store))
        {
            document->delete_component(id);
            error_lines = {get_localized_text(e_text::vehicle_could_not_be_loaded)};
            return set_mode(test_errors);
        }
        fit_vehicle(*added, vec3_init_from_vec3d(focus_point));
    }
    if (!is_shift_held || placement_type == e_addon_component_type::vehicle)
        set_mode(browse);
}

void c_game_state_mission_editor::fit_vehicle(c_addon_component& component, const mm_vec3& ground)
{
    world->drop_vehicle(component.id);
    world->update_vehicles(*document);
    const std::optional<mm_aabb> bounds = world->get_vehicle_bounds(component.id);
    if (!bounds)
        return;
    component.spawn_bounds = *bounds;
    c_addon_document::place_on_ground(component, ground);
}

void c_game_state_mission_editor::change_vehicle(const mm_string& path, mm_file_root store)
{
    c_addon_component* const changed = document->find(changed_vehicle);
    if (!changed || !document->set_vehicle(*changed, path, store))
    {
        error_lines = {get_localized_text(e_text::vehicle_could_not_be_loaded)};
        return set_mode(test_errors);
    }
    mm_vec3 ground = mat4_get_translation(changed->spawn_transform);
    ground.y -= static_cast<float>((changed->spawn_bounds.max.y - changed->spawn_bounds.min.y) / 2);
    fit_vehicle(*changed, ground);
    set_mode(component);
    select_component(changed_vehicle);
}

void c_game_state_mission_editor::delete_selected()
{
    const uint32_t id = selected;
    select_component(0);
    document->delete_component(id);
    world->update_vehicles(*document);
    previous_mode = browse;
}

void c_game_state_mission_editor::paste()
{
    mm_string text;
    if (!get_clipboard_text(text))
        return;
    select_component(0);
    const c_addon_component* const pasted = document->paste_component(text, vec3_init_from_vec3d(focus_point));
    if (!pasted)
        return;
    const uint32_t id = pasted->id;
    world->update_vehicles(*document);
    set_mode(component);
    select_component(id);
    if (pasted->component_type != e_addon_component_type::vehicle)
        return;
    changed_vehicle = id; // The copy may get another one.
    set_mode(choose_vehicle);
}

void c_game_state_mission_editor::apply_gizmo()
{
    c_addon_component* const selection = document->find(selected);
    if (!selection)
        return;
    selection->spawn_transform = mat4_init_from_mat4d(gizmo_transform);
    selection->spawn_bounds = gizmo_bounds;
    if (gizmo == e_gizmo::scale && is_addon_zone(selection->component_type))
        selection->zone_radius = static_cast<float>(std::abs(gizmo_bounds.max.x - gizmo_bounds.min.x) / 2);
    document->is_changed = true;
}

// ---- Actions ----

void c_game_state_mission_editor::open_location(uint32_t id)
{
    document->location_id = id;
    c_addon_location* const location = document->get_location();
    if (!location)
        return;
    const bool is_ocean = !location->tile.view().starts_with("data/tiles/");
    world->show_tile(is_ocean ? mm_string() : location->tile);
    world->drop_vehicles();
    world->update_vehicles(*document);
    pivot_target = focus_point = {};
    set_mode(browse);
}

void c_game_state_mission_editor::leave_editor(const c_game_state_context& context)
{
    set_mode(overview);
    context.states.requested_index = e_game_state::simulation;
}

// Spells the pending name like the saved addon that has it, or returns false if there is none. The list ignores case,
// so two addons whose names only differ in it would share one thumbnail.
bool c_game_state_mission_editor::take_existing_name()
{
    const c_ui_element_file_thumbnail* const existing = panel->save_browser->find(pending_name);
    if (existing)
        pending_name = existing->name;
    return existing;
}

// A test saves the addon where it is. A new one must not replace another of its name unasked.
void c_game_state_mission_editor::request_test(const c_game_state_context& context)
{
    if (const mm_string name = document->get_saved_name(); !name.empty())
        return test_location(context, name);
    pending_name = document->addon.name;
    panel->save_browser->refresh(ui->context);
    if (!take_existing_name())
        return test_location(context, pending_name);
    set_mode(confirm_overwrite);
    is_overwriting_for_test = true;
}

// Returns where the newest vehicle, object or zone of the test locations is, if there are more than before.
static std::optional<mm_vec3d> find_new_test_place(const c_scene& scene, const uint32_t (&counts_before)[3])
{
    const auto& [vehicles, objects, zones] = scene.test_location;
    if (vehicles.size() > counts_before[0])
        if (const c_vehicle_record* const record = scene.vehicles->find_record(vehicles.back()))
            return mat4d_get_translation(record->transform);
    if (objects.size() > counts_before[1])
        if (const c_pseudo_object* const object = scene.dynamics->find_object(objects.back()))
            return object->get_position();
    if (zones.size() > counts_before[2])
        for (const std::unique_ptr<c_addon_spawned_component>& component : scene.cargo)
            if (component->unique_id == zones.back())
                return mat4d_get_translation(component->transform);
    return std::nullopt;
}

// Describes the way to a place as the player sees it on the map, whose top is +z.
static mm_string describe_way(const mm_vec3d& from, const mm_vec3d& to)
{
    constexpr const char* directions[] = {"north", "northeast", "east", "southeast",
                                          "south", "southwest", "west", "northwest"};
    const mm_vec3d way = to - from;
    const auto eighth = static_cast<int32_t>(std::lround(std::atan2(way.x, way.z) * 4 / pi_f64));
    return mm_string::from_float(static_cast<float>(std::hypot(way.x, way.z) / 1000), "%.1f km ") +
           directions[eighth & 7];
}

// Saves the addon, spawns the location in the world, as the addon's scripts would, and returns there.
void c_game_state_mission_editor::test_location(const c_game_state_context& context, const mm_string& name)
{
    error_lines = document->find_errors();
    const uint32_t location = document->location_id;
    const auto& spawned = scene->test_location;
    const uint32_t counts[] = {spawned.vehicles.size(), spawned.objects.size(), spawned.zones.size()};
    if (error_lines.empty() && !document->save(name))
        error_lines.push_back(get_localized_text(e_text::addon_could_not_be_saved));
    if (error_lines.empty() && !scene->spawn_test_location(context.platform.file_system, document->addon.folder_path,
                                                           document->addon.file_store, location))
        error_lines.push_back("There is no tile in this world that the location fits on.");
    if (!error_lines.empty())
        return set_mode(test_errors);
    const std::optional<mm_vec3d> place = find_new_test_place(*scene, counts);
    mm_string text = "The location has nothing to show.";
    if (place)
        text = "The location is at " + mm_string::from_int(static_cast<int32_t>(place->x), "x %d, ") +
               mm_string::from_int(static_cast<int32_t>(place->z), "z %d");
    if (place && scene->local_player)
        text += ", " + describe_way(scene->local_player->get_position(), *place) + " of you.";
    post_event(*notifications, c_event_logic_to_game_notification{get_localized_text(e_text::spawn_mission), text});
    leave_editor(context);
}

void c_game_state_mission_editor::save(const mm_string& name)
{
    if (document->save(name))
        return set_mode(overview);
    const bool is_valid_name = is_plain_file_name(name);
    const std::vector<mm_string> errors = document->find_errors();
    set_mode(message);
    panel->show_message(ui->context, get_localized_text(e_text::saving_addon_failed),
                        is_valid_name && !errors.empty() ? errors[0] : describe_save_failure(name, is_valid_name),
                        ui_color::error);
}

void c_game_state_mission_editor::load_pending()
{
    if (document->load(pending_name, pending_store))
        return set_mode(overview);
    set_mode(message);
    panel->show_message(ui->context, get_localized_text(e_text::load_addon),
                        "The addon is damaged and could not be read.", ui_color::error);
}

void c_game_state_mission_editor::ask_to_discard(uint32_t next_action)
{
    action_after_discard = next_action;
    set_mode(confirm_discard);
}

bool c_game_state_mission_editor::handle_file_action(const c_game_state_context& context, uint32_t action)
{
    const auto find_clicked = [&](std::span<c_ui_file_browser* const> browsers) -> const c_ui_file_browser*
    {
        for (const c_ui_file_browser* const browser : browsers)
            if (browser->get_clicked())
                return browser;
        return nullptr;
    };
    c_ui_file_browser* const save_browsers[] = {panel->save_browser};
    const bool is_vehicle = action == mission_action_choose_vehicle_file;
    const c_ui_file_browser* const browser = is_vehicle     ? find_clicked(panel->vehicle_browsers)
                                             : mode == load ? find_clicked(panel->load_browsers)
                                                            : find_clicked(save_browsers);
    const c_ui_element_file_thumbnail* const file = browser ? browser->get_clicked() : nullptr;
    switch (action)
    {
    case mission_action_open_load:
        set_mode(load);
        return true;
    case mission_action_open_save:
        set_mode(e_mission_editor_mode::save);
        return true;
    case mission_action_open_save_name:
        panel->name_box->set_text(ui->context, document->get_saved_name());
        set_mode(save_name);
        return true;
    case mission_action_save_as:
        pending_name = panel->name_box->get_text().trim_right();
        if (take_existing_name())
            set_mode(confirm_overwrite);
        else
            save(pending_name);
        return true;
    case mission_action_overwrite:
        if (is_overwriting_for_test)
            test_location(context, pending_name);
        else
            save(pending_name);
        return true;
    case mission_action_pick_file:
        if (file)
        {
            pending_name = file->name;
            set_mode(confirm_overwrite);
        }
        return true;
    case mission_action_request_delete_addon:
        if (file)
        {
            pending_name = file->path;
            set_mode(confirm_delete_addon);
        }
        return true;
    case mission_action_delete_addon:
        if (!document->leave_folder(pending_name))
        {
            set_mode(message);
            panel->show_message(ui->context, get_localized_text(e_text::delete_addon),
                                get_localized_text(e_text::vehicle_could_not_be_loaded), ui_color::error);
            return true;
        }
        context.platform.file_system.delete_user_path(pending_name, /*recursive*/ true);
        return_to_previous_mode();
        return true;
    case mission_action_load:
        if (!file)
            return true;
        pending_name = file->path;
        pending_store = browser->settings.root;
        if (document->is_changed)
            ask_to_discard(action);
        else
            load_pending();
        return true;
    case mission_action_choose_vehicle_file:
    {
        if (!file)
            return true;
        const std::optional<mm_aabb> bounds = world->load_next_vehicle(file->path, browser->settings.root);
        if (!bounds)
        {
            set_mode(message);
            panel->show_message(ui->context, get_localized_text(e_text::add_vehicle),
                                get_localized_text(e_text::vehicle_could_not_be_loaded), ui_color::error);
            return true;
        }
        if (changed_vehicle)
        {
            change_vehicle(file->path, browser->settings.root);
            return true;
        }
        vehicle_source_path = file->path;
        vehicle_source_store = browser->settings.root;
        next_vehicle_bounds = *bounds;
        set_mode(place);
        return true;
    }
    default:
        return false;
    }
}

void c_game_state_mission_editor::handle_ui_action(const c_game_state_context& context, uint32_t action)
{
    if (!ui || handle_file_action(context, action))
        return;
    constexpr uint32_t last_type = mission_action_first_type + static_cast<uint32_t>(e_addon_component_type::last);
    if (action >= mission_action_first_type && action <= last_type)
    {
        placement_type = static_cast<e_addon_component_type>(action - mission_action_first_type);
        changed_vehicle = 0;
        return set_mode(placement_type == e_addon_component_type::vehicle ? choose_vehicle : place);
    }
    switch (action)
    {
    case mission_action_back:
        return mode == overview ? handle_ui_action(context, mission_action_leave) : return_to_previous_mode();
    case mission_action_leave:
    case mission_action_new_addon:
        if (document->is_changed)
            return ask_to_discard(action);
        if (action == mission_action_leave)
            return leave_editor(context);
        document->clear();
        return panel->show_locations(ui->context);
    case mission_action_confirm_leave:
    {
        if (action_after_discard == mission_action_load)
            return load_pending();
        const mm_string folder = document->addon.folder_path;
        const bool is_leaving = action_after_discard == mission_action_leave;
        if (!is_leaving || folder.empty() || !document->load(folder, document->addon.file_store))
            document->clear();
        return is_leaving ? leave_editor(context) : set_mode(overview);
    }
    case mission_action_open_script:
        return set_mode(script);
    case mission_action_add_location:
    case mission_action_location_settings:
    {
        pending_location = action == mission_action_add_location ? 0 : panel->clicked_location;
        c_addon_location settings = {.name = "New Location"};
        for (const c_addon_location& location : document->addon.locations)
            if (location.id == pending_location)
                settings = {.id = location.id,
                            .tile = location.tile,
                            .name = location.name,
                            .is_env_mod = location.is_env_mod,
                            .env_mod_spawn_num = location.env_mod_spawn_num};
        set_mode(location_settings);
        return panel->show_location_settings(ui->context, settings);
    }
    case mission_action_confirm_location:
        panel->apply_location_settings(ui->context);
        if (pending_location == 0)
            document->add_location(panel->edited_location);
        for (c_addon_location& location : document->addon.locations)
            if (location.id == pending_location)
            {
                panel->edited_location.components = std::move(location.components);
                location = panel->edited_location;
                document->is_changed = true;
            }
        set_mode(overview);
        if (pending_location == 0)
            panel->scroll_to_last_location();
        return;
    case mission_action_edit_location:
        return open_location(panel->clicked_location);
    case mission_action_request_delete_location:
        pending_location = panel->clicked_location;
        return set_mode(confirm_delete_location);
    case mission_action_delete_location:
        document->delete_location(pending_location);
        return set_mode(overview);
    case mission_action_request_test:
        return set_mode(confirm_test);
    case mission_action_test:
        return request_test(context);
    case mission_action_move_gizmo:
    case mission_action_rotate_gizmo:
    case mission_action_scale_gizmo:
        gizmo = static_cast<e_gizmo>(action - mission_action_move_gizmo);
        return;
    case mission_action_delete_component:
        return set_mode(delete_component);
    case mission_action_link_nodes:
        return set_mode(link_nodes);
    case mission_action_pick_parent:
        return set_mode(pick_parent);
    case mission_action_change_vehicle:
        changed_vehicle = selected;
        return set_mode(choose_vehicle);
    case mission_action_toggle_properties:
        shows_properties = !shows_properties;
        return panel->show_component(ui->context, shows_properties ? document->find(selected) : nullptr);
    default:
        return;
    }
}
