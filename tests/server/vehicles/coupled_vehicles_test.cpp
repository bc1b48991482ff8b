// Vehicles with joints between them, and with cables of their own, in a server's world that clients join and leave.
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "scene/events/logic_to_game_events.h"
#include "serialisation/characters/item_definition.h"
#include "server/addons/script_session.h"
#include "server/world/world_session.h"
#include "support/captured_log.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/joints/winch.h"
#include "vehicle/propulsion/propulsion_rig.h"
#include "world_objects/ropes/ropes.h"
#include "world_objects/weapons/attack_log.h"

namespace
{

class coupled_vehicles_slow : public world_session
{
protected:
    coupled_vehicles_slow() { server.settings.mode.infinite_fuel = server.settings.mode.infinite_batteries = true; }

    // A hollow hull of a thousand blocks with a connector on one side.
    static mm_string make_barge(const mm_vec3i& connector, const char* rotation)
    {
        return vehicle_design()
            .add("connector_large", connector)
            .turn(rotation)
            .shell({0, 0, 0}, {13, 8, 19})
            .to_xml()
            .c_str();
    }
    static constexpr mm_vec3i right = {14, 4, 10}, left = {-1, 4, 10};

    bool are_joined(const c_scene& world) const
    {
        const auto get = [&](uint32_t id, const mm_vec3i& voxel) -> auto&
        {
            return get_component<c_scene_vehicle_component_connector>(*find_vehicle(world, id), voxel);
        };
        const auto &a = get(first, right), &b = get(second, left);
        EXPECT_EQ(a.partner == &b, b.partner == &a);
        return a.partner == &b;
    }

    uint32_t first = 0, second = 0;
};

} // namespace

TEST_F(coupled_vehicles_slow, joiners_see_the_coupling_also_after_a_restart_and_all_see_it_part)
{
    first = add_vehicle_file(make_barge(right, turned::y_to_x), sea + mm_vec3d{0, -0.06, 0});
    second = add_vehicle_file(make_barge(left, turned::y_to_minus_x), sea + mm_vec3d{4.5, -0.06, 0});
    const auto get_height = [&](uint32_t id) { return get_body(id).transform.columns[3].xyz.y; };
    ASSERT_TRUE(run_until([&] { return std::abs(get_height(first) - get_height(second)) < 0.05; }, 300))
        << "the second one bobs after the first, so the connectors are level only at times";
    vehicle_rig::set_input(*find_vehicle(scene, first), right, true);
    vehicle_rig::set_input(*find_vehicle(scene, second), left, true);
    const auto get_closing_speed = [&]
    { return get_body(first).linear_velocity.x - get_body(second).linear_velocity.x; };
    EXPECT_TRUE(run_until([&] { return get_closing_speed() > 1.2f; }, 10)) << "they don't attract each other";
    ASSERT_TRUE(run_until([&] { return are_joined(scene) && are_joined(seen()); }, 600));

    const auto join_another_client = [&]() -> c_scene&
    {
        c_scene& world = *start_client(3).application.scene;
        EXPECT_TRUE(run_until([&] { return find_vehicle(world, first) && find_vehicle(world, second); }, 100000));
        run(30);
        return world;
    };
    EXPECT_TRUE(are_joined(join_another_client()));

    restart();
    wait_for_vehicle(first);
    wait_for_vehicle(second);
    run(30);
    const c_scene& other = join_another_client();
    EXPECT_TRUE(are_joined(scene) && are_joined(seen()) && are_joined(other));
    vehicle_rig::set_input(*find_vehicle(scene, first), right, false);
    run(30);
    EXPECT_FALSE(are_joined(scene) || are_joined(seen()) || are_joined(other));
}

TEST_F(coupled_vehicles_slow, server_names_who_takes_along_another_players_vehicle)
{
    constexpr mm_vec3i helm = {-3, 0, 0}, dial = {-3, 0, 3};
    constexpr uint64_t absent = 77;
    const auto make_tug = [&](const char* part, const char* settings = "")
    {
        return vehicle_design()
            .add(part, {}, "", settings)
            .turn(turned::y_to_x)
            .add("seat", helm)
            .add("dial", dial)
            .link(helm, dial, e_logic_node_type::number)
            .fill({-4, -1, -4}, {0, -1, 4});
    };
    const auto make_trailer = [](const char* part) {
        return vehicle_design().add(part, {}).turn(turned::y_to_minus_x).fill({0, -1, -4}, {4, -1, 4});
    };
    const struct
    {
        vehicle_design tug, trailer;
        bool is_tied = false;
    } couplings[] = {{make_tug("connector_hardpoint_a"), make_trailer("connector_hardpoint_b")},
                     {make_tug("magall", "<logic_slots><slot value='true'/></logic_slots>"), make_trailer("01_block")},
                     {make_tug("rope_hook"), make_trailer("rope_hook"), true}};
    const mm_network_peer& player = get_player();
    const std::string account = "account " + std::to_string(player.steam_id) + " (" + player.name.c_str() + ")";
    const struct
    {
        uint64_t owner; // of the trailer
        bool is_manned;
    } trials[] = {{absent, true}, {absent, false}, {player.steam_id, true}};
    mm_vec3d place = sea + mm_vec3d{0, 60, 0};
    add_wall(place + mm_vec3d{0, -2, 0}, {100, 1, 200});
    for (const auto& row : couplings)
        for (const auto& trial : trials)
        {
            place.z += 8;
            const captured_log log;
            first = add_vehicle_file(vehicle_design(row.tug).to_xml().c_str(), place);
            scene.vehicles->find_record(first)->spawner_account = player.steam_id;
            run(60);
            const auto& coupling =
                get_component<c_scene_vehicle_component_dynamic_base>(*find_vehicle(scene, first), {});
            second = add_vehicle_file(vehicle_design(row.trailer).to_xml().c_str(),
                                      coupling.get_world_position() + mm_vec3d{0.26, 0, 0});
            scene.vehicles->find_record(second)->spawner_account = trial.owner;
            if (row.is_tied)
                scene.ropes->add_pending_rope(first, {}, second, {}, e_rope_type::rope, 2);
            run(60);
            if (trial.is_manned)
            {
                teleport_player(place + mm_vec3d{-1, 1, 0});
                client->ask<c_client_to_server_request_attach_character_to_seat>(player.character->id,
                                                                                 c_component_address{first, 0, helm});
            }
            run(300);
            EXPECT_EQ(log.text(), "") << "they rest";

            const double start = place_of(*find_vehicle(scene, second)).x;
            scene.physics->set_activate(&get_body(first));
            for (int tick = 0; tick < 500; ++tick, run(1))
                scene.physics->set_linear_velocity(&get_body(first), {-3, 0, 0});
            EXPECT_LT(place_of(*find_vehicle(scene, second)).x, start - 20) << "a second line could come after 20 m";
            const std::string tug = "Vehicle " + std::to_string(first) + " of " + account,
                              trailer = "vehicle " + std::to_string(second) + " of account 77";
            const std::string line = trial.is_manned
                                         ? tug + ", with " + account + " in its seats, took along " + trailer + ".\n"
                                         : tug + " and " + trailer + " moved while they were joined.\n";
            EXPECT_EQ(log.text(), trial.owner == absent ? line : "");
            EXPECT_EQ(scene.vehicles->take_owner_notes(absent),
                      std::vector<mm_string>(trial.owner == absent && trial.is_manned,
                                             player.name + " took your vehicle along."));
            for (const uint32_t id : {first, second})
                scene.vehicles->find_record(id)->request_removal();
            run(30);
        }
}

TEST_F(coupled_vehicles_slow, server_names_whose_vehicles_couple_or_press_buttons_by_themselves)
{
    constexpr uint64_t owner = 77, other = 78, nobody = 0;
    const auto over = [](const char* part) { return vehicle_design().add(part, {}).turn("1,0,0,0,-1,0,0,0,-1"); };
    const auto add = [&](const vehicle_design& design, const mm_vec3d& position, uint64_t account)
    {
        const uint32_t id = add_vehicle_file(vehicle_design(design).make_static().to_xml().c_str(), position);
        scene.vehicles->find_record(id)->spawner_account = account;
        return id;
    };
    const struct
    {
        const char *lower, *upper;
        double distance;
        const char* middle; // of the line
        const char* end;
        bool has_switch = true;
    } pairs[] = {{"connector_water", "connector_water", 0.25, " and vehicle ", " coupled.\n"},
                 {"connector_electric", "connector_electric", 0.25, " and vehicle ", " coupled.\n"},
                 {"weapon_belt_connector", "weapon_belt_connector", 0.25, " and vehicle ", " coupled.\n", false},
                 {"tool_presser", "button_push", 0.5, " pressed a button of vehicle ", ".\n"},
                 {"tool_presser", "door_manual_small", 0.5, " used a door of vehicle ", ".\n"}};
    mm_vec3d place = sea + mm_vec3d{0, 60, 0};
    for (const auto& pair : pairs)
        for (const uint64_t account : {other, owner, nobody})
        {
            SCOPED_TRACE(pair.upper + std::to_string(account));
            place.z += 8;
            first = add(vehicle_design().add(pair.lower, {}), place, other);
            second = add(over(pair.upper), place + mm_vec3d{0, 5, 0}, account);
            const captured_log log;
            const auto set_apart = [&](double distance)
            {
                find_vehicle(scene, second)->set_transform(*scene.physics, placed_at(place + mm_vec3d{0, distance, 0}));
                run(10);
            };
            for (int repetition = 0; repetition < 3; ++repetition)
            {
                set_apart(pair.distance);
                for (const bool is_on : {true, false})
                {
                    if (pair.has_switch)
                        vehicle_rig::set_input(*find_vehicle(scene, first), {}, is_on);
                    run(20);
                }
                set_apart(5);
            }
            EXPECT_EQ(log.text(), account != owner
                                      ? ""
                                      : "Vehicle " + std::to_string(first) + " of account 78" + pair.middle +
                                            std::to_string(second) + " of account 77" + pair.end);
        }
}

TEST_F(coupled_vehicles_slow, owners_are_not_warned_of_a_tow_that_they_know_about)
{
    constexpr mm_vec3i helm = {-3, 0, 0}, dial = {-3, 0, 3};
    const mm_string tug = vehicle_design()
                              .add("rope_hook", {})
                              .add("seat", helm)
                              .add("dial", dial)
                              .link(helm, dial, e_logic_node_type::number)
                              .fill({-4, -1, -4}, {0, -1, 4})
                              .to_xml()
                              .c_str();
    const mm_string trailer = vehicle_design().add("rope_hook", {}).fill({0, -1, -4}, {4, -1, 4}).to_xml().c_str();
    const mm_network_peer& driver = get_player();
    simulated_machine& owners_client = start_client(3);
    ASSERT_TRUE(run_until([&] { return owners_client.application.scene->local_player != nullptr; }));
    const mm_network_peer& owner = get_player();
    std::vector<std::string> warnings;
    owners_client.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        const auto* const note = event.get_if<c_event_logic_to_game_notification>();
        if (note && note->text.view().ends_with(" along."))
            warnings.push_back(note->text.c_str());
    };
    const struct
    {
        const char* what;
        bool is_tied_by_owner, is_owner_on_tug, is_warned;
    } trials[] = {{"tied by the driver", false, false, true},
                  {"tied by the owner", true, false, false},
                  {"with the owner on the tug", false, true, false}};
    mm_vec3d place = sea + mm_vec3d{0, 60, 0};
    add_wall(place + mm_vec3d{0, -2, 0}, {100, 1, 200});
    for (const auto& trial : trials)
    {
        SCOPED_TRACE(trial.what);
        place.z += 12;
        warnings.clear();
        const captured_log log;
        first = add_vehicle_file(tug, place);
        second = add_vehicle_file(trailer, place + mm_vec3d{1, 0, 0});
        scene.vehicles->find_record(first)->spawner_account = driver.steam_id;
        scene.vehicles->find_record(second)->spawner_account = owner.steam_id;
        client->ask<c_client_to_server_request_teleport>(place + mm_vec3d{-1, 1, 0});
        owners_client.ask<c_client_to_server_request_teleport>(place + mm_vec3d{-0.5, 1, 0.75});
        run(60);
        for (const uint32_t id : {first, second})
        {
            (trial.is_tied_by_owner ? owners_client : *client)
                .ask<c_client_to_server_request_use_rope_hook>(
                    c_component_address{id, 0, {}}, 0, c_item_data{.item = c_item_data::inventory_equipment_rope},
                    true);
            run(30);
        }
        ASSERT_EQ(scene.ropes->active.size(), 1u);
        ASSERT_FALSE(scene.ropes->active[0]->is_held());
        if (!trial.is_owner_on_tug)
            owners_client.ask<c_client_to_server_request_teleport>(place + mm_vec3d{20, 1, 0});
        client->ask<c_client_to_server_request_attach_character_to_seat>(driver.character->id,
                                                                         c_component_address{first, 0, helm});
        run(60);
        scene.physics->set_activate(&get_body(first));
        for (int tick = 0; tick < 800; ++tick, run(1))
            scene.physics->set_linear_velocity(&get_body(first), {-2, 0, 0});
        run(60);
        EXPECT_NE(log.text().find(" took along vehicle " + std::to_string(second)), std::string::npos) << log.text();
        EXPECT_EQ(warnings.size(), trial.is_warned);
        for (const uint32_t id : {first, second})
            scene.vehicles->find_record(id)->request_removal();
        run(30);
    }
}

TEST_F(coupled_vehicles_slow, server_names_who_pushes_or_carries_away_another_players_vehicle)
{
    constexpr mm_vec3i helm = {-3, 0, 0}, dial = {-3, 0, 3}, bench = {2, 2, 2};
    const vehicle_design truck = vehicle_design()
                                     .add("seat", helm)
                                     .add("dial", dial)
                                     .link(helm, dial, e_logic_node_type::number)
                                     .fill({-4, -1, -4}, {0, -1, 20});
    const vehicle_design load = vehicle_design().add("seat", bench).fill({0, 0, 0}, {4, 1, 4});
    const mm_network_peer& driver = get_player();
    simulated_machine& owners_client = start_client(3);
    ASSERT_TRUE(run_until([&] { return owners_client.application.scene->local_player != nullptr; }));
    const mm_network_peer& owner = get_player();
    constexpr mm_vec3d in_front = {-2.5, 0, 1.5}, on_top = {-1, 0.3, 3};
    const struct
    {
        const char* what;
        mm_vec3d position;
        int ticks;
        bool is_owner_aboard, leaves_seat, is_logged, has_manned_car = false;
    } trials[] = {{"pushed", in_front, 500, false, false, true},
                  {"pushed by an empty truck", in_front, 500, false, true, true},
                  {"pushed with its owner", in_front, 500, true, false, false},
                  {"bumped", in_front, 150, false, false, false},
                  {"carried", on_top, 500, false, false, true},
                  {"carried with its owner", on_top, 500, true, false, false},
                  {"carried beside a manned car", on_top, 500, false, false, true, true}};
    mm_vec3d place = sea + mm_vec3d{0, 60, 0};
    add_wall(place + mm_vec3d{0, -2, 0}, {100, 1, 200});
    for (const auto& trial : trials)
    {
        SCOPED_TRACE(trial.what);
        place.z += 12;
        const captured_log log;
        first = add_vehicle_file(vehicle_design(truck).to_xml().c_str(), place);
        second = add_vehicle_file(vehicle_design(load).to_xml().c_str(), place + trial.position);
        scene.vehicles->find_record(first)->spawner_account = driver.steam_id;
        scene.vehicles->find_record(second)->spawner_account = trial.has_manned_car ? 77 : owner.steam_id;
        uint32_t car = 0;
        if (trial.has_manned_car)
        {
            car = add_vehicle_file(vehicle_design()
                                       .add("seat", helm)
                                       .add("dial", dial)
                                       .link(helm, dial, e_logic_node_type::number)
                                       .fill({-4, -1, -1}, {0, -1, 4})
                                       .to_xml()
                                       .c_str(),
                                   place + mm_vec3d{0, 0.6, 1.2});
            scene.vehicles->find_record(car)->spawner_account = owner.steam_id;
        }
        run(60);
        const auto sit_down =
            [&](simulated_machine& machine, const mm_network_peer& player, uint32_t id, const mm_vec3i& seat)
        {
            machine.ask<c_client_to_server_request_teleport>(place + mm_vec3d{-1, 1, -2});
            run(30);
            machine.ask<c_client_to_server_request_attach_character_to_seat>(player.character->id,
                                                                             c_component_address{id, 0, seat});
        };
        sit_down(*client, driver, first, helm);
        if (trial.is_owner_aboard)
            sit_down(owners_client, owner, second, bench);
        if (trial.has_manned_car)
            sit_down(owners_client, owner, car, helm);
        run(60);
        if (trial.leaves_seat)
            client->ask<c_client_to_server_request_detach_character_from_seat>(driver.character->id);
        run(10);

        const double start = place_of(*find_vehicle(scene, second)).x;
        scene.physics->set_activate(&get_body(first));
        for (int tick = 0; tick < trial.ticks; ++tick, run(1))
            scene.physics->set_linear_velocity(&get_body(first), {-3, 0, 0});
        run(60);
        EXPECT_LT(place_of(*find_vehicle(scene, second)).x, start - (trial.ticks == 500 ? 15 : 4));
        const std::string line = " took along vehicle " + std::to_string(second) + " of account ";
        EXPECT_EQ(log.text().find(line) != std::string::npos, trial.is_logged) << log.text();
        EXPECT_EQ(log.text().find(line), log.text().rfind(line)) << log.text();
        EXPECT_EQ(log.text().find("Vehicle " + std::to_string(car) + " of "), std::string::npos) << log.text();
        for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
            record->request_removal();
        run(30);
    }
}

TEST_F(coupled_vehicles_slow, server_names_who_moves_another_players_vehicle_by_radio)
{
    constexpr mm_vec3i battery = {1, 0, 0}, outputs = {0, 0, 1}, voice = {0, 0, 1}, dial = {0, 0, 3},
                       speaker = {0, 0, 5};
    constexpr uint64_t absent = 77;
    constexpr int32_t slot = 2;
    const vehicle_design radio = vehicle_design()
                                     .add("radio_small", {})
                                     .add("battery_small", battery)
                                     .link(battery, {}, e_logic_node_type::power);
    const vehicle_design steered =
        vehicle_design(radio).add("dial", dial).link(outputs, dial, e_logic_node_type::number);
    const vehicle_design listening =
        vehicle_design(radio).add("speaker", speaker).link(voice, speaker, e_logic_node_type::audio);
    const mm_network_peer& player = get_player();
    const std::string account = "account " + std::to_string(player.steam_id) + " (" + player.name.c_str() + ")";
    const mm_vec3d place = sea + mm_vec3d{0, 100, 0};
    const auto count_lines = [&](const vehicle_design& design, uint64_t owner, const std::string& sender)
    {
        const captured_log log;
        const uint32_t id = place_vehicle(placed_at(place), vehicle_design(design).to_xml());
        scene.vehicles->find_record(id)->spawner_account = owner;
        wait_for_vehicle(id);
        run(240); // it falls
        scene.vehicles->find_record(id)->request_removal();
        run(30);
        const std::string text = log.text();
        const std::string line =
            sender + " sent radio signals to moving vehicle " + std::to_string(id) + " of account 77.";
        const size_t first = text.find("sent radio signals");
        EXPECT_EQ(text.find(line) != std::string::npos, first != std::string::npos) << text;
        return (first != std::string::npos) + (text.rfind("sent radio signals") != first);
    };
    const auto expect_lines = [&](const std::string& sender)
    {
        EXPECT_EQ(count_lines(steered, absent, sender), 1) << sender;
        EXPECT_EQ(count_lines(steered, player.steam_id, sender), 0) << sender;
        EXPECT_EQ(count_lines(listening, absent, sender), 0) << sender;
    };

    first = add_vehicle_file(vehicle_design(radio).make_static().to_xml().c_str(), place + mm_vec3d{5, 0, 0});
    scene.vehicles->find_record(first)->spawner_account = player.steam_id;
    EXPECT_EQ(count_lines(steered, absent, "nobody"), 0);
    vehicle_rig::set_input(*find_vehicle(scene, first), {}, true); // transmits
    expect_lines("Vehicle " + std::to_string(first) + " of " + account);
    scene.vehicles->find_record(first)->request_removal();

    c_item_data remote = make_full_item(c_item_data::inventory_equipment_remote_control);
    remote.is_active = true;
    client->ask<c_client_to_server_request_sync_item_slot>(slot, remote);
    client->ask<c_client_to_server_request_set_active_inventory_slot>(slot);
    run(30);
    expect_lines("The player of " + account);

    // The log also names them for what the vehicle's guns and couplings do.
    c_character_input& input = client->application.simulation->player_input;
    input.buttons = uint64_t{1} << character_button_right;
    input.buttons_changed = true;
    first = add_vehicle_file(vehicle_design(radio).make_static().to_xml().c_str(), place);
    for (const uint64_t owner : {absent, player.steam_id})
    {
        scene.vehicles->find_record(first)->spawner_account = owner;
        run(60);
        EXPECT_EQ(find_attacker(scene, network, first).remote_pilot, owner == absent ? player.steam_id : 0);
    }
}

TEST_F(coupled_vehicles_slow, ship_that_was_moved_while_unloaded_lies_still_with_its_cable)
{
    vehicle_design design;
    design.shell({-10, -3, -12}, {10, 4, 8})
        .fill({0, 5, 8}, {0, 16, 8})
        .add("large_rotor", {0, 19, 0})
        .add("winch_a", {0, 16, 10}, R"(input_velocity="5")")
        .turn(turned::z_down)
        .next_body()
        .add("winch_b", {0, 14, 10})
        .turn(turned::z_down);
    const uint32_t id = add_vehicle_file(design.to_xml().c_str(), sea + mm_vec3d{0, -0.5, 0});
    const auto get_cable_length = [&] {
        return get_component<c_scene_vehicle_component_winch>(*find_vehicle(scene, id), {0, 16, 10}).cable_position;
    };
    vehicle_rig::set_input(*find_vehicle(scene, id), {-1, 16, 10}, true);
    run(60);
    vehicle_rig::set_input(*find_vehicle(scene, id), {-1, 16, 10}, false);
    run(300);
    const mm_vec3d target = place_of(*find_vehicle(scene, id)) + mm_vec3d{5000, 0, 0};
    const float length = get_cable_length();
    EXPECT_GT(length, 1);

    teleport_player(sea + mm_vec3d{20000, 0, 0});
    ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, id); }, 100000));
    test_addon addon(*scene.scripts);
    connect_addon(*this, addon);
    EXPECT_EQ(evaluate_on_server(*this, addon,
                                 "server.setVehiclePos(" + std::to_string(id) + ", matrix.translation(" +
                                     std::to_string(target.x) + ", " + std::to_string(target.y) + ", " +
                                     std::to_string(target.z) + "))"),
              "true");
    teleport_player(target);
    wait_for_vehicle(id);
    for (int i = 0; i < 300; ++i, run(1))
    {
        const mm_vec3& velocity = get_body(id).linear_velocity;
        ASSERT_LT(std::hypot(velocity.x, velocity.z), 1) << i; // it may heave in the swell
    }
    EXPECT_LT(vec3d_distance(place_of(*find_vehicle(scene, id)), target), 10);
    EXPECT_NEAR(get_cable_length(), length, 0.05);
    EXPECT_LT(vec3d_distance(place_of(*find_vehicle(scene, id)), place_of(*find_vehicle(scene, id), 1)), 8);
    EXPECT_LT(vec3d_distance(place_of(*find_vehicle(seen(), id), 1), place_of(*find_vehicle(scene, id), 1)), 1.5);
}

TEST_F(coupled_vehicles_slow, tender_far_from_its_ship_stays_with_its_crew_and_waits_for_them)
{
    const mm_vec3d destination = sea + mm_vec3d{3000, 0, 0};
    constexpr mm_vec3i battery = {24, 1, 4};
    first = add_vehicle_file(vehicle_design()
                                 .shell({0, 0, 0}, {8, 4, 8})
                                 .next_body()
                                 .add("battery_small", battery)
                                 .shell({20, 0, 0}, {28, 4, 8})
                                 .to_xml()
                                 .c_str(),
                             sea);
    const auto is_tender_here = [&](const c_scene& world)
    {
        const c_scene_vehicle* const vehicle = find_vehicle(world, first);
        return vehicle &&
               vec3d_distance(mat4d_get_translation(vehicle->bodies[1]->physics_object->transform), destination) < 100;
    };
    const c_pseudo_object& crate =
        wait_until_live(*objects.spawn_object(placed_at(sea + mm_vec3d{1, 2, 1}), e_dynamic_object_type{2}));
    scene.physics->set_transform(find_vehicle(scene, first)->bodies[1]->physics_object, placed_at(destination));
    run(5);
    teleport_player(destination);
    run(200);
    ASSERT_TRUE(is_tender_here(scene) && is_tender_here(seen()));
    EXPECT_TRUE(crate.live) << "the ship has lost its cargo";
    const auto get_battery = [&](const c_scene& world) -> c_scene_vehicle_component_electric&
    { return get_component<c_scene_vehicle_component_electric>(*find_vehicle(world, first), battery); };
    get_battery(scene).set_charge(0.25f);
    EXPECT_TRUE(run_until([&] { return std::abs(get_battery(seen()).get_charge() - 0.25f) < 0.01f; }, 1000))
        << get_battery(seen()).get_charge();

    teleport_player(sea - mm_vec3d{4000, 0, 0});
    ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, first); }, 10000));
    EXPECT_FALSE(crate.live);
    teleport_player(destination);
    EXPECT_TRUE(run_until([&] { return is_tender_here(scene) && is_tender_here(seen()) && crate.live; }, 10000));
}

TEST_F(coupled_vehicles_slow, hostile_settings_disturb_neither_the_server_nor_its_neighbors)
{
    constexpr const char* settings = R"(prev_rotation="nan" wheel_size="-8" max_force_scale="1e38")";
    const mm_vec3d floor = sea + mm_vec3d{0, 50, 0};
    add_wall(floor, {20, 1, 20});
    const c_pseudo_object& box =
        *scene.dynamics->spawn_object(placed_at(floor + mm_vec3d{3, 1.3, 0}), e_dynamic_object_type{38});
    run(120);
    const mm_vec3d place = box.get_position();
    mm_string text = vehicle_design()
                         .add("wheel_advanced_3_sus", {0, 1, 0}, settings)
                         .turn("9,9,9,9,9,9,9,9,9")
                         .add("wheel_advanced_3_sus", {3, 1, 0}, settings)
                         .turn(turned::as_wheel)
                         .add("wheel_medium", {-3, 1, 0}, settings)
                         .turn(turned::as_wheel)
                         .add("engine", {0, 3, 3}, settings)
                         .fill({-2, 0, -2}, {2, 0, 2})
                         .to_xml()
                         .c_str();
    const uint32_t id = add_vehicle_file(text, floor + mm_vec3d{0, 1.5, 0});
    run(300);
    EXPECT_LT(vec3d_distance(box.get_position(), place), 0.1);
    EXPECT_TRUE(std::isfinite(get_body(id).linear_velocity.x) && std::isfinite(place_of(*find_vehicle(scene, id)).x));
}
