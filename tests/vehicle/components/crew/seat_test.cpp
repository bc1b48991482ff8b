#include "vehicle/components/crew/seat.h"

#include <filesystem>
#include <set>

#include "characters/character.h"
#include "characters/character_actions.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "support/sample_file.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/camera.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/property_rows.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
using crew_seat = c_scene_vehicle_component_seat;

struct seated_player : testing::Test
{
    seated_player()
    {
        seat.character = &player;
        player.peer_id = 3;
    }
    void hold(std::initializer_list<uint32_t> buttons)
    {
        player.input.buttons = 0;
        for (const uint32_t button : buttons)
            player.input.buttons |= uint64_t{1} << button;
    }

    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(
        vehicle_design().add("seat", {}, "control_mode_1='1' hotkey_1='1' control_label_0='Steer'").make_static());
    crew_seat& seat = get_component<crew_seat>(vehicle, {});
    c_scene_object_character player{rig.scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
};

std::vector<crew_seat*> find_seats(const c_scene_vehicle& vehicle)
{
    std::vector<crew_seat*> seats;
    for (const auto& body : vehicle.bodies)
        for (c_scene_vehicle_component_dynamic_base* const part : body->dynamic_components)
            if (auto* const seat = dynamic_cast<crew_seat*>(part))
                seats.push_back(seat);
    return seats;
}

// Has a player sit down in each seat and get up again, and then calls the function with them, and with the seat if it
// takes that.
template <class function> void leave_each_seat(vehicle_rig& rig, const c_scene_vehicle& vehicle, function check)
{
    c_scene_object_character player{rig.scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
    player.create_physics_body(rig.physics, false);
    const std::vector<crew_seat*> seats = find_seats(vehicle);
    EXPECT_FALSE(seats.empty());
    for (crew_seat* const seat : seats)
    {
        ASSERT_TRUE(attach_character_to_seat(rig.physics, player, *seat));
        ASSERT_TRUE(detach_character_from_seat(rig.physics, player));
        if constexpr (std::is_invocable_v<function, const c_scene_object_character&, const crew_seat&>)
            check(player, *seat);
        else
            check(player);
    }
    rig.physics.apply_commands(); // some refer to the player
}
} // namespace

TEST(seat_exit, crews_of_parked_vehicles_step_down_unless_a_wall_is_beside_them)
{
    const auto expect_exits = [](const std::string& vehicle_file, double min_height, double max_height)
    {
        vehicle_rig rig;
        rig.add_ground(0);
        mm_mat4d frame;
        frame.columns[3].xyz = {0, 1, 0};
        c_scene_vehicle& vehicle = rig.spawn(vehicle_file, frame);
        rig.tick(300);
        leave_each_seat(rig, vehicle,
                        [&](const c_scene_object_character& player)
                        {
                            const double soles = player.get_position().y - c_scene_object_character::half_height;
                            EXPECT_GT(soles, min_height) << vehicle_file.substr(0, 200);
                            EXPECT_LT(soles, max_height) << vehicle_file.substr(0, 200);
                        });
    };
    for (const char* const name : {"car", "crane_truck", "mining_truck", "helicopter", "plane"})
        expect_exits(read_example_vehicle(name), -0.05, 0.05);
    // A wheelhouse that is open behind the helm, with windows on both sides.
    const vehicle_design wheelhouse = vehicle_design()
                                          .add("seat_helm", {0, 1, 0})
                                          .fill({-3, 0, -8}, {3, 0, 8})
                                          .fill({-3, 1, -3}, {-3, 3, 3})
                                          .fill({3, 1, -3}, {3, 3, 3});
    expect_exits(wheelhouse.to_xml(), 0.2, 1);
}

TEST(seat_exit, crews_of_a_parked_plane_step_out_of_the_corner_at_its_wing)
{
    constexpr mm_vec3i leading_edge = {10, 0, 5};
    vehicle_rig rig;
    rig.add_ground(0);
    mm_mat4d frame;
    frame.columns[3].xyz = {0, 1, 0};
    c_scene_vehicle& plane = rig.spawn(read_example_vehicle("plane"), frame);
    rig.tick(300);
    const double edge = plane.find_component_at_voxel(leading_edge)->get_world_position().z;
    leave_each_seat(rig, plane,
                    [&](const c_scene_object_character& player) { EXPECT_GT(player.get_position().z, edge + 1.05); });
}

TEST(seat_exit, captains_stay_in_the_wheelhouse_at_sea)
{
    vehicle_rig rig;
    c_scene_vehicle& boat = rig.spawn(vehicle_design()
                                          .add("seat_helm", {0, 1, 0})
                                          .fill({-3, 0, -8}, {3, 0, 8})
                                          .fill({-3, 1, -8}, {-3, 3, 3})
                                          .fill({3, 1, -8}, {3, 3, 3})
                                          .fill({-3, 1, 3}, {3, 3, 3})
                                          .make_static());
    rig.tick(1);
    leave_each_seat(rig, boat,
                    [](const c_scene_object_character& player)
                    {
                        const mm_vec3d place = player.get_position();
                        EXPECT_TRUE(std::abs(place.x) < 0.75 && place.z > -2 && place.z < 0.75)
                            << place.x << " " << place.z;
                    });
}

TEST(seat_exit, crews_of_low_closed_cabins_crouch_beside_their_seat)
{
    vehicle_design cabin = vehicle_design()
                               .add("seat", {0, 1, 1})
                               .fill({-4, 0, -4}, {4, 0, 5})
                               .fill({-4, 1, -4}, {-4, 5, 5})
                               .fill({4, 1, -4}, {4, 5, 5})
                               .fill({-3, 1, -4}, {3, 5, -4})
                               .fill({-3, 1, 5}, {3, 5, 5});
    for (const bool has_roof : {false, true})
    {
        vehicle_rig rig;
        if (has_roof)
            cabin.fill({-4, 6, -4}, {4, 6, 5});
        const c_scene_vehicle& vehicle = rig.spawn(cabin.make_static());
        rig.tick(1);
        leave_each_seat(rig, vehicle,
                        [&](const c_scene_object_character& player)
                        {
                            const mm_vec3d place = player.get_position();
                            EXPECT_EQ(player.is_crouching, has_roof);
                            EXPECT_TRUE(std::abs(place.x) < 0.7 && place.z > -0.7 && place.z < 0.95)
                                << place.x << " " << place.y << " " << place.z;
                        });
    }
}

TEST(seat_exit, crews_of_aircraft_stay_aboard_in_flight)
{
    for (const char* const name : {"helicopter", "plane"})
    {
        vehicle_rig rig;
        mm_mat4d frame;
        frame.columns[3].xyz = {0, 100, 0};
        c_scene_vehicle& aircraft = rig.spawn(read_example_vehicle(name), frame);
        rig.tick(1);
        leave_each_seat(
            rig, aircraft,
            [&](const c_scene_object_character& player)
            {
                const mm_vec3d place = player.get_position();
                mm_raycast_hit floor;
                EXPECT_TRUE(cast_character_ray(rig.physics, player, {place, place - mm_vec3d{0, 2, 0}}, floor))
                    << name << " " << place.x << " " << place.z;
            });
    }
}

// On land or in the air, whether the vehicle is an example or comes with a mission.
TEST(seat_exit, crews_of_moving_vehicles_get_up_onto_the_floor_at_their_feet)
{
    constexpr float speed = 5; // m/s
    constexpr double step = 0.15;
    std::set<std::string> seated;
    for (const auto& file : std::filesystem::recursive_directory_iterator("rom/data"))
    {
        const std::string folder = file.path().parent_path().string(), name = file.path().stem().string();
        if (file.path().extension() != ".xml" || (folder != "rom/data/vehicles" && !name.starts_with("vehicle_")))
            continue;
        for (const bool has_ground : {true, false})
        {
            vehicle_rig rig;
            mm_mat4d frame;
            frame.columns[3].xyz = {0, 100, 0};
            const c_scene_vehicle& vehicle =
                rig.spawn((std::ostringstream() << std::ifstream(file.path()).rdbuf()).str(), frame);
            if (vehicle.is_static || find_seats(vehicle).empty())
                continue;
            seated.insert(name);
            if (has_ground)
                rig.add_ground(100 + (vehicle.voxel_min.y - 0.5) * voxel_size);
            rig.tick(1);
            for (const auto& body : vehicle.bodies)
                body->physics_object->linear_velocity = {0, 0, speed};
            leave_each_seat(
                rig, vehicle,
                [&](const c_scene_object_character& player, const crew_seat& seat)
                {
                    SCOPED_TRACE(name + ", " + seat.get_name().c_str() + " at " +
                                 std::to_string(seat.voxel_position.x));
                    const mm_vec3d place = player.get_position();
                    mm_raycast_hit floor;
                    ASSERT_TRUE(cast_character_ray(rig.physics, player, {place, place - mm_vec3d{0, 2, 0}}, floor));
                    const c_physics_user_record* const owner = floor.object ? floor.object->owner : nullptr;
                    EXPECT_TRUE(owner && owner->id == vehicle.vehicle_id) << "overboard";
                    // The submarine's seats fill its cabin, below the tower. The mission's bed has no floor.
                    const bool is_on_seat = name == "submarine" || seat.get_pose() == crew_seat::pose_lying;
                    const double foot = seat.get_world_position({0, -voxel_size / 2, 0}).y;
                    EXPECT_NEAR(floor.point.y, foot + (is_on_seat ? voxel_size : 0), step);

                    const mm_vec3d eyes = player.get_head_position();
                    mm_raycast_hit ceiling;
                    EXPECT_FALSE(cast_character_ray(rig.physics, player, {player.get_middle(), eyes}, ceiling));
                    std::vector<c_vehicle_voxel_hit> seen;
                    ASSERT_TRUE(vehicle.raycast_voxels({eyes, seat.get_world_position()}, seen, false));
                    EXPECT_EQ(seen[0].component, &seat) << seen[0].component->get_name().c_str();
                });
        }
    }
    EXPECT_GE(seated.size(), 10u);
}

// The harness hangs outside an open door, and turns with its hook.
TEST(seat_exit, rescuers_in_a_harness_step_through_the_door_beside_them)
{
    constexpr mm_vec3i harness = {9, 4, 0};
    for (const bool has_door : {true, false})
    {
        vehicle_rig rig;
        mm_mat4d frame;
        mat4d_set_rotation_y(frame, 0.4);
        frame.columns[3].xyz = {0, 100, 0};
        vehicle_design cabin;
        cabin.add("seat_harness", harness).fill({-3, 0, -5}, {3, 0, 5}).fill({-3, 9, -5}, {9, 9, 5});
        cabin.fill({3, 1, -5}, {3, 8, -2}).fill({3, 1, 2}, {3, 8, 5});
        if (!has_door)
            cabin.fill({3, 1, -1}, {3, 8, 1});
        c_scene_vehicle& aircraft = rig.spawn(cabin.make_static().to_xml(), frame);
        rig.tick(1);
        c_scene_object_character player{rig.scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
        player.create_physics_body(rig.physics, false);
        ASSERT_TRUE(attach_character_to_seat(rig.physics, player, get_component<crew_seat>(aircraft, harness)));
        ASSERT_TRUE(detach_character_from_seat(rig.physics, player));
        const mm_vec3d place = mat4d_inverse(frame) * player.get_position();
        EXPECT_EQ(place.x < 0.7, has_door) << place.x << " " << place.y << " " << place.z;
        rig.physics.apply_commands(); // some refer to the player
    }
}

TEST_F(seated_player, axes_follow_accumulate_and_trim)
{
    hold({character_button_right, character_button_down});
    rig.tick(30);
    EXPECT_NEAR(seat.axis_outputs[0].value, 0.3, 1e-4);
    EXPECT_NEAR(seat.composite_output.value.channels[1], -0.3, 1e-4);
    hold({character_button_trim, character_button_left});
    rig.tick(40);
    EXPECT_NEAR(seat.axis_outputs[0].value, -0.4, 1e-4) << "the axis has returned, and the trim remains";
    EXPECT_NEAR(seat.axis_outputs[1].value, -0.3, 1e-4) << "an incremental axis keeps its value";
}

TEST_F(seated_player, axis_held_by_its_trim_ends_once_they_push_the_other_way_for_a_second)
{
    constexpr e_character_button keys[][2] = {{character_button_right, character_button_left},
                                              {character_button_up, character_button_down},
                                              {character_button_pedal_right, character_button_pedal_left},
                                              {character_button_throttle_up, character_button_throttle_down}};
    for (uint32_t axis = 0; axis < std::size(keys); ++axis)
        for (const bool has_stick : {false, true})
        {
            // Pushes the key or the stick, together with the trim key or alone, and lets go.
            const auto push = [&](bool is_ahead, bool is_trimming, uint32_t ticks)
            {
                const uint64_t key = has_stick ? 0 : uint64_t{1} << keys[axis][is_ahead ? 0 : 1];
                player.input.buttons = key | uint64_t{is_trimming} << character_button_trim;
                player.input.axes[axis] = !has_stick ? 0 : is_ahead ? 1 : -1;
                rig.tick(ticks);
                player.input = {};
                rig.tick(150);
                return seat.axis_trims[axis];
            };
            push(true, true, 110);
            EXPECT_TRUE(seat.holds_axis());
            EXPECT_EQ(push(false, false, 30), 1) << axis << ": a short correction";
            EXPECT_EQ(push(false, false, 55), 0) << axis << ": the network may shorten a second";
            EXPECT_FALSE(seat.holds_axis());
            EXPECT_FLOAT_EQ(push(true, true, 30), 0.3f);
            EXPECT_FLOAT_EQ(push(false, false, 300), 0.3f) << axis << ": a small trim is for flying straight";
            seat.reset();
        }
}

TEST_F(seated_player, descriptions_of_axes_name_the_keys_that_raise_them)
{
    constexpr std::pair<e_input_action, e_character_button> keys[] = {
        {action_right, character_button_right},
        {action_up, character_button_up},
        {action_pedal_right, character_button_pedal_right},
        {action_throttle_up, character_button_throttle_up}};
    for (size_t i = 0; i < std::size(keys); ++i)
    {
        hold({keys[i].second});
        rig.tick(10);
        EXPECT_GT(seat.axis_outputs[i].value, 0.05) << i;
        const std::string description = seat.axis_outputs[i].node->description.c_str();
        const std::string key = get_input_action_table().actions[keys[i].first].name.c_str();
        EXPECT_NE(description.find("1 ([$[" + key + "]])."), std::string::npos) << description;
    }
}

TEST_F(seated_player, toggle_flips_once_and_leaving_releases_the_rest)
{
    hold({character_button_hotkey_1, character_button_hotkey_1 + 1, character_button_trigger});
    rig.tick(10);
    EXPECT_EQ(seat.composite_output.value.mask, 0x80000003u);
    EXPECT_EQ(seat.trigger_output.node->label, "Trigger");
    EXPECT_TRUE(seat.trigger_output.value && seat.occupied_output.value);
    EXPECT_EQ(seat.audio_capture->owner_id, 3);

    seat.vacate();
    rig.tick();
    EXPECT_EQ(seat.composite_output.value.mask, 2u);
    EXPECT_FALSE(seat.occupied_output.value || seat.audio_capture->is_active);
    c_scene_vehicle& reloaded = rig.reload(vehicle);
    rig.tick();
    EXPECT_TRUE(get_component<crew_seat>(reloaded, {}).hotkey_outputs[1].value);
}

TEST_F(seated_player, script_inputs_are_reordered_clamped_and_held)
{
    seat.vacate();
    constexpr bool buttons[6] = {true};
    seat.set_remote_inputs(0.1f, 0.2f, 3, std::nanf(""), buttons, false);
    EXPECT_EQ(std::vector(seat.axis_inputs, seat.axis_inputs + 4), (std::vector<float>{0.2f, 0.1f, 1, 0}));
    seat.direct_input = true;
    seat.axis_inputs[7] = 3;
    rig.tick(2);
    EXPECT_EQ(seat.axis_outputs[7].value, 1);
    EXPECT_TRUE(seat.hotkey_outputs[0].value);
}

TEST_F(seated_player, script_inputs_hold_across_a_reload_but_not_those_of_a_player)
{
    hold({character_button_right, character_button_hotkey_1});
    rig.tick();
    c_scene_vehicle* reloaded = &rig.reload(vehicle);
    EXPECT_EQ(get_component<crew_seat>(*reloaded, {}).axis_inputs[0], 0);

    constexpr bool buttons[6] = {true, true}; // the second is a toggle
    get_component<crew_seat>(*reloaded, {}).set_remote_inputs(0, 0.5f, 0, 0, buttons, true);
    for (int round = 0; round < 2; ++round)
    {
        rig.tick(60);
        const crew_seat& loaded = get_component<crew_seat>(*reloaded, {});
        EXPECT_NEAR(loaded.axis_outputs[0].value, 0.5, 1e-4);
        EXPECT_EQ(loaded.composite_output.value.mask, 0x80000003u);
        reloaded = &rig.reload(*reloaded);
    }
}

TEST_F(seated_player, eyes_are_at_the_camera_of_the_definition)
{
    const double standing_eyes = player.get_head_position().y;
    EXPECT_NEAR(standing_eyes, player.get_position().y + 0.7, 0.1);
    player.seat = &seat;
    const mm_vec3& camera = seat.definition->settings->seat_camera;
    EXPECT_LT(vec3d_distance(player.get_head_position(), seat.get_world_position(camera)), 1e-4);
    const float ceiling = voxel_size * (static_cast<float>(seat.definition->voxel_max.y) + 0.5f);
    EXPECT_LT(camera.y, ceiling - 0.12f) << "a ceiling right above the seat is closer than the near plane";
    player.seat = nullptr;
}

TEST_F(seated_player, only_labeled_controls_have_hints)
{
    EXPECT_EQ(seat.get_axis_hint(0, false), "[a/d] Steer");
    EXPECT_EQ(seat.get_axis_hint(1, false), "");
}

TEST_F(seated_player, axis_without_keys_is_listed_with_its_stick)
{
    auto& actions = get_input_action_table().actions;
    const auto bound = actions;
    for (const e_input_action action : {action_left, action_right})
        actions[action].key = no_key;
    EXPECT_EQ(seat.get_axis_hint(0, false), "[" + get_pad_axis_name(0, 0) + "] Steer");
    actions = bound;
}

TEST_F(seated_player, trim_key_is_listed_for_labeled_axes_that_return_to_center)
{
    constexpr auto direct = crew_seat::e_control_mode::direct, incremental = crew_seat::e_control_mode::incremental;
    constexpr struct
    {
        crew_seat::e_control_mode steering, throttle;
        const char* hint;
    } cases[] = {{direct, direct, "[lalt] + key: it stays"},
                 {direct, incremental, "[lalt] + a/d: it stays"},
                 {incremental, direct, "[lalt] + up/down: it stays"},
                 {incremental, incremental, ""}};
    seat.control_labels[3] = "Throttle";
    seat.control_labels[4] = "Joystick"; // no trim
    for (const auto& [steering, throttle, hint] : cases)
    {
        seat.control_modes[0] = steering;
        seat.control_modes[3] = throttle;
        EXPECT_EQ(seat.get_trim_hint(false), hint);
    }
}

TEST(seat, controls_without_labels_are_named_after_what_they_drive)
{
    constexpr auto number = e_logic_node_type::number;
    constexpr mm_vec3i axis_2 = {-1, 0, -1}, axis_3 = {-1, 0, 0}, rudder = {4, 0, 0}, limiter = {6, 0, 0},
                       endless = {8, 0, 0}, input = {0, 0, 1}, engine = {12, 0, 0}, second_seat = {16, 0, 0},
                       pump = {20, 0, 0}, third_seat = {24, 0, 0}, hotkey_2 = {-1, 0, -1}, laser = {28, 0, 0},
                       compass = {32, 0, 0}, laser_dial = {36, 0, 0}, compass_dial = {40, 0, 0};
    vehicle_rig rig;
    fill_localization_table(rig.files);
    const c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                   .add("seat", {})
                                                   .add("rudder", rudder)
                                                   .add("gate_function", limiter)
                                                   .add("gate_function", endless)
                                                   .add("engine", engine, "custom_name='Diesel'")
                                                   .link({}, rudder, number)
                                                   .link(axis_2, limiter + input, number)
                                                   .link(limiter, engine, number)
                                                   .link(axis_3, endless + input, number)
                                                   .link(endless, endless + input, number)
                                                   .link({}, engine, e_logic_node_type::on_off)
                                                   .add("seat", second_seat)
                                                   .add("fluid_pump", pump, "custom_name='Drain'")
                                                   .link(second_seat, pump, e_logic_node_type::on_off)
                                                   .add("seat", third_seat)
                                                   .add("sensor_laser", laser)
                                                   .add("sensor_compass", compass)
                                                   .add("dial", laser_dial)
                                                   .add("dial", compass_dial)
                                                   .link(third_seat, laser, e_logic_node_type::on_off)
                                                   .link(laser, laser_dial, number)
                                                   .link(third_seat + hotkey_2, compass, e_logic_node_type::on_off)
                                                   .link(compass, compass_dial, number)
                                                   .make_static());
    auto& seat = get_component<crew_seat>(vehicle, {});
    const auto name_input = [&](const mm_vec3i& part, uint32_t node)
    {
        const c_scene_vehicle_component_base& component = get_component(vehicle, part);
        return component.get_name() + ": " + get_localised_label(component.definition->name, node);
    };
    EXPECT_EQ(seat.get_axis_hint(0, false), "[a/d] " + name_input(rudder, 0));
    EXPECT_EQ(seat.get_axis_hint(1, false), "[w/s] " + name_input(engine, 0));
    EXPECT_EQ(seat.get_axis_hint(2, false), "[left/right] " + name_input(endless, 1));
    EXPECT_EQ(seat.get_axis_hint(3, false), "");
    EXPECT_EQ(seat.get_hotkey_hint(0, false), "[1] " + name_input(engine, 1));
    EXPECT_EQ(seat.get_trigger_hint(false), "");
    seat.control_labels[crew_seat::first_hotkey_label] = "Start";
    EXPECT_EQ(seat.get_hotkey_hint(0, false), "[1] Start");
    EXPECT_EQ(seat.get_axis_hint(0, false), "[a/d] " + name_input(rudder, 0)) << "a label hides no other key";
    EXPECT_EQ(get_component<crew_seat>(vehicle, second_seat).get_hotkey_hint(0, false), "[1] Drain") << "not \"On\"";
    auto& sensor_seat = get_component<crew_seat>(vehicle, third_seat);
    EXPECT_EQ(sensor_seat.get_hotkey_hint(0, false), "[1] Laser Distance Sensor: Active") << "not what it measures";
    EXPECT_EQ(sensor_seat.get_hotkey_hint(1, false), "[2] Compass Sensor: Backlight");
}

TEST(seat, settings_name_the_keys_of_each_control)
{
    vehicle_rig rig;
    fill_localization_table(rig.files);
    const c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().add("seat", {}).add("seat_helm", {8, 0, 0}).add("seat_saddle", {16, 0, 0}));
    for (const mm_vec3i& place : {mm_vec3i(), mm_vec3i{8, 0, 0}, mm_vec3i{16, 0, 0}})
    {
        c_property_rows rows;
        get_component(vehicle, place).as_seat()->build_property_panel(rows);
        for (const char* const title : {"[a/d] Axis 1", "[w/s] Axis 2", "[left/right] Axis 3", "[up/down] Axis 4",
                                        "[space] Trigger", "[1] Hotkey 1", "[6] Hotkey 6", "[unassigned] Hotkey 7"})
            EXPECT_TRUE(rows.find(title)) << title;
    }
}

TEST(seat, designator_takes_the_first_camera_of_its_name)
{
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("seat", {}, "custom_name='Aft' ai_type='5'")
                                             .add("camera", {3, 0, 0}, "custom_name='Bow'")
                                             .add("camera", {4, 0, 0}, "custom_name='Aft'")
                                             .add("camera", {5, 0, 0}, "custom_name='Aft'"));
    EXPECT_EQ(get_component<crew_seat>(vehicle, {}).linked_camera, &get_component(vehicle, {4, 0, 0}));
}

TEST(ladder, pieces_in_a_line_form_one_segment)
{
    const struct
    {
        std::vector<int> pieces; // z
        float reach;             // 0 without a segment
        bool has_block = false;  // next to the climber's cell at z = 1
    } cases[] = {{{0}, 0}, {{0, 1}, 2.25f}, {{1, 2, 0}, 2.5f}, {{2, 0}, 2.5f}, {{0, 2}, 0, true}, {{0, 3}, 0}};
    vehicle_rig rig;
    for (const auto& [pieces, reach, has_block] : cases)
    {
        SCOPED_TRACE(testing::PrintToString(pieces));
        vehicle_design design;
        for (const int z : pieces)
            design.add("ladder", {0, 0, z});
        if (has_block)
            design.add("01_block", {0, 1, 1});
        c_scene_vehicle& vehicle = rig.spawn(design);
        ASSERT_EQ(rig.scene.ladders->segments.size(), reach > 0 ? 1u : 0u);
        for (const int z : pieces)
        {
            const auto& piece = get_component<c_scene_vehicle_component_ladder>(vehicle, {0, 0, z});
            const auto& segment = piece.segment;
            EXPECT_EQ(segment ? segment->reach : 0, reach);
            EXPECT_EQ(piece.accepts_use_at({}), reach > 0) << "only a ladder offers its key";
            EXPECT_TRUE(!segment || segment->start.z < segment->end.z);
        }
        rig.remove(vehicle);
        EXPECT_TRUE(rig.scene.ladders->segments.empty());
    }
}

TEST(ladder, climber_moves_once_with_the_vehicle)
{
    struct test_climber : c_scene_object
    {
        void transform_by(mm_physics_scene&, const mm_mat4d& delta) override { transform = delta * transform; }
    } climber;
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("ladder", {}).add("ladder", {0, 0, 1}));
    rig.tick();
    EXPECT_FALSE(vehicle.has_occupant());
    rig.scene.ladders->segments[0]->climbers.push_back(&climber);
    EXPECT_TRUE(vehicle.has_occupant());
    mm_mat4d target = vehicle.transform;
    target.columns[3].xyz.x += 100;
    vehicle.set_transform(rig.physics, target);
    EXPECT_NEAR(climber.get_position().x, 100, 1e-6);
}
