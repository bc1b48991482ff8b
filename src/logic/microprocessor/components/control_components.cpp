#include "logic/microprocessor/components/control_components.h"

#include <cmath>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/property_rows.h"

static uint32_t seconds_to_ticks(float seconds)
{
    return truncate_to_u32(seconds * ticks_per_second);
}

// ---- Memory register ----

void c_microprocessor_component_memory::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    archive.serialize("memory", stored_value); // saved with both the design and the state
    if (context.has_flag(context.design))
        archive.serialize("r", reset_value);
}

void c_microprocessor_component_memory::tick(const c_component_tick&)
{
    if (reset_input.value)
        out.value = stored_value = reset_value.value;
    else if (set.value)
        out.value = stored_value = number.value;
}

void c_microprocessor_component_memory::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::reset_value), &reset_value);
}

void c_microprocessor_component_memory::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_number("Reset Value", reset_value.value);
}

// ---- Junction ----

void c_microprocessor_component_numerical_junction::tick(const c_component_tick&)
{
    on_path.value = is_on.value ? number.value : 0;
    off_path.value = is_on.value ? 0 : number.value;
}

// ---- Controllers ----

void c_microprocessor_pid::serialize(mm_archive& archive)
{
    archive.serialize("te", integral);
    archive.serialize("pe", previous_error);
    archive.serialize("pes", has_previous_error);
}

// A script's 0/0 restarts the controller. In the integral, it would disable it permanently.
float c_microprocessor_pid::tick(bool is_active, float error, const c_gains& gains)
{
    if (!is_active || !std::isfinite(integral + error))
    {
        *this = {};
        return 0;
    }
    integral += error;
    const float derivative = has_previous_error ? error - previous_error : 0;
    previous_error = error;
    has_previous_error = true;
    return gains.integral * integral + gains.proportional * error + gains.derivative * derivative;
}

void c_microprocessor_component_pid_controller::serialize(mm_archive& archive,
                                                          const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("kp", proportional_gain);
        archive.serialize("ki", integral_gain);
        archive.serialize("kd", derivative_gain);
    }
    if (context.has_flag(context.running))
        state.serialize(archive);
}

void c_microprocessor_component_pid_controller::tick(const c_component_tick&)
{
    out.value = state.tick(is_active.value, setpoint.value - process_variable.value,
                           {proportional_gain.value, integral_gain.value, derivative_gain.value});
}

void c_microprocessor_component_pid_controller::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::proportional_gain), &proportional_gain);
    rows.add_text_float(get_localized_text(e_text::integral_gain), &integral_gain);
    rows.add_text_float(get_localized_text(e_text::derivative_gain), &derivative_gain);
}

void c_microprocessor_component_pid_controller::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("P", mm_string::from_float(proportional_gain.value, "%f"));
    summary.add_text("I", mm_string::from_float(integral_gain.value, "%f"));
    summary.add_text("D", mm_string::from_float(derivative_gain.value, "%f"));
}

void c_microprocessor_component_advanced_pid::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.running))
        state.serialize(archive);
}

void c_microprocessor_component_advanced_pid::tick(const c_component_tick&)
{
    out.value = state.tick(is_active.value, setpoint.value - process_variable.value,
                           {proportional_gain.value, integral_gain.value, derivative_gain.value});
}

// ---- Capacitor ----

void c_microprocessor_component_capacitor::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("ct", charge_time, 1);
        archive.serialize("dt", discharge_time, 1);
    }
    if (context.has_flag(context.running))
    {
        archive.serialize("c1", charge_counter);
        archive.serialize("c2", discharge_counter);
        archive.serialize("p", previous_input);
    }
}

void c_microprocessor_component_capacitor::tick(const c_component_tick&)
{
    if (a.value != previous_input)
    {
        previous_input = a.value;
        charge_counter = 0;
        discharge_counter = 0;
    }
    if (out.value && a.value)
        discharge_counter = 0;
    else if (out.value)
        out.value = discharge_counter++ != seconds_to_ticks(discharge_time);
    else if (a.value)
        out.value = charge_counter++ == seconds_to_ticks(charge_time);
}

void c_microprocessor_component_capacitor::build_property_panel(c_property_rows& rows)
{
    rows.add_slider(get_localized_text(e_text::charge_time), "%1.1f sec", 0, 10, 0.1f, &charge_time);
    rows.add_slider(get_localized_text(e_text::discharge_time), "%1.1f sec", 0, 10, 0.1f, &discharge_time);
}

void c_microprocessor_component_capacitor::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("Charge", mm_string::from_float(charge_time, "%.1f sec"));
    summary.add_text("Discharge", mm_string::from_float(discharge_time, "%.1f sec"));
}

// ---- Blinker ----

void c_microprocessor_component_blinker::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("on", on_duration, 1);
        archive.serialize("off", off_duration, 1);
    }
    if (context.has_flag(context.running))
        archive.serialize("c", counter);
}

// The first on phase lasts on_duration. Later on phases are one tick shorter, and off phases one tick longer than
// off_duration.
void c_microprocessor_component_blinker::tick(const c_component_tick&)
{
    const uint32_t on_ticks = seconds_to_ticks(on_duration);
    out.value = a.value && counter < on_ticks;
    if (!a.value)
        counter = 0;
    else if (out.value || counter < on_ticks + seconds_to_ticks(off_duration))
        ++counter;
    else
        counter = 1;
}

void c_microprocessor_component_blinker::build_property_panel(c_property_rows& rows)
{
    rows.add_slider(get_localized_text(e_text::blink_on_duration), "%1.1f sec", 0.1f, 5, 0.1f, &on_duration);
    rows.add_slider(get_localized_text(e_text::blink_off_duration), "%1.1f sec", 0.1f, 5, 0.1f, &off_duration);
}

void c_microprocessor_component_blinker::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("On", mm_string::from_float(on_duration, "%.1f sec"));
    summary.add_text("Off", mm_string::from_float(off_duration, "%.1f sec"));
}

// ---- Up/down counter ----

void c_microprocessor_component_up_down::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("r", reset_value);
        archive.serialize("i", increment);
        archive.serialize("m", mode);
        range.serialize(archive);
    }
    if (context.has_flag(context.running))
        archive.serialize("is", has_started);
}

void c_microprocessor_component_up_down::tick(const c_component_tick&)
{
    if (reset_input.value || !has_started)
        out.value = reset_value.value;
    has_started = true;
    if (!reset_input.value && up.value)
        out.value += increment.value;
    else if (!reset_input.value && down.value)
        out.value -= increment.value;
    if (mode == clamped_to_range)
        clamp(out.value, range.get_low(), range.get_high());
}

void c_microprocessor_component_up_down::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::increment), &increment);
    rows.add_text_float(get_localized_text(e_text::reset_value), &reset_value);
    rows.add_selector(
        get_localized_text(e_text::clamp), &mode,
        {{unclamped, get_localized_text(e_text::disabled)}, {clamped_to_range, get_localized_text(e_text::enabled)}});
    rows.add_text_float(get_localized_text(e_text::min), &range.min);
    rows.add_text_float(get_localized_text(e_text::max), &range.max);
}

void c_microprocessor_component_up_down::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_number("increment", increment.value);
    summary.add_number("reset value", reset_value.value);
    summary.add_text("clamp", mode == clamped_to_range ? "Enabled" : "Disabled");
    if (mode == clamped_to_range)
        summary.add_text("Range", range.to_text());
}

// ---- Timers ----

void c_microprocessor_component_timer::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("u", time_unit);
    if (context.has_flag(context.running))
        archive.serialize("t", elapsed);
}

bool c_microprocessor_component_timer::advance()
{
    elapsed += time_unit == seconds ? 1 / ticks_per_second : 1;
    const bool is_over = elapsed >= duration.value;
    if (is_over)
        elapsed = duration.value;
    return is_over;
}

void c_microprocessor_component_timer::build_property_panel(c_property_rows& rows)
{
    rows.add_selector(get_localized_text(e_text::units), &time_unit,
                      {{seconds, get_localized_text(e_text::seconds)}, {ticks, get_localized_text(e_text::ticks)}});
}

void c_microprocessor_component_timer::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("units", time_unit == seconds ? "seconds" : "ticks");
}

void c_microprocessor_component_ton::tick(const c_component_tick&)
{
    if (!enable.value)
    {
        out.value = false;
        elapsed = 0;
    }
    else if (advance()) // stays on even if the duration is raised afterwards
        out.value = true;
}

void c_microprocessor_component_tof::tick(const c_component_tick&)
{
    out.value = enable.value && !advance();
    if (!enable.value)
        elapsed = 0;
}

void c_microprocessor_component_rto::tick(const c_component_tick&)
{
    out.value = enable.value && advance();
    if (reset_input.value)
        elapsed = 0;
}

void c_microprocessor_component_rtf::tick(const c_component_tick&)
{
    out.value = enable.value && !advance();
    if (reset_input.value)
        elapsed = 0;
}
