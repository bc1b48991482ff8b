#include "server/application/update_thread.h"

#include "foundation/assert.h"
#include "foundation/threads/world_access.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "platform/role.h"
#include "server/client/session_client.h"

// A step without an update would stand still for a whole period, so it waits for one that is a little late.
void c_application_state_game::update_thread::wait_for_update() const
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(frame_ms);
    const auto is_update_late = [this]
    {
        const mm_ticket_lock world = application.lock_world();
        return application.client->is_update_late();
    };
    while (std::chrono::steady_clock::now() < end && is_update_late())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void c_application_state_game::update_thread::tick()
{
    using std::chrono::steady_clock;
    if (!g_is_server)
        wait_for_update();
    // A step that starts late doesn't delay the next ones, or the server's updates would pile up.
    next_step = std::max(next_step, steady_clock::now() - std::chrono::milliseconds(frame_ms));
    {
        const mm_ticket_lock world = application.lock_world();
        application.logic_step();
        next_step += std::chrono::duration_cast<steady_clock::duration>(application.client->get_step_period());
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
