#include "logic/microprocessor/microprocessor_component.h"

#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"

#include <cstdio>

void c_microprocessor_property_summary::add_number(const mm_string& key, float value)
{
    add_text(key, mm_string::from_float(value, "%.2f"));
}

void c_microprocessor_property_summary::add_count(const mm_string& key, uint32_t value)
{
    add_text(key, mm_string::from_int(static_cast<int32_t>(value), "%u"));
}

mm_string c_microprocessor_property_summary::to_text() const
{
    mm_string text;
    for (const c_row& row : rows)
    {
        if (!text.empty())
            text += '\n';
        text += "<0>" + row.key + ": <1>" + row.value;
    }
    return text;
}

void c_microprocessor_component_base::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    serialize_identity(archive, context);
    char name[16];
    for (c_microprocessor_logic_node_input* input : inputs)
    {
        std::snprintf(name, sizeof name, "in%u", input->index + 1);
        archive.serialize(name, *input, context);
    }
    for (c_microprocessor_logic_node_output* output : outputs)
    {
        std::snprintf(name, sizeof name, "out%u", output->index + 1);
        archive.serialize(name, *output, context);
    }
}

void c_microprocessor_component_base::serialize_identity(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    if (!context.has_flag(context.design))
        return;
    archive.serialize("id", id);
    archive.serialize("pos", position);
}
