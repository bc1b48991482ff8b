#include "vehicle/framework/mesh/component_resources.h"

#include <algorithm>

#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

// Uploads a component mesh or a surface mesh, unless it is empty.
template <class mesh_type>
static void send_mesh(c_resource_manager_deferred& resources, const mesh_type& mesh, c_owned_geometry& geometry)
{
    if (mesh.indices.empty())
        return;
    mm_geometry_data<mm_vf_pos_clr_normal> data(static_cast<uint32_t>(mesh.vertices.size()),
                                                static_cast<uint32_t>(mesh.indices.size()));
    std::copy(mesh.vertices.begin(), mesh.vertices.end(), data.get_vertices());
    std::copy(mesh.indices.begin(), mesh.indices.end(), data.get_indices());
    resources.create_geometry(geometry.bind(resources));
    resources.update_object_geometry(geometry.get(), data);
}

void c_surface_shape_mesh_set::create(c_resource_manager_deferred& resources)
{
    c_mesh_build_data mesh;
    for (uint32_t shape = 0; shape < surface_shape_count; ++shape)
    {
        mesh.build_surface_mesh(shape, 0, {}, false);
        send_mesh(resources, mesh, flat[shape]);
        mesh.build_surface_mesh_outlined(shape, 0, {}, false);
        send_mesh(resources, mesh, outlined[shape]);
        mesh.build_surface_mesh(shape, 0, {}, true);
        send_mesh(resources, mesh, double_sided[shape]);
    }
}

c_component_resources::c_component_resources(const c_vehicle_component_definition_library& library,
                                             c_resource_manager_deferred& resources)
    : manager(resources)
{
    surfaces.create(resources);
    for (const c_component_mesh* mesh : library.get_meshes())
        send_mesh(resources, *mesh, meshes[mesh]);
}

const c_resource_handle<c_resource_object_geometry>&
c_component_resources::get_geometry(const c_mesh_render_instance& instance) const
{
    static const c_resource_handle<c_resource_object_geometry> none;
    if (instance.own_geometry)
        return *instance.own_geometry;
    if (instance.mesh)
    {
        const auto found = meshes.find(instance.mesh);
        return found != meshes.end() ? found->second.get() : none;
    }
    if (instance.surface_shape >= surface_shape_count)
        return none;
    const auto& faces = instance.is_double_sided ? surfaces.double_sided
                        : instance.is_outlined   ? surfaces.outlined
                                                 : surfaces.flat;
    return faces[instance.surface_shape].get();
}
