// The base of all GPU resources, and the lists that track their creation, upload and deletion.
//
// A resource can be constructed, filled and released without OpenGL. Only the passes call OpenGL: they run once per
// frame on the render thread, and never on a dedicated server.
#pragma once

#include <list>
#include <memory>

#include "foundation/containers/ring_queue.h"

class mm_file_system;

class mm_resource
{
public:
    mm_resource() = default;
    mm_resource(const mm_resource&) = delete;
    mm_resource& operator=(const mm_resource&) = delete;
    virtual ~mm_resource() = default; // Makes no OpenGL call, since the context may be gone.

    virtual void create(mm_file_system& files) {} // Creates the OpenGL objects and uploads the initial data.
    virtual void release() {}                     // Deletes the OpenGL objects.
    virtual void upload() {}                      // Uploads changed data.

    int32_t reference_count = 0;
    uint32_t gpu_bytes = 0; // For statistics only.

private:
    friend class mm_resource_list;
    using list = std::list<std::unique_ptr<mm_resource>>;
    list* owner = nullptr;
    list::iterator place;
};

class mm_resource_list
{
public:
    // Adds a resource with one reference, which belongs to the caller.
    template <class type> type* add(std::unique_ptr<type> resource)
    {
        type* const added = resource.get();
        link_resource(std::move(resource));
        return added;
    }
    // Drops a reference; null is ignored. The last release deletes the resource at once, or in a later pass if it has
    // OpenGL objects.
    void release_resource(mm_resource* resource);
    void mark_changed(mm_resource* resource); // Schedules one upload, however often it is called.

    // Returns the first referenced resource that the predicate accepts, or null.
    template <class test> mm_resource* find(test accepts) const
    {
        for (const mm_resource::list* list : {&pending_create, &live})
            for (const std::unique_ptr<mm_resource>& resource : *list)
                if (accepts(*resource))
                    return resource.get();
        return nullptr;
    }

    template <class function> void for_each(function visit) const
    {
        find([&](mm_resource& resource) { return visit(resource), false; });
    }
    size_t size() const { return pending_create.size() + live.size(); } // Resources with references.

    // ---- Passes ----

    bool create_next(mm_file_system& files); // False if no resource was waiting for creation.
    void create_pending(mm_file_system& files);
    bool release_one(); // False if no resource was waiting for release.
    void upload_changed();

private:
    void link_resource(std::unique_ptr<mm_resource> resource);
    void move_resource(mm_resource& resource, mm_resource::list& target);

    mm_resource::list pending_create, live, pending_release;
    mm_ring_queue<mm_resource*> awaiting_upload; // sorted
};
