#include "logic/microprocessor/components/function_components.h"

#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/property_rows.h"

template <class type, size_t input_count>
void c_microprocessor_component_formula<type, input_count>::serialize(mm_archive& archive,
                                                                      const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("e", expression);
}

template <class type, size_t input_count> void c_microprocessor_component_formula<type, input_count>::prepare()
{
    program.clear();
    if constexpr (std::is_same_v<type, bool>)
    {
        c_expression_bool tokens;
        tokenise_expression_bool(expression, tokens, true);
        compiled = expression_to_postfix_bool(tokens, program);
    }
    else
    {
        c_expression tokens;
        tokenise_expression(expression, tokens, true);
        compiled = expression_to_postfix(tokens, program);
    }
    type result;
    compiled = compiled && evaluate({}, result);
    evaluate(); // uses the loaded inputs, so that the output is valid before the first tick
}

template <class type, size_t input_count>
void c_microprocessor_component_formula<type, input_count>::tick(const c_component_tick&)
{
    evaluate();
}

template <class type, size_t input_count> void c_microprocessor_component_formula<type, input_count>::evaluate()
{
    if (!compiled)
        return;
    type values[variable_count] = {};
    for (size_t i = 0; i < input_count; ++i)
        values[i] = variables[i].value;
    evaluate(values, out.value);
}

template <class type, size_t input_count>
bool c_microprocessor_component_formula<type, input_count>::evaluate(const type (&v)[variable_count],
                                                                     type& result) const
{
    if constexpr (std::is_same_v<type, bool>)
        return get_expression_evaluator_bool().evaluate(program, result, v[0], v[1], v[2], v[3], v[4], v[5], v[6],
                                                        v[7]);
    else
        return get_expression_evaluator().evaluate(program, result, v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]);
}

template <class type, size_t input_count>
void c_microprocessor_component_formula<type, input_count>::build_property_panel(c_property_rows& rows)
{
    if constexpr (std::is_same_v<type, bool>)
        rows.add_bool_function_help(input_count, &expression);
    else
        rows.add_number_function_help(input_count, &expression);
}

template <class type, size_t input_count>
void c_microprocessor_component_formula<type, input_count>::describe_properties(
    c_microprocessor_property_summary& summary) const
{
    summary.add_text("expression", expression);
}

template class c_microprocessor_component_formula<float, 1>;
template class c_microprocessor_component_formula<float, 3>;
template class c_microprocessor_component_formula<float, 8>;
template class c_microprocessor_component_formula<bool, 4>;
template class c_microprocessor_component_formula<bool, 8>;

void c_microprocessor_component_function::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_formula::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("p1", last_x);
    archive.serialize("p2", last_y);
    archive.serialize("p3", last_z);
}

void c_microprocessor_component_function::tick(const c_component_tick&)
{
    const float x = variables[0].value, y = variables[1].value, z = variables[2].value;
    if (x == last_x && y == last_y && z == last_z) // false if any input is NaN
        return;
    last_x = x;
    last_y = y;
    last_z = z;
    evaluate();
}
