// The parts of the character events that concern animals and creatures.
#pragma once

#include "game/session.h"

struct c_server_to_client_event_damage_character;

// Does nothing unless the event names a live animal or creature.
void damage_wildlife(const c_session& session, const c_server_to_client_event_damage_character& event);
