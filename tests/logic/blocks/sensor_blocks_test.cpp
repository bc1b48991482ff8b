#include "environment/hazards/scene_emitter_registry.h"
#include "logic/blocks/logic_gate.h"
#include "scene/track_graph.h"
#include "serialisation/game_settings.h"
#include "support/turned.h"
#include "support/vehicle_rig.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

namespace
{
struct sensor_blocks : testing::Test
{
    using sensor = c_scene_vehicle_component_logic_gate;

    sensor_blocks() { get_game_mode_settings().infinite_batteries = true; }

    // Spawns a static block with its on/off input on.
    sensor& place(const char* definition, const mm_vec3d& position, const char* attributes = "",
                  const char* rotation = "1,0,0,0,1,0,0,0,1")
    {
        vehicle_design design;
        design.add(definition, {}, attributes).turn(rotation).make_static();
        sensor& block = get_component<sensor>(rig.spawn(design, position), {});
        block.input_bool_1.value = true;
        return block;
    }

    // Adds a weightless cube of 2 m. Without mass it is a fixed obstacle.
    mm_physics_scene_object& add_cube(const mm_vec3d& position, float mass)
    {
        mm_physics_scene_object* const cube = rig.physics.create_box(position, {1, 1, 1}, mass, 1, -1, false, true);
        rig.physics.set_gravity(0, cube);
        return *cube;
    }

    vehicle_rig rig;
    c_scene_emitter_registry& emitters = *rig.scene.env_data;
};

constexpr const char* top_to_north = "1,0,0,0,0,1,0,-1,0";
} // namespace

TEST_F(sensor_blocks, physics_sensor_reports_position_and_motion)
{
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("sensor_physics", {}).turn(top_to_north), {10, 500, 30});
    rig.physics.set_linear_velocity(vehicle.bodies[0]->physics_object, {3, 0, 4});
    rig.tick();
    const float* const channels = rig.get_output<c_vehicle_logic_data_composite>(vehicle, {}).channels;
    const std::pair<int, float> expected[] = {{1, 10}, {2, 500}, {3, 30},      {7, 3}, {8, 4},
                                              {9, 0},  {13, 5},  {15, -0.25f}, {16, 0}};
    for (const auto& [channel, value] : expected)
        EXPECT_NEAR(channels[channel - 1], value, 1e-3) << channel;

    get_game_mode_settings().infinite_batteries = false;
    rig.tick();
    EXPECT_EQ(channels[1], 0) << "the position needs power";
    EXPECT_NEAR(channels[12], 5, 0.1);
}

TEST_F(sensor_blocks, fixed_sensors_report_their_placement)
{
    const sensor& altimeter = place("sensor_altimeter", {0, 12, 0});
    const sensor& gps = place("sensor_gps", {5, 12, -7});
    const sensor& upright = place("sensor_tilt", {10, 12, 0});
    const sensor& lying = place("sensor_tilt", {15, 12, 0}, "", top_to_north);
    const sensor& compass = place("sensor_compass", {20, 12, 0});
    rig.tick();
    EXPECT_EQ(altimeter.output_float_1.value, 12);
    EXPECT_EQ((mm_vec2{gps.output_float_1.value, gps.output_float_2.value}), (mm_vec2{5, -7}));
    EXPECT_NEAR(upright.output_float_1.value, 0.25, 1e-6);
    EXPECT_NEAR(lying.output_float_1.value, 0, 1e-6);
    EXPECT_NEAR(compass.output_float_1.value, -0.25, 1e-6);
}

TEST_F(sensor_blocks, backlight_lights_a_dial_while_it_is_on)
{
    for (const char* name : {"sensor_compass", "sensor_clock"})
    {
        sensor& dial = place(name, {0, 12, 0});
        for (const bool is_on : {true, false})
        {
            dial.input_bool_1.value = is_on;
            rig.tick(2);
            c_draw_item_collector collector;
            dial.render(collector.items, {}, {}, {.is_forced = true, .collector = &collector});
            EXPECT_EQ(collector.lights.size(), uint32_t{is_on}) << name;
        }
    }
}

TEST_F(sensor_blocks, impact_sensor_ignores_the_first_second)
{
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("sensor_impact", {}), {0, 500, 0});
    for (const bool is_armed : {false, true})
    {
        rig.physics.set_linear_velocity(vehicle.bodies[0]->physics_object, {20, 0, 0});
        rig.tick();
        EXPECT_EQ(rig.get_output<bool>(vehicle, {}), is_armed);
        rig.tick(60);
        EXPECT_FALSE(rig.get_output<bool>(vehicle, {}));
    }
}

TEST_F(sensor_blocks, pressure_sensor_yields_to_a_weight_and_springs_back)
{
    const sensor& plate = place("sensor_pressure", {0, 10, 0});
    rig.tick(10);
    EXPECT_FALSE(plate.output_bool.value);
    auto* const weight = rig.physics.create_box({0, 10.6, 0}, {0.2f, 0.2f, 0.2f}, 500, 1, -1, false, true);
    ASSERT_TRUE(rig.run_until([&] { return plate.output_bool.value; }, 60));
    rig.physics.destroy_box(weight);
    EXPECT_TRUE(rig.run_until([&] { return !plate.output_bool.value; }, 60));
}

TEST_F(sensor_blocks, vehicle_rests_on_its_pressure_sensor)
{
    rig.add_ground(0);
    vehicle_design raft;
    raft.fill({}, {9, 1, 9}).add("sensor_pressure", {4, -1, 4}).turn(turned::upside_down);
    c_scene_vehicle& vehicle = rig.spawn(raft, {10, 0.8, 10});
    rig.tick(90);
    for (int i = 0; i < 120; ++i)
    {
        rig.tick();
        ASSERT_TRUE(rig.get_output<bool>(vehicle, {4, -1, 4}));
        ASSERT_LT(vec3_length(vehicle.bodies[0]->physics_object->linear_velocity), 0.1f);
    }
}

TEST_F(sensor_blocks, wide_radar_measures_its_target)
{
    sensor& radar = place("sensor_radar_wide", {0, 10, 0});
    radar.input_float_1.value = 0.25f;
    add_cube({30, 40, 290}, 200);
    add_cube({-30, 40, 290}, 100);  // weaker
    add_cube({300, 40, 100}, 5000); // outside the field
    rig.tick(2);
    EXPECT_TRUE(radar.output_bool.value);
    EXPECT_NEAR(radar.output_float_1.value, 292.94, 0.005);
    EXPECT_NEAR(radar.output_float_2.value, 0.6827, 0.00005);
    EXPECT_NEAR(radar.output_float_3.value, 0.01551, 0.000005);
    EXPECT_NEAR(radar.output_float_4.value, 0.01633, 0.000005);

    add_cube({3, 14.35, 29}, 0);
    rig.tick(2);
    EXPECT_NEAR(radar.output_float_4.value, -0.01633, 0.000005) << "the stronger target is hidden now";

    get_game_mode_settings().infinite_batteries = false;
    rig.tick();
    EXPECT_FALSE(radar.output_bool.value);
}

TEST_F(sensor_blocks, composite_radar_lists_the_eight_strongest_and_sonar_needs_water)
{
    sensor& radar = place("sensor_radar_composite", {0, 10, 0});
    sensor& dry_sonar = place("sensor_sonar", {5, -0.1, 0});
    sensor& sonar = place("sensor_sonar", {10, -5, 0});
    radar.input_float_1.value = dry_sonar.input_float_1.value = sonar.input_float_1.value = 0.5f;
    for (int i = 1; i <= 9; ++i)
        add_cube({4.0 * i - 20, 10, 200}, 100.0f * static_cast<float>(i));
    add_cube({10, -5, 100}, 9000);
    emitters.vehicle_snapshots.push_back({{0, 60, 500}, 50000, 77});
    rig.tick(2);
    const c_vehicle_logic_data_composite& targets = radar.output_composite.value;
    EXPECT_EQ(targets.mask, 0xFFu);
    EXPECT_NEAR(targets.channels[0], std::hypot(50, 500), 0.01) << "the unloaded vehicle is the strongest";
    EXPECT_NEAR(targets.channels[29], 300 / std::hypot(8, 200), 0.001);
    EXPECT_EQ(radar.input_float_1_val, 0.125f);
    EXPECT_FALSE(dry_sonar.output_bool.value);
    EXPECT_NEAR(sonar.output_float_1.value, 100, 0.01);
}

TEST_F(sensor_blocks, laser_marks_a_point_that_sensors_on_its_channel_see)
{
    add_cube({0, 23.13, 0}, 0);
    sensor& laser = place("sensor_laser", {0, 10, 0});
    sensor& seeker = place("sensor_laser_point", {-3, 10, 0});
    const sensor& infrared_seeker = place("sensor_laser_point", {3, 10, 0}, "is_infrared='true'");
    const sensor& into_the_sky = place("sensor_distance", {50, 10, 0});
    laser.input_float_1.value = 2.4f;
    seeker.input_float_1.value = 2.6f;
    rig.tick(2);
    EXPECT_NEAR(laser.output_float_1.value, 12, 0.01);
    EXPECT_NEAR(laser.sensor_position.y, 22.03, 0.01);
    EXPECT_EQ(into_the_sky.output_float_1.value, 500);
    EXPECT_EQ(seeker.output_composite.value.mask, 0u);

    seeker.input_float_1.value = 2;
    rig.tick();
    EXPECT_EQ(seeker.output_composite.value.mask, 1u);
    EXPECT_NEAR(seeker.output_composite.value.channels[0], 3 / std::hypot(3, 11.53) / std::cos(0.5), 0.001);
    EXPECT_EQ(infrared_seeker.output_composite.value.mask, 0u);

    laser.input_bool_1.value = false;
    rig.tick();
    EXPECT_EQ(laser.output_float_1.value, 0);
    EXPECT_EQ(seeker.output_composite.value.mask, 0u);
}

TEST_F(sensor_blocks, player_sensor_counts_by_kind_shape_and_compartment)
{
    const sensor& everyone_above = place("sensor_player", {0, 10, 0});
    const sensor& players_around =
        place("sensor_player", {1, 10, 0}, "sensor_mode='0' sensor_type='1' sensor_radius='1e9'");
    rig.tick();
    emitters.reset_sensor_counts();
    emitters.count_character(0, {0, 12, 0}, 0, 0, 0);
    emitters.count_character(0, {0, 8, 0}, 0, 0, 0);
    emitters.count_character(1, {0, 12, 0}, 0, 0, 0);
    emitters.count_character(2, {0, 13, 0}, 0, 0, 0);
    emitters.count_character(0, {0, 12, 0}, 9, 1, 0); // inside another vehicle
    emitters.count_character(0, {0, 21, 0}, 0, 0, 0); // beyond the largest radius
    rig.tick();
    EXPECT_EQ(everyone_above.output_float_1.value, 3);
    EXPECT_EQ(players_around.output_float_1.value, 2);
}

TEST_F(sensor_blocks, broken_microphones_and_speakers_carry_no_voice)
{
    sensor& microphone = place("microphone", {0, 10, 0});
    sensor& speaker = place("speaker", {5, 10, 0});
    rig.tick();
    microphone.audio_capture->samples.push_back(7);
    speaker.input_audio.value.samples = {7};
    rig.tick();
    EXPECT_EQ(microphone.output_audio.value.samples.size(), 1u);
    EXPECT_EQ(speaker.audio_source->samples.size(), 1u);
    microphone.set_damage(2);
    speaker.set_damage(2);
    rig.tick();
    EXPECT_TRUE(microphone.output_audio.value.samples.empty());
    EXPECT_TRUE(speaker.audio_source->samples.empty());
}

TEST_F(sensor_blocks, locator_pulses_faster_near_a_transponder)
{
    const sensor& locator = place("transponder_locator", {0, 10, 0});
    const auto count_pulses = [&]
    {
        int pulses = 0;
        for (int tick = 0; tick < 250; ++tick)
            rig.tick(), pulses += locator.output_bool.value;
        return pulses;
    };
    EXPECT_EQ(count_pulses(), 0);
    place("transponder", {1000, 10, 0});
    EXPECT_NEAR(count_pulses(), 10, 1);
    place("transponder", {100, 10, 0});
    EXPECT_NEAR(count_pulses(), 25, 1);
}

TEST_F(sensor_blocks, rail_switch_throws_the_nearest_junction)
{
    c_scene_track_graph& tracks = *rig.scene.track_graph;
    const uint32_t junction = tracks.add_node({20, 10, 0});
    for (const double z : {-5.0, 0.0, 5.0})
        tracks.add_edge(junction, tracks.add_node({1, 10, z}));
    const sensor& too_far = place("gate_rail_switch", {51, 10, 0});
    rig.tick(2);
    EXPECT_TRUE(too_far.output_bool.value);
    EXPECT_FALSE(tracks.nodes[junction].switch_state);
    place("gate_rail_switch", {0, 10, 0});
    rig.tick(2);
    EXPECT_TRUE(tracks.nodes[junction].switch_state);
}
