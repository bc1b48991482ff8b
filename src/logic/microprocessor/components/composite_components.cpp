#include "logic/microprocessor/components/composite_components.h"

#include <bit>
#include <cstdio>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/property_rows.h"

constexpr int32_t last_channel = c_vehicle_logic_data_composite::channel_count - 1;

// Returns the configured channel, or the node's value if the setting is channel_from_node, clamped to a valid index.
static uint32_t get_channel(int32_t setting, float number_from_node)
{
    const int32_t channel = setting < 0 ? round_to_int_f32(number_from_node) - 1 : setting;
    return static_cast<uint32_t>(clamped(channel, 0, last_channel));
}

static mm_string channel_label(uint32_t channel)
{
    return mm_string::from_int(static_cast<int32_t>(channel + 1), "%u");
}

static std::vector<c_property_option> channel_options()
{
    std::vector<c_property_option> options;
    for (int32_t channel = 0; channel <= last_channel; ++channel)
        options.push_back({channel, channel_label(static_cast<uint32_t>(channel))});
    return options;
}

static void set_channel(c_vehicle_logic_data_composite& composite, uint32_t channel, bool on)
{
    composite.set_bool(channel, on);
}

static void set_channel(c_vehicle_logic_data_composite& composite, uint32_t channel, float number)
{
    composite.channels[channel] = number;
}

// ---- Read ----

template <mm_logic_value type>
void c_microprocessor_component_composite_read<type>::serialize(mm_archive& archive,
                                                                const c_vehicle_serialize_context& context)
{
    serialize_identity(archive, context);
    archive.serialize("in1", composite, context);
    archive.serialize("out1", out, context);
    if (context.has_flag(context.design))
        archive.serialize("i", channel);
    if (channel < 0)
        archive.serialize("in2", channel_number, context);
}

template <mm_logic_value type> void c_microprocessor_component_composite_read<type>::tick(const c_component_tick&)
{
    const uint32_t read = get_channel(channel, channel_number.value);
    if constexpr (std::is_same_v<type, bool>)
        out.value = composite.value.get_bool(read);
    else
        out.value = composite.value.channels[read];
}

template <mm_logic_value type>
void c_microprocessor_component_composite_read<type>::build_property_panel(c_property_rows& rows)
{
    c_property_row& row = rows.add_dropdown(get_localized_text(e_text::read_channel), &channel, channel_options());
    row.options.insert(row.options.begin(), {channel_from_node, get_localized_text(e_text::variable_from_node)});
    row.on_change = [this] { channel_number.disabled = channel >= 0; };
}

template <mm_logic_value type>
void c_microprocessor_component_composite_read<type>::describe_properties(
    c_microprocessor_property_summary& summary) const
{
    summary.add_text("Channel", channel < 0 ? "variable (from node)" : channel_label(static_cast<uint32_t>(channel)));
}

// ---- Write ----

template <mm_logic_value type>
void c_microprocessor_component_composite_write<type>::serialize(mm_archive& archive,
                                                                 const c_vehicle_serialize_context& context)
{
    c_microprocessor_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("i", channel);
}

template <mm_logic_value type> void c_microprocessor_component_composite_write<type>::tick(const c_component_tick&)
{
    out.value = composite.value;
    set_channel(out.value, channel & last_channel, value.value);
}

template <mm_logic_value type>
void c_microprocessor_component_composite_write<type>::build_property_panel(c_property_rows& rows)
{
    channel &= last_channel;
    rows.add_dropdown(get_localized_text(e_text::write_channel), &channel, channel_options());
}

template <mm_logic_value type>
void c_microprocessor_component_composite_write<type>::describe_properties(
    c_microprocessor_property_summary& summary) const
{
    summary.add_text("Channel", channel_label(channel));
}

// ---- Write several ----

template <mm_logic_value type>
void c_microprocessor_component_composite_write_large<type>::serialize(mm_archive& archive,
                                                                       const c_vehicle_serialize_context& context)
{
    serialize_identity(archive, context);
    archive.serialize("inc", composite, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("count", channel_count, max_values);
        clamp(channel_count, 1u, max_values);
        archive.serialize("offset", start_channel);
    }
    for (uint32_t i = 0; i < channel_count; ++i)
    {
        char name[16];
        std::snprintf(name, sizeof name, "in%u", i + 1);
        if (!archive.begin_object(name))
            continue;
        values[i].serialize(archive, context);
        archive.end_object(false); // keep the element even if empty: it marks the input as in use
    }
    if (start_channel < 0)
        archive.serialize("inoff", start_channel_number, context);
    archive.serialize("out1", out, context);
}

template <mm_logic_value type>
void c_microprocessor_component_composite_write_large<type>::tick(const c_component_tick&)
{
    out.value = composite.value;
    const uint32_t start = get_channel(start_channel, start_channel_number.value);
    for (uint32_t i = 0; i < max_values; ++i)
        if (values[i].link_component_id)
            set_channel(out.value, (start + i) % max_values, values[i].value);
}

template <mm_logic_value type> void c_microprocessor_component_composite_write_large<type>::disable_unused_inputs()
{
    for (uint32_t i = 0; i < max_values; ++i)
        values[i].disabled = i >= channel_count;
    start_channel_number.disabled = start_channel >= 0;
}

template <mm_logic_value type>
void c_microprocessor_component_composite_write_large<type>::build_property_panel(c_property_rows& rows)
{
    c_property_row& start =
        rows.add_dropdown(get_localized_text(e_text::start_channel), &start_channel, channel_options());
    start.options[0].label = get_localized_text(e_text::default_start_channel);
    start.options.insert(start.options.begin(), {channel_from_node, get_localized_text(e_text::variable_from_node)});
    start.on_change = [this] { disable_unused_inputs(); };

    c_property_row& count =
        rows.add_dropdown(get_localized_text(e_text::channel_count), &channel_count, channel_options());
    for (c_property_option& option : count.options)
        ++option.value;
    count.on_change = [this] { disable_unused_inputs(); };
}

template <mm_logic_value type>
void c_microprocessor_component_composite_write_large<type>::describe_properties(
    c_microprocessor_property_summary& summary) const
{
    mm_string active;
    uint32_t active_count = 0;
    for (uint32_t i = 0; i < channel_count; ++i)
        if (values[i].link_component_id)
            active += (active_count++ ? ", " : "") + channel_label(i);
    summary.add_text("active inputs", active_count == max_values ? "all" : active_count ? active : "none");
    summary.add_text("start channel", start_channel < 0    ? "variable (from node)"
                                      : start_channel == 0 ? "1 (default)"
                                                           : channel_label(static_cast<uint32_t>(start_channel)));
}

template class c_microprocessor_component_composite_read<bool>;
template class c_microprocessor_component_composite_read<float>;
template class c_microprocessor_component_composite_write<bool>;
template class c_microprocessor_component_composite_write<float>;
template class c_microprocessor_component_composite_write_large<bool>;
template class c_microprocessor_component_composite_write_large<float>;

// ---- Bits of a number ----

void c_microprocessor_component_number_to_composite_binary::tick(const c_component_tick&)
{
    out.value.mask = std::bit_cast<uint32_t>(a.value);
}

void c_microprocessor_component_composite_binary_to_number::tick(const c_component_tick&)
{
    out.value = std::bit_cast<float>(a.value.mask);
}
