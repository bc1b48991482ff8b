// One piece of work for a task thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "foundation/threads/signal.h"

enum class e_thread_task_state : int32_t
{
    queued,
    done,
    cancelled
};

// A task is owned by its creator. Each concrete class calls wait_until_unused first in its destructor, so that the
// worker never runs a partly destroyed task.
class mm_thread_task
{
public:
    mm_thread_task() = default;
    mm_thread_task(const mm_thread_task&) = delete;
    mm_thread_task& operator=(const mm_thread_task&) = delete;
    virtual ~mm_thread_task() { wait_until_unused(); }

    virtual void run() {} // on the worker

    // Queued is also the state of a task that was never pushed. May be read from any thread.
    e_thread_task_state get_state() const { return state; }

    // Waits until the task is done or canceled. Blocks forever if the task is never pushed.
    void wait();

    // Waits until no task thread holds the task. Returns immediately if it was never pushed.
    void wait_until_unused();
    bool is_unused();

private:
    friend class mm_task_thread;
    void set_state(e_thread_task_state new_state, bool queued_now);

    std::mutex mutex; // guards in_queue and done_signal
    mm_signal done_signal;
    std::atomic<e_thread_task_state> state = e_thread_task_state::queued;
    bool in_queue = false;
};

// Raises the priority of the worker that runs it.
class mm_thread_task_set_priority final : public mm_thread_task
{
public:
    ~mm_thread_task_set_priority() override { wait_until_unused(); }
    void run() override;
};
