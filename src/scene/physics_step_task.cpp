#include "scene/physics_step_task.h"

#include "physics/physics_scene.h"
#include "platform/role.h"

void c_scene::update_thread_task::run()
{
    physics.step(static_cast<float>(ticks) / 60, 1 / (g_is_server ? rate : 60));
}
