// A thread of its own for as long as an object lives.
#pragma once

#include <mutex>
#include <thread>

#include "foundation/string.h"

// Shown by debuggers and process lists, which cut it to 15 bytes.
void set_current_thread_name(const char* name);

// Priority above the normal one. Without the right to it the thread goes on as it is.
void raise_current_thread_priority();

// Subclasses do their work in tick, which is called again and again until the object is stopped. The owner starts the
// object when it is whole, and stops it before any part of it is destroyed.
class mm_thread_object
{
public:
    void start(); // not while it runs
    void stop();  // from another thread: returns after on_end; does nothing when it doesn't run
    bool is_running() const { return running; }

protected:
    explicit mm_thread_object(const char* thread_name) : name(thread_name) {}
    mm_thread_object(const mm_thread_object&) = delete;
    mm_thread_object& operator=(const mm_thread_object&) = delete;
    ~mm_thread_object() = default;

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
