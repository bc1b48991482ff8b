#include "editor/vehicle/view/overlay_drawer.h"

#include "foundation/math/transforms.h"
#include "render/base/render_state.h"
#include "render/scene/renderer.h"

namespace
{
constexpr const char* editor_mesh_names[editor_mesh_count] = {
    "unit_line",     "plane",     "node_output", "node_input",  "node_transfer",   "centre_of_mass", "workbench_floor",
    "symmetry_grid", "gizmo_box", "move_arrow",  "rotate_ring", "rotation_marker", "front_arrow"};

bool is_mirrored(const mm_mat4& transform)
{
    const mm_mat3 axes = mat4_get_rotation(transform);
    return vec3_dot(vec3_cross(axes.columns[0], axes.columns[1]), axes.columns[2]) < 0;
}
} // namespace

c_overlay_drawer::c_overlay_drawer(mm_file_system& files, c_resource_manager_deferred& resources)
{
    meshes.reserve(editor_mesh_count);
    for (const char* const name : editor_mesh_names)
        meshes.emplace_back(files, resources, mm_string("meshes/editor_") + name + ".mesh");
}

void c_overlay_drawer::draw(const c_overlay_list& overlays, const c_renderer& renderer,
                            const mm_camera_perspective& camera) const
{
    // Relative to the camera, single precision is enough anywhere in the world.
    const mm_mat4d to_camera = make_translation(-mat4d_get_translation(camera.transform));
    mm_mat4d rotation = camera.view_d;
    mat4d_get_translation(rotation) = {};
    const mm_mat4 view_projection = camera.projection * mat4_init_from_mat4d(rotation);

    std::optional<c_material_pass> pass;
    const c_overlay_item* previous = nullptr;
    for (const c_overlay_item& item : overlays.items)
    {
        if (previous && item.layer != previous->layer)
            mm_render_state::clear_depth();
        if (!previous || item.is_shaded != previous->is_shaded)
        {
            pass.reset();
            pass.emplace(
                renderer.get_material(item.is_shaded ? e_material::selection_widget : e_material::opaque_solid_color),
                view_projection);
        }
        previous = &item;
        const mm_mat4 transform = mat4_init_from_mat4d(to_camera * item.transform);
        mm_render_state::set_depth(!item.is_on_top, !item.is_on_top);
        mm_render_state::set_cull_enabled(!item.is_double_sided);
        mm_render_state::set_cull_face(is_mirrored(transform) ? e_face::front : e_face::back);
        pass->set("mat_world", transform);
        pass->set("color", item.color);
        pass->set("fade_start", item.fade.start);
        pass->set("fade_end", item.fade.end);
        for (const c_resource_submesh& piece : get_mesh(item.mesh).submeshes)
            pass->draw(piece.geometry);
    }
    mm_render_state::set_depth(true, true);
    mm_render_state::set_cull_enabled(true);
    mm_render_state::set_cull_face(e_face::back);
}
