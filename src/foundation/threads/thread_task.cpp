#include "foundation/threads/thread_task.h"

#include "foundation/threads/thread.h"

void mm_thread_task::wait()
{
    std::unique_lock hold(mutex);
    done_signal.wait(hold, [this] { return state != e_thread_task_state::queued; });
}

void mm_thread_task::wait_until_unused()
{
    std::unique_lock hold(mutex);
    done_signal.wait(hold, [this] { return !in_queue; });
}

bool mm_thread_task::is_unused()
{
    std::lock_guard hold(mutex);
    return !in_queue;
}

// Does everything under the mutex, because the owner may destroy the task as soon as it is released.
void mm_thread_task::set_state(e_thread_task_state new_state, bool queued_now)
{
    std::lock_guard hold(mutex);
    in_queue = queued_now;
    state = new_state;
    done_signal.wake_all();
}

void mm_thread_task_set_priority::run()
{
    raise_current_thread_priority();
}
