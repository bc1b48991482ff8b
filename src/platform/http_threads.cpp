#include "platform/http_threads.h"

#include <algorithm>

#include "foundation/threads/task_thread.h"

mm_http_threads::mm_http_threads() = default;
mm_http_threads::~mm_http_threads() = default;

void mm_http_threads::push_task(mm_thread_task* task, uint64_t lane)
{
    constexpr size_t max_threads = 64; // more lanes share them
    std::lock_guard hold(mutex);
    const auto is_busy_with_lane = [&](const worker& worker)
    { return worker.lane == lane && !worker.thread->is_idle(); };
    auto chosen = std::ranges::find_if(workers, is_busy_with_lane);
    if (chosen == workers.end())
        chosen = std::ranges::find_if(workers, [](const worker& worker) { return worker.thread->is_idle(); });
    if (chosen == workers.end() && workers.size() < max_threads)
        chosen = workers.insert(workers.end(), {lane, std::make_unique<mm_task_thread>("http")});
    if (chosen == workers.end())
        chosen = workers.begin() + static_cast<ptrdiff_t>(lane % max_threads);
    else
        chosen->lane = lane;
    chosen->thread->push_task(task);
}
