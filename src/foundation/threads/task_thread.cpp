#include "foundation/threads/task_thread.h"

#include "foundation/assert.h"
#include "foundation/threads/thread.h"
#include "foundation/threads/thread_task.h"

mm_task_thread::mm_task_thread(const char* thread_name) : name(thread_name), thread(&mm_task_thread::thread_main, this)
{
}

mm_task_thread::~mm_task_thread()
{
    {
        std::lock_guard hold(mutex);
        stop_requested = true;
        wake.wake_all();
    }
    thread.join();
    for (mm_thread_task* task : queue)
        task->set_state(e_thread_task_state::cancelled, false);
}

void mm_task_thread::push_task(mm_thread_task* task)
{
    push_tasks({&task, 1});
}

void mm_task_thread::push_tasks(std::span<mm_thread_task* const> tasks)
{
    if (tasks.empty())
        return;
    {
        std::lock_guard hold(mutex);
        for (mm_thread_task* const task : tasks)
        {
            mm_assert(task->is_unused());
            task->set_state(e_thread_task_state::queued, true);
            queue.push_back(task);
        }
    }
    wake.wake_all(); // after the mutex is free, or the thread would wake only to wait for it
}

void mm_task_thread::wait_until_idle()
{
    std::unique_lock hold(mutex);
    idle.wait(hold, [this] { return queue.empty() && !is_running; });
}

bool mm_task_thread::is_idle()
{
    std::lock_guard hold(mutex);
    return queue.empty() && !is_running;
}

void mm_task_thread::run_waiting_tasks(bool (*may_overtake)(const mm_thread_task&))
{
    mm_ring_queue<mm_thread_task*> taken;
    {
        std::lock_guard hold(mutex);
        for (uint32_t i = queue.size(); i-- > 0;)
        {
            if (may_overtake(*queue[i]))
                taken.push_front(queue.take_at(i));
        }
    }
    for (mm_thread_task* task : taken)
    {
        task->run();
        task->set_state(e_thread_task_state::done, false);
    }
}

void mm_task_thread::thread_main()
{
    set_current_thread_name(name.c_str());
    for (;;)
    {
        mm_thread_task* task;
        {
            std::unique_lock hold(mutex);
            is_running = false;
            if (queue.empty())
                idle.wake_all();
            wake.wait(hold, [this] { return stop_requested || !queue.empty(); });
            if (stop_requested)
                return;
            task = queue.pop_front();
            is_running = true;
        }
        task->run();
        task->set_state(e_thread_task_state::done, false);
    }
}
