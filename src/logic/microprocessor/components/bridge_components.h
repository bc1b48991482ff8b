// Bridge components, which carry values between the vehicle's slots and a program.
#pragma once

#include "logic/microprocessor/microprocessor_component.h"

// Bridge ids overlap those of the other components, so the two are stored in separate lists.
template <uint32_t type_id, mm_logic_value value_type, e_logic_node_mode direction>
class c_microprocessor_component_bridge final : public c_microprocessor_component_base
{
public:
    static constexpr uint32_t id = type_id;
    static constexpr e_logic_node_type type = logic_node_type_of<value_type>;
    static constexpr e_logic_node_mode mode = direction;

    uint32_t get_type() const override { return type_id; }
    bool is_bridge() const override { return true; }
    bool is_input_bridge() const override { return mode == e_logic_node_mode::input; }
    bool is_output_bridge() const override { return mode == e_logic_node_mode::output; }

    c_microprocessor_logic_node_input_of<value_type> in{*this};
    c_microprocessor_logic_node_output_of<value_type> out{*this};
};

using c_microprocessor_component_bridge_bool_input =
    c_microprocessor_component_bridge<0, bool, e_logic_node_mode::input>;
using c_microprocessor_component_bridge_bool_output =
    c_microprocessor_component_bridge<1, bool, e_logic_node_mode::output>;
using c_microprocessor_component_bridge_f32_input =
    c_microprocessor_component_bridge<2, float, e_logic_node_mode::input>;
using c_microprocessor_component_bridge_f32_output =
    c_microprocessor_component_bridge<3, float, e_logic_node_mode::output>;
using c_microprocessor_component_bridge_composite_input =
    c_microprocessor_component_bridge<4, c_vehicle_logic_data_composite, e_logic_node_mode::input>;
using c_microprocessor_component_bridge_composite_output =
    c_microprocessor_component_bridge<5, c_vehicle_logic_data_composite, e_logic_node_mode::output>;
using c_microprocessor_component_bridge_video_input =
    c_microprocessor_component_bridge<6, c_vehicle_logic_data_video, e_logic_node_mode::input>;
using c_microprocessor_component_bridge_video_output =
    c_microprocessor_component_bridge<7, c_vehicle_logic_data_video, e_logic_node_mode::output>;
using c_microprocessor_component_bridge_audio_input =
    c_microprocessor_component_bridge<8, c_vehicle_logic_data_audio, e_logic_node_mode::input>;
using c_microprocessor_component_bridge_audio_output =
    c_microprocessor_component_bridge<9, c_vehicle_logic_data_audio, e_logic_node_mode::output>;
