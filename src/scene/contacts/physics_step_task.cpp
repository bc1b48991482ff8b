#include "scene/contacts/physics_step_task.h"

#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "scene/contacts/contact_log.h"

#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

void c_scene::update_thread_task::run()
{
    physics.step(static_cast<float>(ticks) / ticks_per_second, 1 / rate);
}

void c_scene::on_physics_substep(btDynamicsWorld* world, double time_step)
{
    const c_scene& scene = *static_cast<c_scene*>(world->getWorldUserInfo());
    if (scene.physics_task->records_contacts)
        scene.contacts->record(*world);
}
