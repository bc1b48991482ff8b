// One step of the physics world, on the "physics" thread.
#pragma once

#include "foundation/threads/thread_task.h"
#include "scene/scene.h"

class c_scene::update_thread_task final : public mm_thread_task
{
public:
    explicit update_thread_task(mm_physics_scene& stepped) : physics(stepped) {}
    ~update_thread_task() override { wait_until_unused(); }

    void run() override;

    // Set before the task is queued. The task reads no globals, because the process's role can change during a step.
    float rate = 180;   // substeps per second
    uint32_t ticks = 1; // ticks to simulate, at 60 per second
    bool records_contacts = false;

private:
    mm_physics_scene& physics;
};
