// The thread "update": it takes the logic's steps while the world is shown, so that they don't wait for frames.
#pragma once

#include "foundation/threads/thread.h"
#include "server/application/application_state_game.h"

class c_application_state_game::update_thread final : public mm_thread_object
{
public:
    explicit update_thread(const c_session& served) : mm_thread_object("update"), session(served) {}
    ~update_thread() { stop(); }

private:
    void tick() override;

    const c_session session;
};
