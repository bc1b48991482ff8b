#include "server/application/update_thread.h"

#include "foundation/assert.h"
#include "foundation/threads/world_access.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"

void c_application_state_game::update_thread::tick()
{
    // A step that starts late doesn't delay the next ones, or the server's updates would pile up.
    constexpr std::chrono::milliseconds period(frame_ms);
    next_step = std::max(next_step, std::chrono::steady_clock::now() - period) + period;
    {
        const mm_ticket_lock world = application.lock_world();
        application.logic_step();
    }
    std::this_thread::sleep_until(next_step);
}

mm_ticket_lock c_application_state_game::lock_world() const
{
    return mm_ticket_lock(simulation->world_lock);
}

bool c_application_state_game::update_thread_running() const
{
    return update_thread && update_thread->is_running();
}

void c_application_state_game::start_update_thread()
{
    mm_assert(may_use_world());
    flush_deferred_resources();
    share_world(simulation->world_lock);
    update_thread->start();
}

void c_application_state_game::stop_update_thread()
{
    if (update_thread)
        update_thread->stop();
    claim_world();
}

// Stops the thread while the map or the debug views are shown, since both access the world directly.
void c_application_state_game::control_update_thread()
{
    if (game_states->current != simulation)
        return;
    if (!simulation->is_world_ready() || simulation->vehicle_debug_render_mode != 0)
        stop_update_thread();
    else if (use_update_thread && !update_thread_running())
        start_update_thread();
}
