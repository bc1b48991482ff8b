// The rewards for collecting loot. The server draws them, and every peer applies them to its own game data.
#pragma once

#include "network/events/interface_events.h"

class c_vehicle_component_definition_library;
struct c_game_data;

// The values of c_granted_reward::kind.
enum e_reward_kind : int32_t
{
    reward_component = 0,
    reward_currency = 1,
    reward_research_points = 2
};

// Adds money and, unless all components are unlocked, research points. Amounts of the same kind are merged.
void add_random_loot_reward(mm_ring_queue<c_granted_reward>& rewards);

// A component that is already unlocked pays money instead. Unknown components and kinds change nothing.
void apply_reward(c_game_data& game_data, const c_granted_reward& reward,
                  c_vehicle_component_definition_library& definitions);
