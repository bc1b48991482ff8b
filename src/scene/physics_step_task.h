// One step of the physics world, on the "physics" thread.
#pragma once

#include "foundation/thread_task.h"
#include "scene/scene.h"

class c_scene::update_thread_task final : public mm_thread_task
{
public:
    explicit update_thread_task(mm_physics_scene& stepped) : physics(stepped) {}
    ~update_thread_task() override { wait_until_unused(); }

    void run() override;

    float rate = 180;   // substeps a second; a client always takes 60
    uint32_t ticks = 1; // to simulate, 60 a second

private:
    mm_physics_scene& physics;
};
