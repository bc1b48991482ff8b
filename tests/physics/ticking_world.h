// A physics world that is ticked like the server's: apply commands, step on the "physics" thread, read back.
#pragma once

#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "support/values.h"

class ticking_world
{
public:
    explicit ticking_world(float rate = 180, mm_physics_scene::substep_callback on_substep = nullptr)
    {
        task.physics = &physics;
        task.rate = rate;
        physics.init(this, on_substep);
    }

    void tick(int count = 1)
    {
        for (int i = 0; i < count; ++i)
        {
            begin_tick();
            end_tick();
        }
    }

    void begin_tick()
    {
        physics.apply_commands();
        physics.begin_step(task);
        thread.push_task(&task);
    }

    void end_tick()
    {
        physics.join_step();
        physics.sync_from_world();
    }

    mm_physics_scene physics;

private:
    struct step_task final : mm_thread_task
    {
        ~step_task() override { wait_until_unused(); }
        void run() override { physics->step(1 / 60.0f, 1 / rate); }

        mm_physics_scene* physics = nullptr;
        float rate = 180;
    };

    step_task task;
    mm_task_thread thread{"physics"};
};

inline const mm_vec3d& position_of(const mm_physics_scene_object* object)
{
    return object->transform.columns[3].xyz;
}
