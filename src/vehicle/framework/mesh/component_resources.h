// Graphics resources of vehicle components: meshes and surface geometry. They last for one session. A dedicated server
// never creates them.
#pragma once

#include <unordered_map>

#include "render/base/resources/owned_resource.h"
#include "vehicle/framework/mesh/surface_shapes.h"

class c_vehicle_component_definition_library;
struct c_component_mesh;
struct c_mesh_render_instance;

// Geometry for each surface shape. Invisible shapes have none.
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

    // Returns the geometry of a render list entry, or an empty handle if it has none.
    const c_resource_handle<c_resource_object_geometry>& get_geometry(const c_mesh_render_instance& instance) const;

    c_resource_manager_deferred& manager; // components also create their own resources with it

private:
    c_surface_shape_mesh_set surfaces;
    std::unordered_map<const c_component_mesh*, c_owned_geometry> meshes;
};
