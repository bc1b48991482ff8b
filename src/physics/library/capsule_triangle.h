// Finds the contacts of capsules with the triangles of meshes, which most characters on the islands need in each
// substep. Include from source files only.
#pragma once

#include <BulletCollision/CollisionDispatch/btCollisionCreateFunc.h>

// Computes the contact of a capsule whose end is the nearest part. That is exact, and several times faster than
// Bullet's iterative search, which handles the other cases: a capsule beside a wall, lying on the ground, or deep
// inside.
struct mm_capsule_triangle_create_func final : btCollisionAlgorithmCreateFunc
{
    explicit mm_capsule_triangle_create_func(btCollisionAlgorithmCreateFunc& general) : general(general) {}

    btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                   const btCollisionObjectWrapper* capsule,
                                                   const btCollisionObjectWrapper* triangle) override;

private:
    btCollisionAlgorithmCreateFunc& general; // for any two convex shapes
};
