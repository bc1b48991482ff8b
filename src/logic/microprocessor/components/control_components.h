// Control components: PID controllers, counters, timers and memory.
#pragma once

#include "logic/microprocessor/components/number_components.h"

class c_microprocessor_component_memory : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override { stored_value = reset_value.value; }
    void prepare() override { out.value = stored_value; }
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_microprocessor_logic_node_input_bool set{*this};
    c_microprocessor_logic_node_input_bool reset_input{*this};
    c_microprocessor_logic_node_input_f32 number{*this};
    c_microprocessor_logic_node_output_f32 out{*this};

private:
    float stored_value = 0;
    c_float_text reset_value;
};

class c_microprocessor_component_numerical_junction : public c_microprocessor_component_base
{
public:
    void tick(const c_component_tick& context) override;

    c_microprocessor_logic_node_input_f32 number{*this};
    c_microprocessor_logic_node_input_bool is_on{*this};
    c_microprocessor_logic_node_output_f32 on_path{*this};
    c_microprocessor_logic_node_output_f32 off_path{*this};
};

using c_microprocessor_component_numerical_switchbox = c_microprocessor_component_switchbox<float>;

// ---- Controllers ----

// A discrete PID controller. The integral is the sum of the errors, the derivative their change per tick.
struct c_microprocessor_pid
{
    struct c_gains
    {
        float proportional = 0;
        float integral = 0;
        float derivative = 0;
    };

    void serialize(mm_archive& archive);                           // uses the current element
    float tick(bool is_active, float error, const c_gains& gains); // resets the state while inactive

    float integral = 0;
    float previous_error = 0;
    bool has_previous_error = false;
};

class c_microprocessor_component_pid_controller : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_microprocessor_logic_node_input_f32 setpoint{*this};
    c_microprocessor_logic_node_input_f32 process_variable{*this};
    c_microprocessor_logic_node_input_bool is_active{*this};
    c_microprocessor_logic_node_output_f32 out{*this};

private:
    c_float_text proportional_gain;
    c_float_text integral_gain;
    c_float_text derivative_gain;
    c_microprocessor_pid state;
};

class c_microprocessor_component_advanced_pid : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;

    c_microprocessor_logic_node_input_f32 setpoint{*this};
    c_microprocessor_logic_node_input_f32 process_variable{*this};
    c_microprocessor_logic_node_input_f32 proportional_gain{*this};
    c_microprocessor_logic_node_input_f32 integral_gain{*this};
    c_microprocessor_logic_node_input_f32 derivative_gain{*this};
    c_microprocessor_logic_node_input_bool is_active{*this};
    c_microprocessor_logic_node_output_f32 out{*this};

private:
    c_microprocessor_pid state;
};

// ---- Counters. Times are in seconds unless noted ----

class c_microprocessor_component_capacitor : public c_microprocessor_component_unary<bool, bool>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

private:
    float charge_time = 1;
    float discharge_time = 1;
    uint32_t charge_counter = 0; // ticks
    uint32_t discharge_counter = 0;
    bool previous_input = false;
};

class c_microprocessor_component_blinker : public c_microprocessor_component_unary<bool, bool>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

private:
    float on_duration = 1;
    float off_duration = 1;
    uint32_t counter = 0; // ticks
};

class c_microprocessor_component_up_down : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_microprocessor_logic_node_input_bool up{*this};
    c_microprocessor_logic_node_input_bool down{*this};
    c_microprocessor_logic_node_input_bool reset_input{*this};
    c_microprocessor_logic_node_output_f32 out{*this}; // also stores the count

private:
    enum e_mode : uint32_t
    {
        unclamped = 0,
        clamped_to_range = 1
    };

    uint32_t mode = unclamped;
    bool has_started = false;
    c_float_text reset_value;
    c_microprocessor_component_range range;
    c_float_text increment = 1;
};

// ---- Timers ----

class c_microprocessor_component_timer : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    enum e_time_unit : uint32_t
    {
        seconds = 0,
        ticks = 1 // any nonzero value means ticks
    };
    uint32_t time_unit = seconds;

    c_microprocessor_logic_node_input_bool enable{*this};
    c_microprocessor_logic_node_input_f32 duration{*this}; // in time_unit
    c_microprocessor_logic_node_output_bool out{*this};

protected:
    bool advance(); // returns true once the duration is reached; `elapsed` then stops growing

    float elapsed = 0;
};

// On-delay timer: on once the duration has elapsed. Disabling it resets the time.
class c_microprocessor_component_ton : public c_microprocessor_component_timer
{
public:
    void tick(const c_component_tick& context) override;
};

// On until the duration has elapsed. Disabling it resets the time.
class c_microprocessor_component_tof : public c_microprocessor_component_timer
{
public:
    void tick(const c_component_tick& context) override;
};

// Retentive versions of the two timers above: they keep their time while disabled, until they are reset.
class c_microprocessor_component_rto : public c_microprocessor_component_timer
{
public:
    void tick(const c_component_tick& context) override;

    c_microprocessor_logic_node_input_bool reset_input{*this};
};

class c_microprocessor_component_rtf : public c_microprocessor_component_timer
{
public:
    void tick(const c_component_tick& context) override;

    c_microprocessor_logic_node_input_bool reset_input{*this};
};
