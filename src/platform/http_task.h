// HTTP GET requests to programs on the same machine, which is how scripts talk to the world outside.
#pragma once

#include "foundation/string.h"
#include "foundation/threads/thread_task.h"

enum e_http_result : uint32_t
{
    http_unfinished,
    http_completed,
    http_failed
};

// Completes at once, with an empty response.
class mm_http_manager_task_base : public mm_thread_task
{
public:
    ~mm_http_manager_task_base() override { wait_until_unused(); }

    void set_request(const mm_string& to_host, const mm_string& target, uint32_t timeout, uint32_t to_port);

    // Once it isn't http_unfinished any more, nothing about the task changes, and the response may be read. A task that
    // its thread cancelled stays unfinished for good.
    e_http_result get_result() const;

    void run() override { result = http_completed; }

    mm_string host;
    mm_string path; // the request's target with its query, sent unchanged
    uint32_t port = 80;
    uint32_t timeout_ms = 10000; // for all of the request
    mm_string response;          // the body, whatever the status; the error's text when the request failed

protected:
    e_http_result result = http_unfinished;
};

// Whoever deletes a task waits for the worker to let go of it. Who can't wait gives it to mm_platform::abandon.
class mm_http_manager_task final : public mm_http_manager_task_base
{
public:
    static constexpr uint32_t max_response_size = 64 << 20;

    ~mm_http_manager_task() override;

    void cancel() { is_cancelled = true; } // from any thread: the worker soon ends the request, or skips it
    void run() override;

private:
    void fail(const char* error);

    std::atomic<bool> is_cancelled = false;
};
