// Two players take each example vehicle from a workbench, through the editor's own buttons, and ride in it.
#include "editor/vehicle/vehicle_editor.h"
#include "foundation/clock.h"
#include "foundation/io/state_file.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "scene/objects/area_objects.h"
#include "server/player/interaction_session.h"
#include "support/editor_clicks.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "vehicle/framework/component_base.h"

#include <map>
#include <set>

namespace
{
struct example_rides_slow : testing::Test
{
    struct c_ride
    {
        const char* title;
        mm_vec3d bench; // what the player looks at
        mm_vec3i pilot_seat, passenger_seat;
        std::vector<mm_vec2> course; // x and z
    };

    example_rides_slow()
    {
        server.settings.mode.unlock_all_components = server.settings.mode.infinite_money = true;
        server.settings.difficulty.vehicle_damage = true;
        EXPECT_TRUE(session.run_until(
            [&]
            {
                for (simulated_machine* const client : {&ada, &bob}) // skips the character editor
                    scene_of(*client).is_local_appearance_ready = true;
                return shared_world::is_playing(ada) && shared_world::is_playing(bob) &&
                       scene_of(ada).tiles->find_simulating_definition({});
            },
            100000));
        for (mm_network_peer* const peer : session.network.joined_peers)
            peer->is_admin = peer->is_authorized = true;
        ada.network->local_player->is_authorized = true;
        for (const simulated_machine* const machine : {&server, &ada, &bob})
            scene_of(*machine).tiles->find_tile_at({})->is_purchased = true;
        session.run(120);
    }

    static c_scene& scene_of(const simulated_machine& machine) { return *machine.application.scene; }
    c_scene_vehicle& copy_on(const simulated_machine& machine) const
    {
        return *scene_of(machine).local_vehicles->find_vehicle(id);
    }
    mm_vec3d get_place(const mm_vec3i& voxel) const
    {
        return get_component(copy_on(session.server), voxel).get_world_position();
    }
    const mm_physics_scene_object& get_hull() const { return *copy_on(session.server).bodies[0]->physics_object; }
    uint32_t get_newest_vehicle() const
    {
        const auto& records = scene_of(session.server).vehicles->records;
        return records.empty() ? 0 : records.back()->id;
    }
    void go(simulated_machine& client, const mm_vec3d& position)
    {
        client.ask<c_client_to_server_request_teleport>(position);
        session.run(60);
    }
    void click(const char* label)
    {
        ASSERT_TRUE(session.run_until(
            [&]
            {
                bool is_done = false;
                ada.play([&](player_screen& screen) { is_done = click_in_editor(label, ada.application, screen); });
                return is_done;
            },
            600))
            << label;
        session.run(60);
    }

    // Ada has a screen and a keyboard, so she turns her camera and presses real keys. Returns the prompt.
    std::string look_at(const mm_vec3d& point)
    {
        c_camera_controller& camera = ada.application.simulation->player_camera;
        for (int correction = 0; correction < 2; ++correction) // turning moves the head
        {
            const mm_vec3 direction =
                vec3_init_from_vec3d(vec3d_normalized(point - shared_world::own(ada).get_head_position()));
            const mm_mat3 anchor = mat4d_get_rotation(camera.parameters.anchor);
            const mm_vec3 seen = {vec3_dot(anchor.columns[0], direction), vec3_dot(anchor.columns[1], direction),
                                  vec3_dot(anchor.columns[2], direction)};
            camera.yaw = std::atan2(seen.x, seen.z);
            camera.pitch = -std::asin(std::clamp(seen.y, -1.0f, 1.0f));
            session.run(20);
        }
        return ada_keys.tooltip.text.c_str();
    }
    void set_key(const std::string& name, bool is_down)
    {
        ada.play([&](player_screen& screen) { EXPECT_TRUE(screen.set_key(name, is_down)); });
    }
    void tap(const char* name)
    {
        for (const bool is_down : {true, false})
        {
            set_key(name, is_down);
            session.run(20);
        }
    }
    void hold(const std::set<std::string>& keys)
    {
        for (const std::string& key : held)
            if (!keys.contains(key))
                set_key(key, false);
        for (const std::string& key : keys)
            if (!held.contains(key))
                set_key(key, true);
        held = keys;
    }

    void take_from_workbench(const c_ride& ride)
    {
        go(ada, ride.bench + mm_vec3d{1.5, 0.5, 0});
        ASSERT_NE(look_at(ride.bench).find("Workbench"), std::string::npos)
            << ada_keys.tooltip.text.view() << " at " << shared_world::own(ada).get_position().x;
        tap("e");
        spawn_example(ride.title, [&](const char* label) { click(label); });
    }
    // Loads and spawns the vehicle in the open editor. `choose` presses the control with a label.
    void spawn_example(const char* title, const std::function<void(const char*)>& choose)
    {
        for (const char* const label : {"LOAD", "Example Vehicles", title, "SPAWN"})
        {
            choose(label);
            if (HasFatalFailure())
                return;
        }
        ASSERT_TRUE(session.run_until([&] { return get_newest_vehicle() != id; }, 2000));
        id = get_newest_vehicle();
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(300);
    }
    void tap_pad(e_input_action action)
    {
        const auto button = static_cast<uint32_t>(get_input_action_table().actions[action].pad_button);
        for (const bool is_down : {true, false})
        {
            ada.play([&](player_screen& screen) { EXPECT_TRUE(screen.set_pad_button(button, is_down)); });
            session.run(20);
        }
    }
    void tilt_stick(const mm_vec2& stick, uint32_t ticks)
    {
        ada.play([&](player_screen& screen)
                 { EXPECT_TRUE(screen.move_pad_axis(0, stick.x) && screen.move_pad_axis(1, stick.y)); });
        session.run(ticks);
    }
    // Steers the editor's selection to the control and selects it. Goes along the longer way first, and along the other
    // one from where it has been before. The files' order depends on when they were written.
    void select_with_pad(const char* label)
    {
        mm_ui* ui = nullptr;
        ASSERT_TRUE(session.run_until(
            [&]
            {
                ada.play([&](player_screen&) { ui = get_editor_interface(ada.application); });
                return ui && find_in_editor(label, *ui) && ui->context.hover_element;
            },
            600))
            << label;
        // The page slides in at the pace of the clock, while the session runs faster.
        const auto finish_animations = [&]
        {
            constexpr uint32_t frames = 60, frame_ms = 17;
            const uint32_t start = get_time_milliseconds();
            for (uint32_t i = 1; i <= frames; ++i)
                ada.play([&](player_screen&) { ui->update(start + i * frame_ms); });
        };
        finish_animations();
        const auto get_way = [&]
        {
            const mm_ui_element& control = *find_in_editor(label, *ui);
            const mm_vec2 centre = control.get_absolute_position() + control.size * 0.5f;
            const mm_ui_element& selected = *ui->context.hover_element;
            return ui->find_element_at(centre) == &selected
                       ? mm_vec2()
                       : centre - selected.get_absolute_position() - selected.size * 0.5f;
        };
        std::set<const mm_ui_element*> visited;
        for (int moves = 0; moves < 30 && get_way() != mm_vec2(); ++moves)
        {
            const mm_ui_element* const before = ui->context.hover_element;
            const mm_vec2 way = get_way(), across = {std::copysign(1.0f, way.x), 0},
                          along = {0, -std::copysign(1.0f, way.y)}; // A stick's y points down.
            const bool is_wide = std::abs(way.x) > std::abs(way.y), is_back = !visited.insert(before).second;
            for (const mm_vec2& stick : {is_wide != is_back ? across : along, is_wide != is_back ? along : across})
                if (ui->context.hover_element == before)
                {
                    tilt_stick(stick, 3);
                    tilt_stick({}, 3);
                    finish_animations();
                }
        }
        EXPECT_EQ(get_way(), mm_vec2()) << label;
        tap_pad(action_ui_select);
        session.run(60);
    }
    // Looks for a place beside or above the seat from which the prompt offers it.
    void approach(simulated_machine& client, const mm_vec3i& seat,
                  const std::function<std::string(const mm_vec3d&)>& look)
    {
        std::string prompts;
        const std::string seat_key =
            ("[" + get_input_action_table().actions[action_use_seat].get_prompt_text() + "]").c_str();
        for (const mm_vec3d& offset :
             {mm_vec3d{0, 1.5, 0}, {-1.3, 0.6, 0}, {1.3, 0.6, 0}, {0, 0.9, 0.7}, {0, 1.3, 0.75}, {0, 0.6, 0.75}})
        {
            const mm_mat4d& hull = get_hull().transform;
            go(client, get_place(seat) + hull.columns[0].xyz * offset.x + hull.columns[1].xyz * offset.y +
                           hull.columns[2].xyz * offset.z);
            prompts += look(get_place(seat)) + "; ";
            if (prompts.find(seat_key) != std::string::npos)
                return;
        }
        ADD_FAILURE() << "no way to the seat: " << prompts;
    }
    void seat_passenger(const c_ride& ride)
    {
        approach(bob, ride.passenger_seat, [&](const mm_vec3d& point) { return bob_keys.look_at(point); });
        bob_keys.tap(action_use_seat);
        ASSERT_TRUE(shared_world::own(bob).is_seated());
    }
    // The passenger goes first.
    void sit_down(const c_ride& ride)
    {
        seat_passenger(ride);
        ASSERT_FALSE(HasFatalFailure());
        approach(ada, ride.pilot_seat, [&](const mm_vec3d& point) { return look_at(point); });
        tap("f");
        ASSERT_TRUE(shared_world::own(ada).is_seated());
        start = get_place(ride.pilot_seat);
    }

    // Holds the pilot's keys until the vehicle is near the point.
    void steer_to(const mm_vec2& point, double reach, float top_speed)
    {
        EXPECT_TRUE(session.run_until(
            [&]
            {
                const mm_vec3d& forward = get_hull().transform.columns[2].xyz;
                const mm_vec3d offset = mm_vec3d{point.x, 0, point.y} - get_hull().transform.columns[3].xyz;
                const double error =
                    std::remainder(std::atan2(offset.x, offset.z) - std::atan2(forward.x, forward.z), 2 * pi);
                std::set<std::string> keys;
                if (vec3_length(get_hull().linear_velocity) < top_speed)
                    keys.insert("w");
                if (std::abs(error) > 0.1)
                    keys.insert(error > 0 ? "d" : "a");
                hold(keys);
                return std::hypot(offset.x, offset.z) < reach;
            },
            20000))
            << "at " << get_hull().transform.columns[3].xyz.x << " " << get_hull().transform.columns[3].xyz.z;
    }
    // The passenger sits in the same place for everybody.
    void expect_passenger_aboard(const mm_vec3i& seat)
    {
        const uint32_t passenger = shared_world::id_of(bob);
        for (simulated_machine* const machine : {&server, &ada, &bob})
        {
            const c_scene_object_character& character = shared_world::copy_on(*machine, passenger);
            EXPECT_TRUE(character.is_seated());
            EXPECT_LT(
                vec3d_distance(character.get_position(), get_component(copy_on(*machine), seat).get_world_position()),
                1.5);
        }
    }
    void board(const c_ride& ride)
    {
        take_from_workbench(ride);
        if (!HasFatalFailure())
            sit_down(ride);
    }
    double get_distance() const { return vec3d_distance(get_hull().transform.columns[3].xyz, start); }
    void hold_until(const std::set<std::string>& keys, const std::function<bool()>& is_reached)
    {
        hold(keys);
        EXPECT_TRUE(session.run_until(is_reached, 12000)) << get_distance();
    }
    void park(const c_ride& ride)
    {
        expect_passenger_aboard(ride.passenger_seat);
        hold({});
        session.run(60);
        tap("f");
        EXPECT_FALSE(shared_world::own(ada).is_seated());
        session.run(900); // A car rolls on for a while.
        const mm_vec3d place = get_hull().transform.columns[3].xyz;
        session.run(300);
        EXPECT_LT(vec3d_distance(get_hull().transform.columns[3].xyz, place), 2.5) << "parked"; // boats drift
        EXPECT_GT(get_hull().transform.columns[1].xyz.y, 0.95) << "upright";
        expect_passenger_aboard(ride.passenger_seat);
    }
    // Both players go there. The bench is relative to the station's center.
    c_ride go_to_station(const std::string& tile, const mm_vec3d& bench)
    {
        const std::optional<mm_vec2i> station =
            scene_of(server).tiles->find_nearest_tile_by_name(200000, {}, ("data/tiles/" + tile + ".xml").c_str());
        EXPECT_TRUE(station);
        const mm_vec3d place = mm_vec3d{station->x * 1000.0, 10, station->y * 1000.0} + bench;
        for (simulated_machine* const client : {&ada, &bob})
            go(*client, place + mm_vec3d{std::copysign(3.5, bench.x), 0.5, 2});
        EXPECT_TRUE(session.run_until([&] { return scene_of(ada).tiles->find_simulating_definition(place); }, 100000));
        session.run(120);
        return {"Train", place, {-2, 2, 8}, {2, 2, 8}, {}};
    }
    void ride_around(const c_ride& ride, double reach, float top_speed)
    {
        board(ride);
        if (HasFatalFailure())
            return;
        double way = 0;
        for (const mm_vec2& point : ride.course)
        {
            const mm_vec3d before = get_place(ride.pilot_seat);
            steer_to(point, reach, top_speed);
            expect_passenger_aboard(ride.passenger_seat);
            way += vec3d_distance(get_place(ride.pilot_seat), before);
        }
        EXPECT_GT(way, 400);
        park(ride);
    }
    // The pilot stands on the car, and the passenger is still in it.
    void expect_no_shaking()
    {
        double way = 0;
        mm_vec3d place = get_hull().transform.columns[3].xyz;
        for (int tick = 0; tick < 300; ++tick)
        {
            session.run(1);
            way += vec3d_distance(get_hull().transform.columns[3].xyz, place);
            place = get_hull().transform.columns[3].xyz;
        }
        EXPECT_LT(way, 0.05);
    }

    simulated_session session{60, 1, e_test_world::islands};
    simulated_machine& ada = session.start_client(11, {320, 180});
    simulated_machine& bob = session.start_client(12);
    simulated_machine& server = session.server;
    player_controls ada_keys{session, ada}, bob_keys{session, bob};
    uint32_t id = 0;
    mm_vec3d start;
    std::set<std::string> held; // keys
};

// Along the runway, whose ends are 350 m of road from the bench, and back.
const std::vector<mm_vec2> runway_and_back = {{40, 55}, {110, 70}, {-110, 70}, {60, 70}, {20, 40}};

// Presses the keys that fly the example plane from the start island's pad out to sea, and back onto the runway.
class c_plane_pilot
{
public:
    bool is_parked = false;

    // Expects one call per tick.
    std::set<std::string> choose_keys(const mm_mat4d& hull, const mm_vec3& velocity)
    {
        const mm_vec3d& place = hull.columns[3].xyz;
        const double height = place.y - 2.9, speed = vec3_length(velocity),
                     bank = -hull.columns[0].xyz.y; // to the right
        const bool is_flying = height > 1;
        // The wind carries the plane sideways, so in the air its course counts.
        const mm_vec3d way = is_flying ? vec3d_init_from_vec3(velocity) : hull.columns[2].xyz;
        const double course = std::atan2(way.x, way.z);
        const auto get_rate = [](double value, double& last) // per second
        { return std::remainder(value - std::exchange(last, value), 2 * pi) * 60; };
        const double turn = get_rate(course, last_course), roll = get_rate(bank, last_bank),
                     gain = get_rate(speed, last_speed);

        std::set<std::string> keys;
        const auto turn_to = [&](double x, double z)
        {
            const double error = std::remainder(std::atan2(x, z) - course, 2 * pi);
            const double excess = is_flying ? std::clamp(error * 2, -0.6, 0.6) - bank - roll * 0.6 : error - turn * 1.5;
            if (std::abs(excess) > 0.05)
                keys.insert(excess > 0 ? "d" : "a");
            return std::abs(error);
        };
        const auto follow_runway = [&](double direction, double steepness) // 1: eastward
        { return turn_to(direction, std::clamp((70 - place.z) * steepness, -1.0, 1.0)); };
        const auto keep_speed = [&](double wanted)
        {
            const double soon = speed + gain * 2;
            if (std::abs(soon - wanted) > 1)
                keys.insert(soon < wanted ? "up" : "down");
        };
        switch (phase)
        {
        case e_phase::taxi:
            turn_to(115 - place.x, 60 - place.z);
            keep_speed(6);
            if (place.x > 100)
                phase = e_phase::line_up;
            break;
        case e_phase::line_up:
            keep_speed(4);
            if (follow_runway(-1, 0.06) < 0.1 && std::abs(place.z - 70) < 3)
                phase = e_phase::fly_out;
            break;
        case e_phase::fly_out:
            follow_runway(-1, is_flying ? 0.002 : 0.01);
            keys.insert("up");
            if (is_flying && height < 60)
                keys.insert("s");
            if (place.x < -1600)
                phase = e_phase::fly_back;
            break;
        case e_phase::fly_back:
        {
            follow_runway(1, 0.004);
            // With a closed throttle, the plane sinks along this slope by itself.
            const double slope = std::max(-100 - place.x - velocity.x * 2, 0.0) * 0.075;
            const double excess = height + velocity.y * 2 - slope;
            is_sinking = is_sinking || excess > 0;
            if (is_sinking)
                keys.insert("down");
            if (is_sinking && std::abs(excess) > 5)
                keys.insert(excess > 0 ? "w" : "s");
            if (height < 0.3)
                phase = e_phase::brake;
            break;
        }
        case e_phase::brake:
            follow_runway(1, 0.01);
            keys.insert("down");
            is_parked = speed < 0.5;
        }
        return keys;
    }

private:
    enum class e_phase
    {
        taxi,
        line_up,
        fly_out,
        fly_back,
        brake
    };
    e_phase phase = e_phase::taxi;
    bool is_sinking = false;
    double last_course = 0, last_speed = 0, last_bank = 0;
};

constexpr mm_vec3d land_bench = {6, 2.6, -12}, boat_bench = {1.5, 2.6, -44};
} // namespace

TEST_F(example_rides_slow, car)
{
    ride_around({"Car", land_bench, {-2, 2, 1}, {2, 2, 1}, runway_and_back}, 18, 8);
    expect_no_shaking();
}

TEST_F(example_rides_slow, crane_truck)
{
    ride_around({"Crane Truck", land_bench, {-2, 2, 6}, {2, 2, 6}, runway_and_back}, 18, 8);
    expect_no_shaking();
}

TEST_F(example_rides_slow, fishing_boat)
{
    ride_around({"Workboat", boat_bench, {0, 7, 4}, {2, 7, 12}, {{20, -360}, {30, -90}}}, 15, 100);
}

TEST_F(example_rides_slow, speedboat)
{
    ride_around({"Speedboat", boat_bench, {2, 6, 4}, {-2, 6, 4}, {{20, -360}, {30, -90}}}, 15, 100);
}

TEST_F(example_rides_slow, player_with_only_a_gamepad_takes_a_boat_to_sea)
{
    constexpr mm_vec3i pilot_seat = {2, 6, 4};
    const auto expect_prompt = [&](const mm_vec3d& point, const char* expected)
    {
        const std::string prompt = look_at(point);
        EXPECT_NE(prompt.find(expected), std::string::npos) << prompt;
    };
    go(ada, boat_bench + mm_vec3d{1.5, 0.5, 0});
    expect_prompt(boat_bench, "[e][q] Boat Workbench");
    tilt_stick({0.6f, 0}, 3);
    tilt_stick({}, 3);
    expect_prompt(boat_bench, "[pad 1 button 3] Boat Workbench");
    tap_pad(action_interact_right);
    select_with_pad("LOAD");
    tap_pad(action_ui_back); // closes only the page
    spawn_example("Speedboat", [&](const char* label) { select_with_pad(label); });
    ASSERT_FALSE(HasFatalFailure());

    approach(ada, pilot_seat, [&](const mm_vec3d& point) { return look_at(point); });
    tap_pad(action_use_seat);
    ASSERT_TRUE(shared_world::own(ada).is_seated());
    start = get_place(pilot_seat);
    tilt_stick({0, -1}, 0);
    EXPECT_TRUE(session.run_until([&] { return get_distance() > 50; }, 3000)) << get_distance();
    const mm_vec3 bow = mat4d_get_rotation(get_hull().transform).columns[2];
    tilt_stick({1, -1}, 400);
    EXPECT_LT(vec3_dot(mat4d_get_rotation(get_hull().transform).columns[2], bow), 0.7f) << "hasn't turned";
    tilt_stick({}, 0);
    tap_pad(action_use_seat);
    EXPECT_FALSE(shared_world::own(ada).is_seated());
    session.run(900);
    tap("h"); // From here on, the prompts name the keys again.
    approach(ada, pilot_seat, [&](const mm_vec3d& point) { return look_at(point); });
}

// The server takes the vehicle for the first press of the key, and answers the second one without a vehicle. After an
// interruption, both answers may arrive at once.
TEST_F(example_rides_slow, second_press_at_a_workbench_loses_no_vehicle)
{
    go(ada, boat_bench + mm_vec3d{1.5, 0.5, 0});
    const c_scene_tile_definition& island = *scene_of(ada).tiles->find_simulating_definition(boat_bench);
    const c_scene_object* zone = nullptr;
    for (const c_scene_object_interactable& object : island.interactables)
        if (object.interact_type == c_scene_object_interactable::workbench)
            zone = object.target_object;
    ASSERT_TRUE(zone);
    const std::string design = vehicle_design().fill({}, {4, 0, 0}).to_xml();
    for (const std::string& text : {design, std::string()})
    {
        mm_buffer data;
        compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), data);
        queue_message_server_to_client_use_workbench(ada.network->host_peer->incoming, ada.network->own_peer_id,
                                                     boat_bench, zone->object_index, data);
    }
    session.run(60);
    ASSERT_EQ(ada.application.get_game_state(), e_game_state::vehicle_editor);
    EXPECT_EQ(editing::list_components(*ada.application.vehicle_editor->editor->document.vehicle).size(), 5u);
}

TEST_F(example_rides_slow, diver_closes_the_leak_of_a_speedboat_with_the_torch_aboard)
{
    constexpr mm_vec3i locker = {-4, 6, 7}, hole = {0, 1, 13};
    constexpr float strength = 2000;
    take_from_workbench({"Speedboat", boat_bench, {}, {}, {}});
    ASSERT_FALSE(HasFatalFailure());
    go(ada, get_place(locker) + mm_vec3d{0, 1.2, 0} - get_hull().transform.columns[2].xyz);
    look_at(get_place(locker));
    tap("e");
    const c_scene_vehicle_body& body = *copy_on(server).bodies[0];
    server.network->send_to_all<c_server_to_client_event_add_vehicle_physics_contact>(
        0, id, 0, voxel_to_position(hole, body.centre_of_mass), mm_vec3(), strength, false, 1.0f);
    ASSERT_TRUE(session.run_until([&] { return body.breaches.is_leaking(); }, 600));

    // Returns a torn block that the diver sees from below, or else from the side.
    const auto find_torn_block = [&](mm_vec3i& voxel, mm_vec3i& outward)
    {
        for (const mm_vec3i& way : {mm_vec3i{0, -1, 0}, {0, 0, 1}, {1, 0, 0}, {-1, 0, 0}, {0, 1, 0}})
            for (const c_vehicle_body_breach& breach : body.breaches.get())
                for (const c_vehicle_body_breach_side& side : breach.sides)
                    for (const c_vehicle_body_breach_face& face : side.faces)
                        if (side.key == side.outside && face.block->damage > 0 &&
                            !body.find_component_at_voxel(face.voxel + way) &&
                            body.simulation.find_compartment(face.voxel + way) == c_vehicle_hull::no_compartment)
                        {
                            voxel = face.voxel;
                            outward = way;
                            return true;
                        }
        return false;
    };
    mm_vec3i voxel, outward;
    for (int weld = 0; weld < 40 && find_torn_block(voxel, outward); ++weld)
    {
        const mm_mat4d& hull = get_hull().transform;
        const mm_vec3d away =
            hull.columns[0].xyz * outward.x + hull.columns[1].xyz * outward.y + hull.columns[2].xyz * outward.z;
        ada.ask<c_client_to_server_request_teleport>(get_place(voxel) + away * (outward.y < 0 ? 2.2 : 1.3) -
                                                     mm_vec3d{0, outward.y < 0 ? 0.0 : 0.7, 0});
        session.run(20);
        look_at(get_place(voxel));
        ada_keys.key(action_equipment_use, true, 100);
        ada_keys.key(action_equipment_use, false, 5);
    }
    EXPECT_TRUE(body.breaches.get().empty());
    EXPECT_TRUE(session.run_until([&] { return !body.breaches.is_leaking(); }, 1200));
}

TEST_F(example_rides_slow, submarine)
{
    const c_ride trip = {"Submarine", boat_bench, {0, 7, 0}, {0, 7, -3}, {}};
    constexpr mm_vec3i hatch_button = {0, 19, 2};
    take_from_workbench(trip);
    ASSERT_FALSE(HasFatalFailure());
    const mm_vec3i ladder = {0, 16, -4}; // for swimmers
    go(ada, get_place(ladder) - get_hull().transform.columns[2].xyz * 0.7 - mm_vec3d{0, 0.8, 0});
    EXPECT_EQ(look_at(get_place(ladder)), "[f] Ladder");
    tap("f");
    ASSERT_TRUE(shared_world::own(ada).is_on_ladder());
    const mm_mat4d& hull = get_hull().transform;
    look_at(get_place(ladder) + hull.columns[2].xyz * 10 + hull.columns[0].xyz * 8); // 39 degrees aside of the entrance
    hold_until({"w"}, [&] { return !shared_world::own(ada).is_on_ladder() && shared_world::own(ada).is_grounded; });
    hold({});
    session.run(60);
    EXPECT_GT(shared_world::own(ada).get_position().y, get_place(hatch_button).y);
    look_at(get_place(hatch_button));
    tap("e");
    session.run(120);
    sit_down(trip);
    ASSERT_FALSE(HasFatalFailure());
    steer_to({20, -360}, 15, 100);
    hold_until({"down"}, [&] { return get_place(trip.pilot_seat).y < -10; });
    expect_passenger_aboard(trip.passenger_seat);
    hold_until({"up"}, [&] { return get_place(trip.pilot_seat).y > -2.2; }); // afloat
    steer_to({30, -90}, 15, 100);
    park(trip);
}

TEST_F(example_rides_slow, helicopter)
{
    const c_ride flight = {"Helicopter", land_bench, {-2, 1, 4}, {2, 1, 4}, {}};
    board(flight);
    ASSERT_FALSE(HasFatalFailure());
    const auto get_height = [&] { return get_hull().transform.columns[3].xyz.y; };
    hold_until({"up"}, [&] { return get_height() > 80; });
    hold_until({"w"}, [&] { return get_distance() > 320; });
    expect_passenger_aboard(flight.passenger_seat);
    EXPECT_TRUE(session.run_until( // back, and to a halt above the meadow
        [&]
        {
            constexpr mm_vec2 meadow = {40, 20};
            const mm_vec3d& place = get_hull().transform.columns[3].xyz;
            const mm_vec3& velocity = get_hull().linear_velocity;
            std::set<std::string> keys;
            const auto approach = [&keys](double way, double speed, const char* slower, const char* faster)
            {
                const double excess = speed - std::clamp(way * 0.1, -20.0, 20.0);
                if (std::abs(excess) > 1)
                    keys.insert(excess > 0 ? slower : faster);
                return std::abs(way) < 10;
            };
            const bool is_near_x = approach(meadow.x - place.x, velocity.x, "s", "w"); // It faces east.
            const bool is_near_z = approach(meadow.y - place.z, velocity.z, "d", "a");
            hold(keys);
            return is_near_x && is_near_z && vec3_length(velocity) < 1.5f;
        },
        12000))
        << get_distance();
    hold_until({"down"}, [&] { return get_height() < 10 && vec3_length(get_hull().linear_velocity) < 0.1f; });
    hold({});

    // The passenger gets out and jumps while the rotor turns above them.
    for (simulated_machine* const machine : {&server, &ada, &bob})
        machine->settings.difficulty.player_damage = true;
    session.run(120);
    tap("up"); // too briefly to lift off
    session.run(120);
    EXPECT_GT(get_component<c_scene_vehicle_component_force_emitter>(copy_on(server), {0, 13, 0}).prop_vel, 15);
    bob_keys.tap(action_use_seat);
    ASSERT_FALSE(shared_world::own(bob).is_seated());
    for (const mm_vec3i& voxel : {mm_vec3i{5, 0, 3}, {-5, 0, 3}, {5, 1, 0}})
    {
        go(bob, get_place(voxel) + mm_vec3d{0, 1.1, 0});
        const double standing = shared_world::own(bob).get_position().y;
        double highest = standing;
        shared_world::hold(bob, {character_button_jump});
        for (int i = 0; i < 60; ++i)
        {
            session.run(1);
            highest = std::max(highest, shared_world::own(bob).get_position().y);
        }
        shared_world::hold(bob, {});
        EXPECT_GT(highest, standing + 1) << "a jump";
        EXPECT_EQ(shared_world::own(bob).record->pseudo_health, 100);
    }
    seat_passenger(flight);
    park(flight);
}

TEST_F(example_rides_slow, plane)
{
    const c_ride flight = {"Plane", land_bench, {0, 1, 4}, {0, 2, 0}, {}};
    board(flight);
    ASSERT_FALSE(HasFatalFailure());
    c_plane_pilot pilot;
    const mm_vec3d& place = get_hull().transform.columns[3].xyz;
    double farthest = 0;
    EXPECT_TRUE(session.run_until(
        [&]
        {
            hold(pilot.choose_keys(get_hull().transform, get_hull().linear_velocity));
            farthest = std::max(farthest, get_distance());
            return pilot.is_parked;
        },
        15000))
        << "at " << place.x << " " << place.y << " " << place.z;
    EXPECT_GT(farthest, 320);
    EXPECT_NEAR(place.x, 0, 140) << "on the runway";
    EXPECT_NEAR(place.z, 70, 10);
    park(flight);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : copy_on(server).bodies)
        for (const c_scene_vehicle_component_dynamic_base* const part : body->dynamic_components)
            EXPECT_EQ(part->damage, 0u);
}

TEST_F(example_rides_slow, train)
{
    const c_ride trip = go_to_station("island_harbor_station", {-4.5, 0.5, 38});
    board(trip);
    ASSERT_FALSE(HasFatalFailure());
    hold_until({"w"}, [&] { return get_distance() > 320; });
    expect_passenger_aboard(trip.passenger_seat);
    hold_until({"s"}, [&] { return get_distance() < 120; });
    hold_until({"w"}, [&] { return vec3_length(get_hull().linear_velocity) < 1; });
    park(trip);
}

// The stops that pay more than Southport are south of it. Players load crates from the stop's platform, where they only
// have to let go of them, or over the wagon's side from the ground.
TEST_F(example_rides_slow, train_takes_crates_south)
{
    constexpr e_dynamic_object_type small_crate{38};
    const c_ride trip = go_to_station("mega_island_8_0", {4.5, 0.5, -38});
    take_from_workbench(trip);
    ASSERT_FALSE(HasFatalFailure());
    const auto get_crate = [&](uint32_t crate)
    { return scene_of(server).dynamics->find_object(crate)->get_position(); };
    const auto get_place_in_wagon = [&](uint32_t crate)
    { return mat4d_inverse(copy_on(server).bodies[1]->physics_object->transform) * get_crate(crate); };

    std::map<uint32_t, mm_vec3d> crates; // where each is in the wagon
    for (const bool is_on_platform : {true, false})
    {
        constexpr mm_vec3i passenger_seat = {2, 2, -20};
        const mm_mat4d hull = get_hull().transform;
        const mm_vec3d floor = get_place(passenger_seat) - hull.columns[0].xyz * 0.5 - hull.columns[2].xyz * 2.5;
        go(bob,
           floor + hull.columns[0].xyz * (is_on_platform ? -2.85 : 2.2) + mm_vec3d{0, is_on_platform ? 1 : -0.5, 0});
        const mm_vec3d ground = shared_world::own(bob).get_position() + hull.columns[2].xyz;
        const uint32_t crate =
            scene_of(server).dynamics->spawn_object(make_rigid_transform(ground, {}), small_crate)->id;
        session.run(120);
        bob_keys.look_at(get_crate(crate));
        bob_keys.tap(action_interact_right);
        EXPECT_EQ(shared_world::own(bob).action_state, e_character_action::carrying_object);
        for (const mm_vec3d& point : {ground + mm_vec3d{0, 3, 0}, floor + mm_vec3d{0, 2, 0}, floor})
        {
            bob_keys.look_at(is_on_platform ? floor + mm_vec3d{0, 1, 0} : point);
            session.run(60);
        }
        bob_keys.tap(action_interact_right);
        session.run(120);
        EXPECT_NEAR(get_crate(crate).y, floor.y, 0.2) << "in the wagon";
        crates[crate] = {};
    }
    sit_down(trip);
    ASSERT_FALSE(HasFatalFailure());
    for (auto& [crate, place] : crates)
        place = get_place_in_wagon(crate);
    hold_until({"w"}, [&] { return get_distance() > 2500; });
    EXPECT_LT(get_hull().transform.columns[3].xyz.z, start.z - 1500);
    for (const auto& [crate, place] : crates)
        EXPECT_LT(vec3d_distance(get_place_in_wagon(crate), place), 0.1);
}
