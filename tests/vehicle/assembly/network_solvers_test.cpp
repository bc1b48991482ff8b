#include "vehicle/assembly/network_solvers.h"

#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"
#include "vehicle/body/part_folder.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{
// Has a port for fluids and one for a shaft.
struct machine final : c_scene_vehicle_component_extended_base
{
    uint32_t get_type() const override { return 25; }
    void register_slots() override
    {
        clear_slot_lists();
        register_fluid_slot(fluid);
        register_torque_slot(shaft);
    }
    void bind_definition_nodes() override
    {
        fluid.node = find_logic_node(0, {}, e_logic_node_type::fluid);
        shaft.node = find_logic_node(0, {}, e_logic_node_type::power);
    }

    c_vehicle_fluid_slot fluid;
    c_vehicle_torque_slot shaft;
};

struct slot_networks : testing::Test, protected part_folder
{
    slot_networks()
    {
        // Fluids at +x, the shaft at +z.
        add_definition("machine", R"(<definition type="25"><voxels><voxel flags="1"/></voxels>
            <surfaces><surface shape="3" trans_type="2"/><surface shape="3" trans_type="1" orientation="4"/></surfaces>
            <logic_nodes><logic_node type="3"/><logic_node type="2" orientation="4"/></logic_nodes></definition>)");
        add_definition("pipe", R"(<definition type="6"><voxels><voxel/></voxels>
            <surfaces><surface shape="3" trans_type="2"/><surface shape="3" trans_type="2" orientation="1"/></surfaces></definition>)");
        library = std::make_unique<c_vehicle_component_definition_library>();
        library->load_definitions(files);
    }

    machine& add_machine(const mm_vec3i& voxel, const mm_mat3i& rotation = {})
    {
        auto made = std::make_unique<machine>();
        machine& result = *made;
        result.set_definition(library->find_definition("machine"));
        result.bind_definition_nodes();
        result.register_slots();
        result.voxel_position = voxel;
        result.rotation = rotation;
        std::unique_ptr<c_scene_vehicle_component_base> component = std::move(made);
        EXPECT_TRUE(body.add_component(component));
        return result;
    }

    static constexpr mm_mat3i turned_round = {{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}};
    c_scene_vehicle_body body{1};
    c_fluid_network_list fluids;
    c_torque_network_list shafts;
};
} // namespace

TEST_F(slot_networks, join_touching_ports_and_pipes)
{
    machine& left = add_machine({0, 0, 0});
    add(body, "pipe", {1, 0, 0});
    add(body, "pipe", {2, 0, 0});
    machine& right = add_machine({3, 0, 0}, turned_round);
    machine& behind = add_machine({0, 0, 1}, turned_round); // its shaft meets that of the left one
    machine& above = add_machine({0, 1, 0});
    machine& looks_away = add_machine({1, 1, 0});
    build_slot_networks(body, fluids, shafts);
    ASSERT_EQ(fluids.size(), 1u);
    EXPECT_EQ(fluids[0]->slots.size(), 2u);
    EXPECT_EQ(left.fluid.network, fluids[0].get());
    EXPECT_EQ(right.fluid.network, fluids[0].get());
    ASSERT_EQ(shafts.size(), 1u);
    EXPECT_EQ(left.shaft.network, shafts[0].get());
    EXPECT_EQ(behind.shaft.network, shafts[0].get());
    for (const machine* alone : {&above, &looks_away})
    {
        EXPECT_EQ(alone->fluid.network, nullptr);
        EXPECT_EQ(alone->shaft.network, nullptr);
    }
}

TEST_F(slot_networks, limit_flow_to_the_free_capacity)
{
    machine& giver = add_machine({0, 0, 0});
    machine& taker = add_machine({1, 0, 0}, turned_round);
    build_slot_networks(body, fluids, shafts);
    ASSERT_EQ(fluids.size(), 1u);
    body.build_after_load(1);
    body.physics_mass = 1;
    ticking_world world;
    body.create_physics_object(world.physics, at(0, 7, 0));
    struct expectation
    {
        float held, wanted, last_flow, granted;
    };
    constexpr expectation expectations[] = {
        {0.5f, 0.25f, 1, 0.15f}, {0.5f, 0.25f, 0, 0.001f}, {0, 0.25f, 1, 0},
        {1, -0.25f, -1, 0},      {1.5f, -0.25f, -1, 0},    {0.9f, -0.25f, -1, -0.06f},
        {0.5f, 0, 0.01f, 0},     {0.5f, 0, -0.01f, 0},     {0.5f, -0.25f, 0.5f, -0.001f},
    };
    for (const expectation& expected : expectations)
    {
        fluids[0]->contents.vol_total = expected.held;
        giver.fluid.demand = expected.wanted;
        giver.fluid.last_flow = expected.last_flow;
        solve_fluid_networks(fluids);
        EXPECT_NEAR(giver.fluid.flow, expected.granted, 1e-6) << expected.held << " " << expected.wanted;
        EXPECT_EQ(giver.fluid.demand, 0);
        EXPECT_EQ(taker.fluid.flow, 0);
    }
    EXPECT_NEAR(fluids[0]->centre.y, 7, 1e-6);
    EXPECT_NEAR(fluids[0]->centre.x, 0.125, 1e-6);
    body.release_physics(world.physics);
}

namespace
{
struct shafts : testing::Test
{
    // One network for each name, with a slot that drives it.
    shafts()
    {
        for (c_vehicle_torque_slot& slot : driving)
            networks.push_back(std::make_unique<c_vehicle_torque_network>())->add_slot(&slot);
    }
    void link(uint32_t from, uint32_t to, float ratio, float factor = 1)
    {
        for (const auto& [network, end] : {std::pair(from, 0), std::pair(to, 1)})
        {
            c_vehicle_torque_slot& slot = gears[gear_count][end];
            networks[network]->add_slot(&slot);
            slot.link = &gears[gear_count][1 - end];
            slot.factor = factor;
            slot.ratio = end ? 1 / ratio : ratio;
        }
        ++gear_count;
    }
    void turn(int ticks)
    {
        for (int i = 0; i < ticks; ++i)
            solve_torque_networks(networks);
    }

    c_vehicle_torque_slot driving[3];
    c_vehicle_torque_slot gears[3][2];
    uint32_t gear_count = 0;
    c_torque_network_list networks;
};
} // namespace

TEST_F(shafts, reach_the_driven_speed)
{
    networks[1]->rps = 5;
    driving[0].mass = 3;
    driving[0].demand = 8;
    turn(1);
    EXPECT_EQ(driving[0].flow, 6); // 3 * 8 and the shaft's own 1 * 0
    EXPECT_EQ(driving[0].inertia, 4);
    EXPECT_EQ(driving[1].flow, 5) << "nothing brakes it";
    driving[0].mass = -1;
    turn(1);
    EXPECT_EQ(driving[0].flow, 6);
}

TEST_F(shafts, drive_others_through_gears)
{
    link(0, 1, 1);
    link(1, 2, -1);
    driving[0].mass = 10;
    driving[0].demand = 4;
    turn(1);
    EXPECT_GT(driving[1].flow, 3);
    EXPECT_LT(driving[2].flow, -3) << "the other way round";
    turn(200);
    EXPECT_NEAR(driving[0].flow, 4, 0.5);

    gears[0][0].factor = gears[0][1].factor = 0; // the clutch opens
    networks[1]->rps = networks[2]->rps = 0;
    turn(10);
    EXPECT_EQ(driving[1].flow, 0);
}

TEST_F(shafts, jam_in_a_ring_of_conflicting_gears)
{
    link(0, 1, 2);
    link(1, 2, 1);
    link(2, 0, 1);
    driving[0].mass = 10;
    driving[0].demand = 4;
    turn(50);
    EXPECT_LT(driving[0].flow, 2.5f);
}

TEST(charge_pool, is_shared_by_batteries_and_given_back)
{
    struct expectation
    {
        float capacities[2], charges[2], left[2];
    };
    constexpr expectation expectations[] = {
        {{5, 5}, {1, 0}, {0.5f, 0.5f}},
        {{40, 0}, {1, 0}, {1, 0}},
        {{-5, 5}, {1, 0.5f}, {1, 0.5f}}, // sizes are never negative
    };
    for (const expectation& expected : expectations)
    {
        c_vehicle_electric_slot batteries[2], switch_ends[2], lamp;
        c_electric_network_list networks;
        join_slots(networks, batteries[0], switch_ends[0]);
        join_slots(networks, switch_ends[1], batteries[1]);
        join_slots(networks, lamp, batteries[1]);
        ASSERT_EQ(networks.size(), 2u);
        switch_ends[0].linked_slot = &switch_ends[1];
        switch_ends[1].linked_slot = &switch_ends[0];
        for (int i = 0; i < 2; ++i)
        {
            batteries[i].stores_charge = true;
            batteries[i].p_capacity = expected.capacities[i];
            batteries[i].p_charge = expected.charges[i];
        }
        pool_charge(networks);
        EXPECT_EQ(lamp.network->pool, batteries[0].network->pool);
        EXPECT_GE(lamp.supply, 0);
        EXPECT_LE(lamp.supply, 1);
        return_charge(networks);
        for (int i = 0; i < 2; ++i)
            EXPECT_FLOAT_EQ(batteries[i].p_charge, expected.left[i]);
        EXPECT_EQ(lamp.network->pool, nullptr);
    }
}

TEST(slot_links, merge_networks)
{
    c_vehicle_rope_slot slots[5];
    c_rope_network_list networks;
    join_slots(networks, slots[0], slots[1]);
    join_slots(networks, slots[2], slots[3]);
    join_slots(networks, slots[3], slots[4]);
    ASSERT_EQ(networks.size(), 2u);
    join_slots(networks, slots[4], slots[0]);
    ASSERT_EQ(networks.size(), 1u);
    EXPECT_EQ(networks[0]->slots.size(), 5u);
    for (const c_vehicle_rope_slot& slot : slots)
        EXPECT_EQ(slot.network, networks[0].get());
}
