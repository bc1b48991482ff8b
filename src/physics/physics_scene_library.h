// The library objects behind a physics scene. Source files of the scene only.
#pragma once

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>

#include "physics/physics_scene.h"
#include "physics/physics_world.h"

/// Later members use earlier ones.
struct mm_physics_scene::library
{
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btGhostPairCallback ghost_pair_callback; // in use from the first ghost on
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    mm_physics_world world{&dispatcher, &broadphase, &solver, &configuration};
    btSoftBodyWorldInfo world_info;
};
