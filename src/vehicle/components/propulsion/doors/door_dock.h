// A hinged, powered door that docks to another one, joining their bodies and the compartments behind them.
#pragma once

#include "vehicle/components/propulsion/couplings/magnetic_pull.h"
#include "vehicle/components/propulsion/doors/door.h"

class c_scene_vehicle_component_door_dock final : public c_scene_vehicle_component_door
{
public:
    // Offsets from the magnet point that have to line up with the partner's, in voxels.
    static constexpr mm_vec3 corners[] = {{0, 1, 0}, {1, 0, 0}, {0, -1, 0}, {-1, 0, 0}};
    uint32_t get_type() const override { return 29; }
    c_scene_vehicle_component_door_dock* as_door_dock() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override { is_on = is_attract = false; }
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    // Does nothing if either door is oblong and the two are a quarter turn apart.
    void connect(mm_physics_scene& physics, c_scene_vehicle_component_door_dock& other);
    void disconnect(mm_physics_scene& physics);
    c_scene_vehicle_component_dynamic_base* get_partner() const override { return partner; }
    void join_partner(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& other) override;
    void part_from_partner(mm_physics_scene& physics) override;

    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    c_vehicle_logic_slot_input_bool attract_input;
    c_vehicle_logic_slot_output_bool connected_output;
    c_vehicle_logic_slot_input_bool data_bool_input;
    c_vehicle_logic_slot_output_bool data_bool_output;
    c_vehicle_logic_slot_input_f32 data_number_input;
    c_vehicle_logic_slot_output_f32 data_number_output;
    c_vehicle_logic_slot_input_composite composite_input;
    c_vehicle_logic_slot_output_composite composite_output;

    c_scene_vehicle_component_door_dock* partner = nullptr;
    mm_physics_constraint* dock_joint = nullptr; // server only; both partners point to it
    bool is_attract = false;
    c_magnetic_pull pull;

private:
    bool is_hinged() const override { return true; }
    void set_partner(c_scene_vehicle_component_door_dock* other);
};
