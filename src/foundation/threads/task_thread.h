// A named worker thread that runs its tasks one at a time, in the order in which they were pushed.
#pragma once

#include <mutex>
#include <span>
#include <thread>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "foundation/threads/signal.h"

class mm_thread_task;

class mm_task_thread
{
public:
    explicit mm_task_thread(const char* thread_name);
    mm_task_thread(const mm_task_thread&) = delete;
    mm_task_thread& operator=(const mm_task_thread&) = delete;

    // Lets the running task finish and cancels the queued ones.
    ~mm_task_thread();

    // Queues a task. The caller keeps it alive until it is done or canceled, and may push it again after that.
    void push_task(mm_thread_task* task);
    // Queues several tasks and wakes the thread once.
    void push_tasks(std::span<mm_thread_task* const> tasks);

    // Waits until all pushed tasks have run. Waiting for each of many tasks would put the caller to sleep and wake it
    // again for each.
    void wait_until_idle();
    bool is_idle(); // has run all pushed tasks

    // For a long task to call from its run: runs the queued tasks that `may_overtake` accepts, in their order.
    void run_waiting_tasks(bool (*may_overtake)(const mm_thread_task&));

private:
    void thread_main();

    mm_string name;
    // Guards queue, is_running and stop_requested. Taken before a task's own mutex, never while a task runs.
    std::mutex mutex;
    mm_signal wake, idle;
    mm_ring_queue<mm_thread_task*> queue;
    bool is_running = false;
    bool stop_requested = false;
    std::thread thread; // declared last, because it uses the other members
};
