// Bullet's world, extended with driven bodies. Include from source files only.
#pragma once

#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

// The solver leaves contacts as deep as this, in metres.
inline constexpr btScalar tolerated_penetration = 0.05f;

// Moves bodies that have physics_flag_driven to their target during each step, at constant velocity and regardless of
// collisions. Other bodies collide with them as with bodies of their mass.
class mm_physics_world final : public btSoftRigidDynamicsWorld
{
public:
    using btSoftRigidDynamicsWorld::btSoftRigidDynamicsWorld;

    void solveConstraints(btContactSolverInfo& solver_info) override;

protected:
    void saveKinematicState(btScalar interval) override;
    void internalSingleStepSimulation(btScalar substep) override;
    void integrateTransforms(btScalar substep) override;

private:
    struct driven_body
    {
        btRigidBody* body;
        btTransform target;
        btTransform transform; // saved before the current solver pass or integration
        btVector3 linear_velocity;
        btVector3 angular_velocity;

        void restore_velocities() const;
    };

    btAlignedObjectArray<driven_body> driven_bodies; // of the current step
    int substeps_left = 0;
};
