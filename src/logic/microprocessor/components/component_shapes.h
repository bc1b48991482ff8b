// Base classes for the node layouts that many components share.
#pragma once

#include "logic/microprocessor/microprocessor_component.h"

template <mm_logic_value output_type> class c_microprocessor_component_source : public c_microprocessor_component_base
{
public:
    c_microprocessor_logic_node_output_of<output_type> out{*this};
};

template <mm_logic_value input_type, mm_logic_value output_type>
class c_microprocessor_component_unary : public c_microprocessor_component_base
{
public:
    c_microprocessor_logic_node_input_of<input_type> a{*this};
    c_microprocessor_logic_node_output_of<output_type> out{*this};
};

template <mm_logic_value input_type, mm_logic_value output_type>
class c_microprocessor_component_binary : public c_microprocessor_component_base
{
public:
    c_microprocessor_logic_node_input_of<input_type> a{*this};
    c_microprocessor_logic_node_input_of<input_type> b{*this};
    c_microprocessor_logic_node_output_of<output_type> out{*this};
};

// Outputs one of two inputs, selected by an on/off input.
template <mm_logic_value type> class c_microprocessor_component_switchbox : public c_microprocessor_component_base
{
public:
    void tick(const c_component_tick&) override { out.value = is_on.value ? on.value : off.value; }

    c_microprocessor_logic_node_input_of<type> on{*this};
    c_microprocessor_logic_node_input_of<type> off{*this};
    c_microprocessor_logic_node_input_bool is_on{*this};
    c_microprocessor_logic_node_output_of<type> out{*this};
};

// An array of inputs of one type.
template <mm_logic_value type, size_t count> class c_microprocessor_logic_node_inputs
{
public:
    using node = c_microprocessor_logic_node_input_of<type>;

    explicit c_microprocessor_logic_node_inputs(c_microprocessor_component_base& owner)
        : c_microprocessor_logic_node_inputs(owner, std::make_index_sequence<count>())
    {
    }

    node& operator[](size_t i) { return nodes[i]; }
    const node& operator[](size_t i) const { return nodes[i]; }

private:
    template <size_t... i>
    c_microprocessor_logic_node_inputs(c_microprocessor_component_base& owner, std::index_sequence<i...>)
        : nodes{node((static_cast<void>(i), owner))...}
    {
    }

    node nodes[count];
};
