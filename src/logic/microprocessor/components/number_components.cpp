#include "logic/microprocessor/components/number_components.h"

#include "foundation/io/archive.h"
#include "foundation/math/remainder.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "vehicle/framework/property_rows.h"

constexpr float smallest_divisor = 1e-6f; // a divisor up to this magnitude counts as 0

void c_microprocessor_component_divide::tick(const c_component_tick&)
{
    const bool can_divide = std::abs(b.value) > smallest_divisor;
    out.value = can_divide ? a.value / b.value : 0;
    divides_by_zero.value = !can_divide;
}

void c_microprocessor_component_modulo::tick(const c_component_tick&)
{
    out.value = std::abs(b.value) > smallest_divisor ? get_remainder(a.value, b.value) : 0;
}

// ---- Equal ----

void c_microprocessor_component_equal::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("e", epsilon);
}

void c_microprocessor_component_equal::tick(const c_component_tick&)
{
    out.value = std::abs(a.value - b.value) < epsilon.value;
}

void c_microprocessor_component_equal::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::epsilon), &epsilon);
}

void c_microprocessor_component_equal::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("epsilon", mm_string::from_float(epsilon.value, "%f"));
}

// ---- Constant number ----

void c_microprocessor_component_constant_number::serialize(mm_archive& archive,
                                                           const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("n", value);
}

void c_microprocessor_component_constant_number::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::output_value), &value);
}

void c_microprocessor_component_constant_number::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_number("Value", value.value);
}

// ---- Clamp and threshold ----

void c_microprocessor_component_range::serialize(mm_archive& archive)
{
    archive.serialize("min", min);
    archive.serialize("max", max);
}

mm_string c_microprocessor_component_range::to_text() const
{
    return mm_string::from_float(min.value, "%.2f") + " - " + mm_string::from_float(max.value, "%.2f");
}

void c_microprocessor_component_clamp::tick(const c_component_tick&)
{
    out.value = clamped(a.value, range.get_low(), range.get_high());
}

void c_microprocessor_component_clamp::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::min_value), &range.min);
    rows.add_text_float(get_localized_text(e_text::max_value), &range.max);
}

void c_microprocessor_component_clamp::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_number("Min", range.min.value);
    summary.add_number("Max", range.max.value);
}

void c_microprocessor_component_threshold::tick(const c_component_tick&)
{
    out.value = a.value >= range.get_low() && a.value <= range.get_high();
}

void c_microprocessor_component_threshold::build_property_panel(c_property_rows& rows)
{
    rows.add_text_float(get_localized_text(e_text::low_threshold), &range.min);
    rows.add_text_float(get_localized_text(e_text::high_threshold), &range.max);
}

void c_microprocessor_component_threshold::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_number("Low", range.min.value);
    summary.add_number("High", range.max.value);
}

// ---- Delta ----

void c_microprocessor_component_delta::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("vp", previous_value);
    archive.serialize("ip", has_previous);
}

void c_microprocessor_component_delta::tick(const c_component_tick&)
{
    out.value = has_previous ? a.value - previous_value : 0;
    previous_value = a.value;
    has_previous = true;
}
