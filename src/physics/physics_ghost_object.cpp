#include "physics/physics_ghost_object.h"

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletCollision/CollisionShapes/btConvexShape.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

#include "physics/library/conversion.h"

mm_physics_ghost_object::mm_physics_ghost_object(std::unique_ptr<btConvexShape> shape)
    : mm_physics_scene_object({}, 0, 0, 0), shape(std::move(shape)), ghost(std::make_unique<btPairCachingGhostObject>())
{
    ghost->setCollisionShape(this->shape.get());
    ghost->setUserPointer(static_cast<mm_physics_scene_object*>(this));
}

mm_physics_ghost_object::~mm_physics_ghost_object() = default;

btCollisionObject* mm_physics_ghost_object::collision_object() const
{
    return is_removed ? nullptr : ghost.get();
}

bool mm_physics_ghost_object::get_first_contact_object(mm_physics_scene_object*& object) const
{
    for (const mm_physics_ghost_contact& contact : contacts)
    {
        if (contact.other)
        {
            object = contact.other;
            return true;
        }
    }
    return false;
}

bool mm_physics_ghost_object::update_contacts(btSoftRigidDynamicsWorld& world)
{
    contacts.clear();
    btManifoldArray manifolds;
    const btBroadphasePairArray& pairs = ghost->getOverlappingPairCache()->getOverlappingPairArray();
    for (int i = 0; i < pairs.size(); ++i)
    {
        const btBroadphasePair* pair = world.getPairCache()->findPair(pairs[i].m_pProxy0, pairs[i].m_pProxy1);
        if (pair && pair->m_algorithm)
            pair->m_algorithm->getAllContactManifolds(manifolds);
    }
    for (int i = 0; i < manifolds.size(); ++i)
    {
        const btPersistentManifold& manifold = *manifolds[i];
        const bool is_first = manifold.getBody0() == ghost.get();
        if (!is_first && manifold.getBody1() != ghost.get())
            continue;
        const btCollisionObject* other = is_first ? manifold.getBody1() : manifold.getBody0();
        for (int j = 0; j < manifold.getNumContacts(); ++j)
        {
            const btManifoldPoint& point = manifold.getContactPoint(j);
            contacts.push_back({to_vec3d(is_first ? point.m_positionWorldOnB : point.m_positionWorldOnA),
                                to_vec3(is_first ? point.m_normalWorldOnB : -point.m_normalWorldOnB),
                                static_cast<mm_physics_scene_object*>(other->getUserPointer())});
        }
    }
    return !contacts.empty();
}
