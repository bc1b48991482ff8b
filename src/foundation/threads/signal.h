// A condition variable, used with its owner's mutex.
#pragma once

#include <condition_variable>
#include <mutex>
#include <utility>

class mm_signal
{
public:
    virtual ~mm_signal() = default;

    // Sleeps, with the mutex released, until `reached` holds.
    template <class condition> void wait(std::unique_lock<std::mutex>& lock, condition reached)
    {
        woken.wait(lock, std::move(reached));
    }
    void wake_all() { woken.notify_all(); }

private:
    std::condition_variable woken;
};
