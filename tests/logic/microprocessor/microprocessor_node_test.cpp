#include "logic/microprocessor/microprocessor_component.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"

struct c_mixed_component final : c_microprocessor_component_base
{
    uint32_t get_type() const override { return 0; }

    c_microprocessor_logic_node_input_f32 number{*this};
    c_microprocessor_logic_node_input_composite composite{*this};
    c_microprocessor_logic_node_output_f32 number_out{*this};
    c_microprocessor_logic_node_output_composite composite_out{*this};
};

TEST(microprocessor_node, an_input_follows_outputs_of_its_own_type_only)
{
    c_mixed_component a, b;
    ASSERT_EQ(a.inputs.size(), 2u);
    EXPECT_EQ(a.inputs[1], &a.composite);
    EXPECT_EQ(a.composite.index, 1u);

    a.number_out.value = 3;
    b.number.set_link(&a.number_out);
    b.number.set_link(&a.composite_out); // wrong type: the previous link is kept
    b.number.latch();
    EXPECT_EQ(b.number.value, 3);
    b.number.set_link(nullptr);
    a.number_out.value = 4;
    b.number.latch();
    EXPECT_EQ(b.number.value, 3);
}

TEST(microprocessor_node, each_node_takes_the_next_slot_of_its_type)
{
    c_vehicle_logic_slot_input_bool on_off;
    c_vehicle_logic_slot_output_f32 output;
    c_vehicle_logic_slot_input_f32 first, second;
    first.value = 1;
    second.value = 2;
    const mm_ring_queue<c_vehicle_logic_slot*> slots = {&on_off, &output, &first, &second};
    c_microprocessor_slot_counters used;
    c_mixed_component components[3];
    for (auto& component : components)
    {
        component.number.value = 9;
        component.number.bind_slot(slots, used);
        component.number.read_slot();
    }
    EXPECT_EQ(components[0].number.value, 1);
    EXPECT_EQ(components[1].number.value, 2);
    EXPECT_EQ(components[2].number.value, 9); // no slot is left for it
    components[1].number.unbind_slot();
    second.value = 5;
    components[1].number.read_slot();
    EXPECT_EQ(components[1].number.value, 2);
}

// The flags choose what is written: the design, the state, or both.
TEST(microprocessor_node, design_and_state_are_kept_apart)
{
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
        for (const uint32_t flags : {1u, 4u, 5u})
        {
            const c_vehicle_serialize_context context = {.flags = flags};
            c_mixed_component written, read;
            written.id = 7;
            written.position = {1.5f, -2};
            written.number.link_component_id = 3;
            written.number.disabled = true;
            written.number_out.value = 0.5f;
            written.composite.value.mask = 6;
            read_record(format, write_record(format, written, context), read, context);
            const bool design = flags & 1, state = flags & 4;
            EXPECT_EQ(read.id, design ? 7u : 0u);
            EXPECT_EQ(read.position.y, design ? -2 : 0);
            EXPECT_EQ(read.number.link_component_id, design ? 3u : 0u);
            EXPECT_EQ(read.number.disabled, design);
            EXPECT_EQ(read.number_out.value, state ? 0.5f : 0);
            EXPECT_EQ(read.composite.value.mask, state ? 6u : 0u);
        }
}

TEST(microprocessor_node, a_summary_has_a_line_for_each_property)
{
    c_microprocessor_property_summary summary;
    summary.add_number("Min", 0);
    summary.add_count("Max", 4000000000u);
    EXPECT_EQ(summary.to_text(), "<0>Min: <1>0.00\n<0>Max: <1>4000000000");
}
