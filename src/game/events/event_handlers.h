// The event handlers: what each event from the server does on a client, and on the server itself, whose own peer
// receives the same events.
//
// To add a handler, define its apply_event overload in a topic file and add its row to event_table.cpp.
#pragma once

#include "game/session.h"
#include "network/events/event.h"

class c_pseudo_object;

#define DECLARE_EVENT_HANDLER(id, type) void apply_event(const c_session& session, type& event);
SERVER_TO_CLIENT_EVENTS(DECLARE_EVENT_HANDLER)
#undef DECLARE_EVENT_HANDLER

void apply_game_events(const c_session& session, const c_event_list& events);
