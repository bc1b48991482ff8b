#include "platform/p2p/p2p_event.h"

#include <algorithm>

void mm_p2p_event_queue::post(mm_p2p_event event)
{
    if (events.size() == max_size)
    {
        events.erase(events.begin());
    }
    events.push_back(std::move(event));
}

bool mm_p2p_event_queue::take(bool game_server, mm_p2p_event& event)
{
    const auto found = std::find_if(events.begin(), events.end(),
                                    [game_server](const mm_p2p_event& candidate)
                                    { return (candidate.id != e_p2p_event::join_requested) == game_server; });
    if (found == events.end())
    {
        return false;
    }
    event = std::move(*found);
    events.erase(found);
    return true;
}

void mm_p2p_event_queue::remove(e_p2p_event id, uint64_t account)
{
    std::erase_if(events, [=](const mm_p2p_event& event) { return event.id == id && event.account == account; });
}
