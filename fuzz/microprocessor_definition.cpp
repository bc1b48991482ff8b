// Reads a microcontroller from XML or binary, binds it to logic slots, runs it and writes it again. The first byte
// selects the format and the serialization flags.
#include "logic/microprocessor/microprocessor_definition.h"
#include "../tests/support/update_context.h"
#include "foundation/io/archive.h"
#include "require.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/definition/component_definition.h"
#include "write_object.h"

namespace
{
void read(e_archive_format format, const mm_buffer& bytes, c_microprocessor_definition& definition, uint32_t flags)
{
    const c_vehicle_serialize_context context = {.flags = flags};
    mm_archive archive(format, false);
    if (archive.load_buffer(bytes))
        archive.serialize("microprocessor", definition, context);
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    const e_archive_format format = data[0] & 1 ? e_archive_format::binary : e_archive_format::xml;
    const mm_buffer bytes(data + 1, static_cast<uint32_t>(size - 1));

    c_vehicle_logic_slot_input_bool input_bool;
    c_vehicle_logic_slot_input_f32 input_number;
    c_vehicle_logic_slot_output_bool output_bool;
    c_vehicle_logic_slot_output_composite output_composite;
    c_microprocessor_definition definition;
    read(format, bytes, definition, data[0] & 2 ? 1 : 5);
    definition.resolve_node_components();
    definition.build();
    require(definition.cells.size() <= c_microprocessor_definition::max_size * c_microprocessor_definition::max_size);
    definition.bind_slots({&input_bool, &input_number, &output_bool, &output_composite});
    definition.group.prepare_all();
    for (int tick = 0; tick < 3; ++tick)
    {
        input_bool.value = tick == 1;
        definition.tick(unread_update_context());
    }

    // The loaded definition must round-trip in both formats.
    const c_vehicle_serialize_context whole = {.flags = 5};
    const mm_buffer written = write_object(e_archive_format::binary, "microprocessor", definition, whole);
    c_microprocessor_definition copy;
    read(e_archive_format::binary, written, copy, 5);
    require(write_object(e_archive_format::binary, "microprocessor", copy, whole) == written);
    const mm_buffer text = write_object(e_archive_format::xml, "microprocessor", definition, whole);
    c_microprocessor_definition from_text;
    read(e_archive_format::xml, text, from_text, 5);
    require(from_text.group.components.size() == definition.group.components.size());
    require(from_text.nodes.size() == definition.nodes.size());

    // A saved state may be loaded into a different design.
    read(format, bytes, copy, 4);
    copy.resolve_node_components();
    copy.tick(unread_update_context());
    return 0;
}
