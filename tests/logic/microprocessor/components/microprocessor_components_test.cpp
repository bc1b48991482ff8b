#include <cmath>
#include <fstream>
#include <set>
#include <sstream>

#include "foundation/io/file_system.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_component.h"
#include "logic/microprocessor/microprocessor_component_list.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "platform/text/localization.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"
#include "support/update_context.h"
#include "vehicle/framework/property_rows.h"

namespace
{
const c_vehicle_serialize_context design = {.flags = 1};

const c_microprocessor_component_catalogue& get_catalogue()
{
    mm_file_system file_system;
    fill_localization_table(file_system); // the catalog is built once and keeps the texts that are loaded then
    return get_microprocessor_catalogue();
}

std::unique_ptr<c_microprocessor_component_base> make(e_microprocessor_component_type type,
                                                      const std::string& settings = ">")
{
    auto component = create_microprocessor_component(static_cast<uint32_t>(type));
    read_xml(("<record " + settings + "</record>").c_str(), *component, design);
    component->prepare();
    return component;
}

// A step lists the inputs, '>', and the expected outputs after a tick. The prefix "60*" repeats it 60 times.
void run_steps(c_microprocessor_component_base& component, const char* steps)
{
    std::istringstream all(steps);
    for (std::string step; std::getline(all, step, ';');)
    {
        std::string_view rest = step;
        const auto next = [&]
        {
            const size_t start = std::min(rest.find_first_not_of(' '), rest.size());
            const size_t end = std::min(rest.find(' ', start), rest.size());
            const std::string word(rest.substr(start, end - start));
            rest.remove_prefix(end);
            return word;
        };
        int repeats = 1;
        std::string word = next();
        if (word.ends_with('*'))
        {
            repeats = std::stoi(word);
            word = next();
        }
        for (c_microprocessor_logic_node_input* input : component.inputs)
        {
            ASSERT_NE(word, ">") << step;
            if (auto* const signal = input->as<bool>())
                signal->value = word == "1";
            else
                input->as<float>()->value = std::stof(word);
            word = next();
        }
        ASSERT_EQ(word, ">") << step;
        for (int i = 0; i < repeats; ++i)
        {
            component.tick(unread_update_context());
            std::string_view expected = rest;
            for (c_microprocessor_logic_node_output* output : component.outputs)
            {
                word = next();
                if (auto* const signal = output->as<bool>())
                    EXPECT_EQ(signal->value, word == "1") << step << ", tick " << i + 1;
                else if (std::isnan(std::stof(word)))
                    EXPECT_TRUE(std::isnan(output->as<float>()->value)) << step;
                else
                    EXPECT_FLOAT_EQ(output->as<float>()->value, std::stof(word)) << step << ", tick " << i + 1;
            }
            rest = i + 1 < repeats ? expected : rest;
        }
    }
}

using enum e_microprocessor_component_type;

struct c_component_case
{
    e_microprocessor_component_type type;
    const char* settings; // XML attributes, followed by the element's content
    const char* steps;
};

const c_component_case component_cases[] = {
    {c_microprocessor_component_not, ">", "0 > 1; 1 > 0"},
    {c_microprocessor_component_and, ">", "0 0 > 0; 0 1 > 0; 1 0 > 0; 1 1 > 1"},
    {c_microprocessor_component_or, ">", "0 0 > 0; 0 1 > 1; 1 0 > 1; 1 1 > 1"},
    {c_microprocessor_component_xor, ">", "0 0 > 0; 0 1 > 1; 1 0 > 1; 1 1 > 0"},
    {c_microprocessor_component_nand, ">", "0 0 > 1; 0 1 > 1; 1 0 > 1; 1 1 > 0"},
    {c_microprocessor_component_nor, ">", "0 0 > 1; 0 1 > 0; 1 0 > 0; 1 1 > 0"},
    {c_microprocessor_component_add, ">", "1.5 2 > 3.5; inf 1 > inf"},
    {c_microprocessor_component_subtract, ">", "1.5 2 > -0.5; inf inf > nan"},
    {c_microprocessor_component_multiply, ">", "1.5 -2 > -3"},
    {c_microprocessor_component_divide, ">",
     "6 4 > 1.5 0; 6 0.000001 > 0 1; 6 nan > 0 1; nan 2 > nan 0; 0 -0.0000011 > 0 0"},
    {c_microprocessor_component_clamp, "><min value='5'/><max value='2'/>", "1 > 2; 3 > 3; 9 > 5; nan > 2"},
    {c_microprocessor_component_clamp, ">", "-1 > 0; 0.5 > 0.5; 2 > 1"},
    {c_microprocessor_component_threshold, ">", "0 > 1; 1 > 1; 1.0000002 > 0; -0.1 > 0; nan > 0"},
    {c_microprocessor_component_memory, "memory='7'><r value='2'/>",
     "0 0 1 > 7; 1 0 3 > 3; 0 0 4 > 3; 1 1 5 > 2; 1 0 5 > 5; 0 1 5 > 2"},
    {c_microprocessor_component_abs, ">", "-2 > 2; 3 > 3; nan > nan"},
    {c_microprocessor_component_constant_number, "><n text='4.5' value='4.5'/>", "> 4.5"},
    {c_microprocessor_component_constant_number, ">", "> 0"},
    {c_microprocessor_component_constant_bool, ">", "> 1"},
    {c_microprocessor_component_greater_than, ">", "2 1 > 1; 1 1 > 0; nan 1 > 0; 1 nan > 0"},
    {c_microprocessor_component_less_than, ">", "1 2 > 1; 1 1 > 0; nan 1 > 0; 1 nan > 0"},
    {c_microprocessor_component_property_slider, "><min value='10'/><max text='0' value='0'/><v value='15'/>", "> 10"},
    {c_microprocessor_component_property_selector,
     "i='1'><items><i l='a'><v value='1'/></i><i l='b'><v value='2'/></i></items>", "> 2"},
    {c_microprocessor_component_property_selector, "i='2' v='9'><items><i/><i/></items>", "> 0"},
    {c_microprocessor_component_numerical_junction, ">", "5 1 > 5 0; 5 0 > 0 5"},
    {c_microprocessor_component_numerical_switchbox, ">", "1 2 1 > 1; 1 2 0 > 2; nan 2 1 > nan"},
    {c_microprocessor_component_pid_controller, "><ki value='1'/>",
     "4 2 1 > 2; 4 2 1 > 4; 4 2 1 > 6; 4 2 0 > 0; 4 2 1 > 2; nan 2 1 > 0; 4 2 1 > 2"},
    {c_microprocessor_component_pid_controller, "><kp value='1'/><kd value='1'/>", "1 0 1 > 1; 3 0 1 > 5; 3 0 1 > 3"},
    {c_microprocessor_component_advanced_pid, ">",
     "10 4 1 0.5 2 1 > 9; 10 4 1 0.5 2 1 > 12; 11 4 1 0.5 2 1 > 18.5; "
     "10 4 1 0.5 2 0 > 0; 10 4 1 0.5 2 1 > 9"},
    {c_microprocessor_component_sr_latch, ">",
     "0 0 > 0 1; 1 0 > 1 0; 0 0 > 1 0; 1 1 > 0 1; 1 0 > 1 0; 1 0 > 1 0; 0 1 > 0 1"},
    {c_microprocessor_component_jk_flip_flop, ">",
     "1 1 > 1 0; 1 1 > 1 0; 0 0 > 1 0; 1 1 > 0 1; 1 0 > 1 0; 0 1 > 0 1; 0 0 > 0 1"},
    {c_microprocessor_component_capacitor, ">",
     "30* 1 > 0; 0 > 0; 60* 1 > 0; 1 > 1; 60* 0 > 1; 1 > 1; 60* 0 > 1; 0 > 0"},
    {c_microprocessor_component_capacitor, "ct='0' dt='0'>", "1 > 1; 0 > 0"},
    {c_microprocessor_component_blinker, ">",
     "60* 1 > 1; 61* 1 > 0; 59* 1 > 1; 61* 1 > 0; 1 > 1; 0 > 0; 60* 1 > 1; 1 > 0"},
    {c_microprocessor_component_blinker, "on='0.01'>", "200* 1 > 0"},
    {c_microprocessor_component_push_to_toggle, ">", "0 > 0; 3* 1 > 1; 2* 0 > 1; 1 > 0"},
    {c_microprocessor_component_pulse, ">", "1 > 1; 1 > 0; 0 > 0; 1 > 1"},
    {c_microprocessor_component_pulse, "m='0'>", "1 > 0; 1 > 0; 0 > 1; 0 > 0"},
    {c_microprocessor_component_pulse, "m='2'>", "1 > 1; 1 > 0; 0 > 1; 0 > 0"},
    {c_microprocessor_component_pulse, "m='3'>", "1 > 0; 0 > 0"},
    {c_microprocessor_component_delta, ">", "5 > 0; 5 > 0; 5.5 > 0.5; 4 > -1.5"},
    {c_microprocessor_component_up_down, ">", "1 0 0 > 1; 1 1 0 > 2; 0 1 0 > 1; 0 0 0 > 1; 1 0 1 > 0"},
    {c_microprocessor_component_up_down, "m='1'><r value='5'/><i value='3'/><min value='10'/><max value='2'/>",
     "0 0 0 > 5; 1 0 0 > 8; 1 0 0 > 10; 1 0 0 > 10; 0 0 1 > 5; 0 1 0 > 2"},
    {c_microprocessor_component_modulo, ">", "7 -3 > 1; -7 3 > -1; 5.5 2 > 1.5; 1 0.0000005 > 0; 1 nan > 0"},
    {c_microprocessor_component_equal, ">", "1 1.00005 > 1; 1 1.0002 > 0; nan nan > 0"},
    {c_microprocessor_component_equal, "><e value='0.5'/>", "1 1.5 > 0; 1 1.4 > 1"},
    {c_microprocessor_component_ton, ">", "60* 1 1 > 0; 5* 1 1 > 1; 1 9 > 1; 0 1 > 0; 60* 1 1 > 0; 1 1 > 1"},
    {c_microprocessor_component_ton, "u='1'>",
     "2* 1 3 > 0; 1 3 > 1; 0 3 > 0; 1 0 > 1; 0 0 > 0; 1 -1 > 1; 0 0 > 0; 9* 1 nan > 0"},
    {c_microprocessor_component_tof, "u='1'>", "2* 1 3 > 1; 1 3 > 0; 1 5 > 1; 0 5 > 0; 2* 1 3 > 1; 1 3 > 0"},
    {c_microprocessor_component_rto, "u='7'>",
     "2* 1 3 0 > 0; 0 3 0 > 0; 1 3 0 > 1; 0 3 1 > 0; 2* 1 3 0 > 0; 1 3 0 > 1; 3* 1 1 1 > 1"},
    {c_microprocessor_component_rtf, "u='1'>",
     "2* 1 3 0 > 1; 0 3 0 > 0; 1 3 0 > 0; 0 3 1 > 0; 2* 1 3 0 > 1; 1 3 0 > 0"},
    {c_microprocessor_component_property_toggle, "v='true'>", "> 1"},
    {c_microprocessor_component_property_number, "><v text='2' value='2'/>", "> 2"},
    {c_microprocessor_component_function, "e='x+y'>", "1 2 0 > 3; 1 2 0 > 3; 2 2 5 > 4"},
    {c_microprocessor_component_function_8_inputs, "e='x+d'>", "1 9 9 9 9 9 9 2 > 3"},
    {c_microprocessor_component_function_1_input, "e='x*2'>", "3 > 6"},
    {c_microprocessor_component_function_1_input, ">", "3 > 0"},
    {c_microprocessor_component_function_bool_4_inputs, "e='(x|y)&amp;!w'>", "1 0 0 0 > 1; 1 0 0 1 > 0; 0 0 1 0 > 0"},
    {c_microprocessor_component_function_bool_8_inputs, "e='x&amp;d'>", "1 0 0 0 0 0 0 1 > 1; 1 0 0 0 0 0 0 0 > 0"},
};

TEST(microprocessor_components, each_computes_its_outputs)
{
    for (const c_component_case& test : component_cases)
    {
        SCOPED_TRACE(get_catalogue()[static_cast<uint32_t>(test.type)].name.c_str());
        run_steps(*make(test.type, test.settings), test.steps);
    }
}

// A component without an input y reads it as 0.
TEST(microprocessor_components, formulas_give_the_same_in_each_component)
{
    struct
    {
        const char* formula;
        float x, y, result, result_without_y;
    } constexpr cases[] = {{"-x^2+2^-1*clamp(y,0,10)", 3, 20, 14, 9},
                           {"x/(y-y)+1", 5, 2, 1, 1},
                           {"7%-3+round(x,0.25)*2", 1.3f, 0, 3.5f, 3.5f},
                           {"abs-3", 0, 0, 3, 3},
                           {"3 4", 0, 0, 34, 34},
                           {"1e3", 1, 1, 0, 0}, // these three never run
                           {"sin x", 1, 1, 0, 0},
                           {"max(1,2,3)", 1, 1, 0, 0}};
    for (const auto& test : cases)
        for (const auto type : {c_microprocessor_component_function_1_input, c_microprocessor_component_function,
                                c_microprocessor_component_function_8_inputs})
        {
            const auto component = make(type, std::string("e='") + test.formula + "'>");
            const bool has_y = component->inputs.size() > 1;
            component->inputs[0]->as<float>()->value = test.x;
            if (has_y)
                component->inputs[1]->as<float>()->value = test.y;
            component->tick(unread_update_context());
            EXPECT_FLOAT_EQ(component->outputs[0]->as<float>()->value, has_y ? test.result : test.result_without_y)
                << test.formula << " with " << component->inputs.size() << " inputs";
        }
}

// ---- Composite signals ----

c_vehicle_logic_data_composite numbered_channels()
{
    c_vehicle_logic_data_composite composite;
    for (uint32_t i = 0; i < composite.channel_count; ++i)
        composite.channels[i] = static_cast<float>(i + 1);
    return composite;
}

template <class type> type& output_of(c_microprocessor_component_base& component)
{
    component.tick(unread_update_context());
    return component.outputs[0]->as<type>()->value;
}

TEST(microprocessor_components, a_composite_reader_finds_its_channel)
{
    struct
    {
        const char* channel;
        float node;
        float read;
    } const cases[] = {
        {"i='4'>", 9, 5},      {"i='40'>", 9, 32},    {"i='-1'>", 1, 1},   {"i='-1'>", 2.49f, 2},
        {"i='-1'>", 2.5f, 3},  {"i='-1'>", -7, 1},    {"i='-1'>", 99, 32}, {"i='-1'>", std::nanf(""), 32},
        {"i='-1'>", 3e9f, 32}, {"i='-1'>", -3e9f, 32}};
    for (const auto& test : cases)
    {
        const auto numbers = make(c_microprocessor_component_composite_read_f32, test.channel);
        const auto signals = make(c_microprocessor_component_composite_read_bool, test.channel);
        for (const auto& component : {numbers.get(), signals.get()})
        {
            component->inputs[0]->as<c_vehicle_logic_data_composite>()->value = numbered_channels();
            component->inputs[0]->as<c_vehicle_logic_data_composite>()->value.mask = 1u
                                                                                     << static_cast<int>(test.read - 1);
            component->inputs[1]->as<float>()->value = test.node;
        }
        EXPECT_EQ(output_of<float>(*numbers), test.read) << test.channel << " " << test.node;
        EXPECT_TRUE(output_of<bool>(*signals)) << test.channel << " " << test.node;
    }
}

TEST(microprocessor_components, composite_writers_change_their_channels_only)
{
    const auto number = make(c_microprocessor_component_composite_write_f32, "i='33'>"); // the second channel
    number->inputs[0]->as<c_vehicle_logic_data_composite>()->value = numbered_channels();
    number->inputs[1]->as<float>()->value = 70;
    c_vehicle_logic_data_composite expected = numbered_channels();
    expected.channels[1] = 70;
    EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*number), expected);

    const auto signal = make(c_microprocessor_component_composite_write_bool, "i='1'>");
    signal->inputs[0]->as<c_vehicle_logic_data_composite>()->value.mask = 7;
    EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*signal).mask, 5u);
    signal->inputs[1]->as<bool>()->value = true;
    EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*signal).mask, 7u);

    // From channel 31 on: 31, 32 and 1. The second input isn't linked.
    const char* const settings = "count='3' offset='30'><in1 component_id='1'/><in2/><in3 component_id='1'/>";
    const auto numbers = make(c_microprocessor_component_composite_write_f32_large, settings);
    const auto signals = make(c_microprocessor_component_composite_write_bool_large, settings);
    numbers->inputs[0]->as<c_vehicle_logic_data_composite>()->value = numbered_channels();
    signals->inputs[0]->as<c_vehicle_logic_data_composite>()->value.mask = 0xFF;
    for (uint32_t i = 1; i <= 3; ++i)
    {
        EXPECT_FALSE(numbers->inputs[i]->disabled);
        numbers->inputs[i]->as<float>()->value = static_cast<float>(100 + i);
        signals->inputs[i]->as<bool>()->value = i == 1;
    }
    EXPECT_TRUE(numbers->inputs[4]->disabled);
    expected = numbered_channels();
    expected.channels[30] = 101;
    expected.channels[0] = 103;
    EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*numbers), expected);
    EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*signals).mask, 0x400000FEu);

    c_microprocessor_property_summary summary;
    numbers->describe_properties(summary);
    EXPECT_EQ(summary.to_text(), "<0>active inputs: <1>1, 3\n<0>start channel: <1>31");
}

// The count comes from a player's file and says how many inputs are read.
TEST(microprocessor_components, a_writer_has_32_inputs_at_most)
{
    const auto component = make(c_microprocessor_component_composite_write_f32_large, "count='4000000000'>");
    EXPECT_NE(write_xml(*component, design).find("<in32"), std::string::npos);
    EXPECT_EQ(write_xml(*component, design).find("<in33"), std::string::npos);
    EXPECT_EQ(write_xml(*make(c_microprocessor_component_composite_write_f32_large, "count='0'>"), design),
              "<record count=\"1\"><in1/></record>");
}

TEST(microprocessor_components, the_bits_of_a_number_travel_as_signals)
{
    const auto to_signals = make(c_microprocessor_component_number_to_composite_binary);
    const auto to_number = make(c_microprocessor_component_composite_binary_to_number);
    for (const auto& [number, mask] : {std::pair{1.0f, 0x3F800000u}, {0.0f, 0u}, {-0.0f, 0x80000000u}, {1.4e-45f, 1u}})
    {
        to_signals->inputs[0]->as<float>()->value = number;
        EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*to_signals).mask, mask);
        to_number->inputs[0]->as<c_vehicle_logic_data_composite>()->value.mask = mask;
        EXPECT_EQ(std::signbit(output_of<float>(*to_number)), std::signbit(number));
        EXPECT_EQ(output_of<float>(*to_number), number);
    }
}

TEST(microprocessor_components, switchboxes_pass_on_one_of_two)
{
    const auto video = make(c_microprocessor_component_video_switchbox);
    const auto audio = make(c_microprocessor_component_audio_switchbox);
    const auto composite = make(c_microprocessor_component_composite_switchbox);
    video->inputs[0]->as<c_vehicle_logic_data_video>()->value.signal = 0.5f;
    audio->inputs[0]->as<c_vehicle_logic_data_audio>()->value.samples = {7};
    composite->inputs[0]->as<c_vehicle_logic_data_composite>()->value = numbered_channels();
    for (const bool is_on : {true, false})
    {
        for (const auto& component : {video.get(), audio.get(), composite.get()})
            component->inputs[2]->as<bool>()->value = is_on;
        EXPECT_EQ(output_of<c_vehicle_logic_data_video>(*video).signal, is_on ? 0.5f : 0);
        EXPECT_EQ(output_of<c_vehicle_logic_data_audio>(*audio).samples.size(), is_on ? 1u : 0u);
        EXPECT_EQ(output_of<c_vehicle_logic_data_composite>(*composite).channels[31], is_on ? 32 : 0);
    }
}

// ---- Tooltips and panels ----

TEST(microprocessor_components, tooltips_show_what_their_mode_asks_for)
{
    struct
    {
        const char* settings;
        bool signal;
        const char* line;
    } constexpr cases[] = {{"l='door' on='open' off='shut'>", true, "<0>door: <2>open"},
                           {"l='door' on='open' off='shut' m='5'>", false, "<0>door: <3>shut"},
                           {"l='door' on='open' m='1'>", true, "<0>door: <2>open"},
                           {"l='door' on='open' m='1'>", false, ""},
                           {"l='door' off='shut' m='2'>", true, ""},
                           {"l='door' off='shut' m='2'>", false, "<0>door: <3>shut"}};
    for (const auto& test : cases)
    {
        const auto component = make(c_microprocessor_component_property_output_bool, test.settings);
        component->inputs[0]->as<bool>()->value = test.signal;
        EXPECT_EQ(component->get_tooltip_line(), test.line) << test.settings;
    }
    for (const auto& [mode, is_error, line] : {std::tuple{"l='speed'>", false, "<0>speed: <2>1.5000"},
                                               {"l='speed'>", true, "<0>speed: <3>1.5000"},
                                               {"l='speed' m='1'>", false, ""},
                                               {"l='speed' m='2'>", true, ""}})
    {
        const auto component = make(c_microprocessor_component_property_output_number, mode);
        component->inputs[0]->as<float>()->value = 1.5f;
        component->inputs[1]->as<bool>()->value = is_error;
        EXPECT_EQ(component->get_tooltip_line(), line);
    }
}

TEST(microprocessor_components, property_summaries_describe_the_settings)
{
    struct
    {
        e_microprocessor_component_type type;
        const char* settings;
        const char* summary;
    } constexpr cases[] = {
        {c_microprocessor_component_pid_controller, "><kp value='1.5'/>", "P: 1.500000|I: 0.000000|D: 0.000000"},
        {c_microprocessor_component_up_down, "m='1'><i value='1'/><min value='10'/><max value='2'/>",
         "increment: 1.00|reset value: 0.00|clamp: Enabled|Range: 10.00 - 2.00"},
        {c_microprocessor_component_property_selector,
         "name='gear' i='1'><items><i/><i l='two'><v text='2' value='2'/></i></items>",
         "Label: gear|Value: two (2)|items: x2"},
        {c_microprocessor_component_property_selector, ">", "Label: value|Value: none set|items: x0"},
        {c_microprocessor_component_property_text, "v='hello'>", "Name: number|Value: hello"},
        {c_microprocessor_component_composite_write_bool, "i='33'>", "Channel: 34"},
        {c_microprocessor_component_composite_read_bool, "i='-1'>", "Channel: variable (from node)"},
        {c_microprocessor_component_capacitor, "ct='2.5'>", "Charge: 2.5 sec|Discharge: 1.0 sec"},
        {c_microprocessor_component_ton, "u='7'>", "units: ticks"}};
    for (const auto& test : cases)
    {
        c_microprocessor_property_summary summary;
        make(test.type, test.settings)->describe_properties(summary);
        const mm_string plain = summary.to_text().replace_all("<0>", "").replace_all("<1>", "").replace_all("\n", "|");
        EXPECT_EQ(plain, test.summary);
    }
}

// A panel changes the component through its rows.
TEST(microprocessor_components, composite_reader_can_take_its_channel_from_a_node)
{
    const auto component = make(c_microprocessor_component_composite_read_f32);
    EXPECT_TRUE(component->inputs[1]->disabled);
    c_property_rows rows;
    component->build_property_panel(rows);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(rows[0].options.size(), 33u);
    rows[0].set_choice(rows[0].options[0].value);
    rows[0].on_change();
    EXPECT_FALSE(component->inputs[1]->disabled);
}

// ---- Catalogue ----

TEST(microprocessor_catalogue, each_kind_has_an_icon_and_help)
{
    std::ifstream file("rom/graphics/ui/microprocessors/component_icons/atlas_logic.xml");
    const std::string atlas(std::istreambuf_iterator<char>(file), {});
    std::set<std::string> descriptions;
    for (const c_microprocessor_component_descriptor& kind : get_catalogue())
    {
        const std::string icon = get_microprocessor_component_icon_name(kind.type).c_str();
        EXPECT_NE(atlas.find('"' + icon + '"'), atlas.npos) << icon;
        EXPECT_TRUE(kind.hidden || descriptions.insert(kind.description.c_str()).second) << kind.description.c_str();
    }
    EXPECT_FALSE(descriptions.contains(""));
}

TEST(microprocessor_catalogue, each_kind_has_the_nodes_that_its_row_names)
{
    const c_microprocessor_component_catalogue& catalogue = get_catalogue();
    ASSERT_GT(catalogue.size(), 0u);
    for (uint32_t type = 0; type < catalogue.size(); ++type)
    {
        const c_microprocessor_component_descriptor& kind = catalogue[type];
        const auto component = create_microprocessor_component(type);
        ASSERT_TRUE(component) << type;
        EXPECT_EQ(component->get_type(), type);
        EXPECT_EQ(kind.type, type);
        EXPECT_EQ(kind.inputs.size(), component->inputs.size()) << kind.name.c_str();
        EXPECT_EQ(kind.outputs.size(), component->outputs.size()) << kind.name.c_str();
        for (const auto* nodes : {&kind.inputs, &kind.outputs})
            for (const c_microprocessor_component_node_info& node : *nodes)
                EXPECT_FALSE(node.label.empty()) << kind.name.c_str();
    }
    EXPECT_FALSE(create_microprocessor_component(60));
    EXPECT_FALSE(create_microprocessor_bridge(10));
}

TEST(microprocessor_catalogue, the_search_finds_kinds_by_their_nodes)
{
    const c_microprocessor_component_catalogue& catalogue = get_catalogue();
    const auto keywords = [&](uint32_t type)
    { return std::vector<mm_string>(catalogue[type].keywords.begin(), catalogue[type].keywords.end()); };
    EXPECT_EQ(keywords(0), std::vector<mm_string>({"on/off"}));
    EXPECT_EQ(keywords(10), std::vector<mm_string>({"function", "number"}));
    EXPECT_EQ(keywords(57), std::vector<mm_string>({"video", "on/off"}));
    EXPECT_TRUE(catalogue[30].hidden && catalogue[32].hidden && !catalogue[40].hidden && !catalogue[41].hidden);
    EXPECT_TRUE(catalogue[40].inputs[33].optional && !catalogue[40].inputs[1].optional);
    EXPECT_EQ(catalogue[40].inputs[32].label, "Input 32");
}
} // namespace
