// The Bullet objects behind a physics scene. Include from the scene's source files only.
#pragma once

#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionDispatch/btGhostObject.h>

#include "physics/library/capsule_triangle.h"
#include "physics/library/constraint_solver.h"
#include "physics/library/physics_world.h"
#include "physics/physics_scene.h"

// Handles a pair of objects whose bounds touch. Bullet would test every child of a vehicle near an island, since the
// island's bounds are large, so a compound shape without a triangle near it is left out.
void collide_pair(btBroadphasePair& pair, btCollisionDispatcher& dispatcher, const btDispatcherInfo& info);

// Returns whether the ends of a joint are so far apart that it must be released.
bool is_torn(const mm_physics_joint& joint);

// The collision flag of a triangle mesh that pushes bodies to the side that they are on, not to its front.
inline constexpr int32_t physics_flag_two_sided = 8192;

// Declaration order matters: later members use earlier ones.
struct mm_physics_scene::library
{
    library()
    {
        dispatcher.setNearCallback(collide_pair);
        dispatcher.registerCollisionCreateFunc(CAPSULE_SHAPE_PROXYTYPE, TRIANGLE_SHAPE_PROXYTYPE, &capsule_triangle);
        broadphase.getOverlappingPairCache()->setOverlapFilterCallback(&pair_filter);
    }

    btDefaultCollisionConfiguration configuration;
    mm_capsule_triangle_create_func capsule_triangle{
        *configuration.getCollisionAlgorithmCreateFunc(CAPSULE_SHAPE_PROXYTYPE, TRIANGLE_SHAPE_PROXYTYPE)};
    mm_collision_dispatcher dispatcher{&configuration};
    mm_pair_filter pair_filter;
    btGhostPairCallback ghost_pair_callback; // installed when the first ghost is created
    mm_broadphase broadphase;
    mm_constraint_solver solver;
    mm_physics_world world{&dispatcher, &broadphase, &solver, &configuration};
    btSoftBodyWorldInfo world_info;
};
