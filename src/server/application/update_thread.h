// The "update" thread: runs the logic steps while the world is shown, so that they don't wait for frames.
#pragma once

#include <chrono>

#include "foundation/threads/thread.h"
#include "server/application/application_state_game.h"

class c_application_state_game::update_thread final : public mm_thread_object
{
public:
    explicit update_thread(c_application_state_game& owner) : mm_thread_object("update"), application(owner) {}
    ~update_thread() { stop(); }

private:
    void tick() override;
    void wait_for_update() const;

    c_application_state_game& application;
    std::chrono::steady_clock::time_point next_step;
};
