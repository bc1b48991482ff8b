// A thread-safe FIFO queue of owned objects.
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/threads/ticket_mutex.h"

template <class T> class locked_queue
{
public:
    void push(std::unique_ptr<T> item)
    {
        const mm_ticket_lock guard(lock);
        items.push_back(std::move(item));
    }

    // Moves the oldest item into `item`. Returns false, leaving `item` unchanged, if the queue is empty.
    [[nodiscard]] bool pop(std::unique_ptr<T>& item)
    {
        std::unique_ptr<T> previous; // deleted without the lock
        const mm_ticket_lock guard(lock);
        if (items.empty())
            return false;
        previous = std::exchange(item, items.pop_front());
        return true;
    }

private:
    mm_ring_queue<std::unique_ptr<T>> items;
    mm_ticket_mutex lock;
};
