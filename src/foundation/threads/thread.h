// Thread utilities, and a base class for objects that run their own thread.
#pragma once

#include <mutex>
#include <thread>

#include "foundation/string.h"

// Shown by debuggers and process lists, which cut it to 15 bytes.
void set_current_thread_name(const char* name);

// Raises the thread's priority above normal. Does nothing without the required privilege.
void raise_current_thread_priority();

// Calls tick repeatedly on its own thread until it is stopped. Start it after it is fully constructed, and stop it
// before destruction begins.
class mm_thread_object
{
public:
    void start(); // must not be running
    void stop();  // call from another thread; waits for on_end; does nothing if not running
    bool is_running() const { return running; }
    bool is_current_thread() const; // whether the caller runs on this object's thread

protected:
    explicit mm_thread_object(const char* thread_name) : name(thread_name) {}
    mm_thread_object(const mm_thread_object&) = delete;
    mm_thread_object& operator=(const mm_thread_object&) = delete;
    ~mm_thread_object();

    // All three run on the new thread.
    virtual void on_start() {}
    virtual void tick(); // sleeps 1 ms
    virtual void on_end() {}

private:
    void thread_main();

    mm_string name;
    std::thread thread;
    bool running = false;
    std::mutex mutex; // guards stop_requested
    bool stop_requested = false;
};
