#include "physics/joints/physics_constraint.h"

#include <BulletDynamics/ConstraintSolver/btHingeConstraint.h>
#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

#include "physics/joints/balanced_joint.h"
#include "physics/library/conversion.h"
#include "physics/library/finite_values.h"
#include "physics/physics_scene_object.h"

mm_physics_joint::~mm_physics_joint() = default;

void mm_physics_joint::link_objects()
{
    if (!object_a || !object_b)
        return;
    object_a->constraints.push_back(this);
    object_b->constraints.push_back(this);
}

void mm_physics_joint::unlink_objects()
{
    for (mm_physics_scene_object* object : {object_a, object_b})
        while (object && object->constraints.remove_value(this))
            continue;
}

void mm_physics_joint::remove_from_world(btDynamicsWorld& world)
{
    if (constraint)
        world.removeConstraint(constraint.get());
    constraint = nullptr;
    unlink_objects();
    object_a = object_b = nullptr;
}

void mm_physics_constraint::create_hinge(btDynamicsWorld& world)
{
    const btTransform in_a = to_bt_transform(finite_or_identity(frame_a));
    const btTransform in_b = to_bt_transform(finite_or_identity(frame_b));
    if (disable_collisions)
        constraint = std::make_unique<btHingeConstraint>(*object_a->body, *object_b->body, in_a, in_b, false);
    else
        constraint =
            std::make_unique<mm_balanced_joint<btHingeConstraint>>(*object_a->body, *object_b->body, in_a, in_b, false);
    world.addConstraint(constraint.get(), disable_collisions);
}

mm_physics_constraint_ball_socket::mm_physics_constraint_ball_socket() = default;

mm_physics_constraint_ball_socket::~mm_physics_constraint_ball_socket() = default;
