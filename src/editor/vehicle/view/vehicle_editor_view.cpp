#include "editor/vehicle/view/vehicle_editor_view.h"

#include "editor/vehicle/view/editor_frame.h"
#include "environment/ocean/scene_ocean.h"
#include "foundation/clock.h"
#include "foundation/math/transforms.h"
#include "platform/input/key_codes.h"
#include "platform/platform.h"
#include "render/base/render_state.h"
#include "render/base/resources/resource_manager.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "scene/objects/scenery_objects.h"
#include "scene/scene.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_streaming_manager.h"

c_vehicle_editor_view::c_vehicle_editor_view(const c_vehicle_editor_services& services)
    : gizmos(services.editor), services(services), drawer(services.platform.file_system, services.deferred_resources)
{
    services.editor.files.save_thumbnail = [this](c_scene_vehicle& vehicle, const mm_string& path)
    { save_thumbnail(vehicle, path); };
}

c_vehicle_editor_view::~c_vehicle_editor_view()
{
    services.editor.files.save_thumbnail = nullptr;
}

void c_vehicle_editor_view::enter()
{
    gizmos = c_vehicle_editor_gizmos(services.editor);
}

void c_vehicle_editor_view::update() {}

void c_vehicle_editor_view::on_mouse_move(mm_vec2 position, mm_vec2)
{
    gizmos.on_mouse_move(pointer_position = position);
}

bool c_vehicle_editor_view::on_mouse_button(int32_t button, int32_t action)
{
    return gizmos.on_mouse_button(pointer_position, button, action == press_action);
}

// Adds the workbench's tile, turned so that the workbench is level with the editor's axes.
void c_vehicle_editor_view::add_world(c_draw_list_set& set) const
{
    const c_vehicle_editor& editor = services.editor;
    const c_edit_grid& edit_grid = editor.document.edit_grid;
    const c_pseudo_data_tile* const tile = services.scene.tiles->find_tile_at(edit_grid.get_position());
    const c_simulating_tile* const instance = tile ? tile->get_instance() : nullptr;
    if (!instance)
        return;
    const mm_vec3d& eye = mat4d_get_translation(editor.camera.camera.transform);
    const mm_mat4d turn = make_translation(edit_grid.get_position()) * mat4d_inverse(edit_grid.transform);
    for (const c_scene_object_static_mesh& object : instance->definition.static_meshes)
        if (object.mesh && object.is_enabled)
        {
            const mm_mat4d transform = turn * object.transform;
            submit_mesh(set, object.mesh->get(), eye, transform, transform, {.opacity = object.additive_factor});
        }
    for (const c_tile_physics_quadrant& floor : instance->quadrants)
    {
        const mm_mat4d transform = turn * floor.transform;
        set.add_mesh_instance({floor.geometry.get()}, {transform, transform, aabb_transform(transform, floor.bounds)});
    }
}

void c_vehicle_editor_view::build_scene_draw_list(uint32_t time_ms, c_draw_list_set& set,
                                                  c_overlay_list& overlays) const
{
    c_vehicle_editor& editor = services.editor;
    c_scene& scene = services.scene;
    const mm_camera_perspective& camera = editor.camera.camera;
    const mm_vec3d& eye = mat4d_get_translation(camera.transform);
    // From below the sea's level, water or ground would hide the vehicle's underside.
    const bool shows_world = is_world_visible && scene.ocean->get_surface_height(eye) < eye.y;
    set.flags = render_flag_draw_vehicles;
    build_world_draw_lists(*scene.resources, scene,
                           {.rotation = mat4d_get_rotation(camera.transform),
                            .position = eye,
                            .editor_view = true,
                            .editor_world_visible = shows_world},
                           {.field_of_view = camera.field_of_view}, set, services.render_resources);
    if (shows_world)
        add_world(set);
    else
        set.tonemap.exposure = 1.5f; // shows the editor's sky in its nominal color

    c_editor_frame frame = {editor, gizmos, drawer, *scene.component_resources, set, overlays, shows_world, time_ms};
    if (editor.document.section && editor.is_building_tool())
        frame.section = get_section_plane(editor.document, camera);
    const e_editor_tool tool = editor.tool;
    add_workbench_box(frame);
    add_front_arrow(frame);
    add_symmetry_grid(frame);
    if (tool == e_editor_tool::selection_grid)
        add_grid_outline(frame);
    add_vehicle_bodies(frame);
    if (tool == e_editor_tool::place)
        add_ghosts(frame);
    else if (tool == e_editor_tool::select)
        add_select_highlights(frame);
    else if (tool == e_editor_tool::logic)
        add_logic_highlights(frame);
    else if (tool == e_editor_tool::selection_grid)
        add_grid_content(frame);
    set.sort_by_distance();

    if (tool == e_editor_tool::place)
    {
        draw_ghost_overlays(frame);
        draw_rotation_labels(frame);
    }
    else if (tool == e_editor_tool::erase)
        draw_erase_preview(frame);
    else if (tool == e_editor_tool::logic)
        draw_logic_overlay(frame);
    else if (tool == e_editor_tool::selection_grid && editor.grid.has_content)
        draw_open_face_markers(frame);
    draw_port_arrows(frame);
    gizmos.render_vehicle_widget(overlays);
    draw_section_plane(frame);
    draw_mirrored_ghosts(frame);
    draw_symmetry_plane(frame);
    if (tool == e_editor_tool::selection_grid)
        draw_grid_overlay(frame);
    if (editor.is_drag_measured())
        draw_drag_arrows(frame);
    if (editor.document.options.toggles[show_centre_of_mass])
        draw_centre_of_mass(frame);
}

void c_vehicle_editor_view::upload_resources()
{
    services.scene.resources->flush(services.resource_manager);
    services.deferred_resources.flush(services.resource_manager);
    services.resource_manager.create_pending(services.platform.file_system);
    services.resource_manager.process_pending(services.platform.file_system);
}

void c_vehicle_editor_view::render(c_renderer& frame_renderer, const mm_resource_target* output)
{
    renderer = &frame_renderer;
    if (c_scene_vehicle& vehicle = *services.editor.document.vehicle;
        std::exchange(undrawn_vehicle, nullptr) == &vehicle)
        save_thumbnail(vehicle, undrawn_path);
    const mm_camera_perspective& camera = services.editor.camera.camera;
    c_draw_list_set set;
    c_overlay_list overlays;
    build_scene_draw_list(get_time_milliseconds(), set, overlays);
    set.output = output;
    upload_resources();
    frame_renderer.cull_draw_list_set(services.platform, set, camera);
    frame_renderer.render_frame(services.platform, set, get_frame_meshes(services.render_resources),
                                frame_renderer.main_targets, camera, camera, camera);
    drawer.draw(overlays, frame_renderer, camera);
}
