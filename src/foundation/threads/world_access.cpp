#include "foundation/threads/world_access.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

// While one is set, the other is empty.
static std::atomic<std::thread::id> world_owner;
static std::atomic<const mm_ticket_mutex*> world_lock = nullptr;

void claim_world()
{
    world_owner = std::this_thread::get_id();
    world_lock = nullptr;
}

void share_world(const mm_ticket_mutex& lock)
{
    world_lock = &lock;
    world_owner = std::thread::id();
}

void release_world()
{
    world_owner = std::thread::id();
    world_lock = nullptr;
}

bool may_use_world()
{
    const mm_ticket_mutex* const lock = world_lock;
    const std::thread::id owner = world_owner;
    return owner == std::this_thread::get_id() || (lock ? is_lock_held(*lock) : owner == std::thread::id());
}

static thread_local std::vector<const mm_ticket_mutex*> held_locks;

void note_lock(const mm_ticket_mutex& lock)
{
    held_locks.push_back(&lock);
}

void note_unlock(const mm_ticket_mutex& lock)
{
    std::erase(held_locks, &lock);
}

bool is_lock_held(const mm_ticket_mutex& lock)
{
    return std::ranges::find(held_locks, &lock) != held_locks.end();
}
