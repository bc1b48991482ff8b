// The handlers of game-to-logic events.
//
// To add a handler, define its apply_event overload in a topic file and add its row to game_to_logic_table.cpp.
#pragma once

#include "game/session.h"
#include "scene/events/game_to_logic_events.h"

#define DECLARE_EVENT_HANDLER(id, type) void apply_event(const c_session& session, const type& event);
GAME_TO_LOGIC_EVENTS(DECLARE_EVENT_HANDLER)
#undef DECLARE_EVENT_HANDLER
