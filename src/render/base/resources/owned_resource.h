// RAII wrappers that free a deferred resource with their holder. The manager must outlive them.
#pragma once

#include "render/base/resources/deferred_resources.h"

template <class object_type> class c_owned_resource
{
public:
    c_owned_resource() = default;
    c_owned_resource(c_owned_resource&& other) noexcept = default; // leaves the other one empty
    c_owned_resource& operator=(c_owned_resource&& other) noexcept
    {
        std::swap(handle, other.handle);
        std::swap(manager, other.manager);
        return *this;
    }
    ~c_owned_resource()
    {
        if (manager)
            manager->destroy_object(handle);
    }

    // Returns the handle to pass to the manager's create request.
    c_resource_handle<object_type>& bind(c_resource_manager_deferred& serving)
    {
        manager = &serving;
        return handle;
    }
    const c_resource_handle<object_type>& get() const { return handle; }

private:
    c_resource_handle<object_type> handle;
    c_resource_manager_deferred* manager = nullptr;
};

using c_owned_geometry = c_owned_resource<c_resource_object_geometry>;
using c_owned_texture = c_owned_resource<c_resource_object_texture>;

class c_owned_mesh
{
public:
    c_owned_mesh(mm_file_system& files, c_resource_manager_deferred& resources, const mm_string& name)
        : manager(&resources)
    {
        manager->acquire_mesh(files, name, mesh);
    }
    c_owned_mesh(c_owned_mesh&& other) noexcept = default;
    c_owned_mesh& operator=(c_owned_mesh&& other) = delete;
    ~c_owned_mesh()
    {
        if (mesh)
            manager->release_mesh(mesh);
    }

    const c_resource_mesh& get() const { return *mesh; }

private:
    mm_shared_ptr<c_resource_mesh> mesh;
    c_resource_manager_deferred* manager;
};
