#include "game_states/game_state.h"

void c_game_state::dispatch_ui_actions(const c_game_state_context& context, mm_ring_queue<uint32_t>& actions)
{
    for (const uint32_t action : mm_ring_queue<uint32_t>(std::move(actions)))
        handle_ui_action(context, action);
}
