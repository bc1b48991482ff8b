// HTTP GET requests to localhost, which scripts use to communicate with other programs.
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

    // Once the result isn't http_unfinished, the task no longer changes and the response may be read. A task that its
    // thread canceled stays unfinished.
    e_http_result get_result() const;

    void run() override { result = http_completed; }

    mm_string host;
    mm_string path; // the request's target with its query, sent unchanged
    uint32_t port = 80;
    uint32_t timeout_ms = 10000; // for the whole request
    mm_string response;          // the body, whatever the status; the error's text when the request failed

protected:
    e_http_result result = http_unfinished;
};

// The destructor waits for the worker to release the task. To avoid waiting, pass it to mm_platform::abandon.
class mm_http_manager_task final : public mm_http_manager_task_base
{
public:
    static constexpr uint32_t max_response_size = 4 << 20; // every script that receives it needs a copy

    ~mm_http_manager_task() override;

    void cancel() { is_cancelled = true; } // thread-safe; the worker aborts or skips the request
    void run() override;

private:
    void fail(const char* error);

    std::atomic<bool> is_cancelled = false;
};
