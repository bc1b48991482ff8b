#include "vehicle/framework/mesh/draw_item_collector.h"

#include "foundation/math/values.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/definition/component_definition.h"

c_moving_part_drawer::c_moving_part_drawer(const c_scene_vehicle_component_base& component, c_mesh_render_list& list,
                                           const mm_mat4d& world_transform, const mm_mat4d& previous_transform)
    : component(component), list(list)
{
    const mm_mat4d mirror = mat4d_init_from_mat4(component.definition->mirror_matrix());
    transform = world_transform * mirror;
    previous = previous_transform * mirror;
}

void c_moving_part_drawer::add(const c_component_mesh* mesh, const mm_mat4d& local) const
{
    add(mesh, local, {component.color_base, component.color_base_2, component.color_base_3});
}

void c_moving_part_drawer::add_lit(const c_component_mesh* mesh, mm_color8 color, float glow,
                                   const mm_mat4d& local) const
{
    constexpr float unlit_brightness = 0.15f;
    const mm_color8 shown = color8_lerp({0, 0, 0, 255}, color, lerp(unlit_brightness, 1.0f, clamped(glow, 0.0f, 1.0f)));
    const size_t first = list.size();
    add(mesh, local, {shown, shown, shown});
    const size_t end = glow > 0 ? list.size() : first;
    for (size_t i = first; i < end; ++i) // What is lit also shines in the dark.
    {
        constexpr uint32_t additive_layer = 2;
        c_mesh_render_instance shine = list[i];
        shine.layer = additive_layer;
        shine.value = 0.7f * glow;
        list.push_back(shine);
    }
}

void c_moving_part_drawer::add(const c_component_mesh* mesh, const mm_mat4d& local,
                               const c_component_colors& colors) const
{
    if (mesh)
        mesh->add_all_pieces_to_render_list(list, transform * local, previous * local,
                                            component.definition->mirror_flips_winding(), colors, false,
                                            component.damage != 0);
}

mm_mat4d c_moving_part_drawer::place(const mm_vec3& position, float angle_y)
{
    mm_mat4d result;
    mat4d_set_rotation_y(result, angle_y);
    mat4d_get_translation(result) = vec3d_init_from_vec3(position);
    return result;
}
