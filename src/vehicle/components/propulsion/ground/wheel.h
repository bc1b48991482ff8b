// A simple wheel: a sphere on a motorized hinge that Bullet rolls, with extra friction at its contacts.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"

struct mm_physics_ghost_object;

// `rotation_speed` is in radians per second.
class c_scene_vehicle_component_wheel final : public c_scene_vehicle_component_wheel_base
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
        mm_vec3d parked_local; // where the wheel was parked, in the ground's space
        bool is_touched = false;
        bool is_parked = false;
    };
    uint32_t get_type() const override { return 4; }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return 2; }
    bool has_vehicle_link() const override { return true; }
    float* get_vehicle_link_value() override;
    float* get_vehicle_link_state() override { return &body_gravity; }
    float get_moving_mass() const override;

    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    void build_property_panel(c_property_rows& rows) override;
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void render_extra(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform) const override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    float body_mass = 0;
    float body_gravity = 0;
    uint32_t wheel_count = 1; // simple wheels of the same body
    mm_physics_ghost_object* ghost = nullptr;
    std::vector<contact_anchor> anchors;

private:
    void steer(mm_physics_scene& physics);
    void apply_friction(const c_component_tick& context, mm_physics_scene_object& ground, const mm_vec3& normal,
                        const mm_vec3& first_normal, float depth, c_tire_slip& worst_slip);
    // Returns the force that holds the vehicle where the wheel was parked, or 0 unless the wheel is locked.
    mm_vec3 update_parking_force(const c_component_tick& context, const mm_physics_scene_object& ground,
                                 contact_anchor& contact) const;

    mm_mat4d previous_sphere_transform; // of the last rendered frame
    uint32_t ticks_without_angle = 0;   // while the spin can't be measured from the hinge
    mm_shared_ptr<mm_vec3> impulse_memory{new mm_vec3};
};
