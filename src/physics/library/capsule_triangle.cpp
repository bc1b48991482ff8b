#include "physics/library/capsule_triangle.h"

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/BroadphaseCollision/btDispatcher.h>
#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>

// Finds the region of the triangle (a corner, an edge or the inside) that is nearest, by the signs of the barycentric
// coordinates.
static btVector3 find_closest_point(const btVector3 (&corners)[3], const btVector3& point)
{
    const btVector3 &a = corners[0], &b = corners[1], &c = corners[2];
    const btVector3 ab = b - a, ac = c - a, from_a = point - a, from_b = point - b, from_c = point - c;
    const btScalar ab_a = ab.dot(from_a), ac_a = ac.dot(from_a);
    if (ab_a <= 0 && ac_a <= 0)
        return a;
    const btScalar ab_b = ab.dot(from_b), ac_b = ac.dot(from_b);
    if (ab_b >= 0 && ac_b <= ab_b)
        return b;
    const btScalar ab_c = ab.dot(from_c), ac_c = ac.dot(from_c);
    if (ac_c >= 0 && ab_c <= ac_c)
        return c;
    const btScalar of_c = ab_a * ac_b - ab_b * ac_a;
    if (of_c <= 0 && ab_a >= 0 && ab_b <= 0)
        return a + ab * (ab_a / (ab_a - ab_b));
    const btScalar of_b = ab_c * ac_a - ab_a * ac_c;
    if (of_b <= 0 && ac_a >= 0 && ac_c <= 0)
        return a + ac * (ac_a / (ac_a - ac_c));
    const btScalar of_a = ab_b * ac_c - ab_c * ac_b, to_c = ac_b - ab_b, to_b = ab_c - ac_c;
    if (of_a <= 0 && to_c >= 0 && to_b >= 0)
        return b + (c - b) * (to_c / (to_c + to_b));
    return a + (ab * of_b + ac * of_c) / (of_a + of_b + of_c);
}

// Returns false if no end of the capsule is the nearest part for certain.
static bool add_contact_of_end(const btCollisionObjectWrapper& body, const btCollisionObjectWrapper& mesh,
                               btManifoldResult& result)
{
    constexpr btScalar min_distance = 0.01; // meters between the capsule's axis and the triangle
    constexpr btScalar min_slant = 0.05;    // of the axis, as the sine of an angle

    const auto& capsule = *static_cast<const btCapsuleShape*>(body.getCollisionShape());
    const auto& triangle = *static_cast<const btTriangleShape*>(mesh.getCollisionShape());
    const btVector3(&corners)[3] = triangle.m_vertices1;
    const btTransform& to_world = mesh.getWorldTransform();
    const btVector3 center = to_world.invXform(body.getWorldTransform().getOrigin());
    btVector3 to_far_end = body.getWorldTransform().getBasis().getColumn(capsule.getUpAxis()) * to_world.getBasis();
    const btVector3 normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]);
    if (normal.dot(to_far_end) * normal.dot(center - corners[0]) < 0)
        to_far_end = -to_far_end;

    const btVector3 end = center - to_far_end * capsule.getHalfHeight();
    const btVector3 nearest = find_closest_point(corners, end);
    const btVector3 gap = end - nearest;
    const btScalar distance = gap.length();
    // The distance of a convex shape is a convex function along a line. So if it grows from this end on, no other point
    // of the axis is nearer.
    if (!(distance > min_distance) || !(gap.dot(to_far_end) > min_slant * distance))
        return false;
    const btVector3 away = gap / distance;
    result.addContactPoint(to_world.getBasis() * away, to_world * (nearest + away * triangle.getMargin()),
                           distance - capsule.getMargin() - triangle.getMargin());
    return true;
}

namespace
{
class capsule_triangle_algorithm final : public btCollisionAlgorithm
{
public:
    capsule_triangle_algorithm(const btCollisionAlgorithmConstructionInfo& info,
                               btCollisionAlgorithmCreateFunc& general)
        : btCollisionAlgorithm(info), general(general), info(info)
    {
    }

    void processCollision(const btCollisionObjectWrapper* capsule, const btCollisionObjectWrapper* triangle,
                          const btDispatcherInfo& settings, btManifoldResult* result) override
    {
        result->setPersistentManifold(info.m_manifold);
        if (add_contact_of_end(*capsule, *triangle, *result))
            return;
        btCollisionAlgorithm* const search = general.CreateCollisionAlgorithm(info, capsule, triangle);
        search->processCollision(capsule, triangle, settings, result);
        search->~btCollisionAlgorithm();
        m_dispatcher->freeCollisionAlgorithm(search);
    }
    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override
    {
        return 1;
    }
    void getAllContactManifolds(btManifoldArray&) override {} // the mesh's algorithm has the only one

private:
    btCollisionAlgorithmCreateFunc& general;
    btCollisionAlgorithmConstructionInfo info;
};
} // namespace

btCollisionAlgorithm*
mm_capsule_triangle_create_func::CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                          const btCollisionObjectWrapper* capsule,
                                                          const btCollisionObjectWrapper* triangle)
{
    if (!info.m_manifold) // not a part of a mesh
        return general.CreateCollisionAlgorithm(info, capsule, triangle);
    void* const memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(capsule_triangle_algorithm));
    return new (memory) capsule_triangle_algorithm(info, general);
}
