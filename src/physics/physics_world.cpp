#include "physics/physics_world.h"

#include <BulletCollision/CollisionShapes/btConcaveShape.h>
#include <LinearMath/btTransformUtil.h>

#include "physics/conversion.h"
#include "physics/physics_scene_library.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"

static bool has_triangle_near(const btCollisionObject& mesh, const btCollisionObject& compound)
{
    struct finder final : btTriangleCallback
    {
        void processTriangle(btVector3*, int, int) override { has_found = true; }
        bool has_found = false;
    } found;
    btVector3 min, max;
    compound.getCollisionShape()->getAabb(mesh.getWorldTransform().inverseTimes(compound.getWorldTransform()), min,
                                          max);
    const btScalar reach = mesh.getCollisionShape()->getMargin() + gContactBreakingThreshold;
    const btVector3 margin(reach, reach, reach);
    static_cast<const btConcaveShape*>(mesh.getCollisionShape())
        ->processAllTriangles(&found, min - margin, max + margin);
    return found.has_found;
}

static bool is_driven_character(const btCollisionObject& object)
{
    if (!(object.getCollisionFlags() & physics_flag_driven))
        return false;
    const auto* const owner = static_cast<const mm_physics_scene_object*>(object.getUserPointer())->owner;
    return owner && owner->kind == e_physics_user::character;
}

// A driven character doesn't yield. Inside a vehicle, for instance after a teleport, it would fling the vehicle away,
// and one that is driven relative to the vehicle would push it on for ever.
static void limit_penetration(const btBroadphasePair& pair)
{
    constexpr btScalar max_depth = 0.1;

    btManifoldArray manifolds;
    if (pair.m_algorithm)
        pair.m_algorithm->getAllContactManifolds(manifolds);
    for (int i = 0; i < manifolds.size(); ++i)
    {
        for (int j = manifolds[i]->getNumContacts() - 1; j >= 0; --j)
        {
            btManifoldPoint& point = manifolds[i]->getContactPoint(j);
            if (point.getDistance() < -max_depth)
                manifolds[i]->removeContactPoint(j);
            else
                point.setDistance(btMax(point.getDistance(), -tolerated_penetration));
        }
    }
}

void collide_pair(btBroadphasePair& pair, btCollisionDispatcher& dispatcher, const btDispatcherInfo& info)
{
    const auto& a = *static_cast<btCollisionObject*>(pair.m_pProxy0->m_clientObject);
    const auto& b = *static_cast<btCollisionObject*>(pair.m_pProxy1->m_clientObject);
    const auto is_out_of_reach = [](const btCollisionObject& mesh, const btCollisionObject& compound)
    {
        return mesh.getCollisionShape()->isConcave() && compound.getCollisionShape()->isCompound() &&
               !has_triangle_near(mesh, compound);
    };
    if (!is_out_of_reach(a, b) && !is_out_of_reach(b, a))
    {
        btCollisionDispatcher::defaultNearCallback(pair, dispatcher, info);
        if (is_driven_character(a) || is_driven_character(b))
            limit_penetration(pair);
        return;
    }
    if (!pair.m_algorithm)
        return;
    pair.m_algorithm->~btCollisionAlgorithm(); // drops the contacts
    dispatcher.freeCollisionAlgorithm(pair.m_algorithm);
    pair.m_algorithm = nullptr;
}

void mm_physics_world::driven_body::restore_velocities() const
{
    body->setLinearVelocity(linear_velocity);
    body->setAngularVelocity(angular_velocity);
}

// Bullet calls this once per step, with the whole interval, if there is at least one substep.
void mm_physics_world::saveKinematicState(btScalar interval)
{
    btSoftRigidDynamicsWorld::saveKinematicState(interval);
    substeps_left = m_fixedTimeStep > 0 ? static_cast<int>(interval / m_fixedTimeStep + 0.5) : 1;
    driven_bodies.resizeNoInitialize(0);
    for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i)
    {
        btRigidBody* body = m_nonStaticRigidBodies[i];
        if (!(body->getCollisionFlags() & physics_flag_driven) || body->isStaticObject())
            continue;
        driven_body driven = {body, body->getWorldTransform(), body->getWorldTransform(), {0, 0, 0}, {0, 0, 0}};
        if (body->getActivationState() != ISLAND_SLEEPING)
        {
            driven.target =
                to_bt_transform(static_cast<mm_physics_scene_object*>(body->getUserPointer())->driven_target);
            btTransformUtil::calculateVelocity(driven.transform, driven.target, interval, driven.linear_velocity,
                                               driven.angular_velocity);
        }
        driven.restore_velocities();
        driven_bodies.push_back(driven);
    }
}

void mm_physics_world::internalSingleStepSimulation(btScalar substep)
{
    btSoftRigidDynamicsWorld::internalSingleStepSimulation(substep);
    for (int i = 0; i < driven_bodies.size(); ++i)
        driven_bodies[i].restore_velocities(); // ropes apply their forces after the solver
}

void mm_physics_world::solveConstraints(btContactSolverInfo& solver_info)
{
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        driven_body& driven = driven_bodies[i];
        driven.body->clearForces();
        driven.restore_velocities();
        driven.transform = driven.body->getWorldTransform();
    }
    btSoftRigidDynamicsWorld::solveConstraints(solver_info);
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        driven_bodies[i].restore_velocities();
        driven_bodies[i].body->setWorldTransform(driven_bodies[i].transform); // the solver may push bodies apart
    }
}

void mm_physics_world::integrateTransforms(btScalar substep)
{
    // Bullet's integration would stop a body with continuous collision detection in front of an obstacle.
    btSoftRigidDynamicsWorld::integrateTransforms(substep);
    --substeps_left;
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        const driven_body& driven = driven_bodies[i];
        btTransform next = driven.target;
        if (substeps_left > 0)
            btTransformUtil::integrateTransform(driven.transform, driven.linear_velocity, driven.angular_velocity,
                                                substep, next);
        driven.body->setCenterOfMassTransform(next);
    }
}
