#include "scene/debug_drawing.h"

#include "environment/oil/scene_oil_spill.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"
#include "scene/scene.h"
#include "scene/track_graph.h"
#include "scripting/addons/addon_spawned_component.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
constexpr mm_color8 white = {255, 255, 255, 255}, yellow = {255, 255, 0, 255}, orange = {255, 128, 0, 255};

mm_mat4d place_at(const mm_vec3d& position)
{
    return make_rigid_transform(position, {});
}

struct debug_view
{
    void draw_objects(uint32_t flags) const
    {
        constexpr double range = 1000;
        for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
        {
            if (vec3d_distance_squared(object->get_position(), mat4d_get_translation(camera.transform)) < range * range)
                object->debug_draw(drawing, camera, flags);
        }
    }

    void draw_zones() const
    {
        for (const std::unique_ptr<c_addon_spawned_component>& component : scene.cargo)
        {
            if (component->component_type != e_addon_component_type::zone)
                continue;
            const mm_mat4d transform = component->get_world_transform(*scene.dynamics, *scene.vehicles);
            if (component->zone_type == addon_zone_box)
                drawing.draw_box(camera, transform, yellow, component->zone_box);
            else
                drawing.draw_sphere(camera, transform, component->zone_radius, 12, yellow);
        }
    }

    void draw_islands() const
    {
        for (const c_island_position& island : scene.tiles->islands)
        {
            const mm_vec3d center = tile_index_to_world({island.tile_x, island.tile_z});
            drawing.draw_line(camera, center - mm_vec3d{0, 0.2, 0}, center + mm_vec3d{0, 0.2, 0}, white);
        }
    }

    void draw_environment() const
    {
        for (const c_mineral_rock& rock : scene.mineral_manager->rocks)
            drawing.draw_box_solid_sized(camera, rock.transform, {1, 1, 1}, orange);
        for (const std::unique_ptr<c_volcano_manager::volcano>& volcano : scene.volcano_manager->volcanoes)
        {
            mm_mat4d flat = place_at(volcano->position);
            mat4d_set_rotation_x(flat, pi_f64 / 2);
            drawing.draw_circle(camera, flat, volcano->radius, volcano->radius, 12, orange);
            drawing.draw_line(camera, volcano->position,
                              volcano->position + vec3d_init_from_vec3(volcano->particle_offset), orange);
        }
    }

    const c_scene& scene;
    mm_immediate_drawing& drawing;
    const mm_camera& camera;
};
} // namespace

void draw_scene_debug(const c_scene& scene, mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags,
                      std::span<const bool> component_types)
{
    const debug_view view = {scene, drawing, camera};
    scene.tiles->draw_debug(drawing, camera, flags);
    scene.oil_spill->draw_debug(camera, drawing);
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
        if (entry->is_ready())
            draw_vehicle_debug(*entry->vehicle, drawing, camera, flags, component_types);
    scene.vehicles->draw_debug(drawing, camera, flags);
    view.draw_objects(flags);
    if (flags & scene_debug_zones)
        view.draw_zones();
    if (flags & scene_debug_tracks)
        scene.track_graph->draw_debug(drawing, camera);
    if (flags & scene_debug_islands)
        view.draw_islands();
    if (flags & scene_debug_trees)
        for (const std::unique_ptr<c_tree_manager::tree_cell>& cell : scene.trees->cells)
            drawing.draw_box(camera, {}, yellow, cell->bounds);
    if (flags & scene_debug_projectiles)
        scene.projectiles->draw_projectiles_debug(camera, drawing);
    if (flags & scene_debug_environment)
        view.draw_environment();
    if (flags & scene_debug_wildlife)
        scene.wildlife->draw_fish_debug(camera, drawing);
}
