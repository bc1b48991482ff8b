#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>

#include "physics/collision_groups.h"
#include "physics/conversion.h"
#include "physics/physics_scene_library.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"

namespace
{

mm_physics_scene_object* object_of(const btCollisionObject* library_object)
{
    return static_cast<mm_physics_scene_object*>(library_object->getUserPointer());
}

template <class callback> void set_filter(callback& result, int32_t group, int32_t mask)
{
    result.m_collisionFilterGroup = group;
    result.m_collisionFilterMask = mask;
    result.m_flags |= btTriangleRaycastCallback::kF_FilterBackfaces;
}

// Skips ghosts, objects without contact response and those of one owner, before testing their shapes.
struct mm_solid_raycast_callback final : btCollisionWorld::AllHitsRayResultCallback
{
    using AllHitsRayResultCallback::AllHitsRayResultCallback;

    bool needsCollision(btBroadphaseProxy* proxy) const override
    {
        const auto* const candidate = static_cast<const btCollisionObject*>(proxy->m_clientObject);
        const mm_physics_scene_object* const object = object_of(candidate);
        return AllHitsRayResultCallback::needsCollision(proxy) && candidate->hasContactResponse() &&
               candidate->getInternalType() != btCollisionObject::CO_GHOST_OBJECT &&
               !(object && skipped_owner && object->owner == skipped_owner);
    }

    const c_physics_user_record* skipped_owner = nullptr;
};

bool cast_all(btSoftRigidDynamicsWorld& world, const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits,
              btCollisionWorld::AllHitsRayResultCallback& result)
{
    if (vec3d_distance_squared(ray.from, ray.to) == 0)
        return false;
    world.rayTest(result.m_rayFromWorld, result.m_rayToWorld, result);
    for (int i = 0; i < result.m_collisionObjects.size(); ++i)
    {
        const mm_vec3d point = ray.from + (ray.to - ray.from) * result.m_hitFractions[i];
        hits.push_back({object_of(result.m_collisionObjects[i]), point, to_vec3(result.m_hitNormalWorld[i]),
                        static_cast<float>(vec3d_distance_squared(point, ray.from))});
        for (uint32_t j = hits.count() - 1; j > 0; --j)
            if (hits[j - 1].distance_squared > hits[j].distance_squared)
                std::swap(hits[j - 1], hits[j]);
    }
    return result.hasHit();
}

} // namespace

bool mm_physics_scene::raycast_closest(const mm_ray& ray, mm_vec3d& point, mm_physics_scene_object*& object,
                                       int32_t group, int32_t mask)
{
    wait_for_step();
    if (vec3d_distance_squared(ray.from, ray.to) == 0)
        return false;
    btCollisionWorld::ClosestRayResultCallback result(to_bt_vector(ray.from), to_bt_vector(ray.to));
    set_filter(result, group, mask);
    bullet->world.rayTest(result.m_rayFromWorld, result.m_rayToWorld, result);
    if (!result.hasHit())
        return false;
    point = to_vec3d(result.m_hitPointWorld);
    object = object_of(result.m_collisionObject);
    return true;
}

bool mm_physics_scene::raycast_all(const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits, int32_t group, int32_t mask)
{
    wait_for_step();
    btCollisionWorld::AllHitsRayResultCallback result(to_bt_vector(ray.from), to_bt_vector(ray.to));
    set_filter(result, group, mask);
    return cast_all(bullet->world, ray, hits, result);
}

bool mm_physics_scene::raycast_all_solid(const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits)
{
    return raycast_all_solid_past(*this, ray, hits, nullptr);
}

bool raycast_all_solid_past(mm_physics_scene& physics, const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits,
                            const c_physics_user_record* owner)
{
    physics.wait_for_step();
    mm_solid_raycast_callback result(to_bt_vector(ray.from), to_bt_vector(ray.to));
    set_filter(result, collision::ray_group, collision::ray_mask);
    result.skipped_owner = owner;
    return cast_all(*physics.library_world(), ray, hits, result);
}

bool mm_physics_scene::overlap_sphere(const mm_vec3d& position, float radius,
                                      mm_ring_queue<mm_physics_scene_object*>& objects)
{
    wait_for_step();
    struct collector final : btBroadphaseAabbCallback
    {
        explicit collector(mm_ring_queue<mm_physics_scene_object*>& list) : found(list) {}
        bool process(const btBroadphaseProxy* proxy) override
        {
            constexpr int32_t group = collision::fixed, mask = collision::default_mask & ~collision::fixed;
            mm_physics_scene_object* const object = object_of(static_cast<btCollisionObject*>(proxy->m_clientObject));
            if (object && (proxy->m_collisionFilterGroup & mask) && (proxy->m_collisionFilterMask & group))
                found.push_back(object);
            return true;
        }
        mm_ring_queue<mm_physics_scene_object*>& found;
    } callback(objects);
    const btVector3 center = to_bt_vector(position), extent(radius, radius, radius);
    bullet->world.getBroadphase()->aabbTest(center - extent, center + extent, callback);
    return !objects.empty();
}
