// Applies each command to the Bullet world. Everything here runs inside apply_commands().
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletDynamics/ConstraintSolver/btConeTwistConstraint.h>
#include <BulletDynamics/ConstraintSolver/btFixedConstraint.h>
#include <BulletDynamics/ConstraintSolver/btHingeConstraint.h>
#include <BulletDynamics/ConstraintSolver/btPoint2PointConstraint.h>
#include <BulletDynamics/ConstraintSolver/btSliderConstraint.h>

#include "foundation/math/finite.h"
#include "physics/collision_groups.h"
#include "physics/commands/commands.h"
#include "physics/joints/balanced_joint.h"
#include "physics/library/conversion.h"
#include "physics/library/finite_values.h"
#include "physics/library/physics_scene_library.h"
#include "physics/physics_user_record.h"
#include "physics/shapes/convex_hull.h"
#include "physics/shapes/physics_mesh_data.h"

namespace
{

btRigidBody* body_of(const mm_physics_scene_object* object)
{
    return object ? object->body.get() : nullptr;
}

// Returns null for driven bodies, which ignore forces.
btRigidBody* pushable_body_of(const mm_physics_scene_object* object)
{
    btRigidBody* body = body_of(object);
    return body && !(body->getCollisionFlags() & physics_flag_driven) ? body : nullptr;
}

template <class library_constraint> library_constraint* constraint_of(const mm_physics_joint* joint)
{
    return joint ? static_cast<library_constraint*>(joint->constraint.get()) : nullptr;
}

bool is_asleep(const btRigidBody& body)
{
    return body.getActivationState() == ISLAND_SLEEPING || body.getActivationState() == DISABLE_SIMULATION;
}

void add_collision_flags(btCollisionObject& object, int flags)
{
    object.setCollisionFlags(object.getCollisionFlags() | flags);
}

void add_impulse(btRigidBody& body, const mm_vec3& impulse, const mm_vec3& relative_position)
{
    body.applyForce(to_bt_vector(finite_part(impulse)), to_bt_vector(finite_part(relative_position)));
}

// Re-inserts the body. Bullet reads a body's filter and static flag only when it is added.
void insert_body_again(mm_physics_scene_object& object, btSoftRigidDynamicsWorld& world)
{
    world.removeRigidBody(object.body.get());
    object.insert_body(world);
}

// Bullet would leave a sleeping body in mid-air when what it lies on or hangs from is removed.
void wake(const btRigidBody* body)
{
    if (body && !(body->getCollisionFlags() & (physics_flag_driven | physics_flag_passive)))
        body->activate();
}

void wake_neighbors(const btRigidBody& removed, btBroadphaseInterface& broadphase)
{
    struct waker final : btBroadphaseAabbCallback
    {
        bool process(const btBroadphaseProxy* proxy) override
        {
            wake(btRigidBody::upcast(static_cast<btCollisionObject*>(proxy->m_clientObject)));
            return true;
        }
    } callback;
    const btBroadphaseProxy& bounds = *removed.getBroadphaseHandle();
    broadphase.aabbTest(bounds.m_aabbMin, bounds.m_aabbMax, callback);
}

void wake_joined(const mm_physics_joint& joint)
{
    wake(body_of(joint.object_a));
    wake(body_of(joint.object_b));
}

void wake_anchored(const mm_physics_rope& rope)
{
    for (const mm_physics_rope_anchor& anchor : rope.anchors)
        wake(body_of(anchor.object));
}

// Vehicles, crates and barrels. Nothing lies on the other kinds, or they stay as long as what lies on them.
template <class object>
constexpr bool can_carry_others =
    std::is_same_v<object, mm_physics_scene_object_compound_shape> ||
    std::is_same_v<object, mm_physics_scene_object_box> || std::is_same_v<object, mm_physics_scene_object_cylinder>;

} // namespace

// ---- objects ----

template <class object>
void mm_physics_scene::remove_object(mm_ring_queue<std::unique_ptr<object>>& objects, mm_physics_scene_object* target)
{
    for (uint32_t i = 0; i < objects.count(); ++i)
    {
        if (objects[i].get() != target)
            continue;
        if (can_carry_others<object> && target->body)
            wake_neighbors(*target->body, *bullet->world.getBroadphase());
        for (const mm_physics_joint* const joint : target->constraints)
            wake_joined(*joint);
        for (const mm_physics_rope* const rope : target->ropes)
            wake_anchored(*rope);
        target->remove_from_world(*this, bullet->world);
        target->is_removed = true;
        removed_objects.push_back(std::move(objects[i]));
        objects.remove_at_swap(i);
        return;
    }
}

void mm_physics_scene::event_create_box::apply(mm_physics_scene& physics)
{
    physics.boxes.push_back(std::move(object))->add_to_world(physics.bullet->world);
}

void mm_physics_scene::event_destroy_box::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.boxes, object);
}

void mm_physics_scene::event_create_cylinder::apply(mm_physics_scene& physics)
{
    physics.cylinders.push_back(std::move(object))->add_to_world(physics.bullet->world);
}

void mm_physics_scene::event_destroy_cylinder::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.cylinders, object);
}

void mm_physics_scene::event_create_sphere::apply(mm_physics_scene& physics)
{
    physics.spheres.push_back(std::move(object))->add_to_world(physics.bullet->world);
}

void mm_physics_scene::event_destroy_sphere::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.spheres, object);
}

void mm_physics_scene::event_create_capsule::apply(mm_physics_scene& physics)
{
    physics.capsules.push_back(std::move(object))->add_to_world(physics.bullet->world);
}

void mm_physics_scene::event_destroy_capsule::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.capsules, object);
}

void mm_physics_scene::event_create_capsule_tree::apply(mm_physics_scene& physics)
{
    mm_physics_scene_object_capsule& tree = *physics.capsule_trees.push_back(std::move(object));
    tree.add_to_world(physics.bullet->world);
    tree.body->setUserIndex(physics_tree_body_index);
}

void mm_physics_scene::event_destroy_capsule_tree::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.capsule_trees, object);
}

void mm_physics_scene::event_create_convex_mesh::apply(mm_physics_scene& physics)
{
    mm_physics_scene_object_convex_mesh& mesh = *physics.convex_meshes.push_back(std::move(object));
    if (!mesh.shape)
        mesh.build_shape();
    mesh.add_to_world(physics.bullet->world, *mesh.shape, false, false);
    add_collision_flags(*mesh.body, physics_flag_not_drawn);
}

void mm_physics_scene::event_destroy_convex_mesh::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.convex_meshes, object);
}

void mm_physics_scene::event_create_triangle_mesh_prebuilt::apply(mm_physics_scene& physics)
{
    mm_physics_scene_object_triangle_mesh& mesh = *physics.triangle_meshes.push_back(std::move(object));
    if (!mesh.shape)
        return;
    mesh.add_to_world(physics.bullet->world, *mesh.shape, false, false);
    add_collision_flags(*mesh.body, physics_flag_custom_material | physics_flag_not_drawn);
}

void mm_physics_scene::event_destroy_triangle_mesh::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.triangle_meshes, object);
}

void mm_physics_scene::event_create_compound_shape::apply(mm_physics_scene& physics)
{
    mm_physics_scene_object_compound_shape& compound = *physics.compound_shapes.push_back(std::move(object));
    constexpr int small_branch = 8; // the cost of the best arrangement grows with the cube
    if (btDbvt* const tree = compound.shape->getDynamicAabbTree())
        tree->optimizeTopDown(small_branch);
    compound.add_to_world(physics.bullet->world, *compound.shape, driven, keep_awake);
}

void mm_physics_scene::event_destroy_compound_shape::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.compound_shapes, object);
}

// ---- ropes and ghosts ----

void mm_physics_scene::event_create_rope::apply(mm_physics_scene& physics)
{
    mm_physics_rope& created = *physics.ropes.push_back(std::move(rope));
    created.attach_anchors();
    physics.bullet->world.addSoftBody(created.soft_body.get(), collision::moving, collision::default_mask);
}

void mm_physics_scene::event_destroy_rope::apply(mm_physics_scene& physics)
{
    for (uint32_t i = 0; i < physics.ropes.count(); ++i)
    {
        if (physics.ropes[i].get() != rope)
            continue;
        wake_anchored(*rope);
        rope->detach_all();
        physics.bullet->world.removeSoftBody(rope->soft_body.get());
        rope->soft_body = nullptr;
        physics.removed_ropes.push_back(std::move(physics.ropes[i]));
        physics.ropes.remove_at_swap(i);
        return;
    }
}

void mm_physics_scene::event_create_ghost::apply(mm_physics_scene& physics)
{
    mm_physics_ghost_object& created = *physics.ghosts.push_back(std::move(ghost));
    btSoftRigidDynamicsWorld& world = physics.bullet->world;
    world.getPairCache()->setInternalGhostPairCallback(&physics.bullet->ghost_pair_callback);
    add_collision_flags(*created.ghost, physics_flag_no_contact_response);
    created.ghost->setWorldTransform(to_bt_transform(created.transform));
    world.addCollisionObject(created.ghost.get(), group, mask);
}

void mm_physics_scene::event_destroy_ghost::apply(mm_physics_scene& physics)
{
    physics.remove_object(physics.ghosts, ghost);
}

// ---- joints ----

// Stores the record and returns whether its Bullet constraint can be built.
template <class record>
bool mm_physics_scene::store_constraint(mm_ring_queue<std::unique_ptr<record>>& constraints,
                                        std::unique_ptr<record>& constraint)
{
    clear_contacts(constraint->object_a, constraint->object_b);
    may_have_torn_joints = true;
    record& filed = *constraints.push_back(std::move(constraint));
    // A joint is notified of an object's removal only if it is in the lists of both objects.
    if (!body_of(filed.object_a) || !body_of(filed.object_b))
        filed.object_a = filed.object_b = nullptr;
    filed.link_objects();
    return filed.object_a && filed.object_b;
}

template <class library_constraint, class... arguments>
void mm_physics_scene::build_constraint(mm_ring_queue<std::unique_ptr<mm_physics_constraint>>& constraints,
                                        std::unique_ptr<mm_physics_constraint>& constraint, arguments... more)
{
    if (!store_constraint(constraints, constraint))
        return;
    mm_physics_constraint& filed = *constraints.back();
    filed.constraint = std::make_unique<library_constraint>(
        *filed.object_a->body, *filed.object_b->body, to_bt_transform(finite_or_identity(filed.frame_a)),
        to_bt_transform(finite_or_identity(filed.frame_b)), more...);
    bullet->world.addConstraint(filed.constraint.get(), filed.disable_collisions);
}

template <class record>
void mm_physics_scene::remove_constraint(mm_ring_queue<std::unique_ptr<record>>& constraints, record* target)
{
    for (uint32_t i = 0; i < constraints.count(); ++i)
    {
        if (constraints[i].get() != target)
            continue;
        wake_joined(*target);
        target->remove_from_world(bullet->world);
        removed_joints.push_back(std::move(constraints[i]));
        constraints.remove_at_swap(i);
        return;
    }
}

void mm_physics_scene::event_create_constraint_fixed::apply(mm_physics_scene& physics)
{
    physics.build_constraint<btFixedConstraint>(physics.fixed_constraints, constraint);
}

void mm_physics_scene::event_destroy_constraint_fixed::apply(mm_physics_scene& physics)
{
    physics.remove_constraint(physics.fixed_constraints, constraint);
}

void mm_physics_scene::event_create_constraint_ball_socket::apply(mm_physics_scene& physics)
{
    if (!physics.store_constraint(physics.ball_socket_constraints, constraint))
        return;
    mm_physics_constraint_ball_socket& filed = *physics.ball_socket_constraints.back();
    filed.constraint = std::make_unique<btPoint2PointConstraint>(*filed.object_a->body, *filed.object_b->body,
                                                                 to_bt_vector(finite_part(filed.pivot_a)),
                                                                 to_bt_vector(finite_part(filed.pivot_b)));
    physics.bullet->world.addConstraint(filed.constraint.get(), filed.disable_collisions);
}

void mm_physics_scene::event_destroy_constraint_ball_socket::apply(mm_physics_scene& physics)
{
    physics.remove_constraint(physics.ball_socket_constraints, constraint);
}

void mm_physics_scene::event_create_constraint_cone_twist::apply(mm_physics_scene& physics)
{
    physics.build_constraint<btConeTwistConstraint>(physics.cone_twist_constraints, constraint);
}

void mm_physics_scene::event_destroy_constraint_cone_twist::apply(mm_physics_scene& physics)
{
    physics.remove_constraint(physics.cone_twist_constraints, constraint);
}

void mm_physics_scene::event_create_constraint_slider::apply(mm_physics_scene& physics)
{
    if (constraint->disable_collisions)
        physics.build_constraint<btSliderConstraint>(physics.slider_constraints, constraint, true);
    else
        physics.build_constraint<mm_balanced_joint<btSliderConstraint>>(physics.slider_constraints, constraint, true);
    // Bullet leaves the position uninitialized until the next step.
    if (btTypedConstraint* const created = physics.slider_constraints.back()->constraint.get())
        static_cast<btSliderConstraint*>(created)->testLinLimits();
}

void mm_physics_scene::event_destroy_constraint_slider::apply(mm_physics_scene& physics)
{
    physics.remove_constraint(physics.slider_constraints, constraint);
}

void mm_physics_scene::event_create_constraint_hinge::apply(mm_physics_scene& physics)
{
    if (physics.store_constraint(physics.hinge_constraints, constraint))
        physics.hinge_constraints.back()->create_hinge(physics.bullet->world);
}

void mm_physics_scene::event_destroy_constraint_hinge::apply(mm_physics_scene& physics)
{
    physics.remove_constraint(physics.hinge_constraints, constraint);
}

// ---- settings of bodies ----

// Has the next step look again for what touches a static object, and queries that keep their results cast again.
void mm_physics_scene::note_static_change(btRigidBody& body)
{
    mark_as_moved(body);
    const btBroadphaseProxy& bounds = *body.getBroadphaseHandle();
    bullet->broadphase.note_change(bounds.m_aabbMin, bounds.m_aabbMax);
}

void mm_physics_scene::event_set_transform::apply(mm_physics_scene& physics)
{
    btRigidBody* body = body_of(object);
    if (!body || !is_finite_transform(transform))
        return;
    constexpr btScalar far_squared = 1; // square meters
    const btTransform target = to_bt_transform(transform);
    const bool has_moved_far = target.getOrigin().distance2(body->getWorldTransform().getOrigin()) > far_squared;
    body->setCenterOfMassTransform(target);
    physics.may_have_torn_joints |=
        std::ranges::any_of(object->constraints, [](const mm_physics_joint* joint) { return is_torn(*joint); });
    object->driven_target = transform; // a driven body would return to its old target, and fling what is on its way
    if (has_moved_far) // Bullet would keep the old contacts for a while, and push the body back out of them
        physics.bullet->world.mark_pairs_of(*body);
    if (has_moved_far || object->mass == 0 || !body->isActive()) // Bullet refreshes the bounds of active bodies only
        physics.bullet->world.update_bounds(*body);
    if (object->mass == 0)
        physics.note_static_change(*body); // triangles may have moved within the same bounds
}

void mm_physics_scene::event_set_transform_kinematic::apply(mm_physics_scene&)
{
    btRigidBody* const body = body_of(object);
    if (!body || !is_finite_transform(transform))
        return;
    if (transform == object->driven_target)
    {
        body->setDeactivationTime(gDeactivationTime); // once it stands still, it doesn't wake what rests on it
        return;
    }
    object->driven_target = transform;
    body->activate();
}

void mm_physics_scene::event_set_transform_ghost::apply(mm_physics_scene&)
{
    if (ghost && !ghost->is_removed && is_finite_transform(transform))
        ghost->ghost->setWorldTransform(to_bt_transform(transform));
}

void mm_physics_scene::event_set_friction::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setFriction(finite_or_zero(friction));
}

void mm_physics_scene::event_set_collision_flags::apply(mm_physics_scene& physics)
{
    btRigidBody* const body = body_of(object);
    if (!body)
        return;
    if (object->owner && object->owner->kind == e_physics_user::character)
        body->setUserIndex(physics_character_body_index);
    // Scenery pushes bodies to the side that they are on, but its seams are as smooth as those of other meshes.
    if (body->getCollisionShape()->getShapeType() == TRIANGLE_MESH_SHAPE_PROXYTYPE &&
        !(flags & physics_flag_custom_material))
        flags |= physics_flag_custom_material | physics_flag_two_sided;
    const int changed = flags ^ body->getCollisionFlags();
    if (changed != 0 && object->mass == 0)
        physics.note_static_change(*body);
    if (!(flags & physics_flag_passive))
        body->setCollisionFlags(flags);
    else // Bullet simulates no kinematic body, and doesn't look for the motion of a sleeping one
        body->setCollisionFlags(flags | physics_flag_kinematic | physics_flag_no_contact_response);
    if (changed & physics_flag_passive)
        body->forceActivationState(flags & physics_flag_passive ? ISLAND_SLEEPING
                                   : object->stays_awake        ? DISABLE_DEACTIVATION
                                                                : ACTIVE_TAG);
    if (changed & flags & physics_flag_driven)
        body->activate(); // it moves to its target
}

void mm_physics_scene::event_set_collision_masks::apply(mm_physics_scene& physics)
{
    if (!body_of(object))
        return;
    object->group = group;
    object->mask = mask;
    insert_body_again(*object, physics.bullet->world);
}

void mm_physics_scene::event_set_overlap_group::apply(mm_physics_scene& physics)
{
    btRigidBody* const body = body_of(object);
    if (!body || body->getUserIndex2() == overlap_group)
        return;
    body->setUserIndex2(overlap_group);
    if (overlap_group > 0) // a body only leaves its old group alone to join none
        physics.bullet->world.mark_pairs_of(*body);
    else
        physics.bullet->world.refreshBroadphaseProxy(body); // finds new pairs
}

void mm_physics_scene::event_set_ccd::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
    {
        body->setCcdMotionThreshold(finite_or_zero(motion_threshold));
        body->setCcdSweptSphereRadius(finite_or_zero(swept_sphere_radius));
    }
}

void mm_physics_scene::event_set_linear_velocity::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setLinearVelocity(to_bt_vector(finite_part(velocity)));
}

void mm_physics_scene::event_set_angular_velocity::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
    {
        body->setAngularVelocity(to_bt_vector(finite_part(velocity)));
        body->activate();
    }
}

void mm_physics_scene::event_set_impulse::apply(mm_physics_scene&)
{
    btRigidBody* body = pushable_body_of(object);
    if (!body)
        return;
    add_impulse(*body, impulse, relative_position);
    if (wake)
        body->activate();
}

void mm_physics_scene::event_set_impulse_threshold::apply(mm_physics_scene&)
{
    btRigidBody* body = pushable_body_of(object);
    if (!body)
        return;
    add_impulse(*body, impulse, relative_position);
    if (!is_asleep(*body))
        *memory = finite_part(impulse);
    else if (vec3_length_squared((impulse - *memory) * object->inverse_mass) > 0.7f)
        body->activate();
}

void mm_physics_scene::event_set_torque::apply(mm_physics_scene&)
{
    if (btRigidBody* body = pushable_body_of(object))
        body->applyTorque(to_bt_vector(finite_part(torque)) * body->getLinearFactor());
}

void mm_physics_scene::event_set_damping::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setDamping(finite_or_zero(object->linear_damping), finite_or_zero(object->angular_damping));
}

void mm_physics_scene::event_set_gravity::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setGravity({0, -finite_or_zero(gravity), 0});
}

void mm_physics_scene::event_set_mass::apply(mm_physics_scene& physics)
{
    btRigidBody* body = body_of(object);
    if (!body)
        return;
    if (!make_finite(object->mass))
        object->inverse_mass = 0;
    const bool was_static = body->isStaticObject();
    body->setMassProps(object->mass, object->compute_inertia(*body->getCollisionShape()));
    body->updateInertiaTensor();
    if (body->isStaticObject() == was_static)
        return;
    insert_body_again(*object, physics.bullet->world);
    body->activate();
}

void mm_physics_scene::event_set_active::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->activate();
}

void mm_physics_scene::event_set_activate::apply(mm_physics_scene&)
{
    btRigidBody* const body = body_of(object);
    if (body && object->stays_awake)
        body->forceActivationState(DISABLE_DEACTIVATION); // it may have been allowed to sleep before
    else if (body)
        body->activate();
}

void mm_physics_scene::event_put_to_sleep::apply(mm_physics_scene&)
{
    btRigidBody* const body = pushable_body_of(object);
    if (!body || object->stays_awake)
        return;
    body->setLinearVelocity({0, 0, 0});
    body->setAngularVelocity({0, 0, 0});
    body->forceActivationState(ISLAND_SLEEPING);
}

void mm_physics_scene::event_set_activate_threshold::apply(mm_physics_scene&)
{
    btRigidBody* body = body_of(object);
    if (!body)
        return;
    if (!is_asleep(*body))
        *memory = finite_or_zero(value);
    else if (std::abs(value - *memory) > 0.01f)
        body->activate();
}

void mm_physics_scene::event_set_deactivation_time::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setDeactivationTime(finite_or_zero(time));
}

void mm_physics_scene::event_set_sleeping_thresholds::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setSleepingThresholds(finite_or_zero(linear), finite_or_zero(angular));
}

void mm_physics_scene::event_set_angular_factor::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setAngularFactor(finite_or_zero(factor));
}

void mm_physics_scene::event_set_angular_factor_axes::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setAngularFactor(to_bt_vector(finite_part(factors)));
}

void mm_physics_scene::event_set_linear_factor::apply(mm_physics_scene&)
{
    if (btRigidBody* body = body_of(object))
        body->setLinearFactor(to_bt_vector(finite_part(factors)));
}

// Drops the contacts of two objects that no longer collide. They would otherwise persist until the objects separate.
void mm_physics_scene::clear_contacts(mm_physics_scene_object* object, mm_physics_scene_object* other)
{
    btCollisionObject* const library_object = object ? object->collision_object() : nullptr;
    btCollisionObject* const library_other = other ? other->collision_object() : nullptr;
    if (!library_object || !library_other || library_object == library_other)
        return;
    btOverlappingPairCache& pairs = *bullet->world.getPairCache();
    if (btBroadphasePair* pair =
            pairs.findPair(library_object->getBroadphaseHandle(), library_other->getBroadphaseHandle()))
        pairs.cleanOverlappingPair(*pair, &bullet->dispatcher);
}

// Bullet stores raw addresses and accepts duplicates, so the objects' own lists track what it holds. It counts the
// pairs of joints separately, so removing one of our pairs leaves those in place.
void mm_physics_scene::set_ignored(mm_physics_scene_object* object, mm_physics_scene_object* other, bool ignore)
{
    btCollisionObject* library_object = object ? object->collision_object() : nullptr;
    btCollisionObject* library_other = other ? other->collision_object() : nullptr;
    if (!library_object || !library_other || object == other)
        return;
    const bool is_ignored = std::find(object->ignored.begin(), object->ignored.end(), other) != object->ignored.end();
    if (ignore == is_ignored)
        return;
    if (ignore)
    {
        object->ignored.push_back(other);
        other->ignored_by.push_back(object);
    }
    else
    {
        object->ignored.remove_value(other);
        other->ignored_by.remove_value(object);
    }
    library_object->setIgnoreCollisionCheck(library_other, ignore);
    clear_contacts(object, other);
}

void mm_physics_scene::event_set_ignore_collision_check::apply(mm_physics_scene& physics)
{
    physics.set_ignored(object, other, ignore);
}

void mm_physics_scene::event_set_clear_ignore_collision_checks::apply(mm_physics_scene& physics)
{
    while (object && !object->ignored.empty())
        physics.set_ignored(object, object->ignored.back(), false);
}

void mm_physics_scene::event_set_object_ghost_ignore_collisions::apply(mm_physics_scene& physics)
{
    physics.set_ignored(ghost, object, ignore);
}

void mm_physics_scene::event_set_object_ghost_ignore_collisions_ghost::apply(mm_physics_scene& physics)
{
    physics.set_ignored(ghost, other, ignore);
}

// ---- settings of ropes ----

void mm_physics_scene::event_set_object_rope_rest_length::apply(mm_physics_scene&)
{
    if (rope && rope->soft_body)
        rope->set_rest_length(finite_or_zero(length));
}

void mm_physics_scene::event_set_object_rope_node_impulse::apply(mm_physics_scene&)
{
    if (rope && rope->soft_body && node >= 0 && node < rope->soft_body->m_nodes.size())
        rope->soft_body->addForce(to_bt_vector(finite_part(impulse)), node);
}

void mm_physics_scene::event_set_object_rope_node_link_data::apply(mm_physics_scene&)
{
    if (rope && rope->soft_body)
        rope->restore(nodes, links);
}

// ---- settings of joints ----

void mm_physics_scene::event_set_constraint_silder_linear_limits::apply(mm_physics_scene&)
{
    if (auto* slider = constraint_of<btSliderConstraint>(constraint))
    {
        slider->setLowerLinLimit(finite_or_zero(lower));
        slider->setUpperLinLimit(finite_or_zero(upper));
    }
}

void mm_physics_scene::event_set_constraint_silder_angular_limits::apply(mm_physics_scene&)
{
    if (auto* slider = constraint_of<btSliderConstraint>(constraint))
    {
        slider->setLowerAngLimit(finite_or_zero(lower));
        slider->setUpperAngLimit(finite_or_zero(upper));
    }
}

void mm_physics_scene::event_set_constraint_slider_power::apply(mm_physics_scene&)
{
    if (auto* slider = constraint_of<btSliderConstraint>(constraint))
    {
        slider->setPoweredLinMotor(enabled);
        slider->setTargetLinMotorVelocity(finite_or_zero(target_velocity));
        slider->setMaxLinMotorForce(finite_or_zero(maximum_force));
    }
}

void mm_physics_scene::event_set_constraint_slider_power_angular::apply(mm_physics_scene&)
{
    if (auto* slider = constraint_of<btSliderConstraint>(constraint))
    {
        slider->setPoweredAngMotor(enabled);
        slider->setTargetAngMotorVelocity(finite_or_zero(target_velocity));
        slider->setMaxAngMotorForce(finite_or_zero(maximum_force));
    }
}

void mm_physics_scene::event_set_constraint_slider_set_frames::apply(mm_physics_scene&)
{
    if (auto* slider = constraint_of<btSliderConstraint>(constraint))
        slider->setFrames(to_bt_transform(finite_or_identity(frame_a)), to_bt_transform(finite_or_identity(frame_b)));
}

void mm_physics_scene::event_set_constraint_cone_twist_limits::apply(mm_physics_scene&)
{
    if (auto* cone_twist = constraint_of<btConeTwistConstraint>(constraint))
        cone_twist->setLimit(finite_or_zero(swing_span_1), finite_or_zero(swing_span_2), finite_or_zero(twist_span),
                             finite_or_zero(softness), finite_or_zero(bias), 1);
}

void mm_physics_scene::event_set_constraint_cone_twist_damping::apply(mm_physics_scene&)
{
    if (auto* cone_twist = constraint_of<btConeTwistConstraint>(constraint))
        cone_twist->setDamping(finite_or_zero(damping));
}

void mm_physics_scene::event_set_constraint_cone_twist_power::apply(mm_physics_scene&)
{
    if (auto* cone_twist = constraint_of<btConeTwistConstraint>(constraint))
    {
        cone_twist->enableMotor(enabled);
        cone_twist->setMaxMotorImpulse(finite_or_zero(maximum_impulse));
        const btQuaternion rotation(target.x, target.y, target.z, target.w);
        cone_twist->setMotorTarget(std::isnormal(rotation.length2()) ? rotation : btQuaternion::getIdentity());
    }
}

void mm_physics_scene::event_set_constraint_fixed_set_frames::apply(mm_physics_scene&)
{
    if (auto* fixed = constraint_of<btFixedConstraint>(constraint))
        fixed->setFrames(to_bt_transform(finite_or_identity(frame_a)), to_bt_transform(finite_or_identity(frame_b)));
}

void mm_physics_scene::event_set_constraint_ball_socket_pivot_a::apply(mm_physics_scene&)
{
    if (auto* ball_socket = constraint_of<btPoint2PointConstraint>(constraint))
        ball_socket->setPivotA(to_bt_vector(finite_part(pivot)));
}

void mm_physics_scene::event_set_constraint_ball_socket_feedback::apply(mm_physics_scene&)
{
    auto* ball_socket = constraint_of<btPoint2PointConstraint>(constraint);
    if (!ball_socket || enabled == (constraint->feedback != nullptr))
        return;
    ball_socket->setJointFeedback(nullptr);
    constraint->feedback = enabled ? std::make_unique<btJointFeedback>() : nullptr;
    ball_socket->setJointFeedback(constraint->feedback.get());
}

void mm_physics_scene::event_set_constraint_hinge_angular_limits::apply(mm_physics_scene&)
{
    if (auto* hinge = constraint_of<btHingeConstraint>(constraint))
        hinge->setLimit(finite_or_zero(low), finite_or_zero(high), 0.9f, 0.3f, 1);
}

void mm_physics_scene::event_set_constraint_hinge_power::apply(mm_physics_scene&)
{
    if (auto* hinge = constraint_of<btHingeConstraint>(constraint))
    {
        hinge->enableAngularMotor(enabled, finite_or_zero(target_velocity), finite_or_zero(maximum_impulse));
        constraint->max_motor_impulse = finite_or_zero(maximum_impulse);
    }
}

void mm_physics_scene::event_set_constraint_hinge_set_frames::apply(mm_physics_scene&)
{
    if (auto* hinge = constraint_of<btHingeConstraint>(constraint))
        hinge->setFrames(to_bt_transform(finite_or_identity(frame_a)), to_bt_transform(finite_or_identity(frame_b)));
}
