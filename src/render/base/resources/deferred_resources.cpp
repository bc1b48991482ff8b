#include "render/base/resources/deferred_resources.h"

#include <algorithm>
#include <limits>

#include "foundation/io/file_system.h"
#include "platform/role.h"
#include "render/base/resources/mesh_file.h"
#include "render/base/resources/resource_buffer.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"

// ---- Objects ----

void c_resource_object_texture::release(mm_resource_manager& resources)
{
    if (resource)
        resources.textures.release_resource(std::exchange(resource, nullptr));
}

void c_resource_object_atlas::release(mm_resource_manager& resources)
{
    if (resource)
        resources.textures.release_resource(std::exchange(resource, nullptr));
}

void c_resource_object_instance_buffer::release(mm_resource_manager& resources)
{
    if (resource)
        resources.release_buffer(std::exchange(resource, nullptr));
}

void c_resource_object_geometry::release(mm_resource_manager& resources)
{
    if (resource)
        resources.release_geometry(std::exchange(resource, nullptr));
}

void c_resource_object_target::release(mm_resource_manager& resources)
{
    if (resource)
        resources.targets.release_resource(std::exchange(resource, nullptr));
}

// ---- Requests ----

// Two managers may serve one object, so it can be destroyed before its create request runs.
template <class object_type, class function>
void c_resource_manager_deferred::post_create(c_resource_handle<object_type>& handle, function create)
{
    if (handle.object)
        return;
    handle.object = std::make_shared<object_type>();
    events.push_back({[object = handle.object, create = std::move(create)](mm_resource_manager& resources)
                      {
                          if (!object->is_destroyed)
                              object->resource = create(resources);
                      }});
}

template <class object_type, class function>
void c_resource_manager_deferred::post_update(const c_resource_handle<object_type>& handle, function update)
{
    if (!handle.object)
        return;
    events.push_back({[object = handle.object, update = std::move(update)](mm_resource_manager& resources) mutable
                      {
                          if (object->resource)
                              update(resources, *object->resource);
                      }});
}

void c_resource_manager_deferred::post_destroy(std::shared_ptr<c_resource_object_base> object)
{
    events.push_back({[object = std::move(object)](mm_resource_manager& resources)
                      {
                          object->is_destroyed = true;
                          object->release(resources);
                      },
                      true});
}

void c_resource_manager_deferred::create_texture(const mm_string& path,
                                                 c_resource_handle<c_resource_object_texture>& handle,
                                                 e_texture_filter magnification)
{
    post_create(handle, [path, magnification](mm_resource_manager& resources)
                { return resources.create_texture(mm_file_root::rom, path, {.magnification = magnification}); });
}

void c_resource_manager_deferred::create_texture_from_data(uint32_t width, uint32_t height, const mm_buffer& pixels,
                                                           c_resource_handle<c_resource_object_texture>& handle,
                                                           e_texture_filter minification)
{
    post_create(handle,
                [width, height, pixels, minification](mm_resource_manager& resources)
                {
                    mm_resource_texture* const texture =
                        resources.create_texture(mm_file_root::plain, "", {.minification = minification});
                    (void)texture->set_texture_data(1, width, height, pixels);
                    return texture;
                });
}

void c_resource_manager_deferred::create_atlas(mm_file_system& files, const mm_string& description_path,
                                               c_resource_handle<c_resource_object_atlas>& handle)
{
    if (handle.object)
        return;
    mm_atlas_description description;
    (void)description.load(files, description_path); // An unreadable description leaves the atlas without regions.
    post_create(handle, [path = description.name](mm_resource_manager& resources)
                { return resources.create_texture(mm_file_root::rom, path, {}); });
    handle.object->description = std::move(description);
}

void c_resource_manager_deferred::create_instance_buffer(uint32_t element_count,
                                                         c_resource_handle<c_resource_object_instance_buffer>& handle)
{
    post_create(handle, [element_count](mm_resource_manager& resources)
                { return resources.create_instance_buffer(element_count); });
}

void c_resource_manager_deferred::create_geometry(c_resource_handle<c_resource_object_geometry>& handle)
{
    post_create(handle, [](mm_resource_manager& resources) { return resources.create_geometry(); });
}

void c_resource_manager_deferred::create_target(uint32_t width, uint32_t height, e_target_format color_format,
                                                e_target_format depth_format,
                                                c_resource_handle<c_resource_object_target>& handle)
{
    post_create(handle, [=](mm_resource_manager& resources)
                { return resources.create_target(width, height, color_format, depth_format, "mm_resource_target"); });
}

void c_resource_manager_deferred::post_vertices(const c_resource_handle<c_resource_object_geometry>& handle,
                                                mm_buffer& vertices, uint32_t vertex_count, uint32_t stride)
{
    if (!handle.object)
        return;
    post_update(handle,
                [=, taken = std::move(vertices)](mm_resource_manager& resources, mm_resource_geometry& geometry) mutable
                {
                    resources.geometries.mark_changed(&geometry);
                    geometry.vertices.pending.swap(taken);
                    geometry.vertices.pending_count = vertex_count;
                    geometry.vertex_stride = stride;
                });
}

void c_resource_manager_deferred::post_indices(const c_resource_handle<c_resource_object_geometry>& handle,
                                               mm_buffer& indices, uint32_t index_count)
{
    if (!handle.object)
        return;
    post_update(handle,
                [=, taken = std::move(indices)](mm_resource_manager& resources, mm_resource_geometry& geometry) mutable
                {
                    resources.geometries.mark_changed(&geometry);
                    geometry.indices.pending.swap(taken);
                    geometry.indices.pending_count = index_count;
                });
}

void c_resource_manager_deferred::update_instance_buffer_subdata(
    const c_resource_handle<c_resource_object_instance_buffer>& handle, mm_buffer&& data)
{
    post_update(handle, [taken = std::move(data)](mm_resource_manager&, mm_resource_buffer_instance& buffer)
                { (void)buffer.update_range(0, taken); });
}

void c_resource_manager_deferred::update_texture(const c_resource_handle<c_resource_object_texture>& handle,
                                                 uint32_t width, uint32_t height, mm_buffer&& pixels)
{
    post_update(handle, [=, taken = std::move(pixels)](mm_resource_manager&, mm_resource_texture& texture)
                { (void)texture.set_texture_data(1, width, height, taken); });
}

void c_resource_manager_deferred::update_texture_region(const c_resource_handle<c_resource_object_texture>& handle,
                                                        uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                                        mm_buffer&& pixels)
{
    post_update(handle, [=, taken = std::move(pixels)](mm_resource_manager&, mm_resource_texture& texture)
                { (void)texture.set_texture_region(x, y, width, height, taken); });
}

// ---- Meshes ----

void c_resource_manager_deferred::acquire_mesh(mm_file_system& files, const mm_string& name,
                                               mm_shared_ptr<c_resource_mesh>& mesh)
{
    if (mesh)
        return;
    for (const mm_shared_ptr<c_resource_mesh>& known : *meshes)
    {
        if (known->name == name)
        {
            mesh = known;
            return;
        }
    }
    mesh.reset(new c_resource_mesh);
    mesh->name = name;
    load_mesh_file(files, *mesh);
    meshes->push_back(mesh);
}

void c_resource_manager_deferred::load_mesh_file(mm_file_system& files, c_resource_mesh& mesh)
{
    mm_buffer bytes;
    if (files.read_file(mm_file_root::rom, mesh.name, bytes))
        return;
    mesh.loaded = true;
    mm_mesh_file file;
    file.parse(bytes);
    constexpr double largest = std::numeric_limits<double>::max();
    mesh.bounds = {{largest, largest, largest}, {-largest, -largest, -largest}};
    for (const mm_mesh_piece& piece : file.pieces)
    {
        c_resource_submesh& submesh = mesh.submeshes.emplace_back();
        submesh.bounds = piece.bounds;
        submesh.tag = piece.tag;
        mesh.bounds.min = vec3d_min(mesh.bounds.min, piece.bounds.min);
        mesh.bounds.max = vec3d_max(mesh.bounds.max, piece.bounds.max);
        if (piece.block >= file.blocks.size() || uint64_t{piece.first_index} + piece.index_count > file.indices.size())
            continue; // The piece refers to missing vertices or indices.
        const std::vector<mm_vf_pos_clr_normal>& vertices = file.blocks[piece.block];
        mm_geometry_data<mm_vf_pos_clr_normal> data(static_cast<uint32_t>(vertices.size()), piece.index_count);
        std::copy(vertices.begin(), vertices.end(), data.get_vertices());
        std::copy_n(file.indices.begin() + piece.first_index, piece.index_count, data.get_indices());
        create_geometry(submesh.geometry);
        update_object_geometry(submesh.geometry, data);
    }
}

void c_resource_manager_deferred::release_mesh(mm_shared_ptr<c_resource_mesh>& mesh)
{
    const auto known = std::find(meshes->begin(), meshes->end(), mesh);
    mesh.release();
    if (known == meshes->end() || known->owner_count() > 1)
        return;
    for (c_resource_submesh& submesh : (*known)->submeshes)
        destroy_object(submesh.geometry);
    meshes->remove_at(static_cast<uint32_t>(known - meshes->begin()));
}

// ---- Render thread ----

void c_resource_manager_deferred::flush(mm_resource_manager& resources)
{
    for (event& waiting : events)
        waiting.execute(resources);
    events.clear();
}

void c_resource_manager_deferred::discard(mm_resource_manager& resources)
{
    mm_ring_queue<event> kept;
    for (event& waiting : events)
    {
        if (!waiting.is_destroy)
            continue;
        if (g_is_dedicated_server)
            waiting.execute(resources);
        else
            kept.push_back(std::move(waiting));
    }
    events = std::move(kept);
}
