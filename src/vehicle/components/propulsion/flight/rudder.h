// A rudder or control surface, which deflects the water or air that flows across it.
#pragma once

#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

class c_scene_vehicle_component_rudder final : public c_scene_vehicle_component_extended_base
{
public:
    static constexpr uint32_t flag_air_lift = 0x8000;
    uint32_t get_type() const override { return 18; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;

    bool is_usable() const override { return true; }
    std::vector<required_link> list_required_links() const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void render_extra(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform) const override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    c_vehicle_logic_slot_input_f32 input;
    c_vehicle_electric_slot electric_slot;

    float input_rotation = 0; // the deflection reached, -1 to 1
    float angle = 0;          // radians, between the definition's limits
    bool mirrored = false;    // the input's sign is reversed
    bool is_enclosed = false; // by a compartment, so it applies no force
    mm_vec3 force_sum;        // of the last update
    mm_vec3d force_point;

private:
    void move_surface();
    mm_vec3 get_normal() const; // component space
    mm_vec3 get_air_force(const mm_vec3& normal, const mm_vec3& air_velocity, float body_mass) const;
};
