#include "logic/microprocessor/components/gate_components.h"

#include "foundation/io/archive.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/property_rows.h"

// ---- Latch and flip-flop ----

void c_microprocessor_component_flip_flop::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("p1", previous_set);
    archive.serialize("p2", previous_reset);
}

void c_microprocessor_component_flip_flop::tick(const c_component_tick&)
{
    if (set.value != previous_set || reset_input.value != previous_reset)
        out.value = get_next_state();
    previous_set = set.value;
    previous_reset = reset_input.value;
    not_out.value = !out.value;
}

bool c_microprocessor_component_sr_latch::get_next_state() const
{
    return !reset_input.value && (set.value || out.value);
}

bool c_microprocessor_component_jk_flip_flop::get_next_state() const
{
    return out.value ? !reset_input.value : set.value;
}

// ---- Push to toggle ----

void c_microprocessor_component_push_to_toggle::serialize(mm_archive& archive,
                                                          const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.running))
        archive.serialize("p", previous_input);
}

void c_microprocessor_component_push_to_toggle::tick(const c_component_tick&)
{
    if (a.value && !previous_input)
        out.value = !out.value;
    previous_input = a.value;
}

// ---- Pulse ----

void c_microprocessor_component_pulse::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("m", mode, off_to_on);
    if (context.has_flag(context.running))
        archive.serialize("p", previous_input);
}

void c_microprocessor_component_pulse::tick(const c_component_tick&)
{
    const bool has_changed = a.value != previous_input;
    out.value = has_changed && (mode == always || (mode == off_to_on && a.value) || (mode == on_to_off && !a.value));
    previous_input = a.value;
}

void c_microprocessor_component_pulse::build_property_panel(c_property_rows& rows)
{
    rows.add_selector(get_localized_text(e_text::mode), &mode,
                      {{off_to_on, get_localized_text(e_text::off_to_on)},
                       {on_to_off, get_localized_text(e_text::on_to_off)},
                       {always, get_localized_text(e_text::always)}});
}

void c_microprocessor_component_pulse::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("mode", mode == off_to_on ? "off -> on" : mode == on_to_off ? "on -> off" : "always");
}
