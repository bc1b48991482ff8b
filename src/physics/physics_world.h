// The library's world with driven bodies. Source files only.
#pragma once

#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

/// Moves bodies with the collision flag physics_flag_driven to their target in the course of each step call, at
/// constant velocity and whatever they hit. Others feel them as bodies of their mass.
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
        btTransform transform; // before the solver or the integration that is going on
        btVector3 linear_velocity;
        btVector3 angular_velocity;

        void restore_velocities() const;
    };

    btAlignedObjectArray<driven_body> driven_bodies; // of the running step call
    int substeps_left = 0;
};
