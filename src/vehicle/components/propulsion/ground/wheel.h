// A simple wheel: a sphere on a motorized hinge that Bullet rolls, with extra friction at its contacts.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/components/propulsion/ground/tire_effects.h"
#include "vehicle/framework/component_base.h"

struct mm_physics_constraint;
struct mm_physics_ghost_object;
struct mm_physics_scene_object_sphere;

class c_scene_vehicle_component_wheel final : public c_scene_vehicle_component_extended_base
{
public:
    // The friction state for one object that the tire touches.
    struct contact_anchor
    {
        const mm_physics_scene_object* object = nullptr; // only compared; it may be gone
        mm_vec3d point;
        mm_vec3 normal;
        mm_vec3 slip;
        mm_vec3 force;
        mm_vec3d anchor;       // where the brake holds the tire
        mm_vec3d anchor_local; // the same in the sphere's space
        bool is_touched = false;
    };
    uint32_t get_type() const override { return 4; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    mm_physics_scene_object* get_own_physics_object() const override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    bool has_vehicle_link() const override { return true; }
    float* get_vehicle_link_value() override;
    float* get_vehicle_link_state() override { return &body_gravity; }

    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    bool is_usable() const override { return true; }
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void render_extra(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform) const override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    c_vehicle_logic_slot_input_bool brake_input;
    c_vehicle_logic_slot_input_f32 variable_brake_input, steering_input;
    c_vehicle_torque_slot torque_slot;
    float grip_factor = 1;

    bool is_on = false;          // the brake
    float prev_rotation = 0;     // hinge angle, radians
    float rotation_speed = 0;    // radians per second
    float steering_rotation = 0; // radians, -1 to 1
    bool spin_flip = false;
    bool steering_flip = false;

    float body_mass = 0;
    float body_gravity = 0;
    mm_physics_scene_object_sphere* sphere = nullptr;
    mm_physics_constraint* hinge = nullptr;
    mm_physics_ghost_object* ghost = nullptr;
    std::vector<contact_anchor> anchors;
    c_tire_effects effects;

private:
    void steer(mm_physics_scene& physics);
    void apply_friction(const c_component_tick& context, mm_physics_scene_object& ground, const mm_vec3& normal,
                        const mm_vec3& first_normal, float depth, c_tire_slip& worst_slip);

    mm_mat4d hinge_frame_a, hinge_frame_b;
    mm_mat4d previous_sphere_transform; // of the last rendered frame
    mm_shared_ptr<mm_vec3> impulse_memory{new mm_vec3};
};
