#include "server/events/event_handlers.h"

#include <bitset>

#include "network/events/wildlife_events.h"

namespace
{

using event_function = void (*)(const c_session& session, c_server_to_client_event& event);

template <class event> constexpr event_function find_handler()
{
    if constexpr (requires(const c_session& session, event& applied) { apply_event(session, applied); })
        return [](const c_session& session, c_server_to_client_event& applied)
        { apply_event(session, static_cast<event&>(applied)); };
    else
        return nullptr;
}

struct event_row
{
    int32_t id;
    event_function apply; // none: the part of the world that it concerns isn't there yet
};

#define EVENT_ROW(id, type) {id, find_handler<type>()},
constexpr event_row rows[] = {SERVER_TO_CLIENT_EVENTS(EVENT_ROW)};
#undef EVENT_ROW

constexpr bool is_complete()
{
    for (uint32_t i = 0; i < std::size(rows); ++i)
        if (rows[i].id != static_cast<int32_t>(i + 1))
            return false;
    return true;
}
static_assert(is_complete(), "found by its id");

// Received, and of no use to the game itself.
constexpr bool is_ignored(uint32_t id)
{
    return id == network_record_id<c_server_to_client_event_voice_message> ||
           id == network_record_id<c_server_to_client_event_player_disconnected> ||
           id == network_record_id<c_server_to_client_event_set_camera_position> ||
           id == network_record_id<c_server_to_client_event_set_weather_gust_offset> ||
           id == network_record_id<c_server_to_client_event_place_bomb>;
}

} // namespace

void apply_game_events(const c_session& session, const c_event_list& events)
{
    static std::bitset<std::size(rows) + 1> reported;
    const uint32_t count = events.size();
    for (uint32_t i = 0; i < count; ++i)
    {
        const auto id = static_cast<uint32_t>(events[i]->type_id);
        if (id == 0 || id > std::size(rows) || is_ignored(id))
            continue;
        if (const event_function apply = rows[id - 1].apply)
            apply(session, *events[i]);
        else if (!reported[id])
        {
            reported.set(id);
            std::fprintf(stderr, "This version doesn't know yet what to do with: %s\n", get_event_name(id));
        }
    }
}
