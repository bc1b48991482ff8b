// The pictures beside saved vehicles.
#include "editor/vehicle/editor_voxels.h"
#include "editor/vehicle/view/vehicle_editor_view.h"
#include "foundation/io/texture_file.h"
#include "foundation/log.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "platform/platform.h"
#include "render/base/opengl.h"
#include "render/base/render_state.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "render/scene/renderer.h"
#include "scene/scene.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/framework/mesh/component_resources.h"

namespace
{
// Looks down at the corner of a vehicle whose center of mass is the origin, from as far as its largest side needs.
mm_camera_orthographic make_thumbnail_camera(c_scene_vehicle& vehicle)
{
    const mm_aabb bounds = editing::get_bounds(vehicle);
    const mm_vec3d extent = bounds.max - bounds.min;
    const float size = 1.3f * static_cast<float>(max(max(1.0, extent.x), max(extent.y, extent.z)));
    mm_camera_orthographic camera;
    mat4d_set_rotation(camera.transform, mat3_from_euler(pi / 4, -3 * pi / 4, 0));
    camera.set_bounds(-size / 2, size / 2, -size / 2, size / 2);
    camera.near_distance = -size;
    camera.far_distance = size;
    camera.update();
    return camera;
}

// Builds the body's mesh without the outlines that the editor shows.
c_vehicle_body_mesh_chunks build_plain_chunks(c_resource_manager_deferred& resources, const c_scene_vehicle_body& body)
{
    c_vehicle_body_mesh_chunks chunks;
    if (body.meshes)
        for (const c_vehicle_body_mesh_chunk& chunk : body.meshes->main_chunk_meshes.chunks)
            chunks.replace_chunk(resources, build_main_chunk(body, chunk.origin, /*editor_variant*/ false));
    return chunks;
}

void draw_thumbnail_piece(c_material_pass& pass, const c_draw_range& range, const mm_mat4d& transform, uint32_t layer,
                          const c_component_colors& colors, bool replaces_colors, bool cull_front)
{
    mm_render_state::set_cull_face(cull_front ? e_face::front : e_face::back);
    mm_render_state::set_depth(true, layer == mesh_material_opaque);
    pass.set("mat_world", mat4_init_from_mat4d(transform));
    pass.set("override_color_1", layer == mesh_material_glass ? glass_color : colors.a);
    pass.set("override_color_2", colors.b);
    pass.set("override_color_3", colors.c);
    pass.set("is_force_color", layer == mesh_material_glass);
    pass.set("is_disable_color_replace", !replaces_colors);
    pass.draw(range);
}
} // namespace

void c_vehicle_editor_view::save_thumbnail(c_scene_vehicle& vehicle, const mm_string& path)
{
    if (!renderer)
    {
        undrawn_vehicle = &vehicle;
        undrawn_path = path;
        return;
    }
    mm_resource_manager& manager = services.resource_manager;
    constexpr uint16_t side = 512;
    const mm_camera_orthographic camera = make_thumbnail_camera(vehicle);
    // Single precision is too coarse at a workbench far from the world's origin.
    const mm_mat4d to_picture = make_translation(-vehicle.get_centre_of_mass()) * vehicle.transform;
    std::vector<c_vehicle_body_mesh_chunks> chunks;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        chunks.push_back(build_plain_chunks(services.deferred_resources, *body));
    mm_resource_target* const target =
        manager.create_target(side, side, e_target_format::rgba8, e_target_format::depth, "thumbnail");
    upload_resources();

    target->bind_and_clear({16, 16, 16, 255}, true);
    mm_render_state::set_blend_enabled(true);
    mm_render_state::set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one_minus_source_alpha);
    mm_render_state::set_cull_enabled(true);
    {
        c_material_pass pass(renderer->get_material(e_material::editor), camera.view_projection);
        pass.set("camera_direction", camera.forward);
        for (uint32_t layer = 0; layer < c_vehicle_mesh_part::stream_count; ++layer) // glass after what is behind it
            for (uint32_t i = 0; i < vehicle.bodies.size(); ++i)
            {
                const mm_mat4d transform = to_picture * mat4d_init_from_mat4(vehicle.bodies[i]->local_transform);
                for (const c_vehicle_body_mesh_chunk& chunk : chunks[i].chunks)
                    for (const c_vehicle_body_mesh_record& record : chunk.records)
                        draw_thumbnail_piece(pass, {record.geometry[layer].get()}, transform, layer, {}, false, false);
                c_mesh_render_list parts;
                render_body(*vehicle.bodies[i], parts, transform, transform, {.is_forced = true});
                for (const c_mesh_render_instance& part : parts)
                    if (part.layer == layer)
                        draw_thumbnail_piece(pass,
                                             {services.scene.component_resources->get_geometry(part), part.first_index,
                                              part.index_count},
                                             part.world_transform, layer, part.colors, true, part.cull_front);
            }
    }
    mm_render_state::set_depth(true, true);
    mm_render_state::set_cull_face(e_face::back);

    mm_image image;
    image.allocate(e_image_format::rgba, side, side);
    glReadPixels(0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE, image.data.data);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glViewport(0, 0, services.platform.window_width, services.platform.window_height);
    manager.targets.release_resource(target);
    if (!services.platform.file_system.write_user_png(image, path))
        log_line("Could not write the thumbnail %s", path.c_str());
}
