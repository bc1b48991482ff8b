// A flight stabilizer. It mixes the pilot's commands with the body's motion and outputs rotor commands.
#pragma once

#include "foundation/math/matrix.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/part_time_cycle.h"

class c_scene_vehicle_component_gyro final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 14; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;

    bool is_usable() const override { return true; }
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    std::vector<required_link> list_required_links() const override;

    c_vehicle_logic_slot_input_f32 inputs[4]; // roll, pitch, yaw, lift
    c_vehicle_logic_slot_input_bool hold_input;
    c_vehicle_logic_slot_output_f32 outputs[4]; // roll, pitch, yaw, throttle
    c_vehicle_electric_slot electric_slot;

    mm_vec3 delta_damping = {1, 1, 1}; // gains for roll, pitch and yaw
    float throttle_min = 0.01f;
    float throttle_max = 1;

    mm_vec4 axis;              // the clamped inputs of the last powered tick
    mm_vec3 previous_velocity; // world space
    c_part_time_cycle damage_cycle;

private:
    void clear_outputs();
    void stabilize(const mm_physics_scene_object& object);
};
