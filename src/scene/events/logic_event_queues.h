// The two queues between the simulation, which nobody else may touch, and its presentation. Post with post_event of
// logic_to_game_events.h and game_to_logic_events.h.
#pragma once

#include "foundation/threads/locked_queue.h"

struct c_event_game_to_logic;
struct c_event_logic_to_game;

using c_logic_to_game_queue = locked_queue<c_event_logic_to_game>;
using c_game_to_logic_queue = locked_queue<c_event_game_to_logic>;
