// A sensor volume: it has no contact response, and lists its contacts after each step.
#pragma once

#include "physics/physics_scene_object.h"

class btPairCachingGhostObject;

struct mm_physics_ghost_contact
{
    mm_vec3d point;                           // on the other object's surface
    mm_vec3 normal;                           // from the other object towards the ghost
    mm_physics_scene_object* other = nullptr; // null if the other Bullet object has no physics object
};

struct mm_physics_ghost_object final : mm_physics_scene_object
{
    explicit mm_physics_ghost_object(std::unique_ptr<btConvexShape> shape);
    ~mm_physics_ghost_object() override;

    bool get_first_contact_object(mm_physics_scene_object*& object) const;

    // Used by mm_physics_scene only.
    btCollisionObject* collision_object() const override;
    bool update_contacts(btSoftRigidDynamicsWorld& world);

    std::unique_ptr<btConvexShape> shape;
    std::unique_ptr<btPairCachingGhostObject> ghost;
    mm_ring_queue<mm_physics_ghost_contact> contacts;
};
