// Components with little or no behavior: blocks, pipes and shafts, and floats.
#pragma once

#include "logic/links/vehicle_logic_slot.h"
#include "vehicle/framework/component_base.h"

class c_scene_vehicle_component_block final : public c_scene_vehicle_component_base
{
public:
    uint32_t get_type() const override { return 0; }
    c_scene_vehicle_component_block* as_block() override { return this; }
};

class c_scene_vehicle_component_basic final : public c_scene_vehicle_component_base
{
public:
    uint32_t get_type() const override { return 9; }
};

class c_scene_vehicle_component_buoyancy final : public c_scene_vehicle_component_dynamic_base
{
public:
    uint32_t get_type() const override { return 3; }
    c_scene_vehicle_component_buoyancy* as_buoyancy() override { return this; }
};

// A pipe or shaft, which extends a fluid or torque network.
class c_scene_vehicle_component_transmission_line final : public c_scene_vehicle_component_dynamic_base
{
public:
    uint32_t get_type() const override { return 6; }
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override { return {}; }
};

// A decorative part with one unused number input.
class c_scene_vehicle_component_basic_dynamic final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 12; }
    void bind_definition_nodes() override
    {
        input.node = find_logic_node(0, e_logic_node_mode::input, e_logic_node_type::number);
    }
    void register_slots() override
    {
        clear_slot_lists();
        register_logic_slot(input);
    }

    c_vehicle_logic_slot_input_f32 input;
};

class c_scene_vehicle_component_fire final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 26; }
    c_scene_vehicle_component_fire* as_fire() override { return this; }
};

// Keeps its vehicle loaded when no player is near.
class c_scene_vehicle_component_no_sleep final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 46; }
    c_scene_vehicle_component_no_sleep* as_no_sleep() override { return this; }
};
