#include "game/sync/shared_clock.h"

#include "network/events/environment_events.h"
#include "network/network_api.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"

void queue_time_and_date(c_event_list& events, const c_world_clock& clock)
{
    const c_clock_time time = clock.get_whole_minute();
    send_record<c_server_to_client_event_set_time_of_day>(events, time.minutes, time.hours);
    send_record<c_server_to_client_event_set_game_date>(
        events, static_cast<uint32_t>(time.day), static_cast<uint32_t>(time.month), static_cast<uint32_t>(time.year));
}

void keep_clocks_in_step(mm_network_api& network, const c_world_clock& clock)
{
    if (get_game_mode_settings().override_time || !clock.is_at_whole_minute())
        return;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        c_event_list* const events = peer->is_loopback ? nullptr : peer->get_events();
        if (!events)
            continue;
        // Insert at the front: time events already in this update are newer and haven't reached the server's clock yet.
        c_event_list time;
        queue_time_and_date(time, clock);
        while (!time.empty())
            events->push_front(time.pop_front());
    }
}
