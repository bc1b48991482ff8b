#include "physics/physics_scene.h"

#include <algorithm>
#include <array>
#include <vector>

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>
#include <BulletDynamics/ConstraintSolver/btConeTwistConstraint.h>
#include <BulletDynamics/ConstraintSolver/btFixedConstraint.h>
#include <BulletDynamics/ConstraintSolver/btHingeConstraint.h>
#include <BulletDynamics/ConstraintSolver/btPoint2PointConstraint.h>
#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>
#include <BulletDynamics/ConstraintSolver/btSliderConstraint.h>

#include "foundation/assert.h"
#include "foundation/clock.h"
#include "foundation/log.h"
#include "foundation/threads/thread_task.h"
#include "foundation/threads/world_access.h"
#include "physics/commands/commands.h"
#include "physics/joints/physics_constraint.h"
#include "physics/library/conversion.h"
#include "physics/library/library_setup.h"
#include "physics/library/physics_scene_library.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "physics/shapes/physics_mesh_data.h"
#include "platform/role.h"

// Whether the calling thread is inside step(), where only the substep callback runs.
static thread_local bool is_in_step = false;

namespace
{
struct command_memory
{
    static constexpr size_t step = 32, size_count = 12;
    static constexpr size_t max_kept = 1 << 14; // of each size

    ~command_memory()
    {
        is_gone = true;
        for (const std::vector<void*>& blocks : free_blocks)
            std::ranges::for_each(blocks, [](void* block) { ::operator delete(block); });
    }

    static thread_local bool is_gone; // a scene may outlive its thread's memory

    std::array<std::vector<void*>, size_count> free_blocks; // of 32, 64, ... bytes
};

thread_local bool command_memory::is_gone = false;
thread_local command_memory spare_commands;

std::vector<void*>* find_free_blocks(size_t size)
{
    const size_t index = (size - 1) / command_memory::step;
    return command_memory::is_gone || index >= command_memory::size_count ? nullptr
                                                                          : &spare_commands.free_blocks[index];
}
} // namespace

void* allocate_command(size_t size)
{
    std::vector<void*>* const blocks = find_free_blocks(size);
    if (!blocks || blocks->empty())
        return ::operator new((size + command_memory::step - 1) / command_memory::step * command_memory::step);
    void* const block = blocks->back();
    blocks->pop_back();
    return block;
}

void free_command(void* memory, size_t size)
{
    std::vector<void*>* const blocks = find_free_blocks(size);
    if (!blocks || blocks->size() >= command_memory::max_kept)
        return ::operator delete(memory);
    blocks->push_back(memory);
}

mm_physics_scene::mm_physics_scene()
{
    prepare_physics_library();
}

mm_physics_scene::~mm_physics_scene()
{
    tear_down();
}

void mm_physics_scene::init(void* owner, substep_callback on_substep)
{
    tear_down();
    bullet = std::make_unique<library>();
    bullet->world.setGravity({0, -10, 0});
    bullet->world.setForceUpdateAllAabbs(false);
    bullet->world.getSolverInfo().m_linearSlop = tolerated_penetration;
    bullet->world.setInternalTickCallback(on_substep, owner);
    bullet->world_info.m_broadphase = &bullet->broadphase;
    bullet->world_info.m_dispatcher = &bullet->dispatcher;
    bullet->world_info.m_gravity = bullet->world.getGravity();
    bullet->world_info.m_sparsesdf.Initialize(2383, 262144);
    anchor_box = create_box({}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
}

void mm_physics_scene::tear_down()
{
    if (!bullet)
        return;
    join_step();
    remove_all_constraints(fixed_constraints);
    remove_all_constraints(ball_socket_constraints);
    remove_all_constraints(cone_twist_constraints);
    remove_all_constraints(slider_constraints);
    remove_all_constraints(hinge_constraints);
    remove_all_objects(boxes);
    remove_all_objects(cylinders);
    remove_all_objects(spheres);
    remove_all_objects(capsules);
    remove_all_objects(capsule_trees);
    remove_all_objects(convex_meshes);
    remove_all_objects(triangle_meshes);
    remove_all_objects(compound_shapes);
    for (const std::unique_ptr<mm_physics_rope>& rope : ropes)
        bullet->world.removeSoftBody(rope->soft_body.get());
    ropes.clear();
    remove_all_objects(ghosts);
    commands.clear();
    triangle_mesh_sets.clear();
    anchor_box = nullptr;
    bullet = nullptr;
}

btSoftRigidDynamicsWorld* mm_physics_scene::library_world() const
{
    return bullet ? &bullet->world : nullptr;
}

// ---- the tick ----

// Returns the vector between a joint's two ends in the world, in meters.
template <class library_constraint> static btVector3 get_gap(library_constraint& joint)
{
    return joint.getRigidBodyB().getWorldTransform() * joint.getFrameOffsetB().getOrigin() -
           joint.getRigidBodyA().getWorldTransform() * joint.getFrameOffsetA().getOrigin();
}

static btVector3 get_gap(btPoint2PointConstraint& joint)
{
    return joint.getRigidBodyB().getWorldTransform() * joint.getPivotInB() -
           joint.getRigidBodyA().getWorldTransform() * joint.getPivotInA();
}

// Returns the part of a slider's gap that isn't along its axis.
static btVector3 get_sideways_gap(btSliderConstraint& joint)
{
    const btVector3 axis =
        joint.getRigidBodyA().getWorldTransform().getBasis() * joint.getFrameOffsetA().getBasis().getColumn(0);
    const btVector3 gap = get_gap(joint);
    return gap - axis * axis.dot(gap);
}

// Returns how far the ends of a torn joint are apart in meters, or 0 for a sound joint.
template <class library_constraint> static btScalar get_tear(const mm_physics_joint& joint)
{
    constexpr btScalar max_gap = 2.5;
    if (!joint.constraint)
        return 0;
    auto& constraint = static_cast<library_constraint&>(*joint.constraint);
    btVector3 gap = get_gap(constraint);
    if (gap.length2() <= max_gap * max_gap) // nearly all end here
        return 0;
    if constexpr (std::is_same_v<library_constraint, btSliderConstraint>)
        gap = get_sideways_gap(constraint);
    const btScalar length = gap.length();
    return length <= max_gap ? 0 : length;
}

bool is_torn(const mm_physics_joint& joint)
{
    if (!joint.constraint)
        return false;
    switch (joint.constraint->getConstraintType())
    {
    case D6_SPRING_2_CONSTRAINT_TYPE:
        return get_tear<btFixedConstraint>(joint) != 0;
    case POINT2POINT_CONSTRAINT_TYPE:
        return get_tear<btPoint2PointConstraint>(joint) != 0;
    case CONETWIST_CONSTRAINT_TYPE:
        return get_tear<btConeTwistConstraint>(joint) != 0;
    case HINGE_CONSTRAINT_TYPE:
        return get_tear<btHingeConstraint>(joint) != 0;
    case SLIDER_CONSTRAINT_TYPE:
        return get_tear<btSliderConstraint>(joint) != 0;
    default:
        return true; // the search for all torn joints knows
    }
}

template <class library_constraint, class record>
static bool has_torn_joint(const mm_ring_queue<std::unique_ptr<record>>& joints)
{
    return std::ranges::any_of(joints, [](const auto& joint) { return get_tear<library_constraint>(*joint) != 0; });
}

// Bullet closes a joint's gap at 36 m/s per meter, so a joint that still holds something that was moved away would
// throw both objects through the world. Whoever moves things releases them first; this is for what they have missed.
template <class library_constraint, class record>
static void release_torn_joints(btDynamicsWorld& world, mm_ring_queue<std::unique_ptr<record>>& joints)
{
    // A player's late reports may hold their character back for some ticks after it has sat down.
    const auto is_character = [](const mm_physics_scene_object& object)
    { return object.owner && object.owner->kind == e_physics_user::character; };
    // The limbs of an animal move together, and a kraken's joints stretch by more than the largest gap.
    const auto is_within_one_body = [](const record& joint)
    { return joint.object_a->owner && joint.object_a->owner == joint.object_b->owner; };
    for (const std::unique_ptr<record>& joint : joints)
    {
        const btScalar tear = get_tear<library_constraint>(*joint);
        if (tear == 0 || is_within_one_body(*joint) || is_character(*joint->object_a) || is_character(*joint->object_b))
            continue;
        const auto get_owner_id = [](const mm_physics_scene_object& object)
        { return object.owner ? object.owner->id : 0; };
        log_line("A joint between %u and %u is released: its ends are %.0f m apart.", get_owner_id(*joint->object_a),
                 get_owner_id(*joint->object_b), tear);
        joint->remove_from_world(world);
    }
}

void mm_physics_scene::apply_commands()
{
    mm_assert(may_use_world());
    mm_assert(!pending_step);
    mm_assert(!is_in_step);
    for (uint32_t i = 0; i < commands.count(); ++i)
        commands[i]->apply(*this);
    const uint32_t count = commands.count();
    commands.clear();
    commands.set_capacity(count); // the next tick posts about as many
    bullet->world.refresh_pairs();
    free_removed();
    if (g_is_server && std::exchange(may_have_torn_joints, false)) // on a client, both ends follow the server
        release_all_torn_joints();
}

void mm_physics_scene::release_all_torn_joints()
{
    release_torn_joints<btFixedConstraint>(bullet->world, fixed_constraints);
    release_torn_joints<btPoint2PointConstraint>(bullet->world, ball_socket_constraints);
    release_torn_joints<btConeTwistConstraint>(bullet->world, cone_twist_constraints);
    release_torn_joints<btHingeConstraint>(bullet->world, hinge_constraints);
    release_torn_joints<btSliderConstraint>(bullet->world, slider_constraints);
}

void mm_physics_scene::free_removed()
{
    if (!removed_objects.empty())
    {
        for (const std::unique_ptr<mm_physics_ghost_object>& ghost : ghosts)
            for (uint32_t i = ghost->contacts.count(); i-- > 0;)
                if (ghost->contacts[i].other && ghost->contacts[i].other->is_removed)
                    ghost->contacts.remove_at(i);
    }
    removed_objects.clear();
    removed_ropes.clear();
    removed_joints.clear();
}

void mm_physics_scene::step(float interval, float substep)
{
    last_substep = substep;
    // Bullet limits a hinge motor per substep, which would make its strength depend on the physics rate.
    for (const std::unique_ptr<mm_physics_constraint>& hinge : hinge_constraints)
        if (hinge->constraint)
            static_cast<btHingeConstraint&>(*hinge->constraint)
                .setMaxMotorImpulse(hinge->max_motor_impulse * (feedback_rate * substep));
    mm_assert(!is_in_step);
    is_in_step = true;
    const uint64_t start = get_thread_time_nanoseconds();
    bullet->world.stepSimulation(interval, 1000, substep);
    may_have_torn_joints |= // checked here, while the joints are in this processor's cache
        has_torn_joint<btFixedConstraint>(fixed_constraints) ||
        has_torn_joint<btPoint2PointConstraint>(ball_socket_constraints) ||
        has_torn_joint<btConeTwistConstraint>(cone_twist_constraints) ||
        has_torn_joint<btHingeConstraint>(hinge_constraints) || has_torn_joint<btSliderConstraint>(slider_constraints);
    step_time += get_thread_time_nanoseconds() - start + bullet->world.take_helper_time();
    is_in_step = false;
}

void mm_physics_scene::begin_step(mm_thread_task& task)
{
    mm_assert(may_use_world());
    mm_assert(bullet && !pending_step);
    pending_step = &task;
}

void mm_physics_scene::wait_for_step()
{
    mm_assert(may_use_world());
    mm_assert(!is_in_step); // a query from a substep callback would wait for its own step
    if (!pending_step)
        return;
    const uint64_t start = get_time_nanoseconds();
    pending_step->wait();
    step_wait += get_time_nanoseconds() - start;
}

uint64_t mm_physics_scene::join_step()
{
    wait_for_step();
    pending_step = nullptr;
    return std::exchange(step_wait, 0);
}

void mm_physics_scene::sync_from_world()
{
    mm_assert(!pending_step);
    sync_objects_from_world(boxes);
    sync_objects_from_world(cylinders);
    sync_objects_from_world(spheres);
    sync_objects_from_world(capsules);
    sync_objects_from_world(convex_meshes);
    sync_objects_from_world(compound_shapes);
    sync_ropes();
    for (const std::unique_ptr<mm_physics_constraint>& slider : slider_constraints)
        if (slider->constraint)
            slider->value =
                static_cast<float>(static_cast<btSliderConstraint*>(slider->constraint.get())->getLinearPos());
    for (const std::unique_ptr<mm_physics_constraint>& hinge : hinge_constraints)
        if (hinge->constraint)
            hinge->value =
                static_cast<float>(static_cast<btHingeConstraint*>(hinge->constraint.get())->getHingeAngle());
    for (const std::unique_ptr<mm_physics_constraint_ball_socket>& ball_socket : ball_socket_constraints)
        if (ball_socket->constraint && ball_socket->feedback)
            ball_socket->applied_impulse =
                static_cast<float>(ball_socket->feedback->m_appliedForceBodyA.length() / feedback_rate);
    for (const std::unique_ptr<mm_physics_ghost_object>& ghost : ghosts)
        ghost->update_contacts(bullet->world);
}

template <class object>
void mm_physics_scene::sync_objects_from_world(const mm_ring_queue<std::unique_ptr<object>>& objects)
{
    constexpr uint32_t distance = 4; // the processor loads the next objects into its cache meanwhile
    for (uint32_t i = 0; i < objects.size(); ++i)
    {
        if (i + 2 * distance < objects.size())
            __builtin_prefetch(&objects[i + 2 * distance]->body);
        if (i + distance < objects.size())
        {
            const btRigidBody* const next = objects[i + distance]->body.get();
            __builtin_prefetch(&next->getWorldTransform());
            __builtin_prefetch(&next->getLinearVelocity());
        }
        object* const item = objects[i].get();
        item->transform = to_mat4d(item->body->getWorldTransform());
        item->previous_linear_velocity = item->linear_velocity;
        item->previous_angular_velocity = item->angular_velocity;
        item->linear_velocity = to_vec3(item->body->getLinearVelocity());
        item->angular_velocity = to_vec3(item->body->getAngularVelocity());
        item->is_asleep = !item->body->isActive();
    }
}

void mm_physics_scene::sync_ropes()
{
    for (const std::unique_ptr<mm_physics_rope>& rope : ropes)
        rope->sync_from_soft_body();
}

// ---- the lists ----

template <class object> void mm_physics_scene::remove_all_objects(mm_ring_queue<std::unique_ptr<object>>& objects)
{
    for (const std::unique_ptr<object>& item : objects)
        item->remove_from_world(*this, bullet->world);
    objects.clear();
}

template <class record>
void mm_physics_scene::remove_all_constraints(mm_ring_queue<std::unique_ptr<record>>& constraints)
{
    for (const std::unique_ptr<record>& constraint : constraints)
        constraint->remove_from_world(bullet->world);
    constraints.clear();
}

// ---- contacts with triangle meshes ----

namespace
{
// Finds the triangle that a short ray crosses from its front.
struct c_face_finder final : btTriangleRaycastCallback
{
    using btTriangleRaycastCallback::btTriangleRaycastCallback;

    btScalar reportHit(const btVector3& hit_normal, btScalar fraction, int, int) override
    {
        normal = hit_normal;
        return fraction;
    }
    btVector3 normal = {0, 0, 0};
};
} // namespace

// Returns whether a body that lies across the edge of a triangle touches the neighboring triangle there instead. The
// contact's direction is then no real one: a vehicle on level ground would stumble over every seam of its mesh.
static bool is_seam(const btManifoldPoint& point, const btVector3& normal, const btCollisionObjectWrapper& triangle)
{
    constexpr btScalar reach = 0.01, depth = 0.02; // meters
    const btCollisionShape* const shape = triangle.getCollisionObject()->getCollisionShape();
    const btVector3 aside = point.m_normalWorldOnB - normal.dot(point.m_normalWorldOnB) * normal;
    if (shape->getShapeType() != TRIANGLE_MESH_SHAPE_PROXYTYPE || aside.length2() < 1e-4)
        return false;
    const btTransform& to_world = triangle.getWorldTransform();
    const btVector3 beyond = point.m_positionWorldOnB + aside.normalized() * reach;
    c_face_finder neighbor(to_world.invXform(beyond + normal * depth), to_world.invXform(beyond - normal * depth));
    const_cast<btBvhTriangleMeshShape*>(static_cast<const btBvhTriangleMeshShape*>(shape))
        ->performRaycast(&neighbor, neighbor.m_from, neighbor.m_to);
    if (neighbor.normal.isZero())
        return false;
    // A real ridge can push in any direction between those of its two sides.
    const btVector3 next = to_world.getBasis() * neighbor.normal;
    return next.dot(aside) <= 0 || next.dot(normal) > point.m_normalWorldOnB.dot(normal);
}

// The feet of animals need the contacts with seams to climb. The logic thread may be destroying the object's owner, so
// only what belongs to the physics thread is read.
static bool ignores_seams(const btCollisionObjectWrapper& body)
{
    return !(body.getCollisionObject()->getBroadphaseHandle()->m_collisionFilterGroup & collision::living);
}

// Turns the normal to the triangle's front side, unless the mesh is two-sided. Seams stop neither wheels nor hulls and
// crates that slide over the ground.
bool mm_physics_scene::contact_added_callback(btManifoldPoint& point, const btCollisionObjectWrapper* first, int, int,
                                              const btCollisionObjectWrapper* second, int, int)
{
    if (second->getCollisionShape()->getShapeType() != TRIANGLE_SHAPE_PROXYTYPE)
        return false;
    const btVector3* corners = static_cast<const btTriangleShape*>(second->getCollisionShape())->m_vertices1;
    const btVector3 local_normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).normalized();
    const btVector3 normal = second->getWorldTransform().getBasis() * local_normal;
    const btScalar d = normal.dot(point.m_normalWorldOnB);
    const bool is_two_sided = second->getCollisionObject()->getCollisionFlags() & physics_flag_two_sided;
    if (d <= 0 && !is_two_sided)
        point.m_normalWorldOnB -= 2 * d * normal;
    const btVector3 side = d < 0 && is_two_sided ? -normal : normal;
    if (!ignores_seams(*first) || !is_seam(point, side, *second))
        return false;
    // A ball rests on the neighbor alone. Bullet drops a contact whose points are far apart; one below the ball may
    // have replaced that of the neighbor.
    constexpr btScalar least_slant = 0.1;
    const bool is_kept = first->getCollisionShape()->getShapeType() != SPHERE_SHAPE_PROXYTYPE ||
                         side.dot(point.m_normalWorldOnB) > 1 - least_slant * least_slant / 2;
    point.m_normalWorldOnB = side;
    if (is_kept)
        return false;
    point.m_positionWorldOnB -= side;
    point.m_localPointB = second->getWorldTransform().invXform(point.m_positionWorldOnB);
    point.m_distance1 = 1;
    return false;
}
