// A piece of the frame or panel of a door that players assemble themselves.
#pragma once

#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

struct c_vehicle_door_opening;

// The definition's "custom_door_type".
enum class e_custom_door_piece : uint32_t
{
    frame_edge = 0,
    frame_corner = 1,
    panel_edge = 2,
    panel_corner = 3,
    frame_controller = 4,
    hinge = 5 // a multibody component: the primary is part of the frame, the secondary part of the panel
};

class c_scene_vehicle_component_door_custom final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 30; }
    c_scene_vehicle_component_door_custom* as_door_custom() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;
    bool is_usable() const override { return true; }

    c_vehicle_logic_slot_input_bool lock_input;
    c_vehicle_logic_slot_output_bool closed_output;
    c_vehicle_door_opening* opening = nullptr; // set by the body for the controller of a closed frame
};
