#include "render/base/resources/resource.h"

#include "foundation/containers/ring_queue_order.h"

void mm_resource_list::link_resource(std::unique_ptr<mm_resource> resource)
{
    resource->reference_count = 1;
    resource->owner = &pending_create;
    pending_create.push_back(std::move(resource));
    pending_create.back()->place = std::prev(pending_create.end());
}

void mm_resource_list::move_resource(mm_resource& resource, mm_resource::list& target)
{
    target.splice(target.end(), *resource.owner, resource.place);
    resource.owner = &target;
}

void mm_resource_list::release_resource(mm_resource* resource)
{
    if (!resource)
        return;
    mm_assert(resource->reference_count > 0);
    if (--resource->reference_count > 0)
        return;
    if (uint32_t position; awaiting_upload.find_sorted(resource, position))
        awaiting_upload.remove_at(position);
    if (resource->owner == &live)
        move_resource(*resource, pending_release);
    else
        pending_create.erase(resource->place);
}

void mm_resource_list::mark_changed(mm_resource* resource)
{
    awaiting_upload.insert_sorted_unique(resource);
}

bool mm_resource_list::create_next(mm_file_system& files)
{
    if (pending_create.empty())
        return false;
    mm_resource& resource = *pending_create.front();
    resource.create(files);
    move_resource(resource, live);
    return true;
}

void mm_resource_list::create_pending(mm_file_system& files)
{
    while (create_next(files))
        ;
}

bool mm_resource_list::release_one()
{
    if (pending_release.empty())
        return false;
    pending_release.front()->release();
    pending_release.pop_front();
    return true;
}

void mm_resource_list::upload_changed()
{
    for (mm_resource* resource : awaiting_upload)
        resource->upload();
    awaiting_upload.clear();
}
