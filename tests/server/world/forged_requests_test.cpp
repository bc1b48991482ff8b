// What a modified client without rights can do to another player's boat, with requests that no honest client sends.
#include <gmock/gmock.h>

#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"
#include "support/captured_log.h"
#include "support/sample_file.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/crew/button.h"

namespace
{
struct forged_requests_slow : world_session
{
    forged_requests_slow()
    {
        run(10);
        boat = add_vehicle(hollow_box(6, 4, 12), sea + mm_vec3d{20, 0, 0});
        attacker = &join(9);
        run(300);
    }

    // Reports a position, as the attacker's client would.
    void go_to(const mm_vec3d& position)
    {
        send_record<c_client_to_server_request_teleport>(attacker->requests(), position);
        run(5);
        send_record<c_client_to_server_request_set_authoritative_transform>(attacker->requests(), position, position,
                                                                            0u, 0u);
        run(15);
    }

    template <class request, class... field> void forge(const field&... fields)
    {
        send_record<request>(attacker->requests(), fields...);
        run(2);
    }

    void give(int32_t slot, c_item_data::e_item item)
    {
        forge<c_client_to_server_request_sync_item_slot>(slot, c_item_data{.item = item, .uses = 1});
    }

    // Flies the attacker from there for 4 s, and calls `act` with each position that it reports.
    void fly(const mm_vec3d& from, const mm_vec3d& velocity, const std::function<void(const mm_vec3d&)>& act)
    {
        constexpr int report_period = 5; // ticks
        constexpr double acceleration = 30;
        const double speed = vec3d_length(velocity), ramp = speed / acceleration;
        for (int i = 0; i < 50; ++i)
        {
            const double time = i * report_period / static_cast<double>(ticks_per_second);
            const double way = time < ramp ? acceleration / 2 * time * time : speed * (time - ramp / 2);
            const mm_vec3d place = from + velocity * (way / speed);
            send_record<c_client_to_server_request_set_authoritative_transform>(attacker->requests(), place, place, 0u,
                                                                                0u);
            act(place);
            run(report_period);
        }
    }

    uint32_t boat = 0;
    bare_client* attacker = nullptr;
};
} // namespace

TEST_F(forged_requests_slow, leave_other_players_boats_alone)
{
    const c_pseudo_object* const thief = network.find_peer(attacker->get_id())->character;
    ASSERT_TRUE(thief);
    const mm_vec3d side = sea + mm_vec3d{16, 1, 1};
    const c_pseudo_object* const honest = get_player().character;
    const mm_vec3 fast = {1e30f, 0, 0};
    const mm_mat4d place = placed_at(side);
    const struct
    {
        const char* name;
        std::function<void()> act;
    } attacks[] = {
        {"dropped item",
         [&]
         {
             give(1, c_item_data::inventory_equipment_strobe_light);
             run(5);
             forge<c_client_to_server_request_discard_inventory_item>(1, c_item_data(), thief->id, c_wire_matrix(place),
                                                                      fast);
         }},
        {"dropped diving suit",
         [&]
         {
             give(9, c_item_data::inventory_outfit_diving);
             run(5);
             forge<c_client_to_server_request_discard_inventory_item>(9, c_item_data(), thief->id, c_wire_matrix(place),
                                                                      fast);
         }},
        {"flare",
         [&]
         {
             give(1, c_item_data::inventory_equipment_flaregun);
             forge<c_client_to_server_request_launch_flare>(side, fast, 0.0f, 0, true, false, false, false, false,
                                                            false);
         }},
        {"lying flare",
         [&]
         {
             give(1, c_item_data::inventory_equipment_flare);
             forge<c_client_to_server_request_launch_flare>(side, fast, 0.0f, 0, false, false, false, false, false,
                                                            false);
         }},
        {"glow stick",
         [&]
         {
             give(1, c_item_data::inventory_equipment_glowstick);
             forge<c_client_to_server_request_launch_glowstick>(side, fast, 0);
         }},
        {"grenade without weapons",
         [&]
         {
             get_content_pack_flags().weapons_content_enabled = false;
             forge<c_client_to_server_request_spawn_grenade>(side, fast);
             get_content_pack_flags().weapons_content_enabled = true;
         }},
        {"carrying a living player",
         [&]
         {
             forge<c_client_to_server_request_attach_character_to_character>(thief->id, honest->id);
             forge<c_client_to_server_request_detach_character_from_seat>(honest->id);
         }},
        {"workbench",
         [&]
         {
             forge<c_client_to_server_request_teleport_vehicle>(boat, true);
             forge<c_client_to_server_request_edit_vehicle>(boat);
             forge<c_client_to_server_request_clear_all_vehicles>();
         }},
    };
    for (const auto& attack : attacks)
    {
        go_to(side - mm_vec3d{3, 0, 0});
        const mm_vec3d before = get_body(boat).transform.columns[3].xyz;
        float fastest = 0;
        attack.act();
        for (int i = 0; i < 60; ++i)
        {
            run(1);
            ASSERT_TRUE(find_vehicle(scene, boat)) << attack.name;
            fastest = std::max(fastest, vec3_length(get_body(boat).linear_velocity));
        }
        EXPECT_LT(fastest, 3) << attack.name; // the waves move it, too
        EXPECT_LT(vec3d_distance(before, get_body(boat).transform.columns[3].xyz), 3) << attack.name;
        EXPECT_EQ(honest->pseudo_health, 100) << attack.name;
    }
}

TEST_F(forged_requests_slow, press_buttons_only_where_others_see_the_player)
{
    const mm_vec3i voxel = {1, 4, 5};
    boat =
        add_vehicle(hollow_box(6, 4, 12) + part_at("button_push", voxel.x, voxel.y, voxel.z), sea + mm_vec3d{20, 0, 0});
    const c_component_address button = {boat, 0, voxel};
    const mm_vec3d home = sea + mm_vec3d{900, 1, 0}, side = sea + mm_vec3d{16, 1, 1};
    const auto report = [&](const mm_vec3d& place) {
        send_record<c_client_to_server_request_set_authoritative_transform>(attacker->requests(), place, place, 0u, 0u);
    };
    const auto press = [&](bool is_on)
    { forge<c_client_to_server_request_use_vehicle_button>(button, is_on, mm_vec3(), !is_on, mm_string()); };
    const auto is_pressed = [&] { return scene.local_vehicles->find_component(button)->as_button()->is_pressed; };
    go_to(home);
    run(60);
    for (const int stay : {0, 1, 5, 10, -1, -5, -10}) // ticks; negative after a teleport
    {
        SCOPED_TRACE(stay);
        if (stay < 0)
            send_record<c_client_to_server_request_teleport>(attacker->requests(), side);
        else
            report(side);
        run(std::abs(stay));
        send_record<c_client_to_server_request_use_vehicle_button>(attacker->requests(), button, true, mm_vec3(), false,
                                                                   mm_string());
        for (int i = 0; i < 30; ++i) // the server's character still passes through the boat
        {
            report(home);
            press(true);
            ASSERT_FALSE(is_pressed());
        }
    }
    go_to(side);
    press(true);
    EXPECT_TRUE(is_pressed());
    client->ask<c_client_to_server_request_use_vehicle_button>(button, false, mm_vec3(), false, mm_string());
    run(5);
    EXPECT_TRUE(is_pressed()) << "somebody else released it";
    go_to(home);
    EXPECT_FALSE(is_pressed()) << "the player is out of reach";
    go_to(side);
    press(true);
    press(false);
    EXPECT_FALSE(is_pressed());
}

TEST_F(forged_requests_slow, log_who_uses_another_players_vehicle)
{
    const mm_vec3i helm = {0, 3, 0}, spare_seat = {4, 3, 0}, button = {8, 3, 0}, keypad = {12, 3, 0}, door = {16, 3, 0},
                   hook = {20, 3, 0}, locker = {24, 3, 0}, hopper = {28, 3, 0}, gun = {32, 3, 0}, hose = {36, 3, 0},
                   handle = {40, 3, 0}, light = {44, 3, 0};
    boat = add_vehicle_file(vehicle_design()
                                .fill({0, 0, 0}, {44, 0, 0})
                                .add("seat", helm)
                                .add("seat", spare_seat)
                                .add("button_push", button)
                                .add("button_keypad_small", keypad)
                                .add("door_manual_small", door)
                                .add("rope_hook", hook)
                                .add("inventory_small", locker)
                                .add("coal_hopper", hopper)
                                .add("weapon_drum", gun)
                                .add("connector_water", hose)
                                .add("handle", handle)
                                .add("light_small", light)
                                .link(helm, light, e_logic_node_type::on_off)
                                .make_static()
                                .to_xml()
                                .c_str(),
                            sea + mm_vec3d{20, 3, 0});
    scene.vehicles->find_record(boat)->spawner_account = 77;
    scene.vehicles->find_record(boat)->source_path = "Ferry";
    go_to(sea + mm_vec3d{16, 4, 3});
    const uint32_t thief = network.find_peer(attacker->get_id())->character->id;
    const auto at = [&](const mm_vec3i& voxel) { return c_component_address{boat, 0, voxel}; };
    const auto add_rod = [&](double z)
    {
        c_pseudo_object& rod =
            objects.add_object(placed_at(sea + mm_vec3d{16, 30, z}), e_dynamic_object_type::drill_rod);
        scene.add_live_object(network, rod);
        return rod.id;
    };
    const uint32_t rod = add_rod(0), other_rod = add_rod(10);
    objects.find_object(rod)->drill_rod->vehicle_constraints.push_back({{}, boat, 0});
    const auto sit = [&](const mm_vec3i& seat)
    { forge<c_client_to_server_request_attach_character_to_seat>(thief, at(seat)); };
    const auto hold = [&](const mm_vec3i& part)
    { forge<c_client_to_server_request_attach_to_handle>(at(part), true, true, true); };
    const struct
    {
        const char* line; // empty for what passengers do
        std::function<void()> act;
    } uses[] = {
        {"welded a drill rod",
         [&] {
             forge<c_client_to_server_request_weld_drill_rods>(c_wire_transform(), rod, other_rod, uint8_t{1},
                                                               uint8_t{1});
         }},
        {"cut a drill rod",
         [&] { forge<c_client_to_server_request_unweld_drill_rods>(rod, false, uint8_t{1}, uint8_t{1}); }},
        {"", [&] { sit(spare_seat); }},
        {"took the controls", [&] { sit(helm); }},
        {"pressed a button", [&]
         { forge<c_client_to_server_request_use_vehicle_button>(at(button), true, mm_vec3(), false, mm_string()); }},
        {"used a keypad",
         [&] { forge<c_client_to_server_request_set_vehicle_button_float_input>(at(keypad), 1.0f, 0); }},
        {"used a door", [&] { forge<c_client_to_server_request_set_manual_door>(at(door), true, false); }},
        {"used a rope hook",
         [&] { forge<c_client_to_server_request_use_rope_hook>(at(hook), 2, c_item_data(), true); }},
        {"used an inventory",
         [&] { forge<c_client_to_server_request_use_vehicle_inventory>(2, at(locker), c_item_data()); }},
        {"took from a hopper",
         [&] { forge<c_client_to_server_request_load_coal>(at(hopper), 2, c_item_data(), true); }},
        {"unloaded a weapon",
         [&] { forge<c_client_to_server_request_reload_ammo_belt>(at(gun), 3, c_item_data(), true); }},
        {"", [&] { hold(handle); }},
        {"held a connector", [&] { hold(hose); }},
        {"put a bomb on a part",
         [&]
         {
             forge<c_client_to_server_request_place_bomb>(c_component_address{boat, /*body id*/ 1, button}, false, -1,
                                                          c_wire_matrix(placed_at({})));
         }},
    };
    for (const auto& use : uses)
    {
        const captured_log log;
        use.act();
        use.act();
        const std::string line =
            std::string(use.line) + " of vehicle " + std::to_string(boat) + " of account 77 (\"Ferry\").";
        const size_t first = log.text().find(line);
        EXPECT_EQ(first != std::string::npos, *use.line != 0) << use.line << log.text();
        EXPECT_EQ(first, log.text().rfind(line)) << "once in ten minutes";
    }

    c_vehicle_record& station = *scene.vehicles->find_record(boat);
    station.spawner_account = 0;
    station.source_path = "";
    station.custom_tooltip = "Buy Diesel: $0.26/litre\nConnect a pipe";
    const captured_log log;
    forge<c_client_to_server_request_use_rope_hook>(at(hook), 2, c_item_data(), true);
    EXPECT_THAT(log.text(), testing::ContainsRegex("used a rope hook of vehicle " + std::to_string(boat) +
                                                   R"( "Buy Diesel: .0.26/litre" at x [-0-9]+ m, z [-0-9]+ m\.)"));
}

// The client says where its player is, and how fast that player's things leave the hand.
TEST_F(forged_requests_slow, throw_nothing_that_hurls_a_boat)
{
    const c_pseudo_object* const thief = network.find_peer(attacker->get_id())->character;
    ASSERT_TRUE(thief);
    constexpr float fast = 200;
    mm_vec3d hull;
    const auto drop = [&](const mm_vec3d& from, const mm_vec3& velocity)
    {
        send_record<c_client_to_server_request_sync_item_slot>(
            attacker->requests(), 1, c_item_data{.item = c_item_data::inventory_equipment_fire_extinguisher});
        send_record<c_client_to_server_request_discard_inventory_item>(
            attacker->requests(), 1, c_item_data(), thief->id, c_wire_matrix(placed_at(from)), velocity);
    };
    const std::function<void()> attacks[] = {
        [&]
        {
            go_to(hull - mm_vec3d{0, 5, 0});
            for (int i = 0; i < 20; ++i, run(6))
                drop(hull - mm_vec3d{0, 5, 0}, {0, fast, 0});
        },
        [&]
        {
            go_to(hull - mm_vec3d{0, 3, 0});
            give(2, c_item_data::inventory_equipment_flaregun);
            for (int i = 0; i < 30; ++i)
                send_record<c_client_to_server_request_launch_flare>(
                    attacker->requests(), hull + mm_vec3d{i % 5 * 0.5 - 1, -3, i / 5 * 0.5 - 2}, mm_vec3{0, fast, 0},
                    1.0f, 0, true, false, false, false, false, false);
        },
        [&]
        {
            go_to(hull - mm_vec3d{100, 0, 0});
            bool has_dropped = false;
            fly(hull - mm_vec3d{100, 0, 0}, {60, 0, 0},
                [&](const mm_vec3d& place)
                {
                    if (place.x < hull.x - 10 || std::exchange(has_dropped, true))
                        return;
                    for (int i = 0; i < 40; ++i)
                        drop(hull + mm_vec3d{-5, 0.2, i * 0.4 - 8}, {60, 0, 0});
                });
        },
        [&]
        {
            const mm_vec3d from = hull - mm_vec3d{90, -0.5, 0};
            go_to(from);
            c_pseudo_object& chest =
                objects.add_object(placed_at(from + mm_vec3d{0, 0, 1.5}), e_dynamic_object_type::loot);
            scene.add_live_object(network, chest);
            run(2);
            forge<c_client_to_server_request_pickup_movable_object>(thief->id, chest.id, true, mm_vec3());
            fly(from, {60, 0, 0}, [](const mm_vec3d&) {});
        },
    };
    for (size_t i = 0; i < std::size(attacks); ++i)
    {
        SCOPED_TRACE(i);
        scene.vehicles->find_record(boat)->remove_requested = true;
        run(70);
        boat = add_vehicle_file(read_sample("fishing_boat").c_str(), sea + mm_vec3d{30, 1.5, 0});
        run(200);
        hull = get_body(boat).transform.columns[3].xyz;
        float fastest = 0;
        after_server_step = [&] { fastest = std::max(fastest, vec3_length(get_body(boat).linear_velocity)); };
        attacks[i]();
        run(60);
        after_server_step = nullptr;
        EXPECT_LT(fastest, 8);
        const auto is_upright = [&] { return get_body(boat).transform.columns[1].xyz.y > 0.8; };
        run(240);
        for (int ticks = 0; ticks < 1000 && !is_upright(); ++ticks) // it may rock, but rights itself
            run(1);
        EXPECT_TRUE(is_upright());
    }
}

// The client may claim to be inside the closed hull.
TEST_F(forged_requests_slow, neither_sink_a_boat_with_equipment_nor_push_it_away)
{
    constexpr int items = 60;
    const c_pseudo_object* const thief = network.find_peer(attacker->get_id())->character;
    ASSERT_TRUE(thief);
    boat = add_vehicle_file(read_sample("speedboat").c_str(), sea + mm_vec3d{30, 1.5, 0});
    run(200);
    const auto get_hull = [&] { return get_body(boat).transform.columns[3].xyz; };
    const mm_vec3d start = get_hull();
    const auto report = [&](const mm_vec3d& place) {
        send_record<c_client_to_server_request_set_authoritative_transform>(attacker->requests(), place, place, 0u, 0u);
    };
    const captured_log log;
    for (const double distance : {70.0, 0.0})
    {
        go_to(start + mm_vec3d{distance, 0.2, 0});
        for (int i = 0; i < items; ++i)
        {
            const mm_vec3d place = get_hull() + mm_vec3d{i % 7 * 0.1 - 0.3, 0.3, i % 11 * 0.2 - 1};
            report(get_hull() + mm_vec3d{distance, 0.2, 0});
            give(1, c_item_data::inventory_equipment_fire_extinguisher);
            forge<c_client_to_server_request_discard_inventory_item>(1, c_item_data(), thief->id,
                                                                     c_wire_matrix(placed_at(place)), mm_vec3());
        }
        run(120);
        EXPECT_GT(get_hull().y, start.y - 0.7) << distance;
        EXPECT_EQ(log.text().find("has weighed down vehicle") != std::string::npos, distance == 0) << log.text();
    }

    const mm_vec3d before = get_hull();
    for (int i = 0; i < 200; ++i, run(3))
        report(get_hull() + mm_vec3d{(i % 16 - 8) * 0.8, 0.2, 0});
    EXPECT_LT(vec3d_distance(get_hull(), before), 5);
}

TEST_F(forged_requests_slow, lift_no_boat_by_a_handle_while_flying)
{
    const mm_vec3i handle = {2, 4, 5};
    boat =
        add_vehicle(hollow_box(6, 4, 12) + part_at("handle", handle.x, handle.y, handle.z), sea + mm_vec3d{30, 0, 0});
    run(200);
    const mm_vec3d hull = get_body(boat).transform.columns[3].xyz, above = hull + mm_vec3d{0, 2, -0.5};
    go_to(above);
    for (const bool is_right_hand : {false, true})
        forge<c_client_to_server_request_attach_to_handle>(c_component_address{boat, 0, handle}, true, false,
                                                           is_right_hand);
    fly(above, {0, 1, 0}, [](const mm_vec3d&) {});
    EXPECT_LT(get_body(boat).transform.columns[3].xyz.y, hull.y + 1);
}

// Whatever numbers they contain, requests neither hurl a boat away nor leave a value in it that isn't finite.
TEST_F(forged_requests_slow, with_extreme_numbers_leave_a_boat_where_it_is)
{
    const mm_vec3i seat = {1, 4, 2}, keypad = {3, 4, 2}, button = {1, 4, 5}, hook = {3, 4, 5};
    const mm_vec3d side = sea + mm_vec3d{16, 1, 1};
    const c_pseudo_object* const thief = network.find_peer(attacker->get_id())->character;
    ASSERT_TRUE(thief);
    for (const float extreme : {1e30f, -1e30f, FLT_MAX, INFINITY, NAN, -0.0f, 1e6f})
    {
        SCOPED_TRACE(extreme);
        boat = add_vehicle(hollow_box(6, 4, 12) + part_at("seat", seat.x, seat.y, seat.z) +
                               part_at("button_keypad_small", keypad.x, keypad.y, keypad.z) +
                               part_at("button_push", button.x, button.y, button.z) +
                               part_at("rope_hook", hook.x, hook.y, hook.z),
                           sea + mm_vec3d{20, 0, 0});
        const auto at = [&](const mm_vec3i& voxel) { return c_component_address{boat, 0, voxel}; };
        const mm_vec3 vector = {extreme, extreme, extreme};
        const mm_vec3d far_away = vec3d_init_from_vec3(vector);
        const mm_mat4d extreme_place = [&]
        {
            mm_mat4d matrix = placed_at(far_away);
            matrix.columns[0].xyz = matrix.columns[2].xyz = far_away;
            return matrix;
        }();
        const std::function<void()> attacks[] = {
            [&] { forge<c_client_to_server_request_spawn_grenade>(side, vector); },
            [&] { forge<c_client_to_server_request_spawn_grenade>(far_away, vector); },
            [&]
            {
                give(1, c_item_data::inventory_equipment_flaregun);
                forge<c_client_to_server_request_launch_flare>(far_away, vector, extreme, 0, true, true, true, true,
                                                               true, true);
            },
            [&]
            {
                for (int32_t kind = 0; kind < 12; ++kind)
                    forge<c_client_to_server_request_spawn_projectile>(kind, 0, mm_vec3d{2, 0, 0}, vector, vector,
                                                                       uint16_t(0));
            },
            [&] { forge<c_client_to_server_request_spawn_projectile>(1, 0, far_away, vector, vector, uint16_t(0)); },
            [&]
            {
                give(1, c_item_data::inventory_equipment_strobe_light);
                forge<c_client_to_server_request_discard_inventory_item>(1, c_item_data(), thief->id,
                                                                         c_wire_matrix(extreme_place), vector);
            },
            [&]
            {
                forge<c_client_to_server_request_place_bomb>(at(button), false, -1, c_wire_matrix(extreme_place));
                forge<c_client_to_server_request_place_bomb>(c_component_address{UINT32_MAX, -1, {}}, false,
                                                             static_cast<int32_t>(thief->id),
                                                             c_wire_matrix(extreme_place));
            },
            [&] { forge<c_client_to_server_request_set_vehicle_button_float_input>(at(keypad), extreme, 0); },
            [&] { forge<c_client_to_server_request_use_vehicle_button>(at(button), true, vector, false, mm_string()); },
            [&]
            {
                forge<c_client_to_server_request_attach_character_to_seat>(thief->id, at(seat));
                for (uint32_t axis = 0; axis < 5; ++axis)
                    forge<c_client_to_server_request_set_input_axis>(axis, extreme);
                forge<c_client_to_server_request_detach_character_from_seat>(thief->id);
            },
            [&]
            {
                forge<c_client_to_server_request_use_rope_hook>(
                    at(hook), 1, c_item_data{.item = c_item_data::inventory_equipment_rope, .oxygen = extreme}, true);
                go_to(side + mm_vec3d{1000, 0, 0});
                go_to(far_away);
            },
            [&] { forge<c_client_to_server_request_repair_vehicle>(at(button), far_away, 0); },
            [&] { forge<c_client_to_server_request_detach_from_ladder>(thief->id, vector); },
        };
        for (size_t i = 0; i < std::size(attacks); ++i)
        {
            SCOPED_TRACE(i);
            go_to(side - mm_vec3d{3, 0, 0});
            attacks[i]();
            run(60);
            ASSERT_TRUE(find_vehicle(scene, boat));
            ASSERT_LT(vec3_length(get_body(boat).linear_velocity), 30);
            ASSERT_LT(vec3d_distance(sea + mm_vec3d{20, 0, 0}, get_body(boat).transform.columns[3].xyz), 100);
        }
        for (c_scene_vehicle_component_dynamic_base* const component :
             find_vehicle(scene, boat)->bodies[0]->dynamic_components)
        {
            const c_scene_vehicle_component_button* const pad = component->as_button();
            EXPECT_TRUE(!pad || std::isfinite(pad->values[0]));
        }
        scene.vehicles->find_record(boat)->remove_requested = true;
        run(70);
    }
}
