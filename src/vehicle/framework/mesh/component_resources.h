// What vehicle components need to be drawn: their meshes, the faces of their surfaces, and a place for their icons.
// Only a machine that draws has it, for as long as a session lasts; a dedicated server never makes one.
#pragma once

#include <unordered_map>

#include "render/base/resources/owned_resource.h"
#include "vehicle/framework/mesh/surface_shapes.h"

class c_vehicle_component_definition_library;
struct c_component_mesh;
struct c_mesh_render_instance;
struct c_vehicle_component_definition;

/// The faces of all surfaces, by their shape. Those of shapes that aren't seen stay empty.
struct c_surface_shape_mesh_set
{
    void create(c_resource_manager_deferred& resources);

    c_owned_geometry flat[surface_shape_count];
    c_owned_geometry outlined[surface_shape_count];
    c_owned_geometry double_sided[surface_shape_count];
};

class c_component_resources
{
public:
    c_component_resources(const c_vehicle_component_definition_library& library,
                          c_resource_manager_deferred& resources);

    /// What an entry of a render list draws; an empty handle when that is nothing.
    const c_resource_handle<c_resource_object_geometry>& get_geometry(const c_mesh_render_instance& instance) const;
    /// Where the icon of a definition is drawn to; all its variants share one.
    const c_resource_handle<c_resource_object_target>&
    get_icon_target(const c_vehicle_component_definition& definition) const;

    c_resource_manager_deferred& manager; // also of what single components make for themselves

private:
    c_surface_shape_mesh_set surfaces;
    std::unordered_map<const c_component_mesh*, c_owned_geometry> meshes;
    std::unordered_map<const c_vehicle_component_definition*, c_owned_resource<c_resource_object_target>> icon_targets;
};
