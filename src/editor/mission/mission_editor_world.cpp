#include "editor/mission/mission_editor_world.h"

#include "editor/mission/addon_document.h"
#include "editor/vehicle/editor_voxels.h"
#include "editor/vehicle/triangle_mesh.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/scenery_objects.h"
#include "scripting/addons/addon_component_editing.h"
#include "scripting/addons/addon_folder.h"
#include "serialisation/game_settings.h"
#include "vehicle/body/mesh/vehicle_body_mesh_chunks.h"
#include "vehicle/framework/component_count_list.h"
#include "vehicle/framework/mesh/component_mesh.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

c_mission_editor_world::c_mission_editor_world(mm_file_system& files, c_resource_manager_deferred& resources,
                                               c_vehicle_component_definition_library& library)
    : files(files), resources(resources), library(library)
{
}

c_mission_editor_world::~c_mission_editor_world() = default;

void c_mission_editor_world::show_tile(const mm_string& path)
{
    if (tile && tile_path == path)
        return;
    tile_path = path;
    ground.clear();
    tile = std::make_unique<c_scene_tile_definition>();
    tile->load(files, path, get_seasonal_flags());
    for (c_scene_object_static_mesh& object : tile->static_meshes)
    {
        object.link_parent({*tile, files, &resources});
        auto mesh = std::make_unique<c_component_mesh>();
        if (mesh->load(files, object.file_name))
            ground.emplace_back(std::move(mesh), object.transform);
    }

    const c_island_position island = {.sea_floor_height = tile->sea_floor_height};
    sea_floor = std::make_unique<std::array<c_tile_physics_quadrant, 4>>();
    for (uint32_t slot = 0; slot < sea_floor->size(); ++slot)
    {
        c_tile_physics_quadrant& quadrant = (*sea_floor)[slot];
        quadrant.compute_heights(get_quadrant_corner({}, slot), std::span(&island, path.empty() ? 0 : 1));
        quadrant.create_graphics(resources);
    }
    tile_vehicles.clear();
    for (const c_scene_object_edit_grid& area : tile->edit_areas)
        if (area.is_static && !area.is_invisible_vehicle && !area.default_vehicle.empty())
            tile_vehicles.emplace_back(load_vehicle("data/debris/" + area.default_vehicle + ".xml", mm_file_root::rom),
                                       area.transform);
}

std::optional<mm_vec3d> c_mission_editor_world::raycast(const mm_ray_dir& ray) const
{
    constexpr float max_distance = 10000;
    float nearest = max_distance;
    if (const double height = ray.origin.y; ray.direction.y * height < 0)
        nearest = std::min(nearest, static_cast<float>(-height / ray.direction.y));
    for (const auto& [mesh, transform] : ground)
    {
        float distance = nearest;
        mm_color8 color;
        if (mesh->raycast(ray, transform, /*reverse_winding*/ false, distance, color))
            nearest = std::min(nearest, distance);
    }
    if (nearest >= max_distance)
        return {};
    return ray.origin + vec3d_init_from_vec3(ray.direction) * nearest;
}

// ---- Vehicles ----

c_mission_editor_world::vehicle_preview c_mission_editor_world::load_vehicle(const mm_string& path,
                                                                             mm_file_root store) const
{
    vehicle_preview preview;
    mm_file_root root = store;
    mm_string confined = path;
    c_scene_vehicle vehicle(mm_mat4d{});
    c_component_count_list dropped;
    if (!confine_addon_path(root, confined) || !vehicle.load_from_file(files, confined, root, library, dropped))
        return preview;
    preview.bounds = editing::get_bounds(vehicle);
    const c_triangle_mesh mesh = build_triangle_mesh(vehicle);
    c_mesh_build_data part;
    const auto finish_part = [&]
    {
        if (!part.indices.empty())
            upload_mesh(resources, part, preview.pieces.emplace_back());
        part = {};
    };
    for (const uint32_t index : mesh.indices)
    {
        const c_triangle_mesh::vertex& vertex = mesh.vertices[index];
        part.indices.push_back(static_cast<uint16_t>(part.vertices.size()));
        part.vertices.push_back({vec3_init_from_vec3d(vertex.position), vertex.color, vertex.normal});
        if (part.vertices.size() >= 65532) // whole triangles
            finish_part();
    }
    finish_part();
    return preview;
}

void c_mission_editor_world::drop_vehicles()
{
    vehicles.clear();
}

void c_mission_editor_world::update_vehicles(c_addon_document& document)
{
    std::erase_if(vehicles, [&](const auto& entry) { return !document.find(entry.first); });
    if (c_addon_location* const location = document.get_location())
        for (const c_addon_component& component : location->components)
        {
            if (component.component_type != e_addon_component_type::vehicle || vehicles.contains(component.id))
                continue;
            mm_file_root store;
            const mm_string path = document.get_vehicle_path(component, store);
            vehicles.emplace(component.id, load_vehicle(path, store));
        }
}

std::optional<mm_aabb> c_mission_editor_world::get_vehicle_bounds(uint32_t component_id) const
{
    const auto found = vehicles.find(component_id);
    return found != vehicles.end() ? found->second.get_bounds() : std::nullopt;
}

std::optional<mm_aabb> c_mission_editor_world::load_next_vehicle(const mm_string& path, mm_file_root store)
{
    next_vehicle = load_vehicle(path, store);
    return next_vehicle.get_bounds();
}

// ---- Drawing ----

void c_mission_editor_world::vehicle_preview::draw(c_draw_list_set& set, const mm_mat4d& transform) const
{
    const c_draw_placement at = {transform, transform, aabb_transform(transform, bounds)};
    for (const c_owned_geometry& piece : pieces)
    {
        set.add_shadow_caster({piece.get()}, at);
        set.add_mesh_instance({piece.get()}, at);
    }
}

void c_mission_editor_world::draw_scenery(c_draw_list_set& set, const mm_vec3d& eye) const
{
    if (!tile)
        return;
    for (const c_scene_object_static_mesh& object : tile->static_meshes)
        if (object.mesh)
            submit_mesh(set, object.mesh->get(), eye, object.transform, object.transform,
                        {.opacity = object.additive_factor});
    for (const c_tile_physics_quadrant& floor : *sea_floor)
        set.add_mesh_instance({floor.geometry.get()},
                              {floor.transform, floor.transform, aabb_transform(floor.transform, floor.bounds)});
    for (const auto& [vehicle, transform] : tile_vehicles)
        vehicle.draw(set, transform);
}

void c_mission_editor_world::draw_component(c_draw_list_set& set, const mm_vec3d& eye,
                                            const c_addon_component& component)
{
    const mm_mat4d transform = get_addon_component_transform(component);
    if (component.component_type == e_addon_component_type::object)
        draw_object(set, eye, component.dynamic_object_type, transform);
    else if (const auto vehicle = vehicles.find(component.id); vehicle != vehicles.end())
        vehicle->second.draw(set, transform);
}

void c_mission_editor_world::draw_next_vehicle(c_draw_list_set& set, const mm_mat4d& transform) const
{
    next_vehicle.draw(set, transform);
}

void c_mission_editor_world::draw_object(c_draw_list_set& set, const mm_vec3d& eye, int32_t type,
                                         const mm_mat4d& transform)
{
    const e_movable_type movable = get_movable_type({0, {}, static_cast<e_dynamic_object_type>(type)});
    const c_owned_mesh& mesh =
        object_meshes.try_emplace(type, files, resources, movable_type_mesh(movable)).first->second;
    submit_mesh(set, mesh.get(), eye, transform, transform, {});
}
