// Pipes through a hull below the waterline.
#include "plant_designs.h"

#include "serialisation/game_settings.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/drive/engine.h"

namespace
{
using namespace plants;
constexpr mm_vec3i fitting = {2, -1, 2};

struct sea_openings : testing::Test, vehicle_rig
{
    sea_openings() { get_game_mode_settings().infinite_batteries = true; }

    // A hold of 980 liters, 2 m high, with a pipe through its floor. The fitting in the pipe leads up or down.
    c_scene_vehicle& spawn_hold(const std::string& part, double floor_height, bool is_upward = true,
                                const std::string& port = "fluid_port")
    {
        const int32_t length = part == "fluid_pump" || part == "fluid_pump_large" ? 2 : 1;
        return spawn(vehicle_design()
                         .add(port, {2, 0, 2}, R"(fill_fraction="0")")
                         .add(part, is_upward ? mm_vec3i{2, -length, 2} : fitting)
                         .turn(is_upward ? top_to_back : top_to_front)
                         .add("fluid_port", {2, -1 - length, 2})
                         .turn(upside_down)
                         .shell({0, 0, 0}, {4, 8, 4})
                         .make_static(),
                     {place += 20, floor_height, 0});
    }
    static void open(const c_scene_vehicle& vehicle, const std::string& part)
    {
        if (part.ends_with("manual"))
            get_component<c_machinery_component>(vehicle, fitting).use(/*press*/ true, {}, /*release*/ false);
        else if (part == "fluid_valve_variable")
            set_input(vehicle, fitting, 1.0f);
        else if (part.starts_with("fluid_valve") || part.starts_with("fluid_pump"))
            set_input(vehicle, get_component(vehicle, fitting).voxel_position, true);
    }
    static c_vehicle_compartment& hold_of(const c_scene_vehicle& vehicle)
    {
        return *vehicle.bodies[0]->simulation.compartments.at(0);
    }
    static void fill(c_vehicle_compartment& hold, float share, e_fluid_type fluid = fluid_sea_water)
    {
        hold.contents.vol[fluid] = hold.contents.vol_total = share * hold.capacity;
        hold.update_fill();
    }

    double place = 0;
};
} // namespace

TEST_F(sea_openings, water_in_a_hold_rises_or_falls_to_sea_level_through_what_is_open)
{
    const struct
    {
        const char *part, *port;
        bool can_close;
    } cases[] = {{"trans_omni", "fluid_port", false},        {"fluid_filter", "fluid_port", false},
                 {"fluid_valve", "fluid_port", true},        {"fluid_valve_variable", "fluid_port", true},
                 {"fluid_valve_manual", "fluid_port", true}, {"fluid_valve_manual", "fluid_spawner", true}};
    std::vector<c_scene_vehicle*> low, high;
    for (const auto& row : cases)
    {
        low.push_back(&spawn_hold(row.part, -1, true, row.port));
        high.push_back(&spawn_hold(row.part, -1, true, row.port));
        fill(hold_of(*high.back()), 0.9f);
    }
    tick(600);
    for (size_t i = 0; i < std::size(cases); ++i)
    {
        constexpr float pipe_share = 0.011f; // of the hold's volume
        EXPECT_EQ(hold_of(*low[i]).fill == 0, cases[i].can_close) << cases[i].part;
        EXPECT_EQ(hold_of(*high[i]).fill > 0.9f - pipe_share, cases[i].can_close) << cases[i].part;
        open(*low[i], cases[i].part);
        open(*high[i], cases[i].part);
    }
    tick(12000);
    for (size_t i = 0; i < std::size(cases); ++i)
    {
        EXPECT_NEAR(hold_of(*low[i]).get_water_level(), 0, 0.1f) << cases[i].part << cases[i].port;
        EXPECT_NEAR(hold_of(*high[i]).get_water_level(), 0, 0.1f) << cases[i].part << cases[i].port;
    }
}

TEST_F(sea_openings, water_comes_in_faster_the_deeper_they_are)
{
    float last_amount = 10; // liters in ten seconds
    for (const double depth : {2.5, 5.0, 10.0, 30.0})
    {
        const c_scene_vehicle& vehicle = spawn_hold("fluid_valve", -depth);
        open(vehicle, "fluid_valve");
        tick(600);
        const float amount = hold_of(vehicle).contents.vol_total * 10;
        EXPECT_GT(amount, 1.05f * last_amount) << depth;
        last_amount = amount;
    }
}

TEST_F(sea_openings, idle_pumps_keep_the_sea_out_and_running_ones_press_against_it)
{
    for (const std::string part : {"fluid_pump", "fluid_pump_large", "fluid_pump_manual"})
        for (const double depth : {3.0, 30.0})
        {
            SCOPED_TRACE(part + " " + std::to_string(depth));
            const c_scene_vehicle& inward = spawn_hold(part, -depth);
            const c_scene_vehicle& outward = spawn_hold(part, -depth, false);
            tick(3600);
            EXPECT_EQ(hold_of(inward).contents.vol_total, 0);
            EXPECT_EQ(hold_of(outward).contents.vol_total, 0);
            fill(hold_of(outward), 0.5f);
            open(outward, part);
            tick(3600);
            EXPECT_LT(hold_of(outward).fill, part == "fluid_pump_manual" ? 0.46f : 0.01f);
        }
}

TEST_F(sea_openings, fuel_runs_through_an_idle_pump)
{
    for (const std::string part : {"fluid_pump", "fluid_pump_large"})
        for (const e_fluid_type fluid : {fluid_diesel, fluid_sea_water})
        {
            c_vehicle_compartment& hold = hold_of(spawn_hold(part, 4, false));
            fill(hold, 0.5f, fluid);
            tick(3600);
            EXPECT_EQ(hold.fill < 0.45f, fluid == fluid_diesel) << part << fluid;
        }
}

TEST_F(sea_openings, cool_an_engine_at_any_depth_also_through_an_idle_pump)
{
    get_game_mode_settings().engine_overheating = true;
    for (const double depth : {2.0, 25.0, 60.0})
        for (const bool has_pumps : {false, true})
        {
            vehicle_design design = vehicle_design()
                                        .add("engine", {}, R"(max_force_scale="1" rps_limit="20")")
                                        .add("fluid_tank_medium", {-2, 0, 0}, R"(fluid_type="1")")
                                        .turn(turned::y_to_minus_x)
                                        .add("fluid_port", {0, 2, 0}) // in a compartment with air
                                        .fill({2, 0, -1}, {5, 0, -1}, "trans_omni")
                                        .add("fluid_port", {6, 0, -1})
                                        .turn(turned::y_to_x)
                                        .add("generator_small", {0, 0, -2})
                                        .turn(turned::back)
                                        .fill({-1, -1, 2}, {-1, -1, 5}, "trans_omni")
                                        .fill({1, -1, 2}, {1, -1, 7}, "trans_omni")
                                        .add("fluid_port", {-1, -1, 8})
                                        .turn(top_to_front)
                                        .add("fluid_port", {1, -1, 8})
                                        .turn(top_to_front);
            if (has_pumps) // The other one would empty a tank through the pipe from which the warm water leaves.
                design.add("fluid_pump", {-1, -1, 7})
                    .turn(turned::back)
                    .add("fluid_pump", {3, -1, 4})
                    .turn("0,0,1,0,1,0,-1,0,0")
                    .add("fluid_tank_medium", {4, -1, 4}, R"(fill_fraction="0")")
                    .turn(turned::y_to_x);
            else
                design.fill({-1, -1, 6}, {-1, -1, 7}, "trans_omni");
            c_scene_vehicle& vehicle =
                spawn(design.shell({-8, -4, -6}, {6, 6, 8}).make_static(), {3000 + (place += 20), -depth, 0});
            get_component<c_scene_vehicle_component_water>(vehicle, {-2, 0, 0}).set_level(100, fluid_diesel);
            const auto& engine = get_component<c_scene_vehicle_component_engine>(vehicle, {});
            set_input(vehicle, {}, 1.0f);
            set_input(vehicle, {}, true);
            tick(300);
            set_input(vehicle, {}, false);
            tick(3600);
            EXPECT_GT(engine.rps, 15) << depth << has_pumps;
            EXPECT_LT(engine.temperature, 40) << depth << has_pumps;
            remove(vehicle);
        }
}
