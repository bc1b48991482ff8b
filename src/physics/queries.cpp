#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>

#include "foundation/math/values.h"
#include "physics/collision_groups.h"
#include "physics/library/conversion.h"
#include "physics/library/physics_scene_library.h"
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

// Passes through sensors that no player can see.
template <class callback> struct mm_ray_callback : callback
{
    using callback::callback;

    bool needsCollision(btBroadphaseProxy* proxy) const override
    {
        return callback::needsCollision(proxy) && !(proxy->m_collisionFilterGroup & collision::unseen);
    }
};

// Passes every hit to `add`.
struct mm_hits_callback : mm_ray_callback<btCollisionWorld::RayResultCallback>
{
    explicit mm_hits_callback(const mm_ray& ray) : ray(ray) {}

    btScalar addSingleResult(btCollisionWorld::LocalRayResult& result, bool is_normal_in_world) override
    {
        const bool is_first = !m_collisionObject;
        m_collisionObject = result.m_collisionObject;
        const btVector3 normal = is_normal_in_world
                                     ? result.m_hitNormalLocal
                                     : m_collisionObject->getWorldTransform().getBasis() * result.m_hitNormalLocal;
        const mm_vec3d point = ray.from + (ray.to - ray.from) * result.m_hitFraction;
        add({object_of(m_collisionObject), point, to_vec3(normal),
             static_cast<float>(vec3d_distance_squared(point, ray.from))},
            is_first);
        return m_closestHitFraction;
    }
    virtual void add(const mm_raycast_hit& hit, bool is_first) = 0;

    const mm_ray& ray;
};

// Adds every hit to a list that is sorted by distance.
struct mm_all_hits_callback : mm_hits_callback
{
    mm_all_hits_callback(const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits) : mm_hits_callback(ray), hits(hits) {}

    void add(const mm_raycast_hit& hit, bool /*is_first*/) override
    {
        hits.push_back(hit);
        for (uint32_t i = hits.count() - 1; i > 0 && hits[i - 1].distance_squared > hits[i].distance_squared; --i)
            std::swap(hits[i - 1], hits[i]);
    }

    mm_ring_queue<mm_raycast_hit>& hits;
};

struct mm_nearest_hit_callback : mm_hits_callback
{
    mm_nearest_hit_callback(const mm_ray& ray, mm_raycast_hit& nearest) : mm_hits_callback(ray), nearest(nearest) {}

    void add(const mm_raycast_hit& hit, bool is_first) override
    {
        if (is_first || hit.distance_squared < nearest.distance_squared)
            nearest = hit;
    }

    mm_raycast_hit& nearest;
};

bool is_static_body(const btCollisionObject& object)
{
    const btRigidBody* const body = btRigidBody::upcast(&object);
    return body && body->isStaticObject() && body->getInvMass() == 0;
}

// Ghosts, objects without contact response and those of the owner aren't solid.
bool is_solid(const btCollisionObject& candidate, const c_physics_user_record* skipped_owner)
{
    const mm_physics_scene_object* const object = object_of(&candidate);
    return candidate.hasContactResponse() && candidate.getInternalType() != btCollisionObject::CO_GHOST_OBJECT &&
           !(object && skipped_owner && object->owner == skipped_owner);
}

// Skips what isn't solid before testing its shape.
template <class callback> struct mm_solid_raycast_callback final : callback
{
    using callback::callback;

    bool needsCollision(btBroadphaseProxy* proxy) const override
    {
        const auto* const candidate = static_cast<const btCollisionObject*>(proxy->m_clientObject);
        const bool is_needed = callback::needsCollision(proxy) && is_solid(*candidate, skipped_owner);
        has_met_moving |= is_needed && !is_static_body(*candidate);
        return is_needed;
    }

    const c_physics_user_record* skipped_owner = nullptr;
    mutable bool has_met_moving = false;
};

struct mm_body_raycast_callback final : mm_nearest_hit_callback
{
    mm_body_raycast_callback(const mm_ray& ray, mm_raycast_hit& nearest,
                             const std::function<bool(const mm_physics_scene_object&)>& is_skipped)
        : mm_nearest_hit_callback(ray, nearest), is_skipped(is_skipped)
    {
    }

    bool needsCollision(btBroadphaseProxy* proxy) const override
    {
        const mm_physics_scene_object* const object =
            object_of(static_cast<const btCollisionObject*>(proxy->m_clientObject));
        return mm_nearest_hit_callback::needsCollision(proxy) && object && object->body && !is_skipped(*object);
    }

    const std::function<bool(const mm_physics_scene_object&)>& is_skipped;
};

bool cast(btSoftRigidDynamicsWorld& world, mm_hits_callback& result)
{
    if (vec3d_distance_squared(result.ray.from, result.ray.to) == 0)
        return false;
    world.rayTest(to_bt_vector(result.ray.from), to_bt_vector(result.ray.to), result);
    return result.hasHit();
}

} // namespace

bool mm_physics_scene::raycast_closest(const mm_ray& ray, mm_vec3d& point, mm_physics_scene_object*& object,
                                       int32_t group, int32_t mask)
{
    wait_for_step();
    if (vec3d_distance_squared(ray.from, ray.to) == 0)
        return false;
    mm_ray_callback<btCollisionWorld::ClosestRayResultCallback> result(to_bt_vector(ray.from), to_bt_vector(ray.to));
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
    mm_all_hits_callback result(ray, hits);
    set_filter(result, group, mask);
    return cast(bullet->world, result);
}

bool mm_physics_scene::raycast_all_solid(const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits)
{
    wait_for_step();
    mm_solid_raycast_callback<mm_all_hits_callback> result(ray, hits);
    set_filter(result, collision::ray_group, collision::ray_mask);
    return cast(bullet->world, result);
}

bool raycast_solid_past(mm_physics_scene& physics, const mm_ray& ray, const c_physics_user_record* owner,
                        mm_raycast_hit& hit)
{
    physics.wait_for_step();
    mm_solid_raycast_callback<mm_nearest_hit_callback> result(ray, hit);
    set_filter(result, collision::ray_group, collision::ray_mask);
    result.skipped_owner = owner;
    return cast(*physics.library_world(), result);
}

bool raycast_solid_past(mm_physics_scene& physics, const mm_ray& ray, const c_physics_user_record* owner,
                        mm_raycast_hit& hit, mm_ray_memory& last)
{
    physics.wait_for_step();
    btSoftRigidDynamicsWorld& world = *physics.library_world();
    const auto& broadphase = static_cast<const mm_broadphase&>(*world.getBroadphase());
    btVector3 min = to_bt_vector(ray.from), max = min;
    min.setMin(to_bt_vector(ray.to));
    max.setMax(to_bt_vector(ray.to));
    const bool is_current = last.change_count && ray.from == last.ray.from && ray.to == last.ray.to &&
                            broadphase.get_last_change(min, max) <= *last.change_count;
    if (!is_current)
    {
        mm_raycast_hit nearest;
        mm_solid_raycast_callback<mm_nearest_hit_callback> result(ray, nearest);
        set_filter(result, collision::ray_group, collision::ray_mask);
        result.skipped_owner = owner;
        last = {ray, {}, broadphase.get_change_count()};
        if (cast(world, result))
            last.hit = nearest;
        if (result.has_met_moving)
            last.change_count.reset();
    }
    if (last.hit)
        hit = *last.hit;
    return last.hit.has_value();
}

bool raycast_body(mm_physics_scene& physics, const mm_ray& ray,
                  const std::function<bool(const mm_physics_scene_object&)>& is_skipped, mm_raycast_hit& hit)
{
    physics.wait_for_step();
    mm_body_raycast_callback result(ray, hit, is_skipped);
    set_filter(result, collision::ray_group, collision::ray_mask);
    return cast(*physics.library_world(), result);
}

// Considers only solid bodies that the caller doesn't skip.
template <class callback> struct solid_query : callback
{
    template <class... argument>
    explicit solid_query(const std::function<bool(const mm_physics_scene_object&)>& is_skipped, const argument&... base)
        : callback(base...), is_skipped(is_skipped)
    {
        this->m_collisionFilterGroup = collision::ray_group;
        this->m_collisionFilterMask = collision::ray_mask;
    }
    bool needsCollision(btBroadphaseProxy* proxy) const override
    {
        const auto& candidate = *static_cast<const btCollisionObject*>(proxy->m_clientObject);
        const mm_physics_scene_object* const object = object_of(&candidate);
        return callback::needsCollision(proxy) && is_solid(candidate, nullptr) && !(object && is_skipped(*object));
    }

private:
    const std::function<bool(const mm_physics_scene_object&)>& is_skipped;
};

static mm_vec3d sweep(mm_physics_scene& physics, const btConvexShape& shape, btTransform from, const mm_vec3d& offset,
                      const std::function<bool(const mm_physics_scene_object&)>& is_skipped)
{
    constexpr double allowed_overlap = 0.1; // meters; bodies sink a little into what they stand on or lean against
    const mm_vec3d position = to_vec3d(from.getOrigin());
    if (offset == mm_vec3d())
        return position;
    solid_query<btCollisionWorld::ClosestConvexResultCallback> result(is_skipped, btVector3(0, 0, 0),
                                                                      btVector3(0, 0, 0));
    btTransform to = from;
    to.setOrigin(to_bt_vector(position + offset));
    physics.library_world()->convexSweepTest(&shape, from, to, result, allowed_overlap);
    return position + offset * static_cast<double>(result.m_closestHitFraction);
}

mm_vec3d sweep_body(mm_physics_scene& physics, const mm_physics_scene_object& object, const mm_vec3d& position,
                    const mm_vec3d& offset)
{
    physics.wait_for_step();
    if (!object.body)
        return position;
    btTransform from = object.body->getWorldTransform();
    from.setOrigin(to_bt_vector(position));
    return sweep(physics, static_cast<const btConvexShape&>(*object.body->getCollisionShape()), from, offset,
                 [&](const mm_physics_scene_object& other) { return object.owner && other.owner == object.owner; });
}

mm_vec3d sweep_capsule(mm_physics_scene& physics, float radius, float height, const mm_vec3d& position,
                       const mm_vec3d& offset, const std::function<bool(const mm_physics_scene_object&)>& is_skipped)
{
    physics.wait_for_step();
    const btCapsuleShape capsule(radius, height - 2 * radius);
    const btTransform from(btQuaternion::getIdentity(), to_bt_vector(position));
    return sweep(physics, capsule, from, offset, is_skipped);
}

static double get_overlap(mm_physics_scene& physics, btCollisionShape& shape, const btTransform& transform,
                          const std::function<bool(const mm_physics_scene_object&)>& is_skipped)
{
    struct depth_query final : solid_query<btCollisionWorld::ContactResultCallback>
    {
        using solid_query::solid_query;
        btScalar addSingleResult(btManifoldPoint& point, const btCollisionObjectWrapper*, int, int,
                                 const btCollisionObjectWrapper*, int, int) override
        {
            depth = max(depth, static_cast<double>(-point.getDistance()));
            return 0;
        }
        double depth = 0;
    };
    btCollisionObject object;
    object.setCollisionShape(&shape);
    object.setWorldTransform(transform);
    depth_query result(is_skipped);
    physics.library_world()->contactTest(&object, result);
    return result.depth;
}

double get_capsule_overlap(mm_physics_scene& physics, float radius, float height, const mm_vec3d& position,
                           const std::function<bool(const mm_physics_scene_object&)>& is_skipped)
{
    physics.wait_for_step();
    btCapsuleShape capsule(radius, height - 2 * radius);
    return get_overlap(physics, capsule, btTransform(btQuaternion::getIdentity(), to_bt_vector(position)), is_skipped);
}

double get_body_overlap(mm_physics_scene& physics, const mm_physics_scene_object& object, const mm_mat4d& transform,
                        const std::function<bool(const mm_physics_scene_object&)>& is_skipped)
{
    physics.wait_for_step();
    return object.body ? get_overlap(physics, *object.body->getCollisionShape(), to_bt_transform(transform), is_skipped)
                       : 0;
}

std::optional<double> find_ground_above(mm_physics_scene& physics, const mm_vec3d& position, double sea_floor)
{
    constexpr double reach = 1000; // meters; no island is as high
    physics.wait_for_step();
    const btVector3 from = to_bt_vector(position), to = to_bt_vector(position + mm_vec3d{0, reach, 0});
    btCollisionWorld::ClosestRayResultCallback result(from, to);
    result.m_collisionFilterGroup = collision::ray_group;
    result.m_collisionFilterMask = collision::fixed;
    // The normal shows which side was hit: a ceiling's points down, and that of ground seen from inside points up.
    result.m_flags |= btTriangleRaycastCallback::kF_KeepUnflippedNormal;
    physics.library_world()->rayTest(from, to, result);
    if (!result.hasHit() || result.m_hitNormalWorld.y() <= 0)
        return {};
    btVector3 low, high;
    result.m_collisionObject->getCollisionShape()->getAabb(result.m_collisionObject->getWorldTransform(), low, high);
    return low.y() < sea_floor ? std::optional<double>(result.m_hitPointWorld.y()) : std::nullopt;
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
