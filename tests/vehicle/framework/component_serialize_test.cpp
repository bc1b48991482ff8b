#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"
#include "vehicle/components/plain_components.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/component_definition.h"

#include <gtest/gtest.h>

namespace
{
constexpr mm_color8 white = {255, 255, 255, 255};
constexpr mm_color8 red = {255, 0, 0, 255};
constexpr mm_color8 blue = {0, 0, 255, 255};

struct component_serialize : testing::Test
{
    component_serialize()
    {
        context.flags = 1;
        definition.surfaces = surfaces;
    }

    template <class component_type> std::unique_ptr<component_type> make()
    {
        auto component = std::make_unique<component_type>();
        component->set_definition(&definition);
        component->set_color(white);
        return component;
    }

    template <class component_type> std::unique_ptr<component_type> read(uint32_t data_version, const char* text)
    {
        auto component = std::make_unique<component_type>();
        component->set_definition(&definition);
        component->data_version = data_version;
        read_xml(text, *component, context);
        return component;
    }

    c_vehicle_component_surface surfaces[3];
    c_vehicle_component_definition definition;
    c_vehicle_serialize_context context;
};

mm_mat3i turn_of(std::initializer_list<int32_t> numbers)
{
    mm_mat3i result;
    uint32_t i = 0;
    for (const int32_t number : numbers)
        result[i++] = number;
    return result;
}
} // namespace

TEST_F(component_serialize, omits_default_values)
{
    const auto block = make<c_scene_vehicle_component_block>();
    EXPECT_EQ(write_xml(*block, context), R"(<record r="1,0,0,0,1,0,0,0,1" sc="3"/>)");

    block->voxel_position = {2, 0, -1};
    block->rotation = turn_of({0, 0, 1, -1, 0, 0, 0, -1, 0});
    block->color_base = {0x0A, 0x0B, 0x0C, 0x80};
    block->color_base_2 = {0, 0, 0, 255};
    block->color_base_3 = block->color_base;
    block->surface_colors = {white, red, block->color_base};
    block->damage = 7;
    EXPECT_EQ(write_xml(*block, context),
              R"(<record bc="A0B0C" bc2="" sc="3,x,FF0000,A0B0C"><vp x="2" z="-1"/></record>)");
    context.flags = 4;
    EXPECT_EQ(write_xml(*block, context), R"(<record damage="7"/>)");
}

TEST_F(component_serialize, reads_each_version)
{
    struct expectation
    {
        uint32_t data_version;
        const char* text;
        mm_color8 base, base_2, additive;
        std::vector<mm_color8> surfaces;
    };
    const expectation expectations[] = {
        {3, R"(<record/>)", white, white, white, {}},
        {3,
         R"(<record bc="A0B0C" sc="2"/>)",
         {10, 11, 12, 255},
         {10, 11, 12, 255},
         white,
         {{10, 11, 12, 255}, {10, 11, 12, 255}}},
        {3,
         R"(<record bc="FF" bc2="" ac="FF0000" sc="3,x,FF0000,"/>)",
         blue,
         {0, 0, 0, 255},
         red,
         {white, red, {0, 0, 0, 255}}},
        {3, R"(<record bc="FF" sc="3,x"/>)", blue, blue, white, {white, blue, blue}},
        {3, R"(<record sc="4000000000"/>)", white, white, white, {}},
        {2, R"(<record bc="A0B0C80" bc2="" sc="2,FF0000FF,x"/>)", {10, 11, 12, 128}, {}, white, {red, {}}},
        {1, R"(<record/>)", white, white, white, {}},
        {0,
         R"(<record><color_base r="10" g="11" b="12" a="255"/><surface_colors size="2"><color><value r="255" g="0" b="0" a="255"/></color><color/></surface_colors></record>)",
         {10, 11, 12, 255},
         {10, 11, 12, 255},
         white,
         {red, white}},
        {0,
         R"(<record><surface_colors size="1"><color/><color/></surface_colors></record>)",
         white,
         white,
         white,
         {white}},
        {0, R"(<record><surface_colors size="4000000000"><color/></surface_colors></record>)", white, white, white, {}},
    };
    for (const expectation& expected : expectations)
    {
        SCOPED_TRACE(expected.text);
        const auto block = read<c_scene_vehicle_component_block>(expected.data_version, expected.text);
        EXPECT_EQ(block->color_base, expected.base);
        EXPECT_EQ(block->color_base_2, expected.base_2);
        EXPECT_EQ(block->color_additive, expected.additive);
        EXPECT_EQ(block->surface_colors, expected.surfaces);
    }
}

TEST_F(component_serialize, reads_rotations)
{
    const mm_mat3i usual = turn_of({0, 0, 1, -1, 0, 0, 0, -1, 0});
    EXPECT_EQ(read<c_scene_vehicle_component_block>(3, "<record/>")->rotation, usual);
    EXPECT_EQ(read<c_scene_vehicle_component_block>(0, "<record/>")->rotation, mm_mat3i());
    const auto cut_off = read<c_scene_vehicle_component_block>(3, R"(<record r="0,1,0, 7"/>)");
    EXPECT_EQ(cut_off->rotation, turn_of({0, 1, 0, 7, 0, 0, 0, 0, 0}));
    EXPECT_FALSE(cut_off->has_valid_rotation());
    const auto old = read<c_scene_vehicle_component_block>(
        0, R"(<record><rotation 00="0" 01="1" 10="-1" 11="0"/><voxel_position y="5"/></record>)");
    EXPECT_EQ(old->rotation, turn_of({0, 1, 0, -1, 0, 0, 0, 0, 1}));
    EXPECT_EQ(old->voxel_position, mm_vec3i(0, 5, 0));
}

TEST_F(component_serialize, keeps_names_and_slots_in_both_forms)
{
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const auto part = make<c_scene_vehicle_component_basic_dynamic>();
        part->register_slots();
        part->custom_name = "pump 2";
        part->input.value = 0.5f;
        part->color_additive = blue;
        part->surface_colors[1] = red;
        part->voxel_position = {1, -2, 3};
        const mm_buffer stored = write_record(format, *part, context);

        c_scene_vehicle_component_basic_dynamic copy;
        copy.set_definition(&definition);
        read_record(format, stored, copy, context);
        EXPECT_EQ(copy.custom_name, "pump 2");
        EXPECT_EQ(copy.input.value, 0.5f);
        EXPECT_EQ(copy.voxel_position, part->voxel_position);
        EXPECT_EQ(copy.surface_colors, part->surface_colors);
        EXPECT_EQ(copy.color_additive, blue);
        EXPECT_EQ(copy.rotation, mm_mat3i());
        EXPECT_EQ(write_record(format, copy, context), stored);
    }
    const auto without_slots = make<c_scene_vehicle_component_fire>();
    EXPECT_EQ(write_xml(*without_slots, context), R"(<record r="1,0,0,0,1,0,0,0,1" sc="3"><logic_slots/></record>)");
}

TEST_F(component_serialize, copies_everything_but_the_position)
{
    const auto source = make<c_scene_vehicle_component_basic_dynamic>();
    source->register_slots();
    source->set_color(red);
    source->voxel_position = {1, 1, 1};
    const auto target = make<c_scene_vehicle_component_basic_dynamic>();
    target->voxel_position = {7, 8, 9};
    target->data_version = 0; // it came from an old file
    target->copy_state_from(*source, context);
    EXPECT_EQ(target->color_base, red);
    EXPECT_EQ(target->surface_colors, source->surface_colors);
    EXPECT_EQ(target->voxel_position, mm_vec3i(7, 8, 9));
}
