#include "foundation/threads/thread.h"

#include <pthread.h>
#include <sys/resource.h>

#include <chrono>

#include "foundation/assert.h"

void set_current_thread_name(const char* name)
{
    pthread_setname_np(pthread_self(), mm_string(std::string_view(name).substr(0, 15)).c_str());
}

void raise_current_thread_priority()
{
    // On Linux each thread has a nice value of its own, and 0 names the calling one.
    static constexpr int above_normal = -5;
    setpriority(PRIO_PROCESS, 0, above_normal);
}

static thread_local const mm_thread_object* current_thread_object = nullptr;

mm_thread_object::~mm_thread_object()
{
    mm_assert(!running);
}

bool mm_thread_object::is_current_thread() const
{
    return current_thread_object == this;
}

void mm_thread_object::start()
{
    mm_assert(!running);
    stop_requested = false;
    thread = std::thread(&mm_thread_object::thread_main, this);
    running = true;
}

void mm_thread_object::stop()
{
    mm_assert(!is_current_thread());
    if (!running)
        return;
    {
        std::lock_guard hold(mutex);
        stop_requested = true;
    }
    thread.join();
    running = false;
}

void mm_thread_object::tick()
{
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void mm_thread_object::thread_main()
{
    const auto must_stop = [this]
    {
        std::lock_guard hold(mutex);
        return stop_requested;
    };
    current_thread_object = this;
    set_current_thread_name(name.c_str());
    on_start();
    while (!must_stop())
        tick();
    on_end();
}
