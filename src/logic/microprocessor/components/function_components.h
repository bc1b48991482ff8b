// Components that evaluate a formula which the player typed.
#pragma once

#include <limits>

#include "logic/microprocessor/components/component_shapes.h"
#include "logic/microprocessor/expression.h"

class c_microprocessor_component_formula_base : public c_microprocessor_component_base
{
public:
    mm_string expression;
};

// The inputs are the formula's variables, in the order x, y, z, w, a, b, c, d.
template <class type, size_t input_count> // bool or float
class c_microprocessor_component_formula : public c_microprocessor_component_formula_base
{
public:
    static constexpr size_t variable_count = 8;

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void prepare() override; // compiles the formula; one that fails with all variables 0 never runs
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    mm_string get_editor_warning() const override
    {
        return get_formula_warning(expression, std::is_same_v<type, bool>);
    }

    c_microprocessor_logic_node_inputs<type, input_count> variables{*this};
    c_microprocessor_logic_node_output_of<type> out{*this};

protected:
    void evaluate(); // outputs 0 if the evaluation fails

private:
    bool evaluate(const type (&values)[variable_count], type& result) const;

    std::conditional_t<std::is_same_v<type, bool>, c_expression_bool, c_expression> program;
    bool compiled = false;
};

using c_microprocessor_component_function_1_input = c_microprocessor_component_formula<float, 1>;
using c_microprocessor_component_function_8_inputs = c_microprocessor_component_formula<float, 8>;
using c_microprocessor_component_function_bool_4_inputs = c_microprocessor_component_formula<bool, 4>;
using c_microprocessor_component_function_bool_8_inputs = c_microprocessor_component_formula<bool, 8>;

// Runs its formula only when an input has changed.
class c_microprocessor_component_function : public c_microprocessor_component_formula<float, 3>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;

private:
    float last_x = std::numeric_limits<float>::max();
    float last_y = std::numeric_limits<float>::max();
    float last_z = std::numeric_limits<float>::max();
};
