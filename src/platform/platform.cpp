#include "platform/platform.h"

#include "platform/http_task.h"
#include "platform/machine/memory.h"
#include "platform/player_audio_stream.h"

mm_platform::mm_platform()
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

mm_shared_ptr<mm_player_audio_stream> mm_platform::create_audio_stream()
{
    for (uint32_t i = audio_streams.size(); i-- > 0;)
        if (audio_streams[i].owner_count() == 1)
            audio_streams.remove_at(i);
    return audio_streams.push_back(mm_shared_ptr(new mm_player_audio_stream));
}
