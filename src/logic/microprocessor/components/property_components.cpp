#include "logic/microprocessor/components/property_components.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/property_rows.h"

// ---- Slider ----

void c_microprocessor_component_property_slider::serialize(mm_archive& archive,
                                                           const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("name", name, "value");
        range.serialize(archive);
        archive.serialize("int", rounding);
        archive.serialize("v", value);
    }
    if (!archive.is_writing())
        clamp(value.value, range.get_low(), range.get_high());
}

void c_microprocessor_component_property_slider::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &name);
    rows.add_text_float(get_localized_text(e_text::min_value), &range.min);
    rows.add_text_float(get_localized_text(e_text::max_value), &range.max);
    rows.add_text_float(get_localized_text(e_text::rounding), &rounding);
    rows.add_text_float(get_localized_text(e_text::value), &value);
}

void c_microprocessor_component_property_slider::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("Name", name);
    summary.add_text("Range", range.to_text());
    summary.add_number("Rounding", rounding.value);
    summary.add_number("Value", value.value);
}

// ---- Dropdown list ----

void c_microprocessor_selector_item::serialize(mm_archive& archive)
{
    archive.serialize("l", label, "label");
    archive.serialize("v", value);
}

void c_microprocessor_component_property_selector::serialize(mm_archive& archive,
                                                             const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("name", name, "value");
    if (!archive.is_writing())
        items.clear();
    archive.serialize_list("items", "i", items);
    archive.serialize("v", current_value);
    archive.serialize("i", selected_index);
}

void c_microprocessor_component_property_selector::prepare()
{
    current_value = selected_index < items.size() ? items[selected_index].value.value : 0;
}

void c_microprocessor_component_property_selector::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &name);
    rows.add_item_editor(get_localized_text(e_text::current_value), this);
}

void c_microprocessor_component_property_selector::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("Label", name);
    summary.add_text("Value", selected_index < items.size()
                                  ? items[selected_index].label + " (" + items[selected_index].value.text + ")"
                                  : mm_string("none set"));
    summary.add_text("items", mm_string::from_int(static_cast<int32_t>(items.size()), "x%u"));
}

mm_string c_microprocessor_component_property_selector::get_property_text() const
{
    return selected_index < items.size() ? items[selected_index].label : mm_string();
}

// ---- Toggle, number and text ----

void c_microprocessor_component_property_toggle::serialize(mm_archive& archive,
                                                           const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("n", name, "toggle");
    archive.serialize("on", on_label, "on");
    archive.serialize("off", off_label, "off");
    archive.serialize("v", value);
}

void c_microprocessor_component_property_toggle::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &name);
    rows.add_text_string(get_localized_text(e_text::on_label), &on_label);
    rows.add_text_string(get_localized_text(e_text::off_label), &off_label);
    rows.add_selector(get_localized_text(e_text::value), &value, {{1, "on"}, {0, "off"}});
}

void c_microprocessor_component_property_toggle::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("Name", name);
    summary.add_text("Labels", on_label + "/" + off_label);
    summary.add_text("Value", value ? "on" : "off");
}

void c_microprocessor_component_property_number::serialize(mm_archive& archive,
                                                           const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("n", name, "number");
    archive.serialize("v", value);
}

void c_microprocessor_component_property_number::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &name);
    rows.add_text_float(get_localized_text(e_text::value), &value);
}

void c_microprocessor_component_property_number::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("Name", name);
    summary.add_text("Value", mm_string::from_float(value.value, "%f"));
}

void c_microprocessor_component_property_text::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("n", name, "number"); // the file format's default differs from the initial name
    archive.serialize("v", text);
}

void c_microprocessor_component_property_text::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &name);
    rows.add_text_string(get_localized_text(e_text::value), &text);
}

void c_microprocessor_component_property_text::describe_properties(c_microprocessor_property_summary& summary) const
{
    summary.add_text("Name", name);
    summary.add_text("Value", text);
}

// ---- Tooltip ----

// The style tags color the label, and the value according to `is_good`.
static mm_string tooltip_line(const mm_string& label, bool is_good, const mm_string& value)
{
    return "<0>" + label + ": " + (is_good ? "<2>" : "<3>") + value;
}

void c_microprocessor_component_property_output_number::serialize(mm_archive& archive,
                                                                  const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("l", label);
    archive.serialize("m", mode);
}

void c_microprocessor_component_property_output_number::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &label);
    rows.add_selector(get_localized_text(e_text::display), &mode,
                      {{always, get_localized_text(e_text::always)},
                       {if_error, get_localized_text(e_text::if_error)},
                       {if_no_error, get_localized_text(e_text::if_no_error)}});
}

void c_microprocessor_component_property_output_number::describe_properties(
    c_microprocessor_property_summary& summary) const
{
    static constexpr const char* names[] = {"Always", "If Error", "If No Error"};
    summary.add_text("Property Name", label);
    if (mode < std::size(names))
        summary.add_text("Display", names[mode]);
}

mm_string c_microprocessor_component_property_output_number::get_tooltip_line() const
{
    if (mode == (is_error.value ? if_no_error : if_error))
        return {};
    return tooltip_line(label, !is_error.value, mm_string::from_float(number.value, "%.4f"));
}

void c_microprocessor_component_property_output_bool::serialize(mm_archive& archive,
                                                                const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("l", label);
    archive.serialize("on", on_label);
    archive.serialize("off", off_label);
    archive.serialize("m", mode);
}

void c_microprocessor_component_property_output_bool::build_property_panel(c_property_rows& rows)
{
    rows.add_text_string(get_localized_text(e_text::property_name), &label);
    rows.add_text_string(get_localized_text(e_text::on_label), &on_label);
    rows.add_text_string(get_localized_text(e_text::off_label), &off_label);
    rows.add_selector(get_localized_text(e_text::display), &mode,
                      {{always, get_localized_text(e_text::always)},
                       {if_on, get_localized_text(e_text::if_on)},
                       {if_off, get_localized_text(e_text::if_off)}});
}

void c_microprocessor_component_property_output_bool::describe_properties(
    c_microprocessor_property_summary& summary) const
{
    static constexpr const char* names[] = {"Always", "If On", "If Off"};
    summary.add_text("Property Name", label);
    summary.add_text("Labels", on_label + "/" + off_label);
    if (mode < std::size(names))
        summary.add_text("Display", names[mode]);
}

mm_string c_microprocessor_component_property_output_bool::get_tooltip_line() const
{
    if (mode == (signal.value ? if_off : if_on))
        return {};
    return tooltip_line(label, signal.value, signal.value ? on_label : off_label);
}
