// What drawing keeps on the graphics card, and the lists in which it waits there to be made, sent and deleted.
//
// A resource can be made, filled and dropped without OpenGL. Only the lists' passes touch that: they run once a frame,
// on the thread that draws, and never on a dedicated server.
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
    virtual ~mm_resource() = default; // leaves OpenGL alone: its context may be gone

    virtual void create(mm_file_system& files) {} // makes the OpenGL objects and sends what there is
    virtual void release() {}                     // deletes them
    virtual void upload() {}                      // sends what has changed since

    int32_t reference_count = 0;

private:
    friend class mm_resource_list;
    using list = std::list<std::unique_ptr<mm_resource>>;
    list* owner = nullptr;
    list::iterator place;
};

class mm_resource_list
{
public:
    // With one reference, the caller's.
    template <class type> type* add(std::unique_ptr<type> resource)
    {
        type* const added = resource.get();
        link_resource(std::move(resource));
        return added;
    }
    // Drops a reference. With the last one the resource goes: at once, or in a pass if it has OpenGL objects.
    void release_resource(mm_resource* resource);
    void mark_changed(mm_resource* resource); // it's sent once, however often it's marked

    // The first one, of those that still have references, that the test accepts, or null.
    template <class test> mm_resource* find(test accepts) const
    {
        for (const mm_resource::list* list : {&pending_create, &live})
            for (const std::unique_ptr<mm_resource>& resource : *list)
                if (accepts(*resource))
                    return resource.get();
        return nullptr;
    }

    // ---- Passes ----

    void create_pending(mm_file_system& files);
    bool release_one(); // false: none waits
    void upload_changed();

private:
    void link_resource(std::unique_ptr<mm_resource> resource);
    void move_resource(mm_resource& resource, mm_resource::list& target);

    mm_resource::list pending_create, live, pending_release;
    mm_ring_queue<mm_resource*> awaiting_upload; // sorted
};
