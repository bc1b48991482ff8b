#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"

#define LOGIC_EVENT_ID(id, type) , id
#define LOGIC_EVENT_NAME(id, type) , #type

int32_t c_event_logic_to_game::get_type() const
{
    static constexpr int32_t types[] = {0 LOGIC_TO_GAME_EVENTS(LOGIC_EVENT_ID)};
    return types[payload.index()];
}

int32_t c_event_game_to_logic::get_type() const
{
    static constexpr int32_t types[] = {0 GAME_TO_LOGIC_EVENTS(LOGIC_EVENT_ID)};
    return types[payload.index()];
}

const char* c_event_game_to_logic::get_name() const
{
    static constexpr const char* names[] = {"nothing" GAME_TO_LOGIC_EVENTS(LOGIC_EVENT_NAME)};
    return names[payload.index()];
}
