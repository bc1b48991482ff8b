#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_definition.h"

#include <filesystem>
#include <fstream>

#include "foundation/io/file_system.h"
#include "logic/microprocessor/components/control_components.h"
#include "logic/microprocessor/components/function_components.h"
#include "logic/microprocessor/microprocessor_component_list.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"
#include "support/test_folder.h"
#include "support/update_context.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/mesh_build_data.h"

namespace
{
const c_vehicle_serialize_context whole = {.flags = 5};
const c_vehicle_serialize_context state_only = {.flags = 4};

// Builds a design from the components, an on/off input with bridge id 1 and an on/off output with bridge id 2.
std::string design(const std::string& components, uint32_t output_source)
{
    return "<record width='2' length='1' id_counter='9'><nodes>"
           "<n id='1' component_id='1'><node mode='1'/></n>"
           "<n id='2' component_id='2'><node><position x='1'/></node></n></nodes><group><components>" +
           components +
           "</components><components_bridge><c><object id='1'/></c><c type='1'><object id='2'><in1 component_id='" +
           std::to_string(output_source) + "'/></object></c></components_bridge></group></record>";
}

// A microcontroller on a vehicle, with one on/off input and one on/off output.
struct c_running_design
{
    explicit c_running_design(const std::string& xml)
    {
        read_xml(xml.c_str(), definition, whole);
        definition.resolve_node_components();
        definition.build();
        definition.bind_slots({&output, &input});
        definition.group.prepare_all();
    }
    bool tick(bool signal)
    {
        input.value = signal;
        definition.tick(unread_update_context());
        return output.value;
    }

    c_microprocessor_definition definition;
    c_vehicle_logic_slot_input_bool input;
    c_vehicle_logic_slot_output_bool output;
};
} // namespace

TEST(microprocessor_definition, a_timer_switches_on_a_second_after_its_input)
{
    c_running_design running(
        design("<c type='49'><object id='3'><in1 component_id='1'/><in2 component_id='4'/></object></c>"
               "<c type='15'><object id='4'><n text='1' value='1'/></object></c>",
               3));
    for (int tick = 1; tick <= 100; ++tick)
        EXPECT_EQ(running.tick(tick >= 10), tick >= 70) << "tick " << tick;
}

TEST(microprocessor_definition, each_component_after_the_first_adds_a_tick)
{
    c_running_design one(design("<c><object id='3'><in1 component_id='1'/></object></c>", 3));
    c_running_design two(design("<c><object id='3'><in1 component_id='1'/></object></c>"
                                "<c><object id='4'><in1 component_id='3'/></object></c>",
                                4));
    const std::string_view signals = "110100", after_one = "001011", after_two = "111010";
    for (size_t i = 0; i < signals.size(); ++i)
    {
        EXPECT_EQ(one.tick(signals[i] == '1'), after_one[i] == '1') << i;
        EXPECT_EQ(two.tick(signals[i] == '1'), after_two[i] == '1') << i;
    }
}

namespace
{
// Builds a design with every component and bridge type, linked to each other. Numbers come only from types with short
// values, because XML stores six decimals.
void fill_with_every_kind(c_microprocessor_definition& definition)
{
    const auto add = [&](auto& list, auto component)
    {
        component->id = ++definition.id_counter;
        component->position = {static_cast<float>(component->id), 0.5f};
        list.push_back(std::move(component));
    };
    for (uint32_t type = 0; type < get_microprocessor_catalogue().size(); ++type)
        add(definition.group.components, create_microprocessor_component(type));
    for (uint32_t type = 0; type < 10; ++type)
        add(definition.group.bridges, create_microprocessor_bridge(type));

    auto& components = definition.group.components;
    static_cast<c_microprocessor_component_function&>(*components[10]).expression = "x+y*0.5";
    static_cast<c_microprocessor_component_function_8_inputs&>(*components[36]).expression = "clamp(x-d, 0, 5)";
    static_cast<c_microprocessor_component_function_1_input&>(*components[45]).expression = "floor(x/2)+0.25";
    static_cast<c_microprocessor_component_function_bool_4_inputs&>(*components[46]).expression = "x^y|z";
    for (uint32_t type = 49; type <= 52; ++type)
        static_cast<c_microprocessor_component_timer&>(*components[type]).time_unit =
            c_microprocessor_component_timer::ticks;
    static_cast<c_microprocessor_component_function_bool_8_inputs&>(*components[47]).expression = "!x&d";

    // On/off and number inputs get changing sources; other inputs get any source of their type.
    using enum e_microprocessor_component_type;
    constexpr e_microprocessor_component_type lively[] = {
        c_microprocessor_component_blinker, c_microprocessor_component_push_to_toggle,
        c_microprocessor_component_xor,     c_microprocessor_component_up_down,
        c_microprocessor_component_clamp,   c_microprocessor_component_function_1_input};
    std::vector<c_microprocessor_logic_node_output*> sources[8];
    for (const auto& component : components)
        for (c_microprocessor_logic_node_output* output : component->outputs)
            if (output->get_type() > e_logic_node_type::number ||
                std::ranges::count(lively, static_cast<e_microprocessor_component_type>(component->get_type())))
                sources[static_cast<uint32_t>(output->get_type())].push_back(output);
    uint32_t n = 0;
    for (const auto* list : {&components, &definition.group.bridges})
        for (const auto& component : *list)
            for (c_microprocessor_logic_node_input* input : component->inputs)
            {
                if (input->disabled) // the link of a disabled input is not saved
                    continue;
                const auto& fitting = sources[static_cast<uint32_t>(input->get_type())];
                const c_microprocessor_logic_node_output& source = *fitting[n++ % fitting.size()];
                input->link_component_id = source.owner.id;
                input->link_node_index = source.index;
            }
    components[27]->inputs[0]->link_component_id = components[16]->id; // the blinker is always on
    definition.add_input_node().node.position = {1, 0, 1};
    definition.symbol[3] = 0xF0F0;
    definition.transform_index = 5;
}

void run(c_microprocessor_definition& definition, int ticks)
{
    for (int i = 0; i < ticks; ++i)
        definition.tick(unread_update_context());
}
} // namespace

TEST(microprocessor_definition, every_type_resumes_after_xml_and_binary_reload)
{
    c_microprocessor_definition original;
    fill_with_every_kind(original);
    original.resolve_node_components();
    original.group.prepare_all();
    run(original, 100);

    const auto xml = e_archive_format::xml, binary = e_archive_format::binary;
    c_microprocessor_definition copies[4];
    read_record(xml, write_record(xml, original, whole), copies[0], whole);
    read_record(binary, write_record(binary, original, whole), copies[1], whole);
    read_record(binary, write_record(binary, copies[0], whole), copies[2], whole);
    read_record(xml, write_record(xml, copies[1], whole), copies[3], whole);
    for (c_microprocessor_definition& copy : copies)
    {
        EXPECT_EQ(copy.group.components.size(), original.group.components.size());
        EXPECT_EQ(copy.group.bridges.size(), original.group.bridges.size());
        EXPECT_EQ(write_xml(copy, whole), write_xml(original, whole));
        copy.resolve_node_components();
        copy.group.prepare_all();
    }

    mm_buffer previous;
    int changes = 0;
    for (int tick = 0; tick < 300; ++tick)
    {
        run(original, 1);
        const mm_buffer expected = write_record(binary, original, whole);
        changes += !(expected == previous);
        previous = expected;
        for (c_microprocessor_definition& copy : copies)
        {
            run(copy, 1);
            ASSERT_EQ(write_record(binary, copy, whole), expected) << "copy " << &copy - copies << ", tick " << tick;
        }
    }
    EXPECT_GT(changes, 250);
}

// A vehicle's state is stored without its design and is read into the existing components.
TEST(microprocessor_definition, a_state_alone_is_restored_into_the_same_design)
{
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        c_microprocessor_definition original, copy;
        fill_with_every_kind(original);
        copy.copy_from(original);
        original.resolve_node_components();
        original.group.prepare_all();
        run(original, 100);
        EXPECT_FALSE(write_record(format, original, whole) == write_record(format, copy, whole));
        read_record(format, write_record(format, original, state_only), copy, state_only);
        EXPECT_EQ(write_record(format, original, whole), write_record(format, copy, whole));
    }
}

TEST(microprocessor_definition, a_file_without_values_gives_an_empty_design)
{
    c_microprocessor_definition definition;
    read_xml("<record id_counter='7'/>", definition, whole);
    definition.build();
    EXPECT_EQ(definition.name, "");
    EXPECT_EQ(definition.id_counter_node, 7u);
    EXPECT_TRUE(definition.cells.empty() && definition.surfaces.empty() && definition.built_nodes.empty());
}

// Files may lack the id counters. An id in use is never reassigned, even when the ids run out.
TEST(microprocessor_definition, a_new_bridge_takes_no_id_that_is_in_use)
{
    c_running_design running(design("<c><object id='30'><in1 component_id='31'/></object></c>", 30));
    EXPECT_EQ(running.definition.add_input_node().component_id, 32u);

    running.definition.group.components[0]->id = UINT32_MAX;
    c_microprocessor_definition full;
    full.copy_from(running.definition);
    EXPECT_EQ(full.add_input_node().component_id, 0u);
}

TEST(microprocessor_definition, unknown_kinds_are_left_out)
{
    c_running_design running(design("<c type='60'><object id='5'/></c><c type='1'><object id='3'/></c>", 3));
    ASSERT_EQ(running.definition.group.components.size(), 1u);
    EXPECT_EQ(running.definition.group.components[0]->id, 3u);

    // In binary, the start of the next component is unknown, so everything after it is dropped.
    mm_buffer bytes = write_record(e_archive_format::binary, running.definition, whole);
    const std::string_view text(reinterpret_cast<const char*>(bytes.data), bytes.size);
    const size_t type = text.find(std::string_view("\1\0\0\0\1\0\0\0\3\0\0\0", 12)); // one component, type 1, id 3
    ASSERT_NE(type, text.npos);
    bytes.data[type + 4] = 60;
    c_microprocessor_definition copy;
    read_record(e_archive_format::binary, bytes, copy, whole);
    EXPECT_EQ(copy.nodes.size(), 2u);
    EXPECT_TRUE(copy.group.components.empty() && copy.group.bridges.empty());
}

TEST(microprocessor_definition, nested_groups_are_written_once_and_depth_limited)
{
    std::string open, close;
    for (int i = 0; i < 100; ++i)
    {
        open += "<groups><g id='1'><components><c><object id='1'/></c></components>";
        close += "</g></groups>";
    }
    c_microprocessor_definition definition;
    read_xml(("<record><group>" + open + close + "</group></record>").c_str(), definition, whole);
    uint32_t depth = 1;
    for (const auto* group = &definition.group; !group->groups.empty(); group = group->groups[0].get())
        ++depth;
    EXPECT_EQ(depth, 64u);
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const mm_buffer bytes = write_record(format, definition, whole);
        EXPECT_LT(bytes.size, 100'000u);
        c_microprocessor_definition copy;
        read_record(format, bytes, copy, whole);
        read_record(format, bytes, copy, whole); // replaces what was read before
        EXPECT_EQ(write_record(format, copy, whole), bytes);
        run(copy, 1);
    }
}

TEST(microprocessor_definition, overlapping_and_outside_nodes_are_invalid)
{
    c_microprocessor_definition definition;
    const mm_vec3i places[] = {{0, 0, 0}, {1, 0, 1}, {0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {-1, 0, 0}, {0, 0, 1}};
    for (const mm_vec3i& place : places)
        definition.add_input_node().node.position = place;
    definition.build();
    ASSERT_EQ(definition.built_nodes.size(), 2u);
    EXPECT_EQ(definition.built_nodes[0].position, places[1]);
    EXPECT_EQ(definition.built_nodes[1].position, places[6]);
}

TEST(microprocessor_definition, mirroring_twice_changes_nothing)
{
    c_microprocessor_definition definition;
    definition.width = 3;
    definition.add_input_node().node.position = {2, 0, 1};
    definition.build();
    EXPECT_EQ(definition.cells.size(), 6u);
    EXPECT_EQ(definition.surfaces.size(), 6 * 2 + 2 * 3 + 2 * 2u);
    EXPECT_EQ(definition.bottom_surfaces.size(), 6u);
    const auto surfaces = definition.surfaces;

    definition.set_mirror(5);
    EXPECT_EQ(definition.built_nodes[0].position, (mm_vec3i{-2, 0, -1}));
    EXPECT_EQ(definition.cells[5].position, (mm_vec3i{-2, 0, -1}));
    EXPECT_EQ(definition.surfaces.back().orientation, 1u); // it faced +x before mirroring
    definition.set_mirror(0);
    for (size_t i = 0; i < surfaces.size(); ++i)
    {
        EXPECT_EQ(definition.surfaces[i].position, surfaces[i].position);
        EXPECT_EQ(definition.surfaces[i].orientation, surfaces[i].orientation);
        EXPECT_EQ(definition.surfaces[i].rotation, surfaces[i].rotation);
    }
}

TEST(microprocessor_definition, a_size_from_a_file_has_a_limit)
{
    c_microprocessor_definition definition;
    read_xml("<record width='4294967295' length='4294967295'/>", definition, whole);
    definition.build();
    EXPECT_EQ(definition.cells.size(), 64 * 64u);
}

TEST(microprocessor_definition, inputs_keep_their_value_when_their_source_is_removed)
{
    c_running_design running(design("<c type='16'><object id='3'/></c>", 3));
    EXPECT_TRUE(running.tick(false));
    std::vector<c_microprocessor_link> links;
    running.definition.remove_component(3, &links);
    ASSERT_EQ(links.size(), 1u);
    EXPECT_EQ(links[0].receiver_id, 2u);
    running.definition.resolve_node_components();
    EXPECT_TRUE(running.tick(false));

    // A network node has no bridge, so its old bridge is removed.
    c_microprocessor_definition_node& output = *running.definition.nodes[1];
    output.node.type = e_logic_node_type::power;
    EXPECT_EQ(running.definition.create_node_bridge(output), 0u);
    EXPECT_EQ(running.definition.group.bridges.size(), 1u);
    EXPECT_EQ(output.bridge, nullptr);
    running.definition.resolve_node_components();
    running.tick(true);
}

// The vehicle's slots are recreated whenever the design changes.
TEST(microprocessor_definition, rebinding_unbinds_old_slots)
{
    c_running_design running(design("<c type='16'><object id='3'/></c>", 3));
    running.definition.bind_slots({});
    running.tick(true);
    EXPECT_FALSE(running.output.value);
}

TEST(microprocessor_definition, scripts_read_the_first_property_of_a_name)
{
    c_microprocessor_definition definition;
    read_xml("<record><group><components><c type='0'><object/></c>"
             "<c type='34'><object n='a'><v text='two' value='2'/></object></c>"
             "<c type='34'><object n='a'><v value='3'/></object></c>"
             "<c type='33'><object n='b' v='true' on='yes'/></c></components>"
             "<groups><g><components><c type='34'><object n='a'><v value='4'/></object></c>"
             "<c type='34'><object n='c'><v value='5'/></object></c></components></g></groups></group></record>",
             definition, whole);
    EXPECT_EQ(definition.group.get_property_number("a"), 2);
    EXPECT_EQ(definition.group.get_property_text("a"), "two");
    EXPECT_EQ(definition.group.get_property_number("c"), 5);
    EXPECT_TRUE(definition.group.get_property_bool("b"));
    EXPECT_EQ(definition.group.get_property_text("b"), "yes");
    EXPECT_EQ(definition.group.find_property_component("A"), nullptr);
    EXPECT_EQ(definition.group.find_property_component(""), nullptr);
}

TEST(microprocessor_definition, symbol_mesh_has_a_frame)
{
    c_microprocessor_definition definition;
    definition.symbol[0] = 1;
    c_mesh_build_data mesh;
    build_symbol_grid(definition, mesh);
    EXPECT_EQ(mesh.vertices.size(), 1296u);
    EXPECT_EQ(mesh.indices.size(), 1944u);
    const auto color_of = [&](uint32_t column, uint32_t row) { return mesh.vertices[(column * 18 + row) * 4].color.r; };
    EXPECT_EQ(color_of(1, 1), 0xDC);
    EXPECT_EQ(color_of(2, 1), 0x80);
    EXPECT_EQ(color_of(0, 0), 0x80);
    EXPECT_FLOAT_EQ(mesh.vertices.back().position.y, 0.5f);
}

// ---- Definition store ----

TEST(microprocessor_definition_store, reloads_changed_files_and_keeps_missing_entries)
{
    test_folder folder;
    server_directory_override() = folder.path;
    const std::string files = folder.path + "/data/microprocessors/";
    std::filesystem::create_directories(files);
    const auto write = [&](const char* name, const char* text, int64_t time)
    {
        std::ofstream(files + name) << text;
        std::filesystem::last_write_time(files + name,
                                         std::filesystem::file_time_type::clock::now() + std::chrono::seconds(time));
    };
    mm_file_system file_system;
    c_microprocessor_definition_store store;
    write("a.xml", "<microprocessor name='first'/>", 0);
    write("b.xml", "no xml", 0);
    store.refresh(file_system);
    ASSERT_EQ(store.entries.size(), 2u);
    EXPECT_EQ(store.entries[0]->definition.name, "first");
    EXPECT_EQ(store.entries[1]->definition.name, "Microcontroller");
    EXPECT_TRUE(store.entries[1]->definition.loaded);

    write("a.xml", "<microprocessor name='second'/>", 100);
    write("c d.xml", "<microprocessor width='3'/>", 0);
    std::filesystem::remove(files + "b.xml");
    store.refresh(file_system);
    ASSERT_EQ(store.entries.size(), 3u);
    EXPECT_EQ(store.entries[0]->definition.name, "second");
    EXPECT_TRUE(store.entries[1]->missing);
    EXPECT_FALSE(store.entries[2]->missing);
    EXPECT_EQ(store.entries[2]->definition.name, "c d"); // The player has named only the file.
    server_directory_override() = "";
}
