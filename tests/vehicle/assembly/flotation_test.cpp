// Whether a design floats as the editor predicts before it is spawned.
#include "vehicle/assembly/flotation.h"

#include "support/vehicle_rig.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace
{
using enum c_flotation::e_posture;

struct flotation : testing::Test, vehicle_rig
{
    std::optional<c_flotation> predict(const std::string& text)
    {
        c_scene_vehicle design({});
        design.load_for_editing(nullptr, *scene.tech_tree, mm_buffer(text.data(), text.size()));
        return predict_flotation(design);
    }
};

// Parts are added before the blocks, which leave out their place.
vehicle_design make_boat(const std::vector<mm_vec3i>& motors)
{
    vehicle_design design = vehicle_design().add("propeller", {0, -2, 0});
    for (const mm_vec3i& voxel : motors)
        design.add("motor_large", voxel);
    return design;
}
} // namespace

TEST_F(flotation, prediction_holds_in_the_water)
{
    const std::vector<mm_vec3i> astern = {{-1, 1, -10}, {0, 1, -10}, {1, 1, -10}},
                                ahead = {{-1, 1, 10}, {0, 1, 10}, {1, 1, 10}};
    const struct
    {
        const char* name;
        vehicle_design design;
        bool sinks = false;
        c_flotation::e_posture posture = upright;
        bool is_tilted_by_tanks = false;
    } cases[] = {
        {"raft", make_boat({}).fill({-4, 0, -8}, {4, 0, 8})},
        {"small raft with a motor", make_boat({{0, 1, 0}}).fill({-3, 0, -3}, {3, 0, 3}), true},
        {"open hull",
         make_boat({{0, 1, 0}}).fill({-3, 0, -6}, {3, 0, 6}).fill({-3, 1, -6}, {-3, 2, 6}).fill({3, 1, -6}, {3, 2, 6})},
        {"decked hull", make_boat({{0, 1, 0}}).shell({-3, 0, -7}, {3, 3, 7})},
        {"full tank", make_boat({}).add("fluid_spawner", {0, 0, 0}).shell({-3, 0, -7}, {3, 3, 7}), true},
        {"nearly empty tank",
         make_boat({}).add("fluid_spawner", {0, 0, 0}, R"(fill_fraction="0.1")").shell({-3, 0, -7}, {3, 3, 7})},
        {"full tank astern",
         make_boat({}).add("fluid_spawner", {0, 0, -4}).shell({-3, 0, -7}, {3, 5, 7}).fill({-2, 1, 0}, {2, 4, 0}),
         false, on_stern, true},
        {"motors astern", make_boat(astern).shell({-2, 0, -7}, {2, 2, 7}), false, on_stern},
        {"motors ahead", make_boat(ahead).shell({-2, 0, -7}, {2, 2, 7}), false, on_bow},
        {"motor on a mast", make_boat({{0, 12, 0}}).shell({-1, 0, -7}, {1, 3, 7}).fill({0, 4, 0}, {0, 11, 0}), false,
         capsized},
        // It rests at 41 degrees.
        {"raft with a heavy roof",
         vehicle_design()
             .add("propeller", {0, 0, -3})
             .add("motor_small", {0, 0, -2})
             .add("battery_small", {0, 2, 1})
             .add("seat", {1, 2, 5})
             .fill({-5, 0, 0}, {5, 1, 10})
             .fill({-4, 2, 3}, {-4, 6, 8})
             .fill({4, 2, 3}, {4, 6, 8})
             .fill({-5, 7, 2}, {4, 7, 10}),
         false, on_bow},
        // It could rest with its stern low, but swings past that when it is launched.
        {"laden raft",
         vehicle_design()
             .add("propeller", {0, 2, -1})
             .turn("1,0,0,0,0,-1,0,1,0")
             .add("motor_small", {0, 2, 0})
             .add("seat_saddle", {0, 2, 3})
             .add("battery_small", {-3, 2, 2})
             .add("battery_small", {3, 2, 3})
             .add("battery_small", {0, 0, 1})
             .add("fluid_tank_small", {0, 1, 5}, R"(fill_fraction="0")")
             .turn("1,0,0,0,0,1,0,-1,0")
             .add("fluid_pump_manual", {0, 1, 7})
             .turn("-1,0,0,0,1,0,0,0,-1")
             .add("fluid_port", {0, 1, 8})
             .turn("1,0,0,0,0,1,0,-1,0")
             .add("fluid_pump_manual", {1, 0, 4})
             .turn("-1,0,0,0,1,0,0,0,-1")
             .add("fluid_port", {1, 0, 3})
             .turn("1,0,0,0,0,-1,0,1,0")
             .add("light_spot", {-3, 1, 5})
             .turn("1,0,0,0,0,1,0,-1,0")
             .add("01_block", {1, 0, 0})
             .fill({-3, 1, 0}, {3, 1, 4}),
         false, capsized},
        // It could float upright, but the fall pushes its deck under water.
        {"low raft with a motor on a pylon",
         vehicle_design()
             .add("propeller", {0, 0, 3})
             .add("motor_large", {0, 5, 3})
             .add("aircraft_propeller", {0, 5, 2})
             .turn("1,0,0,0,0,-1,0,1,0")
             .add("battery_large", {0, 2, 7})
             .add("seat", {0, 2, 12})
             .fill({0, 2, 3}, {0, 4, 3})
             .fill({-4, 1, 0}, {4, 1, 16}, "float_block"),
         false, capsized},
    };
    for (const auto& each : cases)
    {
        SCOPED_TRACE(each.name);
        const std::optional<c_flotation> predicted = predict(each.design.to_xml());
        ASSERT_TRUE(predicted);
        EXPECT_EQ(predicted->sinks(), each.sinks);
        EXPECT_EQ(predicted->posture, each.posture);
        EXPECT_EQ(predicted->is_tilted_by_tanks, each.is_tilted_by_tanks);

        c_scene_vehicle& vehicle = spawn(each.design, {20, 1, 0}); // as on a workbench
        tick(1800);
        const mm_mat4d& place = vehicle.bodies[0]->physics_object->transform;
        EXPECT_EQ(place.columns[3].xyz.y < -5, each.sinks);
        if (!each.sinks)
        {
            EXPECT_EQ(place.columns[1].xyz.y > 0.8, each.posture == upright);
            EXPECT_EQ(place.columns[2].xyz.y > 0.6, each.posture == on_stern);
            EXPECT_EQ(place.columns[2].xyz.y < -0.6, each.posture == on_bow);
        }
        remove(vehicle);
    }
}

TEST_F(flotation, propeller_above_the_water_is_predicted_unless_something_else_drives_the_boat)
{
    constexpr mm_vec3i screw = {0, 5, -10};
    const auto make_hull = [](vehicle_design design, int32_t deck = 3) {
        return design.shell({-5, 0, -15}, {5, deck, 15});
    };
    const vehicle_design dry = vehicle_design().add("propeller", screw);
    const struct
    {
        const char* name;
        vehicle_design design;
        bool is_dry = false;
    } cases[] = {
        {"above the deck", make_hull(dry), true},
        {"with a full tank",
         make_hull(vehicle_design(dry).add("fluid_spawner", {0, 1, 0}).shell({-2, 0, -2}, {2, 3, 2})), true},
        {"below the hull", make_hull(vehicle_design().add("propeller", {0, -1, -10}))},
        {"one of two", make_hull(vehicle_design(dry).add("propeller", {0, -1, -10}))},
        {"within reach of waves", make_hull(vehicle_design().add("propeller", {0, 2, -16}), 6)},
        {"airboat", make_hull(vehicle_design(dry).add("aircraft_propeller", {0, 8, -10}))},
        {"amphibious car", make_hull(vehicle_design(dry).add("wheel_medium", {6, 1, 0}))},
        {"submarine", make_hull(vehicle_design(dry).add("fluid_spawner", {0, 1, 0}, R"(fill_fraction="0")"))},
        {"on a turning arm", make_hull(vehicle_design().add("multibody_pivot_a", {0, 4, -10}))
                                 .next_body()
                                 .add("multibody_pivot_b", {0, 5, -10})
                                 .add("propeller", {0, 6, -10})},
    };
    for (const auto& each : cases)
    {
        SCOPED_TRACE(each.name);
        const std::optional<c_flotation> predicted = predict(each.design.to_xml());
        ASSERT_TRUE(predicted);
        ASSERT_FALSE(predicted->sinks());
        ASSERT_EQ(predicted->posture, upright);
        EXPECT_EQ(predicted->propeller_height > 0, each.is_dry);
        if (!each.is_dry)
            continue;
        c_scene_vehicle& vehicle = spawn(each.design, {20, 0, 0});
        tick(1200);
        EXPECT_NEAR(predicted->propeller_height, get_component(vehicle, screw).get_world_position({}).y, 0.05);
        remove(vehicle);
    }
}

TEST_F(flotation, example_boats_float)
{
    uint32_t boats = 0;
    for (const auto& file : std::filesystem::directory_iterator("rom/data/vehicles"))
    {
        std::stringstream text;
        text << std::ifstream(file.path()).rdbuf();
        const std::optional<c_flotation> predicted =
            file.path().extension() == ".xml" ? predict(text.str()) : std::nullopt;
        boats += predicted.has_value();
        EXPECT_FALSE(predicted &&
                     (predicted->sinks() || predicted->posture != upright || predicted->propeller_height > 0))
            << file.path();
    }
    EXPECT_EQ(boats, 3u);
}
