#include "scene/physics_step_task.h"

#include "physics/physics_scene.h"
#include "platform/role.h"
#include "scene/contact_log.h"

#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

void c_scene::update_thread_task::run()
{
    physics.step(static_cast<float>(ticks) / 60, 1 / (g_is_server ? rate : 60));
}

void c_scene::on_physics_substep(btDynamicsWorld* world, double time_step)
{
    if (g_is_server)
        static_cast<c_scene*>(world->getWorldUserInfo())->contacts->record(*world);
}
