// The threads that run HTTP requests. Those of one lane run one after the other, in their order, and a lane whose
// server doesn't answer holds up no other one.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

class mm_task_thread;
class mm_thread_task;

class mm_http_threads
{
public:
    mm_http_threads();
    ~mm_http_threads(); // lets the running requests finish and cancels the queued ones

    // Queues a request. The caller keeps it alive until it is done or canceled. Thread-safe.
    void push_task(mm_thread_task* task, uint64_t lane);

    // Returns the lane for the requests of one script, or of all that share it, to one port.
    static uint64_t get_lane(const void* script, uint32_t port)
    {
        return uint64_t{reinterpret_cast<uintptr_t>(script)} << 16 | (port & 0xFFFF); // an address has 48 bits
    }

private:
    struct worker
    {
        uint64_t lane;
        std::unique_ptr<mm_task_thread> thread;
    };

    std::mutex mutex;
    std::vector<worker> workers; // created as needed, and then kept
};
