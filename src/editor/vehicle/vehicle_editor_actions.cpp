// The editor's visits, panel actions and file pages.
#include "editor/vehicle/vehicle_editor.h"

#include "foundation/io/file_name.h"
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "network/messages/messages.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "serialisation/game_settings.h"

bool is_new_vehicle(const c_scene_vehicle& vehicle)
{
    return vehicle.bodies.size() == 1 && vehicle.bodies[0]->components.size() == 1;
}

// ---- Visits ----

void c_vehicle_editor::replace_vehicle(std::unique_ptr<c_scene_vehicle> replacement)
{
    document.replace_vehicle(std::move(replacement));
    document.remove_locked_components(missing_components);
    hovered_component = hovered_voxel = selected_component = std::nullopt;
    logic.hovered = logic.selected = std::nullopt;
    merge_body.reset();
    camera.frame_vehicle(*document.vehicle);
    refresh_grid();
}

void c_vehicle_editor::new_vehicle(const mm_buffer& design)
{
    const mm_string text = std::string_view(reinterpret_cast<const char*>(design.data), design.size);
    auto vehicle = std::make_unique<c_scene_vehicle>(mm_mat4d{});
    vehicle->load_for_editing(nullptr, document.library, design);
    if (std::exchange(vehicle->is_incomplete, false))
        files.list_unknown_components(text, document.library, missing_components);
    replace_vehicle(std::move(vehicle));
    document.name = design.empty() ? "" : files.get_name(text);
    is_named_by_server = !design.empty();
    set_page(e_editor_page::main);
}

void c_vehicle_editor::put_away_vehicle()
{
    if (document.is_empty() || is_new_vehicle(*document.vehicle))
        return;
    has_put_away_vehicle = true;
    is_put_away_stored = files.has_stored_autosave();
    if (std::exchange(is_from_world, false))
        missing_vehicles.push_back({document.name, get_put_away_place(), world_design});
}

mm_string c_vehicle_editor::get_put_away_place() const
{
    return is_put_away_stored ? mm_string("under its name") : get_localized_text(e_text::autosaves);
}

std::vector<mm_string> c_vehicle_editor::describe_missing_vehicles() const
{
    const auto describe = [](const mm_string& name)
    {
        return (name.empty() ? mm_string("The vehicle that you took to the workbench")
                             : "\"" + escape_style_tags(name) + "\"") +
               " has been removed" + (get_game_mode_settings().infinite_money ? "" : " and refunded") + ". ";
    };
    std::vector<mm_string> notices;
    for (const c_missing_vehicle& missing : missing_vehicles)
        notices.push_back(describe(missing.name) + "It is kept: " + get_localized_text(e_text::load_title) + ", " +
                          missing.place + ".");
    if (is_from_world && !rebuild_on_enter)
        notices.push_back(describe(document.name) +
                          "The workbenches keep it until you spawn it or take another vehicle there.");
    return notices;
}

void c_vehicle_editor::enter(const c_edit_grid& edit_grid, const mm_buffer& design)
{
    release_input();
    wants_to_leave = false;
    autosave_ticks = 0;
    spawn_request.reset();
    missing_components = {};
    missing_vehicles.clear();
    const bool is_spawned = std::exchange(rebuild_on_enter, false);
    if (!is_spawned && !design.empty())
        put_away_vehicle(); // the player left it in the editor
    has_put_away_vehicle = false;
    files.restore_recovery_copy();
    has_autosave = files.has_autosave();
    set_tool(e_editor_tool::place);
    set_page(e_editor_page::main);
    document.edit_grid = edit_grid;
    if (is_spawned || !design.empty())
        is_from_world = !design.empty();
    if (is_spawned || !design.empty() || document.vehicle->bodies.empty())
        new_vehicle(design);
    else
        replace_vehicle(nullptr);
    if (is_from_world && !design.empty())
        world_design = files.write_design(*document.vehicle);
    const bool is_too_large = document.is_too_large(*document.vehicle);
    if (!design.empty() || is_too_large)
        autosave(); // the server has already removed it from the world
    if (is_too_large)
    {
        if (design.empty())
            put_away_vehicle(); // the player left it in the editor at a larger workbench
        is_from_world = false;
        new_vehicle({});
    }
    if (is_too_large && !design.empty())
    {
        message = "Your vehicle is too large for this workbench. It was saved: at a larger one, load it " +
                  (files.has_stored_autosave() ? mm_string("under its name.")
                                               : "from the tab \"" + get_localized_text(e_text::autosaves) + "\".");
        set_page(e_editor_page::load_error);
    }
    else if (!missing_components.entries.empty())
        set_page(e_editor_page::missing_components);
    document.clamp_plane(document.symmetry);
    camera.update(edit_grid, surroundings.aspect, /*is_slow*/ false);
}

void c_vehicle_editor::leave()
{
    end_gesture();
    if (!wants_to_leave)
        grid.return_cut(),
            autosave(); // the session ended or the player died, and the vehicle is no longer in the world
    document.history.clear();
}

void c_vehicle_editor::resume(const mm_string& refusal)
{
    wants_to_leave = rebuild_on_enter = false;
    set_page(e_editor_page::main);
    message_title = get_localized_text(e_text::cannot_spawn_vehicle);
    message = refusal;
}

void c_vehicle_editor::request_spawn(const mm_vec3d& offset)
{
    const c_edit_grid& edit_grid = document.edit_grid;
    const mm_string text = files.write_design(*document.vehicle);
    const bool has_name = is_named_by_server || !document.name.empty();
    spawn_request =
        c_editor_spawn{edit_grid.transform,
                       {},
                       edit_grid.id,
                       edit_grid.get_position(),
                       has_name ? document.name : c_network_message_client_to_server_request_spawn_vehicle::no_name};
    mat4d_get_translation(spawn_request->transform) = edit_grid.transform * offset;
    compress_buffer(mm_buffer(text.data(), text.length()), spawn_request->vehicle_data);
    rebuild_on_enter = true;
}

void c_vehicle_editor::spawn()
{
    set_page(e_editor_page::main);
    if (!get_game_mode_settings().infinite_money && document.price > surroundings.money)
    {
        message_title = get_localized_text(e_text::cannot_spawn_vehicle);
        message = get_localized_text(e_text::cannot_afford_vehicle);
        return;
    }
    wants_to_leave = rebuild_on_enter = true;
    if (document.vehicle->bodies.empty())
        return;
    autosave();
    request_spawn(document.get_vehicle_offset());
}

// A workbench with a default vehicle gets that vehicle back.
void c_vehicle_editor::exit()
{
    grid.return_cut();
    autosave();
    wants_to_leave = true;
    if (document.edit_grid.default_vehicle.empty())
        return;
    if (auto vehicle = files.load("data/debris/" + document.edit_grid.default_vehicle + ".xml", mm_file_root::rom,
                                  document.library, overlapping_components, missing_components))
    {
        put_away_vehicle();
        replace_vehicle(std::move(vehicle));
        document.name = "";
        is_named_by_server = false;
        request_spawn({});
        spawn_request->is_left_behind = true;
    }
}

// Removes components from the top down, one undo step each, and keeps the last one.
void c_vehicle_editor::clear_vehicle()
{
    std::vector<c_editor_component*> owners = editing::list_components(*document.vehicle);
    std::erase_if(owners, [](c_editor_component* component) { return &editing::get_owner(*component) != component; });
    std::ranges::sort(owners, {},
                      [](const c_editor_component* component)
                      {
                          const c_voxel_box box = editing::get_box(*component);
                          return std::tuple(-box.max.y, box.min.x, box.min.z);
                      });
    if (!owners.empty())
        owners.pop_back();
    document.remove_and_record(owners, /*is_one_step*/ false);
}

// ---- Files ----

void c_vehicle_editor::set_page(e_editor_page new_page)
{
    if (new_page != page)
        previous_page = std::exchange(page, new_page);
}

void c_vehicle_editor::show_save_failure(const mm_string& name, bool is_valid_name)
{
    message_title = "SAVE FAILED";
    message = describe_save_failure(name, is_valid_name);
}

void c_vehicle_editor::show_load_failure()
{
    message_title = get_localized_text(e_text::error_loading_vehicle);
    message = get_localized_text(files.is_missing(load_path, load_root) ? e_text::vehicle_file_not_found
                                                                        : e_text::vehicle_file_damaged);
}

bool c_vehicle_editor::autosave()
{
    autosave_ticks = recovery_ticks = 0;
    const bool is_saved = files.autosave(*document.vehicle, document.name);
    if (!is_saved)
        show_save_failure("autosave", /*is_valid_name*/ true);
    return is_saved;
}

// The next autosave shows a message if the disk is still full.
void c_vehicle_editor::write_recovery_copy()
{
    recovery_ticks = 0;
    if (!files.write_recovery_copy(*document.vehicle, document.name))
        log_line("A copy of the unsaved vehicle can't be written.");
}

void c_vehicle_editor::save(const mm_string& name)
{
    if (!files.save(pages_use_grid ? *grid.content : *document.vehicle, name))
        return show_save_failure(name, is_plain_file_name(name));
    if (!pages_use_grid)
        document.name = name;
    set_page(e_editor_page::main);
}

void c_vehicle_editor::export_mesh(const mm_string& name, bool reports_success)
{
    if (!files.export_mesh(*document.vehicle, name))
        return show_save_failure(name, files.is_export_name(name));
    if (!reports_success)
        return;
    message.assign_wstring(get_user_data_folder());
    message = "Your vehicle was exported to " + message + files.get_export_path(name);
    set_page(e_editor_page::export_complete);
}

void c_vehicle_editor::name_loaded_vehicle()
{
    const bool is_autosave = load_root == mm_file_root::user && load_path != files.get_vehicle_path(file_name);
    document.name = is_autosave ? files.read_name(load_path) : file_name;
    is_named_by_server = false;
    if (missing_vehicles.empty())
        return;
    // An earlier state of a vehicle from the world takes its place.
    const mm_string design = files.write_design(*document.vehicle);
    const auto found = std::ranges::find_if(missing_vehicles,
                                            [&](const c_missing_vehicle& missing) {
                                                return files.is_same_design(design, missing.design) ||
                                                       (!document.name.empty() && document.name == missing.name);
                                            });
    if (found == missing_vehicles.end())
        return;
    if (document.name.empty())
        document.name = found->name;
    is_from_world = true;
    world_design = found->design;
    missing_vehicles.erase(found);
}

// Names a workbench that is large enough: if there is one, the nearest of the same kind, at the sea or on land.
mm_string c_vehicle_editor::describe_size_limit(c_scene_vehicle& candidate) const
{
    const bool is_at_sea = document.edit_grid.is_at_sea();
    const c_editor_workbench* larger = nullptr;
    for (const c_editor_workbench& workbench : surroundings.workbenches)
        if (c_editor_document::fits_in(candidate, workbench.size) &&
            (!larger || (larger->is_at_sea != is_at_sea && workbench.is_at_sea == is_at_sea)))
            larger = &workbench;
    const bool asks_for_island = !larger && !get_game_mode_settings().unlock_all_islands;
    const mm_vec3& size = document.edit_grid.size;
    const auto meters = [](float length) { return mm_string::from_float(length, "%g") + " m "; };
    mm_string text =
        get_localized_text(asks_for_island ? e_text::vehicle_too_large_buy_island : e_text::vehicle_too_large) +
        "\n\nA vehicle here can be up to " + meters(size.x) + "wide, " + meters(size.y) + "high and " + meters(size.z) +
        "long.";
    if (larger)
        text += larger->is_at_sea == is_at_sea ? " You can load it at the " + larger->name + "."
                                               : " The " + larger->name + " is large enough, but it is " +
                                                     (is_at_sea ? "on land." : "at the sea.");
    return text;
}

void c_vehicle_editor::load()
{
    c_component_count_list overlapping, missing;
    std::unique_ptr<c_scene_vehicle> loaded = files.load(load_path, load_root, document.library, overlapping, missing);
    if (!loaded)
        return show_load_failure();
    if (document.is_too_large(*loaded))
    {
        message = describe_size_limit(*loaded);
        return set_page(e_editor_page::load_error);
    }
    if (!pages_use_grid)
    {
        grid.return_cut();
        if (!autosave()) // after reading, because the loaded file may be the autosave
            return;
    }
    overlapping_components = std::move(overlapping);
    missing_components = std::move(missing);
    if (pages_use_grid)
        grid.take_loaded(std::move(loaded));
    else
    {
        has_put_away_vehicle = false; // by an earlier command
        if (is_from_world || !files.has_stored_autosave())
            put_away_vehicle();
        replace_vehicle(std::move(loaded));
        if (load_root == mm_file_root::rom || load_path == files.get_vehicle_path(file_name)) // not an autosave
            files.set_stored_design(*document.vehicle);
        name_loaded_vehicle();
    }
    set_page(!overlapping_components.entries.empty() ? e_editor_page::overlapping_components
             : !missing_components.entries.empty()   ? e_editor_page::missing_components
                                                     : e_editor_page::main);
}

bool c_vehicle_editor::handle_file_action(e_editor_action action)
{
    using id = e_editor_action;
    const mm_string name = file_name.trim_right();
    switch (action)
    {
    case id::open_load:
    case id::open_save:
        pages_use_grid = false;
        set_page(action == id::open_load ? e_editor_page::load : e_editor_page::save);
        break;
    case id::grid_load:
    case id::grid_save:
        if (grid.has_content != (action == id::grid_save))
            break;
        pages_use_grid = true;
        set_page(action == id::grid_load ? e_editor_page::load : e_editor_page::save);
        break;
    case id::open_save_name:
        set_page(e_editor_page::save_name);
        break;
    case id::save_as:
    case id::pick_save_file:
        pending_file_name = name;
        if (files.exists(name))
            set_page(e_editor_page::confirm_overwrite);
        else
            save(name);
        break;
    case id::overwrite:
        save(pending_file_name);
        break;
    case id::open_export:
        set_page(e_editor_page::export_name);
        break;
    case id::export_mesh:
    case id::developer_export:
        export_mesh(name, /*reports_success*/ action == id::export_mesh);
        break;
    case id::open_delete:
        set_page(e_editor_page::confirm_delete);
        break;
    case id::delete_file:
        files.remove(file_name);
        [[fallthrough]];
    case id::close_page:
    case id::dismiss:
        if (page == e_editor_page::confirm_delete || page == e_editor_page::confirm_overwrite)
            set_page(previous_page);
        else if (page == e_editor_page::overlapping_components && !missing_components.entries.empty())
            set_page(e_editor_page::missing_components);
        else
            set_page(page == e_editor_page::save_name ? e_editor_page::save : e_editor_page::main);
        break;
    case id::load:
        load();
        break;
    default:
        return false;
    }
    return true;
}

// ---- Panel actions ----

bool c_vehicle_editor::handle_action(e_editor_action action)
{
    using id = e_editor_action;
    constexpr e_editor_tool tools[] = {e_editor_tool::select,        e_editor_tool::erase, e_editor_tool::move,
                                       e_editor_tool::logic,         e_editor_tool::merge, e_editor_tool::paint,
                                       e_editor_tool::selection_grid};
    constexpr e_editor_toggle toggles[] = {show_centre_of_mass,  show_rotation_labels,  show_measurements,
                                           show_editor_warnings, show_direction_arrows, show_grid_lines};
    uint32_t index = 0;
    const auto is_in_run = [&](id first, size_t count)
    { return (index = static_cast<uint32_t>(action) - static_cast<uint32_t>(first)) < count; };

    end_gesture();
    if (is_in_run(id::first_tool, std::size(tools)))
    {
        if (tools[index] != e_editor_tool::move || !document.edit_grid.is_static)
            set_tool(tool == tools[index] ? e_editor_tool::place : tools[index]);
    }
    else if (is_in_run(id::first_symmetry, 4))
        set_symmetry(index);
    else if (is_in_run(id::first_section, 4))
        document.section = {index, {}, document.section.is_widget_visible};
    else if (is_in_run(id::first_paint_mode, 4))
        document.options.paint_mode = index;
    else if (is_in_run(id::first_toggle, std::size(toggles)))
    {
        document.options.toggles[toggles[index]] ^= true;
        if (toggles[index] == show_grid_lines)
            document.rebuild_meshes(*document.vehicle);
    }
    else
        switch (action)
        {
        case id::toggle_symmetry_widget:
            document.symmetry.is_widget_visible ^= true;
            break;
        case id::toggle_section_widget:
            document.section.is_widget_visible ^= true;
            break;
        case id::undo:
        case id::redo:
            merge_body.reset();
            if (!(action == id::undo ? document.undo() : document.redo()))
                selected_component.reset();
            autosave_ticks = std::max(autosave_ticks, 300u);
            refresh_grid();
            break;
        case id::new_vehicle:
            grid.return_cut();
            if (!autosave())
                break;
            put_away_vehicle();
            new_vehicle({});
            break;
        case id::clear_vehicle:
            if (!autosave())
                break;
            merge_body.reset();
            clear_vehicle();
            refresh_grid();
            break;
        case id::spawn_if_clear:
        case id::spawn:
            if (action == id::spawn_if_clear && surroundings.is_workbench_blocked)
                set_page(e_editor_page::spawn_blocked);
            else
                spawn();
            break;
        case id::exit:
            exit();
            break;
        case id::store_camera:
            camera.saved = camera.current;
            break;
        case id::restore_camera:
            if (camera.saved.distance < 0) // A stored view is always behind its focus.
                camera.current = camera.target = camera.saved;
            else
                camera.frame_vehicle(*document.vehicle);
            break;
        case id::frame_vehicle:
            camera.frame_vehicle(*document.vehicle);
            break;
        case id::free_camera:
        case id::orbit_camera:
            camera.set_free(action == id::free_camera);
            break;
        case id::grid_move:
        case id::grid_resize:
            grid.is_resizing = action == id::grid_resize;
            break;
        case id::grid_reset:
            grid.reset();
            break;
        case id::grid_cut:
        case id::grid_copy:
            grid.take(/*cuts*/ action == id::grid_cut);
            break;
        case id::grid_paste:
            grid.paste();
            break;
        case id::grid_clear:
            grid.clear();
            break;
        case id::grid_drop_links:
            grid.external_links.clear();
            break;
        default:
            return handle_file_action(action);
        }
    return true;
}
