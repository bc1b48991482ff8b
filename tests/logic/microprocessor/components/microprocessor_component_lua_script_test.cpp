#include "logic/microprocessor/components/microprocessor_component_lua_script.h"

#include "platform/platform.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"
#include "support/vehicle_rig.h"
#include "vehicle/framework/component_tick.h"

struct c_script_component final : c_microprocessor_component_lua_script
{
    uint32_t get_type() const override { return 56; }
};

// The script is longer than the XML limit for other strings and must not be truncated.
TEST(microprocessor_component_lua_script, source_round_trips_through_xml_and_binary)
{
    const c_vehicle_serialize_context context = {.flags = 5};
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        c_script_component written, read;
        written.script_text = std::string(8000, 'x') + "\n-- <end> \"";
        read_record(format, write_record(format, written, context), read, context);
        EXPECT_EQ(read.script_text, written.script_text);
    }
}

// A video signal passes through two scripts, and the second receives the first one's counter.
TEST(microprocessor_component_lua_script, scripts_join_the_video_signal_and_pass_data_on)
{
    vehicle_rig rig;
    c_scene_vehicle_body& body = *rig.spawn(vehicle_design().add("01_block", {})).bodies[0];
    const auto account = std::make_shared<c_script_account>();
    c_component_tick context = {rig.get_tick_services(), *body.physics_object,   {}, 1, {},
                                body.spray.droplets,     body.spray.water_trails};
    context.script_account = account;
    c_script_component first, second;
    first.script_text = second.script_text =
        "n = 0 function onTick() n = n + 1 output.setNumber(1, n) output.setNumber(2, input.getNumber(1)) end";
    second.data_input.set_link(&first.data_output);
    second.video_input.set_link(&first.video_output);
    first.attach({.context_value = 8});
    second.attach({.context_value = 9});
    for (int tick = 0; tick < 3; ++tick)
    {
        for (c_script_component* component : {&first, &second})
            for (c_microprocessor_logic_node_input* input : component->inputs)
                input->latch();
        first.tick(context);
        second.tick(context);
    }
    EXPECT_EQ(second.data_output.value.channels[0], 3);
    EXPECT_EQ(second.data_output.value.channels[1], 2); // the first script's count from the previous tick
    const c_vehicle_logic_data_video& video = second.video_output.value;
    ASSERT_EQ(video.draw_source_count, 2u);
    EXPECT_EQ(video.draw_sources[0], (c_vehicle_logic_data_video::c_draw_source{8, first.script.number}));
    EXPECT_EQ(video.draw_sources[1], (c_vehicle_logic_data_video::c_draw_source{9, second.script.number}));
    EXPECT_GT(account->get_memory_taken(), 0u);
    first.detach();
    second.detach();
    EXPECT_EQ(account->get_memory_taken(), 0u);
}
