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
    std::lock_guard hold(mutex);
    mm_assert(task->is_unused());
    task->set_state(e_thread_task_state::queued, true);
    queue.push_back(task);
    wake.wake_all();
}

void mm_task_thread::thread_main()
{
    set_current_thread_name(name.c_str());
    for (;;)
    {
        mm_thread_task* task;
        {
            std::unique_lock hold(mutex);
            wake.wait(hold, [this] { return stop_requested || !queue.empty(); });
            if (stop_requested)
                return;
            task = queue.pop_front();
        }
        task->run();
        task->set_state(e_thread_task_state::done, false);
    }
}
