// The records of joints between two physics objects.
#pragma once

#include <memory>

#include "foundation/math/matrix.h"

class btTypedConstraint;
class btDynamicsWorld;
struct btJointFeedback;
struct mm_physics_scene_object;

// Base of all joints. The Bullet constraint exists once the create command is applied, and only while both objects have
// a body. If either object is removed first, both object pointers become null.
struct mm_physics_joint
{
    virtual ~mm_physics_joint();

    // Adds the joint to the lists of both objects, or to neither.
    void link_objects();
    void unlink_objects();
    // Removes the Bullet constraint from the world and deletes it. The record remains, but its object pointers are
    // cleared, because it would no longer be notified of their removal.
    void remove_from_world(btDynamicsWorld& world);

    mm_physics_scene_object* object_a = nullptr;
    mm_physics_scene_object* object_b = nullptr;
    bool disable_collisions = false; // between the two objects
    std::unique_ptr<btTypedConstraint> constraint;
};

// A fixed, cone-twist, slider or hinge joint.
struct mm_physics_constraint final : mm_physics_joint
{
    // A slider's position along its axis, in meters, or a hinge's angle, after the last step.
    float get_value() const { return value; }
    void create_hinge(btDynamicsWorld& world);

    mm_mat4d frame_a; // each in its own object's space
    mm_mat4d frame_b;
    float value = 0;
    float max_motor_impulse = 0; // of a hinge, per substep of 1/180 s

    struct motor
    {
        bool enabled = false;
        float target_velocity = 0;
        float limit = 0; // force or impulse

        bool operator==(const motor&) const = default;
    };
    motor posted_motor; // as last posted for the slider's axis or the hinge; a new joint has none
};

struct mm_physics_constraint_ball_socket final : mm_physics_joint
{
    mm_physics_constraint_ball_socket();
    ~mm_physics_constraint_ball_socket() override;

    mm_vec3d pivot_a; // each in its own object's space
    mm_vec3d pivot_b;
    // The joint's force after the last step, as an impulse over 1/180 s. Not updated while feedback is off.
    float applied_impulse = 0;
    std::unique_ptr<btJointFeedback> feedback; // set while feedback is on
};
