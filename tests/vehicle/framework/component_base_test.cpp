#include "vehicle/framework/component_base.h"

#include "support/near.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/plain_components.h"
#include "vehicle/framework/component_construction_info.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/tooltip_rows.h"

#include <gtest/gtest.h>

TEST(component_factory, makes_every_type_with_its_id)
{
    uint32_t made = 0;
    for (uint32_t id = 0; id < 100; ++id)
    {
        c_vehicle_component_definition definition;
        const c_component_settings settings;
        definition.settings = &settings;
        definition.type = id;
        c_vehicle_component_surface surfaces[2];
        definition.surfaces = surfaces;
        const auto bare = create_vehicle_component_by_type(id);
        const auto component = create_vehicle_component(definition, {{1, 2, 3}, nullptr}, 9);
        ASSERT_EQ(component != nullptr, bare != nullptr) << id;
        if (!component)
            continue;
        ++made;
        EXPECT_EQ(bare->get_type(), id);
        EXPECT_EQ(component->get_type(), id);
        EXPECT_EQ(component->definition, &definition);
        EXPECT_EQ(component->voxel_position, mm_vec3i(1, 2, 3));
        EXPECT_EQ(component->body_id, 9u);
        EXPECT_EQ(component->surface_colors,
                  std::vector<mm_color8>(component->get_surface_count(), {255, 255, 255, 255}));
    }
#define COUNT_TYPE(...) +1
    EXPECT_EQ(made, 0u COMPONENT_TYPES(COUNT_TYPE));
#undef COUNT_TYPE
}

TEST(component, finds_surfaces_under_any_rotation)
{
    // A block whose +x and +y sides are there, and a slope that lies across the voxel.
    c_vehicle_component_definition definition;
    c_vehicle_component_surface surfaces[3];
    definition.surfaces = surfaces;
    surfaces[0].shape = 6;
    surfaces[1].shape = 1;
    surfaces[1].orientation = 0;
    surfaces[2].shape = 1;
    surfaces[2].orientation = 2;

    uint32_t valid = 0;
    for (uint32_t i = 0; i < 6 * 6 * 6; ++i)
    {
        c_scene_vehicle_component_block block;
        block.set_definition(&definition);
        block.voxel_position = {5, 6, 7};
        block.rotation.columns[0] = voxel_direction(i % 6);
        block.rotation.columns[1] = voxel_direction(i / 6 % 6);
        block.rotation.columns[2] = voxel_direction(i / 36);
        if (!block.has_valid_rotation())
            continue;
        ++valid;
        for (uint32_t side = 0; side < 6; ++side)
        {
            const mm_vec3i outwards = voxel_direction_to_vector(side);
            const bool is_x = outwards == block.rotation.columns[0];
            const bool is_y = outwards == block.rotation.columns[1];
            uint32_t index = 9;
            EXPECT_EQ(block.find_surface_index_at({0, 0, 0}, side, index), is_x || is_y);
            EXPECT_EQ(index, is_x ? 1u : is_y ? 2u : 9u);
        }
        EXPECT_EQ(block.to_definition_voxel(block.to_body_voxel({1, -2, 3})), mm_vec3i(1, -2, 3));
    }
    EXPECT_EQ(valid, 48u); // 24 rotations and 24 mirrored ones

    c_scene_vehicle_component_block block;
    block.rotation.columns[0] = {2, 0, 0};
    EXPECT_FALSE(block.has_valid_rotation());
    block.rotation.columns[0] = {1, 0, 1};
    EXPECT_FALSE(block.has_valid_rotation());
    block.rotation.columns[0] = {INT32_MIN, 0, INT32_MIN + 1};
    EXPECT_FALSE(block.has_valid_rotation());
}

TEST(component, keeps_its_colors_when_its_definition_gains_surfaces)
{
    constexpr mm_color8 a = {1, 2, 3, 4}, b = {5, 6, 7, 8}, base = {9, 9, 9, 9};
    c_vehicle_component_definition definition;
    c_vehicle_component_surface surfaces[4];
    definition.surfaces = surfaces;
    c_scene_vehicle_component_block block;
    block.set_definition(&definition);
    block.color_base = base;
    block.surface_colors = {a, b};
    block.resize_surface_colors();
    EXPECT_EQ(block.surface_colors, (std::vector<mm_color8>{a, b, base, base}));
    definition.surfaces = definition.surfaces.first(1);
    block.resize_surface_colors();
    EXPECT_EQ(block.surface_colors, std::vector<mm_color8>{a});

    block.surface_colors.assign(32768, a);
    block.resize_surface_colors();
    EXPECT_LT(block.surface_colors.capacity(), 32768u) << "a vehicle file can claim this many for each block";
    block.set_damage(49);
    EXPECT_EQ(block.damage, 49u);
    block.set_damage(UINT32_MAX);
    EXPECT_EQ(block.damage, 50u);
}

TEST(component, shows_a_players_name_only_where_it_can_be_renamed)
{
    c_vehicle_component_definition definition;
    c_scene_vehicle_component_buoyancy part;
    part.set_definition(&definition);
    part.custom_name = "Bow";
    EXPECT_NE(part.get_name(), "Bow");
    c_property_rows rows;
    part.build_property_panel(rows);
    EXPECT_EQ(rows.size(), 1u);

    definition.flags = component_flag_can_rename;
    EXPECT_EQ(part.get_name(), "Bow");
    part.build_property_panel(rows);
    EXPECT_EQ(std::get<mm_string*>(rows.back().value), &part.custom_name);
}

namespace
{
// Has one slot of every kind.
struct slotted_component final : c_scene_vehicle_component_extended_base
{
    uint32_t get_type() const override { return 12; }
    void register_slots() override
    {
        clear_slot_lists();
        register_logic_slot(on_off);
        register_logic_slot(number);
        register_fluid_slot(fluid);
        register_torque_slot(torque);
        register_electric_slot(electric, true);
        register_rope_slot(rope);
    }

    c_vehicle_logic_slot_input_bool on_off;
    c_vehicle_logic_slot_output_f32 number;
    c_vehicle_fluid_slot fluid;
    c_vehicle_torque_slot torque;
    c_vehicle_electric_slot electric;
    c_vehicle_rope_slot rope;
};
} // namespace

TEST(component_slots, registering_again_lists_each_slot_once)
{
    slotted_component part;
    part.register_slots();
    part.register_slots();
    EXPECT_EQ(part.get_logic_slot_count(), 2u);
    ASSERT_EQ(part.get_electric_slot_count(), 1u);
    EXPECT_EQ(part.electric.owner, &part);
    part.add_emp(2);
    EXPECT_EQ(part.electric.emp, 2u);
    for (int i = 0; i < 3; ++i)
        part.decay_emp();
    EXPECT_EQ(part.electric.emp, 0u);
    EXPECT_EQ(part.get_coupling_slot(0), nullptr);
}

TEST(component_slots, leave_their_networks)
{
    c_vehicle_fluid_network fluids;
    c_vehicle_torque_network shafts;
    slotted_component part;
    slotted_component neighbour;
    part.register_slots();
    const auto join = [&]
    {
        fluids.add_slot(&part.fluid);
        shafts.add_slot(&part.torque);
        part.fluid.network = &fluids;
        part.torque.network = &shafts;
        part.torque.link = &neighbour.torque;
        part.torque.factor = 0.5f;
        part.torque.ratio = 2;
    };
    join();
    part.detach_slot_networks();
    EXPECT_EQ(part.fluid.network, nullptr);
    EXPECT_EQ(part.torque.network, nullptr);
    EXPECT_EQ(part.fluid.demand, 0);
    EXPECT_EQ(part.torque.link, &neighbour.torque) << "it leads to another body";
    EXPECT_EQ(part.torque.factor, 0.5f);

    join();
    part.reset_slots();
    EXPECT_EQ(part.fluid.network, nullptr);
    EXPECT_EQ(part.fluid.demand, 1);
    EXPECT_EQ(part.torque.link, nullptr);
    EXPECT_EQ(part.torque.factor, 1);
    EXPECT_EQ(part.torque.ratio, 1);
}

TEST(component_slots, format_tooltip_values)
{
    const auto node = [](const char* label, e_logic_node_type type)
    {
        c_logic_node_definition result;
        result.label = label;
        result.type = type;
        return result;
    };
    const c_logic_node_definition number = node("Throttle $[0]", e_logic_node_type::number);
    const c_logic_node_definition pipe = node("Pipe", e_logic_node_type::fluid);
    const c_logic_node_definition cable = node("Cable", e_logic_node_type::electric);
    c_vehicle_component_definition definition;
    slotted_component part;
    part.set_definition(&definition);
    part.register_slots();
    EXPECT_EQ(part.get_slot_values_text(), "");

    part.number.node = &number;
    part.number.value = 0.25f;
    part.fluid.node = &pipe;
    part.electric.node = &cable;
    part.electric.supply = 1;
    part.electric.emp = 150;
    EXPECT_EQ(part.get_slot_values_text(), "###0Throttle###10.250000###11###0Pipe###1-###13###0Cable###10.500000###14");
    EXPECT_EQ(part.get_tooltip_text({}, 1), part.get_name());
    EXPECT_EQ(part.get_tooltip_text({}, 2), part.get_name() + part.get_slot_values_text());

    c_vehicle_fluid_network network;
    network.add_slot(&part.fluid);
    network.contents.vol_total = 0.5f;
    part.number.node = part.electric.node = nullptr;
    part.fluid.moved = 0.05f;
    EXPECT_EQ(part.get_slot_values_text(), "###0Pipe###130.0L/s / 5L###13");
}

TEST(component_slots, format_tooltip_values_with_any_node_label)
{
    c_logic_node_definition node;
    node.label = "x###1y###0z";
    node.type = e_logic_node_type::number;
    const c_vehicle_component_definition definition;
    slotted_component part;
    part.set_definition(&definition);
    part.register_slots();
    part.number.node = &node;
    part.number.value = 2;

    const std::vector<c_tooltip_row> rows = {{part.get_name()},
                                             {"x", true, "y", e_logic_node_type::on_off},
                                             {"z", true, "2.000000", e_logic_node_type::number}};
    EXPECT_EQ(parse_tooltip_rows(part.get_tooltip_text({}, 2)), rows);
}

TEST(component_construction_info, recreates_a_component)
{
    // A component with a secondary, like a hinge.
    struct hinge final : c_scene_vehicle_component_dynamic_base
    {
        uint32_t get_type() const override { return 3; }

        c_scene_vehicle_component_buoyancy second_half;
    };
    constexpr mm_color8 red = {255, 0, 0, 255}, blue = {0, 0, 255, 255};
    c_vehicle_component_definition definition;
    definition.type = 3;
    c_vehicle_component_surface surfaces[2];
    definition.surfaces = surfaces;
    hinge part;
    part.pair_with_secondary(part.second_half);
    part.set_definition(&definition);
    part.set_color(red);
    part.voxel_position = {1, 2, 3};
    part.rotation.columns[0].x = -1;
    part.custom_name = "Rudder";
    part.body_id = 4;
    part.damage = 9;
    part.second_half.set_definition(&definition);
    part.second_half.set_color(blue);
    part.second_half.body_id = 5;
    EXPECT_FALSE(c_scene_object_construction_info_vehicle_component(part).secondary);

    definition.flags = component_flag_has_second_half;
    const c_scene_object_construction_info_vehicle_component info(part);
    const auto copy = info;
    const std::unique_ptr<c_scene_vehicle_component_base> made = copy.make_component();
    EXPECT_EQ(made->voxel_position, part.voxel_position);
    EXPECT_EQ(made->rotation, part.rotation);
    EXPECT_EQ(made->surface_colors, part.surface_colors);
    EXPECT_EQ(made->as_dynamic()->custom_name, "Rudder");
    EXPECT_EQ(made->body_id, 4u);
    EXPECT_EQ(made->damage, 0u);
    EXPECT_EQ(copy.secondary_body_id, 5u);
    EXPECT_EQ(copy.secondary, info.secondary);
    EXPECT_EQ(copy.secondary->color_base, blue);
    EXPECT_EQ(copy.secondary->surface_colors, part.second_half.surface_colors);
}
