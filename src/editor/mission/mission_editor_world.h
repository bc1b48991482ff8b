// The scenery that the addon editor shows: a tile at the origin, and the vehicles and objects of the location's
// components.
#pragma once

#include "render/base/resources/owned_resource.h"
#include "tiles/streaming/simulating_tile.h"

#include <map>

class c_addon_document;
class c_draw_list_set;
class c_vehicle_component_definition_library;
struct c_addon_component;
struct c_component_mesh;

class c_mission_editor_world
{
public:
    c_mission_editor_world(mm_file_system& files, c_resource_manager_deferred& resources,
                           c_vehicle_component_definition_library& library);
    ~c_mission_editor_world();

    void show_tile(const mm_string& path); // an empty path is open ocean
    void drop_vehicles();                  // Component ids only hold within one addon.
    void drop_vehicle(uint32_t component_id) { vehicles.erase(component_id); } // after its file has changed
    // Loads and drops vehicles until there is one for each vehicle component.
    void update_vehicles(c_addon_document& document);
    std::optional<mm_aabb> get_vehicle_bounds(uint32_t component_id) const; // relative to the component
    // Loads the vehicle of the next component. Returns its bounds, or none if the file is unreadable.
    std::optional<mm_aabb> load_next_vehicle(const mm_string& path, mm_file_root store);

    // Returns the nearest point of the tile or the sea's surface.
    std::optional<mm_vec3d> raycast(const mm_ray_dir& ray) const;

    void draw_scenery(c_draw_list_set& set, const mm_vec3d& eye) const;
    void draw_component(c_draw_list_set& set, const mm_vec3d& eye, const c_addon_component& component);
    void draw_next_vehicle(c_draw_list_set& set, const mm_mat4d& transform) const;
    void draw_object(c_draw_list_set& set, const mm_vec3d& eye, int32_t type, const mm_mat4d& transform);

private:
    struct vehicle_preview
    {
        void draw(c_draw_list_set& set, const mm_mat4d& transform) const;
        std::optional<mm_aabb> get_bounds() const { return pieces.empty() ? std::nullopt : std::optional(bounds); }

        std::vector<c_owned_geometry> pieces;
        mm_aabb bounds;
    };
    vehicle_preview load_vehicle(const mm_string& path, mm_file_root store) const;

    mm_file_system& files;
    c_resource_manager_deferred& resources;
    c_vehicle_component_definition_library& library;
    mm_string tile_path;
    std::unique_ptr<c_scene_tile_definition> tile;
    std::unique_ptr<std::array<c_tile_physics_quadrant, 4>> sea_floor;
    std::vector<std::pair<std::unique_ptr<c_component_mesh>, mm_mat4d>> ground; // the tile's meshes, for raycasts
    std::vector<std::pair<vehicle_preview, mm_mat4d>> tile_vehicles;
    std::map<uint32_t, vehicle_preview> vehicles; // by component id
    vehicle_preview next_vehicle;
    std::map<int32_t, c_owned_mesh> object_meshes; // by e_dynamic_object_type
};
