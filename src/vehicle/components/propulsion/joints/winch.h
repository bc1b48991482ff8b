// A winch, which joins two bodies of a vehicle with a cable of variable length.
#pragma once

#include "render/base/resources/owned_resource.h"
#include "vehicle/components/propulsion/joints/multibody.h"

struct mm_physics_rope;

class c_scene_vehicle_component_winch final : public c_scene_vehicle_component_multibody
{
public:
    uint32_t get_type() const override { return 20; }
    c_scene_vehicle_component_winch* as_winch() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_constraint(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                           mm_physics_scene_object& secondary_object, const mm_vec3& center_of_mass,
                           const mm_vec3& secondary_center_of_mass) override;
    void destroy_constraint(mm_physics_scene& physics) override;
    float get_moving_mass() const override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;

    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    void create_resources(c_resource_manager_deferred& manager) override;
    void release_resources(c_resource_manager_deferred& manager) override;
    void after_body_tick() override;
    bool has_bounds() const override { return true; }
    mm_aabb get_bounds() const override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_vehicle_logic_slot_input_bool down_input; // shortens the cable
    c_vehicle_logic_slot_input_bool up_input;   // lengthens it
    c_vehicle_logic_slot_output_f32 length_output;

    mm_physics_rope* rope = nullptr;
    float cable_position = 0; // rest length, meters

private:
    mm_vec3d get_winch_anchor() const; // world space
    mm_vec3d get_hook_anchor() const;
    bool reel_cable(const c_component_tick& context);
    void straighten_cable(mm_physics_scene& physics);

    mm_vec3 winch_anchor, hook_anchor; // each in its body's physics object
    bool was_teleported = false;

    c_resource_manager_deferred* resources = nullptr;
    c_owned_geometry cable_geometry;
    mm_vec3d cable_origin; // the geometry's vertices are relative to it
    std::vector<mm_vec3d> previous_vertices;
};
