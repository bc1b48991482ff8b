// Machinery that acts on the world outside its vehicle, on a running server with one complete client.
#include "foundation/math/rigid_transform.h"
#include "network/events/component_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "serialisation/game_data.h"
#include "support/simulated/simulated_session.h"
#include "support/stored_vehicle.h"
#include "support/vehicle_rig.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/torque.h"
#include "vehicle/components/machinery/water.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

struct working_machinery : testing::Test
{
    static constexpr mm_vec3d site = {0, 30, 40};

    working_machinery()
    {
        EXPECT_TRUE(session.run_until([&] { return client.get_local_character() != nullptr; }));
        get_game_mode_settings().infinite_batteries = true;
        session.server.settings = get_game_settings();
    }

    c_vehicle_record& store(vehicle_design design)
    {
        c_vehicle_record& record = server.vehicles->add_record(make_rigid_transform(site, {}));
        EXPECT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
            get_vehicle_file_path(record.id), mm_string(design.make_static().to_xml())));
        return record;
    }
    c_scene_vehicle& wait_for(const c_scene& scene, uint32_t id)
    {
        if (!poll_until([&] { return scene.local_vehicles->find_vehicle(id) != nullptr; }, [&] { session.run(1); }))
            throw std::runtime_error("the vehicle did not load");
        return *scene.local_vehicles->find_vehicle(id);
    }
    c_scene_vehicle& spawn(const vehicle_design& design) { return wait_for(server, store(design).id); }

    static std::vector<c_pseudo_object*> get_rods(const c_scene& scene)
    {
        std::vector<c_pseudo_object*> rods;
        for (const auto& object : scene.dynamics->objects)
        {
            if (object->type == e_dynamic_object_type::drill_rod && !object->is_marked_for_removal())
                rods.push_back(&*object);
        }
        return rods;
    }

    simulated_session session;
    c_scene& server = *session.server.application.scene;
    c_scene& client = *session.start_client(11).application.scene;
};

int32_t get_stored(const c_scene_vehicle& vehicle, const mm_vec3i& voxel, uint32_t material)
{
    return get_component<c_scene_vehicle_component_steam>(vehicle, voxel).coal_island->amount[material];
}

} // namespace

TEST_F(working_machinery, drill_moves_a_deposit_into_its_hopper)
{
    c_scene_vehicle& vehicle =
        spawn(vehicle_design().add("mineral_drill", {}).add("coal_hopper", {1, 0, 0}, R"(fill_fraction="0")"));
    const c_scene_vehicle& copy = wait_for(client, vehicle.vehicle_id);
    server.mineral_manager->rocks.push_back({make_rigid_transform(site + mm_vec3d{0, 1, 0}, {}), 0, 3});
    session.run(30);
    EXPECT_EQ(get_stored(vehicle, {1, 0, 0}, 0), 0);
    vehicle_rig::set_input(vehicle, {}, true);
    session.run(100);
    EXPECT_EQ(server.mineral_manager->rocks.back().count, 0u);
    EXPECT_EQ(get_stored(vehicle, {1, 0, 0}, 0), 3);
    EXPECT_EQ(get_stored(copy, {1, 0, 0}, 0), 3);
}

TEST_F(working_machinery, funnel_collects_a_falling_lump_once)
{
    const c_scene_vehicle& vehicle =
        spawn(vehicle_design().add("coal_funnel", {}).add("coal_duct", {0, -1, 0}, R"(fill_fraction="0")"));
    session.server.ask<c_client_to_server_request_spawn_coal>(site + mm_vec3d{0, 0.6, 0}, mm_vec3{}, 0);
    session.run(90);
    EXPECT_EQ(get_stored(vehicle, {}, 0), 1);
}

TEST_F(working_machinery, storage_holds_its_rod_until_it_is_released)
{
    const c_scene_vehicle& vehicle = spawn(vehicle_design().add("oil_rig_storage", {}, R"(has_spawn_rod="true")"));
    session.run(120);
    ASSERT_EQ(get_rods(server).size(), 1u);
    const c_pseudo_object& rod = *get_rods(server)[0];
    EXPECT_NEAR(rod.get_position().y, site.y + 0.5, 0.1);
    EXPECT_TRUE(vehicle_rig::get_output<bool>(vehicle, {-1, 0, 0}));

    vehicle_rig::set_input(vehicle, {}, true);
    session.run(30);
    EXPECT_FALSE(vehicle_rig::get_output<bool>(vehicle, {-1, 0, 0}));
    EXPECT_TRUE(rod.drill_rod->vehicle_constraints.empty());
}

TEST_F(working_machinery, tool_presses_a_button_and_survives_its_despawn)
{
    const c_scene_vehicle& arm = spawn(vehicle_design().add("tool_presser", {}));
    c_vehicle_record& record = store(vehicle_design().add("button_push", {0, 2, 0}).turn("1,0,0,0,-1,0,0,0,-1"));
    const uint32_t id = record.id;
    const c_scene_vehicle& panel = wait_for(server, id);
    session.run(5);
    vehicle_rig::set_input(arm, {}, true);
    EXPECT_TRUE(session.run_until([&] { return vehicle_rig::get_output<bool>(panel, {0, 2, 0}); }, 60));
    record.request_removal();
    EXPECT_TRUE(session.run_until([&] { return !server.local_vehicles->find_vehicle(id); }, 200));
    vehicle_rig::set_input(arm, {}, false);
    session.run(5);
}

TEST_F(working_machinery, tool_turns_a_hand_crank_until_the_tool_is_removed)
{
    c_vehicle_record& record = store(vehicle_design().add("tool_presser", {}));
    const c_scene_vehicle& arm = wait_for(server, record.id);
    const c_scene_vehicle& shaft =
        spawn(vehicle_design().add("hand_crank", {0, 2, 0}).turn("1,0,0,0,-1,0,0,0,-1").add("shaft_meter", {0, 3, 0}));
    const c_scene_vehicle& copy = wait_for(client, shaft.vehicle_id);
    const auto is_held_everywhere = [&](bool is_held)
    {
        return std::ranges::all_of(
            std::array{&shaft, &copy},
            [&](const auto* vehicle) {
                return get_component<c_scene_vehicle_component_torque>(*vehicle, {0, 2, 0}).pressed == is_held;
            });
    };
    session.run(5);
    vehicle_rig::set_input(arm, {}, true);
    EXPECT_TRUE(session.run_until([&] { return is_held_everywhere(true); }, 60));
    record.request_removal();
    EXPECT_TRUE(session.run_until([&] { return is_held_everywhere(false); }, 200));
}

// Thousands of blinking tools stopped the server.
TEST_F(working_machinery, tools_take_turns_and_leave_intact_parts_alone)
{
    constexpr int32_t count = 100;
    vehicle_design tools, targets;
    for (int32_t x = 0; x < count; ++x)
    {
        tools.add("tool_presser", {x, 0, 0}).add("tool_repair", {x, 0, 4});
        targets.add("button_push", {x, 2, 0}).turn("1,0,0,0,-1,0,0,0,-1").add("01_block", {x, 2, 4});
    }
    const c_scene_vehicle &arm = spawn(tools), &panel = spawn(targets);
    const bare_client& player = session.join(12);
    const auto count_pressed = [&]
    {
        int32_t pressed = 0;
        for (int32_t x = 0; x < count; ++x)
            pressed += vehicle_rig::get_output<bool>(panel, {x, 2, 0});
        return pressed;
    };
    const auto count_repairs = [&] { return player.get_events<c_server_to_client_event_repair_vehicle>().size(); };
    for (int32_t x = 0; x < count; ++x)
        for (const int32_t z : {0, 4})
            vehicle_rig::set_input(arm, {x, 0, z}, true);
    ASSERT_TRUE(session.run_until([&] { return count_pressed() > 0; }, 10));
    EXPECT_LT(count_pressed(), count);
    EXPECT_TRUE(session.run_until([&] { return count_pressed() == count; }, 60));
    EXPECT_EQ(count_repairs(), 0u);

    c_scene_vehicle_component_base& block = *panel.find_component_at_voxel({0, 2, 4});
    block.set_damage(2);
    vehicle_rig::set_input(arm, {0, 0, 4}, false);
    EXPECT_TRUE(session.run_until([&] { return block.damage == 0; }, 60));
    session.run(20);
    EXPECT_EQ(count_repairs(), 1u);
}

TEST_F(working_machinery, first_spawn_takes_its_fuel_from_the_stock_and_a_refund_returns_it)
{
    get_game_mode_settings().infinite_money = false;
    session.server.settings = get_game_settings();
    server.game_data->currency = 10000;
    c_tile_inventory& stock = server.tiles->get_tile_inventory(world_to_tile_index(site));
    stock.coal = 5, stock.uranium = 2, stock.diesel = 30;
    c_vehicle_record& record = store(vehicle_design()
                                         .add("coal_hopper", {})
                                         .add("reactor_fuel_rod", {-1, 0, 0})
                                         .add("fluid_tank_medium", {2, 0, 0}, R"(fluid_type="1")")
                                         .add("weapon_rocket_launcher", {0, 0, -1}));
    record.edit_grid_id = "bench";
    record.edit_grid_position = site;
    c_scene_vehicle& vehicle = wait_for(server, record.id);
    session.run(2);
    EXPECT_EQ(std::tuple(stock.coal, stock.uranium, stock.diesel), std::tuple(0u, 0u, 0.0f));
    EXPECT_EQ(server.game_data->currency, 5000);

    get_component<c_scene_vehicle_component_steam>(vehicle, {}).coal_island->amount[1] = 5; // iron ore isn't refunded
    c_component_refund refund;
    vehicle.for_each_dynamic_component([&](auto& component) { component.refund_contents(refund); });
    EXPECT_EQ(std::tuple(refund.coal, refund.uranium, refund.money), std::tuple(5u, 2u, int64_t{5000}));
    EXPECT_NEAR(refund.diesel, 30, 0.01);
}
