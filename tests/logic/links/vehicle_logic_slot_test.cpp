#include "logic/links/logic_wires.h"
#include "support/record_copy.h"

#include <algorithm>
#include <limits>

TEST(logic_wires, an_output_feeds_the_inputs_of_its_own_type)
{
    c_vehicle_logic_slot_output_f32 output;
    c_vehicle_logic_slot_input_f32 number;
    c_vehicle_logic_slot_input_bool on_off;
    c_logic_wires wires;
    wires.add(output, number);
    wires.add(output, on_off);
    wires.add(number, output);
    output.value = 2.5f;
    wires.copy_values();
    EXPECT_EQ(number.value, 2.5f);
    EXPECT_FALSE(on_off.value);

    output.value = std::numeric_limits<float>::infinity();
    wires.copy_values();
    EXPECT_EQ(number.value, 0);

    output.value = 1;
    wires.clear();
    wires.copy_values();
    EXPECT_EQ(number.value, 0);
}

TEST(logic_wires, the_last_of_several_outputs_wins)
{
    c_vehicle_logic_slot_output_bool outputs[2];
    c_vehicle_logic_slot_input_bool inputs[20];
    c_logic_wires wires;
    for (auto& output : outputs)
        for (auto& input : inputs)
            wires.add(output, input);
    outputs[1].value = true;
    wires.copy_values();
    EXPECT_TRUE(std::ranges::all_of(inputs, &c_vehicle_logic_slot_input_bool::value));
}

TEST(logic_wires, composite_numbers_arrive_bit_for_bit)
{
    c_vehicle_logic_slot_output_composite output;
    c_vehicle_logic_slot_input_composite input;
    c_logic_wires wires;
    wires.add(output, input);
    const float packed = std::bit_cast<float>(0x7FC01234u); // not a number
    output.value.channels[31] = packed;
    output.value.set_bool(31, true);
    wires.copy_values();
    EXPECT_EQ(std::bit_cast<uint32_t>(input.value.channels[31]), 0x7FC01234u);
    EXPECT_EQ(input.value.get_number(31), 0);
    EXPECT_EQ(input.value.mask, 0x80000000u);
    EXPECT_FALSE(input.value.get_bool(32));
}

TEST(vehicle_logic_slot, video_lists_each_script_once_and_at_most_32)
{
    c_vehicle_logic_data_video video;
    for (uint32_t script = 1; script <= 32; ++script)
        video.add_draw_source(7, script);
    EXPECT_EQ(video.draw_source_count, 32u);
    EXPECT_FALSE(video.draw_sources_full);
    video.add_draw_source(7, 33);
    EXPECT_TRUE(video.draw_sources_full);

    c_vehicle_logic_data_video looped;
    looped.add_draw_source(7, 1);
    looped.add_draw_source(7, 1);
    looped.add_draw_source(7, 2); // once marked full, the signal accepts no more scripts
    EXPECT_TRUE(looped.draw_sources_full);
    EXPECT_EQ(looped.draw_source_count, 1u);
}

// Every slot type round-trips through XML and binary. Video and audio values are not saved.
TEST(vehicle_logic_slot, slots_round_trip_through_xml_and_binary)
{
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const auto copy = [&](c_vehicle_logic_slot& from, c_vehicle_logic_slot& to)
        {
            from.editor_connected = 5;
            read_record(format, write_record(format, from), to);
            EXPECT_EQ(to.editor_connected, 5u);
        };
        c_vehicle_logic_slot_output_bool on_off, on_off_copy;
        on_off.value = true;
        copy(on_off, on_off_copy);
        EXPECT_TRUE(on_off_copy.value);

        c_vehicle_logic_slot_input_f32 number, number_copy;
        number.value = -12.5f;
        copy(number, number_copy);
        EXPECT_EQ(number_copy.value, -12.5f);

        c_vehicle_logic_slot_output_composite composite, composite_copy;
        composite.value.mask = 9;
        composite.value.channels[9] = 0.25f;
        copy(composite, composite_copy);
        EXPECT_EQ(composite_copy.value, composite.value);

        c_vehicle_logic_slot_output_audio voices, voices_copy;
        voices.value.samples = {4, 5};
        copy(voices, voices_copy);
        EXPECT_TRUE(voices_copy.value.samples.empty());
    }
}
