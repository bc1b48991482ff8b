// A fair mutex: threads acquire it in arrival order. It is not recursive.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

class mm_ticket_mutex
{
public:
    void lock();
    void unlock();

private:
    std::mutex mutex; // guards only the counters
    std::condition_variable condition;
    uint32_t now_serving = 0;
    uint32_t next_ticket = 0;
    std::thread::id owner;
};

// Holds a lock to the end of its scope.
class mm_ticket_lock
{
public:
    mm_ticket_lock() = default;
    explicit mm_ticket_lock(mm_ticket_mutex& m) { acquire(m); }
    mm_ticket_lock(const mm_ticket_lock&) = delete;
    mm_ticket_lock& operator=(const mm_ticket_lock&) = delete;
    ~mm_ticket_lock() { release(); }

    void acquire(mm_ticket_mutex& m); // the guard must not hold a lock yet
    void release();                   // does nothing when the guard holds none

private:
    mm_ticket_mutex* held = nullptr;
};

inline void ticket_lock_acquire(mm_ticket_lock& guard, mm_ticket_mutex& m)
{
    guard.acquire(m);
}

inline void ticket_lock_release(mm_ticket_lock& guard)
{
    guard.release();
}
