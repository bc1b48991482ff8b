// Components that read, write or switch composite signals. Channels count from 0 in code and from 1 for players.
#pragma once

#include "logic/microprocessor/components/component_shapes.h"

using c_microprocessor_component_composite_switchbox =
    c_microprocessor_component_switchbox<c_vehicle_logic_data_composite>;
using c_microprocessor_component_video_switchbox = c_microprocessor_component_switchbox<c_vehicle_logic_data_video>;
using c_microprocessor_component_audio_switchbox = c_microprocessor_component_switchbox<c_vehicle_logic_data_audio>;

constexpr int32_t channel_from_node = -1; // channel setting that takes the channel from an input node

template <mm_logic_value type> class c_microprocessor_component_composite_read : public c_microprocessor_component_base
{
public:
    c_microprocessor_component_composite_read() { channel_number.disabled = true; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_microprocessor_logic_node_input_composite composite{*this};
    c_microprocessor_logic_node_input_f32 channel_number{*this}; // from 1, rounded
    c_microprocessor_logic_node_output_of<type> out{*this};

private:
    int32_t channel = 0;
};

using c_microprocessor_component_composite_read_bool = c_microprocessor_component_composite_read<bool>;
using c_microprocessor_component_composite_read_f32 = c_microprocessor_component_composite_read<float>;

template <mm_logic_value type> class c_microprocessor_component_composite_write : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_microprocessor_logic_node_input_composite composite{*this};
    c_microprocessor_logic_node_input_of<type> value{*this};
    c_microprocessor_logic_node_output_composite out{*this};

private:
    uint32_t channel = 0; // only the low five bits are used
};

using c_microprocessor_component_composite_write_bool = c_microprocessor_component_composite_write<bool>;
using c_microprocessor_component_composite_write_f32 = c_microprocessor_component_composite_write<float>;

// Writes its linked inputs to consecutive channels, wrapping around after the last channel.
template <mm_logic_value type>
class c_microprocessor_component_composite_write_large : public c_microprocessor_component_base
{
public:
    static constexpr uint32_t max_values = c_vehicle_logic_data_composite::channel_count;

    c_microprocessor_component_composite_write_large() { disable_unused_inputs(); }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_microprocessor_logic_node_input_composite composite{*this};
    c_microprocessor_logic_node_inputs<type, max_values> values{*this};
    c_microprocessor_logic_node_input_f32 start_channel_number{*this}; // from 1, rounded
    c_microprocessor_logic_node_output_composite out{*this};

private:
    void disable_unused_inputs();

    uint32_t channel_count = 1; // inputs in use
    int32_t start_channel = 0;
};

using c_microprocessor_component_composite_write_bool_large = c_microprocessor_component_composite_write_large<bool>;
using c_microprocessor_component_composite_write_f32_large = c_microprocessor_component_composite_write_large<float>;

// Outputs the 32 bits of the float's representation as on/off channels.
class c_microprocessor_component_number_to_composite_binary
    : public c_microprocessor_component_unary<float, c_vehicle_logic_data_composite>
{
public:
    void tick(const c_component_tick& context) override;
};

class c_microprocessor_component_composite_binary_to_number
    : public c_microprocessor_component_unary<c_vehicle_logic_data_composite, float>
{
public:
    void tick(const c_component_tick& context) override;
};
