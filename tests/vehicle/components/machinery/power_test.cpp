// Small machines with limited batteries and fuel, each with the result that physics or its description promises.
#include "support/every_definition.h"

#include "serialisation/game_settings.h"
#include "vehicle/components/machinery/electric.h"

namespace
{
struct power : testing::Test, vehicle_rig
{
    power()
    {
        c_game_mode_settings& rules = get_game_mode_settings();
        rules.infinite_batteries = rules.infinite_fuel = false;
    }

    static float get_charge(const c_scene_vehicle& vehicle, const mm_vec3i& battery)
    {
        return get_component<c_scene_vehicle_component_electric>(vehicle, battery).get_charge();
    }
};

constexpr const char* turned_back = "-1,0,0,0,1,0,0,0,-1";
constexpr mm_vec3d above_the_sea = {0, 20, 0};
} // namespace

TEST_F(power, every_consumer_runs_for_ten_minutes_on_the_largest_battery)
{
    struct consumer
    {
        std::string name;
        mm_vec3i battery;
    };
    std::vector<consumer> consumers;
    std::vector<std::pair<std::string, mm_vec3i>> second_halves;
    vehicle_design design;
    mm_vec3i place = {-100, 0, -100};
    for (const c_vehicle_component_definition* definition : scene.tech_tree->definitions)
    {
        const auto node = std::ranges::find_if(
            definition->logic_nodes, [](const c_logic_node_definition& any)
            { return any.type == e_logic_node_type::electric && any.mode == e_logic_node_mode::input; });
        if (node == definition->logic_nodes.end() || definition->flags & component_flag_is_second_half ||
            definition->settings->electric_charge_capacity > 0)
            continue;
        const mm_vec3i battery = place + mm_vec3i{0, 12, 0};
        design.add(std::string(definition->name), place)
            .add("battery_large", battery)
            .link(battery, place + node->position, e_logic_node_type::electric);
        consumers.push_back({std::string(definition->name), battery});
        if (definition->flags & component_flag_has_second_half)
            second_halves.emplace_back(definition->settings->child_name, place + definition->voxel_location_child);
        place.x += 12;
        if (place.x > 100)
            place = {-100, 0, place.z + 12};
    }
    ASSERT_GT(consumers.size(), 50u);
    for (const auto& [name, voxel] : second_halves)
        design.next_body().add(name, voxel);
    const c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
                if (c_vehicle_logic_slot& slot = *component->get_logic_slot(i); slot.node)
                    slot.set_value(true), slot.set_value(1.0f);
    tick(60 * 60);
    size_t users = 0;
    for (const consumer& each : consumers)
    {
        const float charge = get_charge(vehicle, each.battery);
        users += charge < 1;
        EXPECT_GT(charge, 0.9f) << each.name;
    }
    EXPECT_GT(users, 40u);
}

TEST_F(power, small_generator_carries_the_lamps_and_instruments_of_a_boat)
{
    // A large motor on its own battery turns the generator at full speed.
    vehicle_design design;
    design.add("motor_large", {0, 0, -1}).turn(turned_back).add("generator_small", {}).add("battery_large", {3, 0, -4});
    design.link({3, 0, -4}, {0, 0, -1}, e_logic_node_type::electric);
    design.add("battery_small", {0, 3, 0}).link({0, 3, 0}, {}, e_logic_node_type::electric);
    int32_t x = 0;
    for (const char* user : {"light_small", "light_small", "light_small", "light_small", "light_spot", "monitor_1x1",
                             "camera", "instrument_panel", "gyro", "radio_small", "radar"})
        design.add(user, {x += 6, 6, 0}).link({0, 3, 0}, {x, 6, 0}, e_logic_node_type::electric);
    const c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
    get_component<c_scene_vehicle_component_electric>(vehicle, {0, 3, 0}).set_charge(0.5f);
    for (c_scene_vehicle_component_dynamic_base* component : vehicle.bodies[0]->dynamic_components)
        for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
            component->get_logic_slot(i)->set_value(true);
    set_input(vehicle, {0, 0, -1}, 1.0f);
    tick(3600);
    EXPECT_GT(get_charge(vehicle, {0, 3, 0}), 0.5f);
}

TEST_F(power, no_chain_of_motors_gears_and_generators_gains_charge)
{
    struct chain
    {
        const char* motor;
        int ratio;
        float engagement;
        int generators;
        float throttle;
    };
    constexpr chain chains[] = {
        {"motor_small", 0, 1, 1, 1},     {"motor_small", 0, 1, 16, 1},    {"motor_small", 2, 1, 16, 1},
        {"motor_small", 7, 1, 16, 1},    {"motor_large", 0, 1, 16, 1},    {"motor_large", 2, 1, 16, 1},
        {"motor_large", 7, 1, 4, 0.5f},  {"motor_large", 2, 0.1f, 16, 1}, {"motor_large", 0, 0.01f, 4, 1},
        {"motor_large", 2, 0.5f, 16, 1},
    };
    for (const chain& each : chains)
    {
        SCOPED_TRACE(testing::Message() << each.motor << " ratio " << each.ratio << " clutch " << each.engagement << " "
                                        << each.generators << " generators");
        vehicle_design design;
        const mm_vec3i battery = {0, 5, 0}, motor = {0, 0, -1}, clutch = {0, 0, 1};
        design.add("battery_large", battery)
            .add(each.motor, motor)
            .turn(turned_back)
            .add("gearbox", {}, "gear_ratio_1=\"" + std::to_string(each.ratio) + "\"")
            .add("clutch", clutch)
            .link(battery, motor, e_logic_node_type::electric);
        for (int32_t x = 0; x < each.generators; ++x)
            design.add("trans_omni", {x, 0, 2})
                .add("generator_small", {x, 0, 3})
                .link(battery, {x, 0, 3}, e_logic_node_type::electric);
        const c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
        auto& store = get_component<c_scene_vehicle_component_electric>(vehicle, battery);
        store.set_charge(0.5f);
        set_input(vehicle, clutch, each.engagement);
        // Also while it speeds up and runs down.
        for (const float throttle : {each.throttle, 0.0f, -each.throttle, 0.0f})
        {
            const double charge = store.electrics[0].p_charge;
            set_input(vehicle, motor, throttle);
            tick(300);
            if (throttle != 0)
            {
                EXPECT_LT(store.electrics[0].p_charge, charge);
            }
        }
        EXPECT_LT(store.electrics[0].p_charge, 0.5);
        EXPECT_GT(std::abs(get_component<c_machinery_component>(vehicle, {0, 0, 3}).shafts[0].flow), 0);
        remove(const_cast<c_scene_vehicle&>(vehicle));
    }
}

TEST_F(power, broken_battery_supplies_nothing_until_it_is_repaired)
{
    const mm_vec3i battery = {}, lamp = {3, 0, 0};
    const c_scene_vehicle& vehicle = spawn(vehicle_design()
                                               .add("battery_small", battery)
                                               .add("motor_small", lamp)
                                               .link(battery, lamp, e_logic_node_type::electric)
                                               .make_static(),
                                           above_the_sea);
    const auto& part = get_component<c_scene_vehicle_component_electric>(vehicle, battery);
    const c_vehicle_electric_slot& user = get_component<c_machinery_component>(vehicle, lamp).electrics[0];
    tick(2);
    EXPECT_EQ(user.supply, 1);
    get_component(vehicle, battery).set_damage(2);
    tick(2);
    EXPECT_EQ(user.supply, 0);
    EXPECT_EQ(part.get_charge(), 1) << "the charge stays in it";
    get_component(vehicle, battery).set_damage(0);
    tick(2);
    EXPECT_EQ(user.supply, 1);
}
