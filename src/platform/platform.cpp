#include "platform/platform.h"

#include "platform/http_task.h"
#include "platform/machine/memory.h"

mm_platform::mm_platform() : http_thread("http")
{
    keep_freed_memory();
}

mm_platform::~mm_platform() = default;

void mm_platform::abandon(std::unique_ptr<mm_http_manager_task> task)
{
    task->cancel();
    std::lock_guard hold(abandoned_lock);
    abandoned.push_back(std::move(task));
}

void mm_platform::delete_abandoned_tasks()
{
    std::lock_guard hold(abandoned_lock);
    for (uint32_t i = abandoned.size(); i-- > 0;)
        if (abandoned[i]->is_unused())
            abandoned.remove_at(i);
}
