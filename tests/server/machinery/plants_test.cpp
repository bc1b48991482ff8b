// Small plants with their own fuel and power work on a server, as a client sees them, and go on after a restart.
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "network/requests/interaction_requests.h"
#include "scene/track_graph.h"
#include "server/addons/script_session.h"
#include "server/world/world_session.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plant_designs.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "world_objects/mineral_manager.h"

namespace
{

class plants_slow : public world_session
{
protected:
    explicit plants_slow(e_test_world test_world = e_test_world::bare_ocean) : world_session(test_world)
    {
        c_game_mode_settings& rules = server.settings.mode;
        rules.infinite_batteries = rules.infinite_fuel = rules.infinite_ammo = rules.infinite_money = false;
    }

    uint32_t add(const vehicle_design& design, const mm_vec3d& position)
    {
        return add_vehicle_file(design.to_xml().c_str(), position);
    }
    c_scene_vehicle& on_server(uint32_t id) const { return *find_vehicle(scene, id); }
    c_scene_vehicle& on_client(uint32_t id) const { return *find_vehicle(seen(), id); }
};

struct trains_slow : plants_slow
{
    trains_slow() : plants_slow(e_test_world::islands) {}
};

using water_part = c_scene_vehicle_component_water;
using electric_part = c_scene_vehicle_component_electric;
using weapon_part = c_scene_vehicle_component_weapon;
using vehicle_type = c_scene_vehicle;

struct plant
{
    const char* name;
    vehicle_design design;
    std::function<void(vehicle_type&)> start;
    std::function<float(const vehicle_type&)> measure;
    float minimum; // after ten seconds
    float growth;  // in the ten seconds after the restart
};

const plant all_plants[] = {
    {"tanks and pump", plants::make_pumped_tanks(), [](vehicle_type& v) { vehicle_rig::set_input(v, {}, true); },
     [](const vehicle_type& v) {
         return get_component<water_part>(v, {0, 0, 2}).contents.vol_total;
     },
     10, 5},
    {"bilge pump", plants::make_bilge_pump(),
     [](vehicle_type& v)
     {
         c_vehicle_compartment& compartment = *get_component<water_part>(v, {2, 1, 0}).compartment;
         compartment.contents.vol[fluid_sea_water] = compartment.contents.vol_total = 30;
         compartment.update_fill();
         vehicle_rig::set_input(v, {2, 1, -1}, true);
     },
     [](const vehicle_type& v) {
         return 30 - get_component<water_part>(v, {2, 1, 0}).compartment->contents.vol_total;
     },
     5, 2},
    {"generator set", plants::make_generator_set(),
     [](vehicle_type& v)
     {
         get_component<water_part>(v, {-2, 0, 0}).set_level(50, fluid_diesel);
         get_component<electric_part>(v, {1, 0, -2}).set_charge(0);
         vehicle_rig::set_input(v, {}, 0.5f);
         vehicle_rig::set_input(v, {}, true);
     },
     [](const vehicle_type& v) {
         return get_component<electric_part>(v, {1, 0, -2}).get_charge();
     },
     0.001f, 0.001f},
    {"steam engine", plants::make_steam_engine(),
     [](vehicle_type& v)
     {
         v.coal_islands[0]->amount[0] = 10;
         vehicle_rig::set_input(v, {0, -1, 0}, true);
     },
     [](const vehicle_type& v) {
         return vehicle_rig::get_output<float>(v, {0, 3, 3});
     },
     1, 0},
    {"reactor", plants::make_reactor(), [](vehicle_type& v) { plants::start_reactor(v); },
     [](const vehicle_type& v)
     {
         const c_vehicle_fluid_contents& coolant =
             get_component<c_scene_vehicle_component_nuclear>(v, {2, 0, 2}).compartment->contents;
         return coolant.vol[fluid_fresh_water] > 29 ? coolant.temp : 0;
     },
     20.5f, 1},
    {"modular engine", plants::make_modular_engine(),
     [](vehicle_type& v)
     {
         get_component<water_part>(v, {1, 2, 0}).set_level(20, fluid_diesel);
         vehicle_rig::set_input(v, {-1, 1, 0}, 1.0f);
         vehicle_rig::set_input(v, {1, 1, 0}, 1.0f);
         vehicle_rig::set_input(v, {0, 0, -1}, true);
     },
     [](const vehicle_type& v) {
         return vehicle_rig::get_output<float>(v, {0, 0, 2});
     },
     15, 0},
    {"pumpjack", plants::make_pumpjack(), [](vehicle_type&) {},
     [](const vehicle_type& v)
     { return get_component<c_scene_vehicle_component_multibody>(v, {}).reservoir.vol[fluid_oil]; },
     0.05f, 0},
    {"mineral drill",
     vehicle_design()
         .add("mineral_drill", {})
         .add("coal_hopper", {1, 0, 0}, R"(fill_fraction="0")")
         .add("coal_hopper", {3, 0, 0}, R"(fill_fraction="0")")
         .add("coal_hopper", {5, 0, 0}, R"(fill_fraction="0")")
         .add("battery_small", {-1, 0, 0})
         .link({-1, 0, 0}, {}, e_logic_node_type::electric)
         .make_static(),
     [](vehicle_type& v) { vehicle_rig::set_input(v, {}, true); },
     [](const vehicle_type& v) { return static_cast<float>(v.coal_islands[0]->amount[0]); }, 3, 3},
    {"rod storage", vehicle_design().add("oil_rig_storage", {}, R"(has_spawn_rod="true")").make_static(),
     [](vehicle_type&) {},
     [](const vehicle_type& v) {
         return static_cast<float>(vehicle_rig::get_output<bool>(v, {-1, 0, 0}));
     },
     1, 0}};

} // namespace

TEST_F(plants_slow, all_go_on_after_a_restart)
{
    std::vector<uint32_t> ids;
    for (const plant& tested : all_plants)
    {
        const mm_vec3d site = sea + mm_vec3d{15.0 * static_cast<double>(ids.size()) - 60, 40, 30};
        if (std::string_view(tested.name) == "pumpjack")
            add_oil_deposit(site, *scene.env_data, 100, 5);
        if (std::string_view(tested.name) == "mineral drill")
            scene.mineral_manager->rocks.push_back({placed_at(site + mm_vec3d{0, 1, 0}), 0, 100});
        ids.push_back(add(tested.design, site));
        tested.start(on_server(ids.back()));
    }
    run(600);
    std::vector<float> before;
    for (size_t i = 0; i < ids.size(); ++i)
    {
        before.push_back(all_plants[i].measure(on_server(ids[i])));
        EXPECT_GE(before[i], all_plants[i].minimum) << all_plants[i].name;
        EXPECT_NEAR(all_plants[i].measure(on_client(ids[i])), before[i], 0.1f * before[i]) << all_plants[i].name;
    }

    restart();
    for (const uint32_t id : ids)
        wait_for_vehicle(id);
    run(600);
    for (size_t i = 0; i < ids.size(); ++i)
    {
        const float after = all_plants[i].measure(on_server(ids[i]));
        EXPECT_GE(after, before[i] * 0.8f + all_plants[i].growth) << all_plants[i].name;
        EXPECT_NEAR(all_plants[i].measure(on_client(ids[i])), after, 0.1f * after) << all_plants[i].name;
    }
    const vehicle_type& tanks = on_server(ids[0]);
    float water = get_component<water_part>(tanks, {0, 0, -1}).contents.vol_total + all_plants[0].measure(tanks);
    for (const auto& pipe : tanks.fluid_islands)
        water += pipe->contents.vol_total;
    EXPECT_NEAR(water, 100, 0.01);
}

TEST_F(plants_slow, gun_fires_its_drum_empty_and_damages_its_target)
{
    const mm_vec3d site = sea + mm_vec3d{0, 40, 30};
    const uint32_t gun = add(plants::make_gun(), site);
    const uint32_t target = add(vehicle_design().fill({-4, 0, -4}, {4, 1, 4}).make_static(), site + mm_vec3d{0, 30, 0});
    const auto count_rounds = [&]
    {
        return get_component<weapon_part>(on_server(gun), {}).get_round_count() +
               get_component<weapon_part>(on_server(gun), {2, 0, 0}).get_round_count();
    };
    const auto is_damaged = [&](const vehicle_type& vehicle)
    {
        return std::ranges::any_of(vehicle.bodies[0]->components,
                                   [](const auto& component) { return component->damage > 0; });
    };
    get_component<weapon_part>(on_server(gun), {2, 0, 0}).set_round_count(8);
    vehicle_rig::set_input(on_server(gun), {}, true);
    ASSERT_TRUE(run_until([&] { return count_rounds() < 8; }, 100));
    restart();
    wait_for_vehicle(gun);
    wait_for_vehicle(target);
    EXPECT_TRUE(run_until([&] { return count_rounds() == 0; }, 300)) << count_rounds();
    EXPECT_TRUE(run_until([&] { return is_damaged(on_server(target)) && is_damaged(on_client(target)); }, 100));
}

TEST_F(plants_slow, radio_carries_a_composite_signal_to_another_vehicle)
{
    const uint32_t sender = add(plants::make_radio_post(), sea + mm_vec3d{0, 40, 30});
    const uint32_t receiver = add(plants::make_radio_post(), sea + mm_vec3d{100, 40, 30});
    c_vehicle_logic_data_composite data;
    data.channels[4] = 42;
    const auto is_received = [&](const vehicle_type& vehicle) {
        return vehicle_rig::get_output<c_vehicle_logic_data_composite>(vehicle, {0, 0, 1}).channels[4] == 42;
    };
    vehicle_rig::set_input(on_server(sender), {}, data);
    vehicle_rig::set_input(on_server(sender), {}, true);
    EXPECT_TRUE(run_until([&] { return is_received(on_server(receiver)); }, 100));
    restart();
    wait_for_vehicle(sender);
    wait_for_vehicle(receiver);
    vehicle_rig::set_input(on_server(sender), {}, data);
    EXPECT_TRUE(run_until([&] { return is_received(on_server(receiver)); }, 100));
}

TEST_F(plants_slow, rod_in_a_falling_storage_stays_in_place_on_the_client)
{
    const vehicle_design storage = vehicle_design().add("oil_rig_storage", {}, R"(has_spawn_rod="true")");
    const uint32_t id = add(storage, sea + mm_vec3d{0, 150, 30});
    const auto get_rod_offset = [&](const c_scene& world, const vehicle_type& vehicle)
    {
        for (const auto& object : world.dynamics->objects)
        {
            if (object->type == e_dynamic_object_type::drill_rod && object->live)
                return vec3d_length(object->get_position() - get_component(vehicle, {}).get_world_position());
        }
        return DBL_MAX;
    };
    ASSERT_TRUE(run_until([&] { return get_rod_offset(seen(), on_client(id)) != DBL_MAX; }, 100));
    run(60);
    for (int i = 0; i < 60; ++i)
    {
        run(1);
        // The client's rod may be a tick behind the storage, which is up to 0.35 m.
        ASSERT_NEAR(get_rod_offset(seen(), on_client(id)), get_rod_offset(scene, on_server(id)), 0.4);
    }
}

TEST_F(plants_slow, rod_stays_in_a_storage_that_a_script_moves)
{
    const mm_vec3d site = sea + mm_vec3d{0, 40, 30};
    add_wall(site - mm_vec3d{0, 1.2, 0}, {3, 1, 8}); // catches the rod while the storage is away
    const vehicle_design storage = vehicle_design().add("oil_rig_storage", {}, R"(has_spawn_rod="true")").make_static();
    const uint32_t id = add(storage, site);
    const auto is_holding = [&] { return vehicle_rig::get_output<bool>(on_server(id), {-1, 0, 0}); };
    ASSERT_TRUE(run_until(is_holding));
    const c_pseudo_object& rod = **std::ranges::find_if(objects.objects, [](const auto& object)
                                                        { return object->type == e_dynamic_object_type::drill_rod; });

    test_addon addon(*scene.scripts);
    connect_addon(*this, addon);
    const auto move_storage = [&](const mm_vec3d& place)
    {
        EXPECT_EQ(evaluate_on_server(*this, addon,
                                     "server.setVehiclePos(" + std::to_string(id) + ", matrix.translation(" +
                                         std::to_string(place.x) + ", " + std::to_string(place.y) + ", " +
                                         std::to_string(place.z) + "))"),
                  "true");
    };
    const auto expect_both_at = [&](const mm_vec3d& place)
    {
        const auto has_arrived = [&]
        {
            const vehicle_type* const vehicle = find_vehicle(scene, id);
            return vehicle && vec3d_distance(vehicle->transform.columns[3].xyz, place) < 1 && rod.live && is_holding();
        };
        ASSERT_TRUE(run_until(has_arrived, 100000));
        run(60);
        EXPECT_NEAR(vec3d_distance(get_component(on_server(id), {}).get_world_position(), rod.get_position()), 0.5,
                    0.1);
    };
    const mm_vec3d near_place = site + mm_vec3d{0, 0, 100}, far_place = site + mm_vec3d{5000, 0, 0};
    move_storage(near_place);
    expect_both_at(near_place);

    teleport_player(sea + mm_vec3d{20000, 0, 0});
    ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, id) && !rod.live; }, 100000));
    move_storage(far_place);
    teleport_player(sea + mm_vec3d{5000, 0, 0});
    expect_both_at(far_place);
}

TEST_F(plants_slow, rods_are_welded_and_cut_by_their_real_lengths_across_a_restart)
{
    const mm_vec3d middle = sea + mm_vec3d{0, 30, 15};
    add_wall(middle - mm_vec3d{0, 1, 0}, {3, 1, 40});
    const auto add_rod = [&](double z, uint32_t segments)
    {
        c_pseudo_object& rod =
            objects.add_object(placed_at(middle + mm_vec3d{0, 0.13, z - 15}), e_dynamic_object_type::drill_rod);
        rod.drill_segments = segments;
        objects.register_object(rod);
        return rod.id;
    };
    const auto get_rods = [](const c_scene& world)
    {
        std::vector<const c_pseudo_object*> rods;
        for (const auto& object : world.dynamics->objects)
            if (object->type == e_dynamic_object_type::drill_rod && object->live && !object->is_marked_for_removal())
                rods.push_back(&*object);
        return rods;
    };
    const auto expect_rods = [&](const std::vector<std::pair<uint32_t, double>>& expected)
    {
        run(10);
        for (const c_scene* const world : {&scene, &seen()})
        {
            const auto rods = get_rods(*world);
            ASSERT_EQ(rods.size(), expected.size());
            for (size_t i = 0; i < rods.size(); ++i)
            {
                EXPECT_EQ(rods[i]->drill_segments, expected[i].first);
                EXPECT_NEAR(rods[i]->get_position().z - sea.z, expected[i].second, 0.1);
            }
        }
    };
    const auto weld = [&](uint32_t a, uint32_t b)
    { server.ask<c_client_to_server_request_weld_drill_rods>(mm_mat4d(), a, b, uint8_t{200}, uint8_t{200}); };
    const auto cut = [&](uint32_t rod, uint8_t kept, uint8_t split)
    { server.ask<c_client_to_server_request_unweld_drill_rods>(rod, false, kept, split); };

    const uint32_t a = add_rod(0, 2), b = add_rod(25, 3);
    ASSERT_TRUE(run_until([&] { return get_rods(seen()).size() == 2; }, 200));
    weld(a, a);
    expect_rods({{2, 0}, {3, 25}});
    weld(a, b);
    expect_rods({{5, 15}});
    restart();
    ASSERT_TRUE(run_until([&] { return get_rods(seen()).size() == 1; }, 2000));
    cut(a, 2, 200);
    cut(a, 0, 5);
    expect_rods({{5, 15}});
    cut(a, 2, 3);
    expect_rods({{2, 0}, {3, 25}});
}

TEST_F(trains_slow, train_crosses_a_tile_border_and_goes_on_after_a_restart)
{
    // Find a straight stretch of track across a border between tiles, which are 1,000 m wide.
    const auto& nodes = scene.track_graph->nodes;
    const auto is_border = [](double coordinate) { return std::abs(std::remainder(coordinate - 500, 1000)) < 0.5; };
    mm_vec3d border;
    mm_vec3 forward;
    for (const auto& node : nodes)
        for (const auto& edge : node.edges)
        {
            const bool is_along_x = is_border(node.position.x) && edge.direction.x > 0.999f;
            const bool is_along_z = is_border(node.position.z) && edge.direction.z > 0.999f;
            if (node.edges.size() == 2 && (is_along_x || is_along_z))
                border = node.position, forward = edge.direction;
        }
    ASSERT_GT(vec3_length(forward), 0.9f) << nodes.size();

    // The wheels' x axis points along the track.
    const mm_vec3d start = border - vec3d_init_from_vec3(forward) * 15;
    teleport_player(start + mm_vec3d{0, 3, 0});
    const float yaw = std::atan2(-forward.z, forward.x);
    mm_mat4d pose = propulsion::make_frame(propulsion::rotation_y(yaw));
    pose.columns[3].xyz = start + mm_vec3d{0, 0.8, 0};
    const uint32_t id = place_vehicle(pose, vehicle_design()
                                                .add("train_wheels", {})
                                                .turn(plants::upside_down)
                                                .add("motor_large", {0, 0, 1})
                                                .add("battery_small", {1, 0, 1})
                                                .link({1, 0, 1}, {0, 0, 1}, e_logic_node_type::electric)
                                                .to_xml());
    wait_for_vehicle(id);
    const auto get_wheels = [&](const vehicle_type& vehicle) -> auto&
    {
        return get_component<c_scene_vehicle_component_train>(vehicle, {});
    };
    const auto get_progress = [&]
    { return vec3d_dot(get_wheels(on_server(id)).get_world_position() - border, vec3d_init_from_vec3(forward)); };
    vehicle_rig::set_input(on_server(id), {0, 0, 1}, 0.25f);
    ASSERT_TRUE(run_until([&] { return get_progress() > -5; }, 2000)) << get_progress();
    restart();
    wait_for_vehicle(id);
    ASSERT_TRUE(run_until([&] { return get_progress() > 10; }, 2000)) << get_progress();
    EXPECT_TRUE(get_wheels(on_server(id)).slider_constraint);
    EXPECT_NEAR(get_wheels(on_server(id)).get_world_position().y, border.y + 0.75, 0.1);
    EXPECT_TRUE(get_wheels(on_client(id)).attach_state);
    EXPECT_LT(
        vec3d_distance(get_wheels(on_client(id)).get_world_position(), get_wheels(on_server(id)).get_world_position()),
        2);
}
