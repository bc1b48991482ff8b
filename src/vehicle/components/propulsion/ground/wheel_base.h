// What the simple and the advanced wheel share: inputs, brake and steering state, and a sphere on a hinge.
#pragma once

#include "foundation/math/matrix.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/components/propulsion/ground/tire_effects.h"
#include "vehicle/framework/component_base.h"

struct mm_physics_constraint;
struct mm_physics_scene_object_sphere;

class c_scene_vehicle_component_wheel_base : public c_scene_vehicle_component_extended_base
{
public:
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override { effects.sound.clear(); }
    mm_physics_scene_object* get_own_physics_object() const override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;

    bool is_usable() const override { return true; }
    bool can_rename() const override { return true; }
    bool has_dynamic_render() const override { return true; }

    c_vehicle_logic_slot_input_bool brake_input;
    c_vehicle_logic_slot_input_f32 variable_brake_input, steering_input;
    c_vehicle_torque_slot torque_slot;
    float grip_factor = 1;

    bool is_on = false;          // the brake
    float prev_rotation = 0;     // spin angle, radians
    float rotation_speed = 0;    // each class documents its unit
    float steering_rotation = 0; // radians, -1 to 1
    bool spin_flip = false;
    bool steering_flip = false;

    mm_physics_scene_object_sphere* sphere = nullptr;
    mm_physics_constraint* hinge = nullptr;
    c_tire_effects effects;

protected:
    // Returns how much of a tire's grip pushes the object below it back. All of it would fling a light one away. The
    // grip is in newtons for each m/s of slip.
    static float get_reaction_share(const mm_physics_scene_object& ground, float grip);
    void update_steering(); // a damaged wheel keeps its direction
    // Wakes a parked vehicle whose wheels are driven. Their force alone only does if it changes a lot.
    void wake_if_turned(const c_component_tick& context, float brake) const;
    // Wakes a parked vehicle whose brake is released, so that it rolls down a slope. `brake` is from 0 to 1.
    void wake_if_released(const c_component_tick& context, float brake);

    mm_mat4d hinge_frame_a, hinge_frame_b;

private:
    std::vector<required_link> list_required_links() const override;
    std::vector<mm_string> list_build_faults() const override;
    // Returns whether Steering is linked, but would turn the wheel about a horizontal axis. A wheel on a joint's moving
    // side, such as a landing gear, may stand upright later.
    bool tilts_instead_of_steering() const;

    float held_brake = 0; // the strongest since the vehicle was last woken
};
