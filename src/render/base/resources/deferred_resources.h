// Lets the simulation and the interface request graphics resources without an OpenGL context.
//
// A request binds its handle at once and is queued. When the render thread flushes the queue, the handle's object gets
// its resource. A process that doesn't draw discards the queue instead. There is no lock: the owner must not let
// requests, flushes and discards overlap.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/geometry.h"
#include "render/base/resources/geometry_data.h"
#include "render/base/ui/atlas_description.h"

class mm_file_system;
class mm_resource_buffer_instance;
class mm_resource_geometry;
class mm_resource_manager;
class mm_resource_target;
class mm_resource_texture;
enum class e_target_format : uint32_t;
enum class e_texture_filter : uint32_t;

struct c_resource_object_base
{
    virtual ~c_resource_object_base() = default;
    virtual void release(mm_resource_manager& resources) = 0; // Releases the resource, if there is one.

    bool is_destroyed = false; // A create request that runs later does nothing.
};

struct c_resource_object_texture final : c_resource_object_base
{
    void release(mm_resource_manager& resources) override;
    mm_resource_texture* resource = nullptr;
};

struct c_resource_object_atlas final : c_resource_object_base
{
    void release(mm_resource_manager& resources) override;
    mm_atlas_description description;
    mm_resource_texture* resource = nullptr;
};

struct c_resource_object_instance_buffer final : c_resource_object_base
{
    void release(mm_resource_manager& resources) override;
    mm_resource_buffer_instance* resource = nullptr;
};

struct c_resource_object_geometry final : c_resource_object_base
{
    void release(mm_resource_manager& resources) override;
    mm_resource_geometry* resource = nullptr;
};

struct c_resource_object_target final : c_resource_object_base
{
    void release(mm_resource_manager& resources) override;
    mm_resource_target* resource = nullptr;
};

// Empty until a create request binds it. The holder frees it with destroy_object.
template <class object_type> struct c_resource_handle
{
    std::shared_ptr<object_type> object; // Shared with the queued requests.
};

struct c_resource_submesh
{
    c_resource_handle<c_resource_object_geometry> geometry;
    mm_aabb bounds;
    uint16_t tag = 0; // Selects the material.
};

struct c_resource_mesh
{
    bool loaded = false; // False if the file couldn't be read.
    std::vector<c_resource_submesh> submeshes;
    mm_aabb bounds;
    mm_string name;
};

class c_resource_manager_deferred
{
public:
    // Shares the other manager's mesh list, so that a mesh acquired from one can be released to the other.
    void share_meshes(const c_resource_manager_deferred& other) { meshes = other.meshes; }

    // ---- Requests. Creating with a bound handle does nothing, and neither does updating an empty one ----

    void create_texture(const mm_string& path, c_resource_handle<c_resource_object_texture>& handle,
                        e_texture_filter magnification);
    // Creates a texture with one byte per pixel and no row padding.
    void create_texture_from_data(uint32_t width, uint32_t height, const mm_buffer& pixels,
                                  c_resource_handle<c_resource_object_texture>& handle, e_texture_filter minification);
    void create_atlas(mm_file_system& files, const mm_string& description_path,
                      c_resource_handle<c_resource_object_atlas>& handle);
    void create_instance_buffer(uint32_t element_count, c_resource_handle<c_resource_object_instance_buffer>& handle);
    void create_geometry(c_resource_handle<c_resource_object_geometry>& handle);
    void create_target(uint32_t width, uint32_t height, e_target_format color_format, e_target_format depth_format,
                       c_resource_handle<c_resource_object_target>& handle);

    // The geometry updates move the arrays out of `data`.
    template <class format>
    void update_object_geometry(const c_resource_handle<c_resource_object_geometry>& handle,
                                mm_geometry_data<format>& data)
    {
        update_object_geometry_vertices(handle, data);
        update_object_geometry_indices(handle, data);
    }
    template <class format>
    void update_object_geometry_vertices(const c_resource_handle<c_resource_object_geometry>& handle,
                                         mm_geometry_data<format>& data)
    {
        post_vertices(handle, data.vertices, data.vertex_count, sizeof(format));
    }
    template <class format>
    void update_object_geometry_indices(const c_resource_handle<c_resource_object_geometry>& handle,
                                        mm_geometry_data<format>& data)
    {
        post_indices(handle, data.indices, data.index_count);
    }

    void update_instance_buffer_subdata(const c_resource_handle<c_resource_object_instance_buffer>& handle,
                                        mm_buffer&& data);
    // The texture updates take one byte per pixel.
    void update_texture(const c_resource_handle<c_resource_object_texture>& handle, uint32_t width, uint32_t height,
                        mm_buffer&& pixels);
    void update_texture_region(const c_resource_handle<c_resource_object_texture>& handle, uint32_t x, uint32_t y,
                               uint32_t width, uint32_t height, mm_buffer&& pixels);

    template <class object_type> void destroy_object(c_resource_handle<object_type>& handle)
    {
        if (handle.object)
            post_destroy(std::move(handle.object));
    }

    // ---- Meshes. The first acquire reads the file, and the last release frees it ----

    void acquire_mesh(mm_file_system& files, const mm_string& name, mm_shared_ptr<c_resource_mesh>& mesh);
    void release_mesh(mm_shared_ptr<c_resource_mesh>& mesh);

    // ---- Render thread ----

    void flush(mm_resource_manager& resources);
    // Drops the queued requests, except destroys: a dedicated server runs those at once, others keep them for the next
    // flush.
    void discard(mm_resource_manager& resources);

    uint32_t get_event_count() const { return events.size(); }

private:
    struct event // A queued request.
    {
        std::function<void(mm_resource_manager& resources)> execute;
        bool is_destroy = false;
    };

    template <class object_type, class function>
    void post_create(c_resource_handle<object_type>& handle, function create);
    template <class object_type, class function>
    void post_update(const c_resource_handle<object_type>& handle, function update);
    void load_mesh_file(mm_file_system& files, c_resource_mesh& mesh);
    void post_vertices(const c_resource_handle<c_resource_object_geometry>& handle, mm_buffer& vertices,
                       uint32_t vertex_count, uint32_t stride);
    void post_indices(const c_resource_handle<c_resource_object_geometry>& handle, mm_buffer& indices,
                      uint32_t index_count);
    void post_destroy(std::shared_ptr<c_resource_object_base> object);

    mm_ring_queue<event> events;
    using mesh_list = mm_ring_queue<mm_shared_ptr<c_resource_mesh>>;
    std::shared_ptr<mesh_list> meshes = std::make_shared<mesh_list>(); // One entry per mesh in use.
};
