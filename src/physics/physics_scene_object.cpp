#include "physics/physics_scene_object.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletCollision/CollisionShapes/btCylinderShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/CollisionShapes/btTriangleMesh.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

#include "foundation/math/values.h"
#include "physics/collision_groups.h"
#include "physics/joints/physics_constraint.h"
#include "physics/joints/physics_rope.h"
#include "physics/library/conversion.h"
#include "physics/library/finite_values.h"
#include "physics/library/library_setup.h"
#include "physics/shapes/convex_hull.h"
#include "physics/shapes/physics_mesh_data.h"

namespace
{

enum axis : int32_t
{
    axis_x = 1,
    axis_z = 3
};

mm_aabb bounds_of(const btCollisionShape& shape)
{
    btVector3 min, max;
    shape.getAabb(btTransform::getIdentity(), min, max);
    return {to_vec3d(min), to_vec3d(max)};
}

void widen(mm_aabb& box, const mm_aabb& other)
{
    box = {vec3d_min(box.min, other.min), vec3d_max(box.max, other.max)};
}

} // namespace

// ---- all objects ----

mm_physics_scene_object::mm_physics_scene_object(const mm_vec3d& position, float mass, int32_t group, int32_t mask)
    : mass(finite_or_zero(mass)), inverse_mass(mass > 0 ? 1 / mass : 0), group(group), mask(mask)
{
    prepare_physics_library();
    transform.columns[3].xyz = finite_part(position);
}

mm_physics_scene_object::~mm_physics_scene_object() = default;

mm_vec3 mm_physics_scene_object::get_point_velocity(const mm_vec3& offset) const
{
    return linear_velocity + vec3_cross(angular_velocity, offset);
}

void mm_physics_scene_object::add_removal_callback(removal_callback function, void* user_data)
{
    removal_callbacks.push_back({user_data, function});
}

void mm_physics_scene_object::remove_removal_callback(removal_callback function, void* user_data)
{
    removal_callbacks.remove_value(removal_listener{user_data, function});
}

void mm_physics_scene_object::notify_of_removal(mm_physics_scene& physics)
{
    const mm_ring_queue<removal_listener> listeners = std::move(removal_callbacks);
    for (const removal_listener& listener : listeners)
        listener.function(listener.user_data, physics, this);
}

btCollisionObject* mm_physics_scene_object::collision_object() const
{
    return body.get();
}

btVector3 mm_physics_scene_object::compute_inertia(const btCollisionShape& shape) const
{
    btVector3 inertia(0, 0, 0);
    if (mass > 0)
    {
        shape.calculateLocalInertia(mass, inertia);
        inertia.setMax(btVector3(min_inertia, min_inertia, min_inertia));
    }
    return inertia;
}

void mm_physics_scene_object::add_to_world(btSoftRigidDynamicsWorld& world, btCollisionShape& shape, bool driven,
                                           bool keep_awake)
{
    mass = finite_or_zero(mass); // both may have been set since the object was created
    transform = driven_target = finite_or_identity(transform);
    btRigidBody::btRigidBodyConstructionInfo info(mass, nullptr, &shape, compute_inertia(shape));
    info.m_startWorldTransform = to_bt_transform(transform);
    body = std::make_unique<btRigidBody>(info);
    body->setUserPointer(this);
    body->setUserIndex2(overlap_group);
    if (driven)
        body->setCollisionFlags(body->getCollisionFlags() | physics_flag_driven);
    body->setSleepingThresholds(0.4, 0.5);
    stays_awake = keep_awake;
    if (keep_awake)
        body->setActivationState(DISABLE_DEACTIVATION);
    insert_body(world);
    local_bounds = bounds_of(shape);
}

void mm_physics_scene_object::insert_body(btSoftRigidDynamicsWorld& world)
{
    // Bullet's own default filters aren't used, because they collide with every group.
    const bool is_default = group == 0 && mask == 0;
    const bool is_fixed = body->isStaticOrKinematicObject();
    if (!is_default)
        world.addRigidBody(body.get(), group, mask);
    else if (is_fixed)
        world.addRigidBody(body.get(), collision::fixed, collision::default_mask & ~collision::fixed);
    else
        world.addRigidBody(body.get(), collision::moving, collision::default_mask);
    body->setGravity({0, -gravity, 0}); // Bullet resets it to the world's gravity whenever a body is added
}

void mm_physics_scene_object::remove_from_world(mm_physics_scene& physics, btSoftRigidDynamicsWorld& world)
{
    notify_of_removal(physics);

    // Remove every reference to the body: joints and ropes would keep using it, and a new body may reuse its address.
    while (!constraints.empty())
        constraints.back()->remove_from_world(world);
    while (!ropes.empty())
        ropes.back()->detach_object(*this);
    for (mm_physics_scene_object* other : ignored)
        other->ignored_by.remove_value(this);
    for (mm_physics_scene_object* other : ignored_by)
    {
        other->ignored.remove_value(this);
        other->collision_object()->setIgnoreCollisionCheck(collision_object(), false);
    }
    ignored.clear();
    ignored_by.clear();

    if (btCollisionObject* library_object = collision_object())
        world.removeCollisionObject(library_object);
    body.reset();
}

// ---- boxes, cylinders, spheres and capsules ----

mm_physics_scene_object_box::mm_physics_scene_object_box(const mm_vec3d& position, const mm_vec3& half_extents,
                                                         float mass, int32_t group, int32_t mask, bool driven,
                                                         bool keep_awake)
    : mm_physics_scene_object(position, mass, group, mask),
      half_extents(finite_part(half_extents)),
      driven(driven),
      keep_awake(keep_awake)
{
}

mm_physics_scene_object_box::~mm_physics_scene_object_box() = default;

void mm_physics_scene_object_box::add_to_world(btSoftRigidDynamicsWorld& world)
{
    shape = std::make_unique<btBoxShape>(to_bt_vector(half_extents));
    mm_physics_scene_object::add_to_world(world, *shape, driven, keep_awake);
}

mm_physics_scene_object_cylinder::mm_physics_scene_object_cylinder(const mm_vec3d& position, float height, float radius,
                                                                   float mass, int32_t group, int32_t mask, bool driven,
                                                                   int32_t axis)
    : mm_physics_scene_object(position, mass, group, mask),
      height(finite_or_zero(height)),
      radius(finite_or_zero(radius)),
      driven(driven),
      axis(axis)
{
}

mm_physics_scene_object_cylinder::~mm_physics_scene_object_cylinder() = default;

void mm_physics_scene_object_cylinder::add_to_world(btSoftRigidDynamicsWorld& world)
{
    const btScalar half = height / 2;
    if (axis == axis_x)
        shape = std::make_unique<btCylinderShapeX>(btVector3(half, radius, radius));
    else if (axis == axis_z)
        shape = std::make_unique<btCylinderShapeZ>(btVector3(radius, radius, half));
    else
        shape = std::make_unique<btCylinderShape>(btVector3(radius, half, radius));
    mm_physics_scene_object::add_to_world(world, *shape, driven, keep_awake);
}

mm_physics_scene_object_sphere::mm_physics_scene_object_sphere(const mm_vec3d& position, float radius, float mass,
                                                               int32_t group, int32_t mask, bool keep_awake)
    : mm_physics_scene_object(position, mass, group, mask), radius(finite_or_zero(radius)), keep_awake(keep_awake)
{
}

mm_physics_scene_object_sphere::~mm_physics_scene_object_sphere() = default;

void mm_physics_scene_object_sphere::add_to_world(btSoftRigidDynamicsWorld& world)
{
    shape = std::make_unique<btSphereShape>(radius);
    mm_physics_scene_object::add_to_world(world, *shape, driven, keep_awake);
}

mm_physics_scene_object_capsule::mm_physics_scene_object_capsule(const mm_vec3d& position, float radius, float height,
                                                                 float mass, int32_t group, int32_t mask, bool driven,
                                                                 bool keep_awake, int32_t axis)
    : mm_physics_scene_object(position, mass, group, mask),
      radius(finite_or_zero(radius)),
      height(finite_or_zero(height)),
      driven(driven),
      keep_awake(keep_awake),
      axis(axis)
{
}

mm_physics_scene_object_capsule::~mm_physics_scene_object_capsule() = default;

void mm_physics_scene_object_capsule::add_to_world(btSoftRigidDynamicsWorld& world)
{
    clamp(radius, 0.01f, 256000.0f);
    if (axis == axis_x)
        shape = std::make_unique<btCapsuleShapeX>(radius, height);
    else if (axis == axis_z)
        shape = std::make_unique<btCapsuleShapeZ>(radius, height);
    else
        shape = std::make_unique<btCapsuleShape>(radius, height);
    mm_physics_scene_object::add_to_world(world, *shape, driven, keep_awake);
}

// ---- compound shapes and meshes ----

mm_physics_scene_object_compound_shape::mm_physics_scene_object_compound_shape(const mm_vec3d& position, float mass,
                                                                               int32_t group, int32_t mask)
    : mm_physics_scene_object(position, mass, group, mask), shape(std::make_unique<btCompoundShape>(true, 0))
{
}

mm_physics_scene_object_compound_shape::~mm_physics_scene_object_compound_shape() = default;

void mm_physics_scene_object_compound_shape::add_child_shape(btConvexShape& child, const mm_mat4d& local_transform)
{
    mm_assert(!body); // inertia and bounds are computed once, when the create command is applied
    shape->addChildShape(to_bt_transform(finite_or_identity(local_transform)), &child);
}

void mm_physics_scene_object_compound_shape::add_child_shape(std::unique_ptr<btConvexShape> child,
                                                             const mm_mat4d& local_transform)
{
    add_child_shape(*child, local_transform);
    child_shapes.push_back(std::move(child));
}

void mm_physics_scene_object_compound_shape::add_child_box(const mm_mat4d& local_transform, float half_x, float half_y,
                                                           float half_z)
{
    add_child_shape(std::make_unique<btBoxShape>(to_bt_vector(finite_part(mm_vec3{half_x, half_y, half_z}))),
                    local_transform);
}

void mm_physics_scene_object_compound_shape::add_child_sphere(const mm_mat4d& local_transform, float radius)
{
    add_child_shape(std::make_unique<btSphereShape>(finite_or_zero(radius)), local_transform);
}

mm_physics_scene_object_convex_mesh::mm_physics_scene_object_convex_mesh(const mm_vec3d& position, float mass,
                                                                         int32_t group, int32_t mask)
    : mm_physics_scene_object(position, mass, group, mask)
{
}

mm_physics_scene_object_convex_mesh::~mm_physics_scene_object_convex_mesh() = default;

void mm_physics_scene_object_convex_mesh::build_shape()
{
    shape = std::make_unique<btCompoundShape>(true, 0);
    for (uint32_t i = 0; i < parts.count(); ++i)
    {
        if (parts[i].vertices.empty())
            continue;
        std::vector<mm_vec3d> points;
        for (const mm_vec3& vertex : parts[i].vertices)
            points.push_back(vec3d_init_from_vec3(finite_part(vertex)));
        convex_hull& hull = *hulls.push_back(std::make_unique<convex_hull>(points));
        const mm_aabb bounds = bounds_of(hull);
        if (shape->getNumChildShapes() == 0)
            hull_bounds = bounds;
        widen(hull_bounds, bounds);
        shape->addChildShape(btTransform::getIdentity(), &hull);
    }
}

mm_physics_scene_object_triangle_mesh::mm_physics_scene_object_triangle_mesh(const mm_vec3d& position, float mass,
                                                                             int32_t group, int32_t mask)
    : mm_physics_scene_object(position, mass, group, mask)
{
}

mm_physics_scene_object_triangle_mesh::~mm_physics_scene_object_triangle_mesh() = default;

void mm_physics_scene_object_triangle_mesh::build_shape(std::span<const mm_vec3> vertices)
{
    shape = nullptr;
    const bool needs_32_bit_indices = vertices.size() > 65536;
    triangles = std::make_unique<btTriangleMesh>(needs_32_bit_indices, false);
    triangles->preallocateVertices(static_cast<int>(vertices.size()));
    triangles->preallocateIndices(static_cast<int>(vertices.size()));
    mesh_bounds = {};
    for (size_t i = 0; i + 2 < vertices.size(); i += 3)
    {
        triangles->addTriangle(to_bt_vector(finite_part(vertices[i])), to_bt_vector(finite_part(vertices[i + 2])),
                               to_bt_vector(finite_part(vertices[i + 1])));
        for (size_t corner = i; corner < i + 3; ++corner)
        {
            const mm_vec3d point = vec3d_init_from_vec3(finite_part(vertices[corner]));
            if (corner == 0)
                mesh_bounds = {point, point};
            widen(mesh_bounds, {point, point});
        }
    }
    if (triangles->getNumTriangles() > 0) // Bullet can't build a tree without triangles
        shape = std::make_unique<btBvhTriangleMeshShape>(triangles.get(), true);
}
