// The per-tick functions of the logic blocks, and the helpers that they share.
#pragma once

#include "foundation/math/values.h"
#include "logic/blocks/logic_gate.h"

namespace logic_block
{
using block = c_scene_vehicle_component_logic_gate;

#define DECLARE_LOGIC_GATE_UPDATE(id, name, list, update) void update(block& gate, const c_component_tick& context);
LOGIC_GATE_TYPES(DECLARE_LOGIC_GATE_UPDATE)
#undef DECLARE_LOGIC_GATE_UPDATE

// Sets the outputs that follow from the latched inputs alone. Returns false for a kind that has other state.
bool compute_from_latched_inputs(block& gate);
// Sets the outputs that a kind otherwise only sets when an input changes.
void restore_outputs(block& gate);
void compile_expression(block& gate);

inline constexpr float turn = 2 * pi;
inline constexpr mm_vec3 right_axis = {1, 0, 0}, up_axis = {0, 1, 0}, forward_axis = {0, 0, 1};
inline constexpr float sensor_consumption = 0.0001f;

inline void set_number(c_vehicle_logic_slot_output_f32& output, float value)
{
    output.value = finite_or_zero(value);
}

// Copies an input to its latch and returns whether it had changed. NaN always counts as changed.
template <class type> bool latch(type& latched, type input)
{
    return std::exchange(latched, input) != input;
}

inline uint32_t to_ticks(float seconds)
{
    return truncate_to_u32(seconds * ticks_per_second);
}

// Draws a sensor's power for one tick and returns whether there was enough.
inline bool draw_sensor_power(block& gate)
{
    return gate.input_electric.draw_power(sensor_consumption) > 0.01f;
}

// Limits a setting from a player's file to its range.
inline float limit_setting(float value, float lowest, float highest, float default_value)
{
    return std::isnan(value) ? default_value : clamped(value, lowest, highest);
}
} // namespace logic_block
