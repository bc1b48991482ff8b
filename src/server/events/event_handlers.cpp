#include "server/events/event_handlers.h"

#include <bitset>

#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/object_events.h"
#include "network/events/tile_events.h"
#include "network/events/vehicle_events.h"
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

} // namespace

void apply_game_events(const c_session& session, const c_event_list& events)
{
    static std::bitset<std::size(rows) + 1> reported;
    const uint32_t count = events.size();
    for (uint32_t i = 0; i < count; ++i)
    {
        const auto id = static_cast<uint32_t>(events[i]->type_id);
        if (id == 0 || id > std::size(rows))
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
