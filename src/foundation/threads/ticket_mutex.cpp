#include "foundation/threads/ticket_mutex.h"

#include "foundation/assert.h"
#include "foundation/threads/world_access.h"

void mm_ticket_mutex::lock()
{
    std::unique_lock hold(mutex);
    mm_assert(owner != std::this_thread::get_id());
    const uint32_t my_ticket = next_ticket++;
    condition.wait(hold, [&] { return my_ticket == now_serving; });
    owner = std::this_thread::get_id();
#ifdef MM_ASSERTS
    note_lock(*this);
#endif
}

// Notifies under the mutex, because the next owner may destroy the lock as soon as it acquires it.
void mm_ticket_mutex::unlock()
{
    std::lock_guard hold(mutex);
    mm_assert(owner == std::this_thread::get_id());
#ifdef MM_ASSERTS
    note_unlock(*this);
#endif
    owner = {};
    ++now_serving;
    condition.notify_all();
}

void mm_ticket_lock::acquire(mm_ticket_mutex& m)
{
    mm_assert(!held);
    m.lock();
    held = &m;
}

void mm_ticket_lock::release()
{
    if (!held)
        return;
    held->unlock();
    held = nullptr;
}
