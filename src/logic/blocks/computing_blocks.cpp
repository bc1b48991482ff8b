// Gates, arithmetic, memories, timers and controllers.
#include "foundation/math/remainder.h"
#include "logic/blocks/logic_gate_updates.h"

namespace logic_block
{
namespace
{
constexpr float smallest_divisor = 0.000001f;

void latch_inputs(block& gate)
{
    gate.input_bool_1_val = gate.input_bool_1.value;
    gate.input_bool_2_val = gate.input_bool_2.value;
    gate.input_float_1_val = gate.input_float_1.value;
    gate.input_float_2_val = gate.input_float_2.value;
}

float apply_trigonometry(e_function_type function, float x)
{
    switch (function)
    {
    case e_function_type::sine:
        return std::sin(x * turn);
    case e_function_type::cosine:
        return std::cos(x * turn);
    case e_function_type::tangent:
        return std::tan(x * turn);
    case e_function_type::inverse_sine:
        return std::abs(x) <= 1 ? std::asin(x) / turn : 0;
    case e_function_type::inverse_cosine:
        return std::abs(x) <= 1 ? std::acos(x) / turn : 0;
    case e_function_type::inverse_tangent:
        return std::atan(x) / turn;
    }
    return 0;
}

float apply_exponent(float x, float exponent)
{
    return x < std::numeric_limits<float>::epsilon() && exponent < 1 ? 0 : std::pow(x, exponent);
}

bool evaluate_formula(block& gate)
{
    return get_expression_evaluator().evaluate(gate.expression_program, gate.output_float_val, gate.input_float_1_val,
                                               gate.input_float_2_val, gate.input_float_3_val);
}

void set_flip_flop(block& gate, bool state)
{
    gate.output_bool.value = gate.output_bool_val = state;
    gate.output_bool_2.value = !state;
}

bool latch_both_signals(block& gate)
{
    const bool first_changed = latch(gate.input_bool_1_val, gate.input_bool_1.value);
    return latch(gate.input_bool_2_val, gate.input_bool_2.value) || first_changed;
}
} // namespace

// ---- Blocks without state ----

bool compute_from_latched_inputs(block& gate)
{
    const bool a = gate.input_bool_1_val, b = gate.input_bool_2_val;
    const float x = gate.input_float_1_val, y = gate.input_float_2_val;
    const auto signal = [&](bool value) { return gate.output_bool.value = value, true; };
    const auto number = [&](float value) { return set_number(gate.output_float_1, value), true; };
    const bool can_divide = std::abs(y) > smallest_divisor;
    switch (gate.gate_type)
    {
        using enum e_logic_gate_type;
    case logic_gate_and:
    case logic_gate_laser_point_sensor: // its own work is done in post_update
        return signal(a && b);
    case logic_gate_or:
        return signal(a || b);
    case logic_gate_xor:
        return signal(a != b);
    case logic_gate_not:
        return signal(!a);
    case logic_gate_constant_on:
        return signal(true);
    case logic_gate_threshold:
        return signal(x >= gate.min_threshold.value && x <= gate.max_threshold.value);
    case logic_gate_less_than:
        return signal(x < y);
    case logic_gate_greater_than:
        return signal(x > y);
    case logic_gate_constant_number:
        return number(gate.property_output_float_val.value);
    case logic_gate_number_pass_through:
        return number(x);
    case logic_gate_numerical_junction:
        set_number(gate.output_float_2, a ? 0 : x);
        return number(a ? x : 0);
    case logic_gate_numerical_switchbox:
        return number(a ? x : y);
    case logic_gate_add:
        return number(x + y);
    case logic_gate_subtract:
        return number(x - y);
    case logic_gate_negate:
        return number(-x);
    case logic_gate_multiply:
        return number(x * y);
    case logic_gate_divide:
        signal(!can_divide);
        return number(can_divide ? x / y : 0);
    case logic_gate_modulo:
        return number(can_divide ? get_remainder(x, y) : 0);
    case logic_gate_absolute:
        return number(std::abs(x));
    case logic_gate_clamp:
        return number(clamped(x, gate.min_threshold.value, gate.max_threshold.value));
    case logic_gate_trigonometry:
        return number(apply_trigonometry(gate.func_type, x));
    case logic_gate_exponent:
        return number(apply_exponent(x, gate.exp.value));
    default:
        return false;
    }
}

void restore_outputs(block& gate)
{
    switch (gate.gate_type)
    {
        using enum e_logic_gate_type;
    case logic_gate_trigonometry:
    case logic_gate_exponent:
        compute_from_latched_inputs(gate);
        break;
    case logic_gate_altimeter:
    case logic_gate_linear_speed_sensor:
        set_number(gate.output_float_1, gate.input_float_1_val);
        break;
    case logic_gate_angular_speed_sensor:
        set_number(gate.output_float_1, gate.input_float_1_val / turn);
        break;
    case logic_gate_up_down_number:
        set_number(gate.output_float_1, gate.output_float_val);
        break;
    case logic_gate_push_to_toggle:
        gate.output_bool.value = gate.output_bool_val;
        break;
    case logic_gate_sr_latch:
    case logic_gate_jk_flip_flop:
        set_flip_flop(gate, gate.output_bool_val);
        break;
    case logic_gate_delay:
        gate.output_bool.value = gate.input_bool_1_val && gate.timer == to_ticks(gate.timer_scalar_1);
        break;
    default:
        break;
    }
}

void update_stateless(block& gate, const c_component_tick&)
{
    latch_inputs(gate);
    compute_from_latched_inputs(gate);
}

void update_without_inputs(block& gate, const c_component_tick&)
{
    compute_from_latched_inputs(gate);
}

void update_on_number_change(block& gate, const c_component_tick&)
{
    if (latch(gate.input_float_1_val, gate.input_float_1.value))
        compute_from_latched_inputs(gate);
}

void update_inert(block&, const c_component_tick&) {}

// ---- Function block ----

void compile_expression(block& gate)
{
    c_expression tokens;
    tokenise_expression(gate.property_text, tokens, true);
    gate.expression_valid = expression_to_postfix(tokens, gate.expression_program);
    if (gate.expression_valid)
        gate.expression_evaluated = evaluate_formula(gate);
    set_number(gate.output_float_1, gate.output_float_val);
}

void update_expression_function(block& gate, const c_component_tick&)
{
    const auto latch_variable = [](float& latched, const c_vehicle_logic_slot_input_f32& input)
    { return latch(latched, input.node ? input.value : 0.0f); };
    bool has_changed = latch_variable(gate.input_float_1_val, gate.input_float_1);
    has_changed |= latch_variable(gate.input_float_2_val, gate.input_float_2);
    has_changed |= latch_variable(gate.input_float_3_val, gate.input_float_3);
    if (has_changed && gate.expression_valid && gate.expression_evaluated)
        evaluate_formula(gate);
    set_number(gate.output_float_1, gate.output_float_val);
}

// ---- Memories ----

void update_push_to_toggle(block& gate, const c_component_tick&)
{
    if (latch(gate.input_bool_1_val, gate.input_bool_1.value) && gate.input_bool_1_val)
        gate.output_bool.value = gate.output_bool_val = !gate.output_bool.value;
}

void update_number_memory(block& gate, const c_component_tick&)
{
    latch_inputs(gate);
    if (gate.input_bool_2_val)
        gate.output_float_val = gate.property_output_float_val.value;
    else if (gate.input_bool_1_val)
        gate.output_float_val = gate.input_float_1_val;
    set_number(gate.output_float_1, gate.output_float_val);
}

void update_sr_latch(block& gate, const c_component_tick&)
{
    if (latch_both_signals(gate) && (gate.input_bool_1_val || gate.input_bool_2_val))
        set_flip_flop(gate, !gate.input_bool_2_val);
}

void update_jk_flip_flop(block& gate, const c_component_tick&)
{
    if (latch_both_signals(gate))
        set_flip_flop(gate, gate.output_bool_val ? !gate.input_bool_2_val : gate.input_bool_1_val);
}

void update_accumulator(block& gate, const c_component_tick&)
{
    latch_inputs(gate);
    set_number(gate.output_float_1, gate.input_float_1_val + gate.output_float_1.value);
}

// ---- Timers ----

void update_blinker(block& gate, const c_component_tick&)
{
    const uint32_t on_ticks = to_ticks(gate.timer_scalar_2), off_ticks = to_ticks(gate.timer_scalar_1);
    if (latch(gate.input_bool_1_val, gate.input_bool_1.value) || ++gate.timer >= on_ticks + off_ticks)
        gate.timer = 0;
    gate.output_bool.value = gate.input_bool_1_val && gate.timer < on_ticks;
}

void update_delay(block& gate, const c_component_tick&)
{
    const uint32_t delay = to_ticks(gate.timer_scalar_1);
    if (latch(gate.input_bool_1_val, gate.input_bool_1.value))
        gate.timer = 0;
    else if (gate.timer < delay && ++gate.timer == delay)
        gate.output_bool.value = gate.input_bool_1_val;
}

void update_capacitor(block& gate, const c_component_tick&)
{
    if (latch(gate.input_bool_1_val, gate.input_bool_1.value))
        gate.timer = gate.timer_2 = 0;
    if (gate.output_bool_val && gate.input_bool_1_val)
        gate.timer_2 = 0;
    else if (gate.output_bool_val)
        gate.output_bool_val = gate.timer_2++ != to_ticks(gate.timer_scalar_2);
    else if (gate.input_bool_1_val)
        gate.output_bool_val = gate.timer++ == to_ticks(gate.timer_scalar_1);
    gate.output_bool.value = gate.output_bool_val;
}

// ---- Controllers ----

void update_up_down_number(block& gate, const c_component_tick&)
{
    latch_inputs(gate);
    const float low = gate.min_lever_value.value, high = gate.max_lever_value.value;
    const float step = (high - low) * gate.sensitivity / ticks_per_second;
    float value = gate.output_float_val;
    if (gate.input_bool_1_val)
        value += step;
    if (gate.input_bool_2_val)
        value -= step;
    value += gate.input_float_1_val * step;
    if (latch(gate.output_float_val, clamped(value, low, high)))
        set_number(gate.output_float_1, gate.output_float_val);
}

void update_triangle_wave(block& gate, const c_component_tick&)
{
    latch_inputs(gate);
    float value = gate.input_float_1_val * gate.direction + gate.output_float_1.value;
    if (std::abs(value) > 1)
    {
        gate.direction = value > 0 ? -1 : 1;
        value = -gate.direction;
    }
    set_number(gate.output_float_1, value);
}

void update_pid_controller(block& gate, const c_component_tick&)
{
    gate.input_float_1_val = gate.input_float_1.value;
    gate.input_float_2_val = gate.input_float_2.value;
    gate.input_bool_1_val = gate.input_bool_1.value;
    const bool has_previous_error = std::exchange(gate.input_bool_2_val, gate.input_bool_1_val);
    float& integral = gate.pid_controller_error;
    if (!gate.input_bool_1_val)
    {
        integral = gate.pid_controller_prev_error = gate.output_float_1.value = 0;
        return;
    }

    const float error = gate.input_float_2_val - gate.input_float_1_val;
    integral += error;
    if (gate.pid_controller_max_error.value > 0)
    {
        const float limit = gate.pid_controller_max_error.value / max(gate.pid_controller_ki.value, 1e-8f);
        clamp(integral, -limit, limit);
    }
    const float derivative = has_previous_error ? error - gate.pid_controller_prev_error : 0;
    gate.pid_controller_prev_error = error;
    set_number(gate.output_float_1, gate.pid_controller_ki.value * integral + gate.pid_controller_kp.value * error +
                                        gate.pid_controller_kd.value * derivative);
}
} // namespace logic_block
