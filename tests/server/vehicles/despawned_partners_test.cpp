// Scripts despawn vehicles and objects that others hold, stand on or use. The address sanitizer finds any pointer that
// outlives what it points to, on the server and on a client.
#include "characters/character.h"
#include "network/events/character_events.h"
#include "network/requests/interaction_requests.h"
#include "server/addons/script_session.h"
#include "server/world/world_session.h"
#include "support/captured_log.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/ground/wheel.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "vehicle/propulsion/propulsion_rig.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/ropes/ropes.h"

namespace
{
constexpr const char* attracting = "<logic_slots><slot/><slot value='true'/></logic_slots>"; // docking doors
constexpr const char* switched_on = "<logic_slots><slot value='true'/></logic_slots>";       // sets the first input

class despawned_partners_slow : public world_session
{
protected:
    static constexpr uint32_t count = 100;
    static constexpr e_dynamic_object_type box{38}; // 0.45 m high, 20 kg

    despawned_partners_slow()
    {
        server.settings.mode.infinite_fuel = server.settings.mode.infinite_batteries = true;
        connect_addon(*this, addon);
    }

    void run_script(const std::string& call) { EXPECT_EQ(evaluate_on_server(*this, addon, call), "true") << call; }
    void despawn_vehicle(uint32_t id) { run_script("server.despawnVehicle(" + std::to_string(id) + ", true)"); }

    // The sites of one case are on a grid above the player.
    mm_vec3d get_site(uint32_t index) const { return sea + mm_vec3d{index % 10 * 8.0 - 36, 60, index / 10 * 8.0 - 36}; }

    // These return the vehicles' ids once they are in both worlds.
    std::vector<uint32_t> spawn_at_sites(const vehicle_design& design, const mm_vec3d& offset = {})
    {
        std::vector<mm_vec3d> places;
        for (uint32_t i = 0; i < count; ++i)
            places.push_back(get_site(i) + offset);
        return spawn_at(design, places);
    }
    std::vector<uint32_t> spawn_at(const vehicle_design& design, const std::vector<mm_vec3d>& places)
    {
        std::vector<uint32_t> ids;
        for (const mm_vec3d& place : places)
            ids.push_back(place_vehicle(placed_at(place), design.to_xml()));
        for (const uint32_t id : ids)
            wait_for_vehicle(id);
        return ids;
    }

    test_addon addon{*scene.scripts};
};

struct coupling
{
    const char* name;
    vehicle_design fixed, free;
    mm_vec3d offset;
};

std::vector<coupling> make_couplings()
{
    return {{"docking doors",
             vehicle_design().add("door_dock_small", {}, "", attracting),
             vehicle_design().add("door_dock_small", {}, "", attracting).turn(turned::back),
             {0, 0, 0.27}},
            {"rail and gripper",
             vehicle_design().fill({0, 0, -1}, {0, 0, 5}, "connector_slider_track"),
             vehicle_design().add("connector_slider_gripper", {}).turn(turned::upside_down),
             {0, 0.3, 0.5}},
            {"hardpoint and ordinance",
             vehicle_design().add("connector_hardpoint_a", {}).turn(turned::y_to_x),
             vehicle_design().add("connector_hardpoint_b", {}).turn(turned::y_to_minus_x),
             {0.26, 0, 0}}};
}

} // namespace

TEST_F(despawned_partners_slow, either_side_of_a_coupling_can_go)
{
    for (const coupling& row : make_couplings())
    {
        const std::vector<uint32_t> fixed = spawn_at_sites(vehicle_design(row.fixed).make_static());
        const std::vector<uint32_t> free = spawn_at_sites(row.free, row.offset);
        run(10);
        // A rail has no partner, only its gripper.
        const auto is_joined = [&](const c_scene& world, uint32_t id)
        {
            return get_component<c_scene_vehicle_component_dynamic_base>(*find_vehicle(world, id), {}).get_partner() !=
                   nullptr;
        };
        for (uint32_t i = 0; i < count; ++i)
        {
            ASSERT_TRUE(is_joined(scene, free[i]) && is_joined(seen(), free[i])) << row.name << i;
            despawn_vehicle(i % 2 ? fixed[i] : free[i]);
            run(i % 3);
        }
        run(10);
        for (uint32_t i = 0; i < count; ++i)
            for (const c_scene* const world : {&scene, &seen()})
            {
                EXPECT_FALSE(find_vehicle(*world, i % 2 ? fixed[i] : free[i]));
                const uint32_t left = i % 2 ? free[i] : fixed[i];
                ASSERT_TRUE(find_vehicle(*world, left));
                EXPECT_FALSE(is_joined(*world, left)) << row.name << i;
            }
        for (uint32_t i = 0; i < count; ++i)
            despawn_vehicle(i % 2 ? free[i] : fixed[i]);
        run(5);
    }
}

TEST_F(despawned_partners_slow, a_script_can_move_either_side_of_a_coupling)
{
    constexpr float max_speed = 100; // meters per second
    constexpr uint32_t pair_count = 12;
    const captured_log log;
    std::vector<coupling> couplings = make_couplings();
    couplings.push_back({"magnet and vehicle",
                         vehicle_design().add("magall", {}, "", switched_on).turn(turned::upside_down),
                         vehicle_design().add("01_block", {}),
                         {0, -0.26, 0}});
    for (const coupling& row : couplings)
    {
        SCOPED_TRACE(row.name);
        std::vector<mm_vec3d> sites, places;
        for (uint32_t i = 0; i < pair_count; ++i)
        {
            sites.push_back(get_site(i));
            places.push_back(get_site(i) + row.offset);
        }
        const std::vector<uint32_t> fixed = spawn_at(vehicle_design(row.fixed).make_static(), sites);
        const std::vector<uint32_t> free = spawn_at(row.free, places);
        run(60);
        for (uint32_t i = 0; i < pair_count; ++i)
        {
            ASSERT_NEAR(place_of(*find_vehicle(scene, free[i])).y, sites[i].y, 0.6) << i << " isn't held";
            const std::string id = std::to_string(i % 2 ? fixed[i] : free[i]);
            const mm_vec3d place = sites[i] + mm_vec3d{i % 4 < 2 ? 3.0 : 300.0, 0, 4};
            run_script("server.setVehiclePos(" + id + ", matrix.translation(" + std::to_string(place.x) + ", " +
                       std::to_string(place.y) + ", " + std::to_string(place.z) + "))");
        }
        float highest = 0;
        for (int tick = 0; tick < 90; ++tick)
        {
            run(1);
            for (const c_scene* const world : {&scene, &seen()})
                for (const auto& entry : world->local_vehicles->entries)
                {
                    if (entry->is_ready())
                        highest =
                            std::max(highest, vec3_length(entry->vehicle->bodies[0]->physics_object->linear_velocity));
                }
        }
        EXPECT_LT(highest, max_speed);
        for (uint32_t i = 0; i < pair_count; ++i)
        {
            const auto has_fallen = [&](uint32_t id)
            { return find_vehicle(scene, id) && place_of(*find_vehicle(scene, id)).y < sites[i].y - 3; };
            EXPECT_TRUE(run_until([&] { return has_fallen(free[i]); }, 200)) << i << " is still held";
            despawn_vehicle(free[i]);
            despawn_vehicle(fixed[i]);
        }
    }
    EXPECT_EQ(log.text().find("is released"), std::string::npos) << "nothing was left to the last resort";
}

TEST_F(despawned_partners_slow, a_script_can_seat_somebody_far_away)
{
    constexpr float max_speed = 100; // meters per second
    const vehicle_design raft =
        vehicle_design().fill({0, 0, 0}, {8, 0, 4}).add("rope_hook", {0, 1, 0}).add("seat_bed", {4, 1, 0});
    const std::vector<uint32_t> ships =
        spawn_at(raft, {sea + mm_vec3d{10, 0, 0}, sea + mm_vec3d{10, 0, 500}, sea + mm_vec3d{10, 0, -500}});
    c_pseudo_object& person =
        scene.dynamics->spawn_character(placed_at(sea + mm_vec3d{11, 2, 1}), e_char_type::npc, 0, 0, {});
    c_pseudo_object& dog = *scene.dynamics->spawn_creature(1, placed_at(sea + mm_vec3d{10, 2, 1}), 18);
    ASSERT_TRUE(run_until([&] { return person.live && dog.live; }, 100));
    for (c_pseudo_object* const sitter : {&person, &dog})
    {
        c_pseudo_object& bomb = *scene.dynamics->spawn_object(sitter->transform, e_dynamic_object_type::bomb);
        bomb.bomb_unique_id = sitter->id;
        ASSERT_TRUE(run_until([&] { return bomb.live && bomb.live->movable->is_attached(); }, 100));
        if (sitter == &person)
        {
            auto& hook = get_component<c_scene_vehicle_component_rope_hook>(*find_vehicle(scene, ships[0]), {0, 1, 0});
            ASSERT_TRUE(scene.ropes->create_held_rope(*scene.physics, hook,
                                                      {.character_id = person.id, .body = person.live->get_body()},
                                                      e_rope_type::rope, 0));
        }
        const double gap = vec3d_distance(bomb.get_position(), sitter->get_position());
        const uint32_t ship = ships[sitter == &person ? 1 : 2];
        EXPECT_EQ(evaluate_on_server(*this, addon,
                                     "server.setSeated(" + std::to_string(sitter->id) + ", " + std::to_string(ship) +
                                         ", 4, 1, 0)"),
                  "");
        float highest = 0;
        for (int tick = 0; tick < 60; ++tick)
        {
            run(1);
            for (const mm_physics_scene_object* const body :
                 {person.live->get_body(), dog.live->get_body(), bomb.live->get_body(), &get_body(ships[0])})
                highest = std::max(highest, vec3_length(body->linear_velocity));
        }
        EXPECT_LT(highest, max_speed);
        EXPECT_LT(vec3d_distance(sitter->get_position(), place_of(*find_vehicle(scene, ship))), 5);
        EXPECT_NEAR(vec3d_distance(bomb.get_position(), sitter->get_position()), gap, 0.5);
    }
}

TEST_F(despawned_partners_slow, either_end_of_a_rope_can_go)
{
    const vehicle_design post = vehicle_design().add("rope_hook_composite", {}).make_static();
    const std::vector<uint32_t> first = spawn_at_sites(post), second = spawn_at_sites(post, {0, 0, 4});
    for (uint32_t i = 0; i < count; ++i)
        for (const c_scene* const world : {&scene, &seen()})
            world->ropes->add_pending_rope(first[i], {}, second[i], {}, e_rope_type::cable, 5);
    ASSERT_TRUE(
        run_until([&] { return scene.ropes->active.size() == count && seen().ropes->active.size() == count; }, 100));
    for (uint32_t i = 0; i < count; ++i)
    {
        despawn_vehicle(i % 2 ? first[i] : second[i]);
        run(i % 3);
    }
    EXPECT_TRUE(run_until([&] { return scene.ropes->active.empty() && seen().ropes->active.empty(); }, 100));
    for (uint32_t i = 0; i < count; ++i)
        EXPECT_FALSE(
            get_component<c_scene_vehicle_component_rope_hook>(*find_vehicle(scene, i % 2 ? second[i] : first[i]), {})
                .partner);
}

TEST_F(despawned_partners_slow, a_crate_can_go_from_its_magnet)
{
    const std::vector<uint32_t> magnets =
        spawn_at_sites(vehicle_design().add("magall", {}, "", switched_on).turn(turned::upside_down).make_static());
    const auto is_holding = [&](uint32_t i)
    {
        return get_component<c_scene_vehicle_component_magall>(*find_vehicle(scene, magnets[i]), {}).held_object !=
               nullptr;
    };
    std::vector<uint32_t> crates;
    for (uint32_t i = 0; i < count; ++i)
        crates.push_back(scene.dynamics->spawn_object(placed_at(get_site(i) - mm_vec3d{0, 0.375, 0}), box)->id);
    ASSERT_TRUE(run_until([&] { return is_holding(count - 1); }, 200));
    for (uint32_t i = 0; i < count; ++i)
    {
        ASSERT_TRUE(is_holding(i)) << i;
        run_script("server.despawnObject(" + std::to_string(crates[i]) + ", true)");
        run(i % 3);
    }
    run(5);
    for (uint32_t i = 0; i < count; ++i)
        EXPECT_FALSE(is_holding(i)) << i;
}

static vehicle_design make_car()
{
    vehicle_design car;
    for (const int32_t x : {-2, 2})
        car.add("wheel_medium", {x, 0, -2})
            .turn(turned::as_wheel)
            .mirror(x > 0 ? 2 : 0)
            .add("wheel_advanced_3_sus", {x, 0, 2})
            .turn(turned::as_wheel)
            .mirror(x > 0 ? 2 : 0);
    return car.add("friction_block", {0, -1, 0}).turn(turned::upside_down).fill({-1, 0, -3}, {1, 0, 3});
}

TEST_F(despawned_partners_slow, a_deck_can_go_from_under_a_car)
{
    const std::vector<uint32_t> decks =
        spawn_at_sites(vehicle_design().fill({-4, 0, -4}, {4, 0, 4}).make_static(), {0, -0.55, 0});
    const std::vector<uint32_t> cars = spawn_at_sites(make_car());
    for (uint32_t i = 0; i < count; ++i)
    {
        scene.physics->set_linear_velocity(&get_body(cars[i]), {0, 0, 0.5f});
        run(1);
        ASSERT_GT(place_of(*find_vehicle(scene, cars[i])).y, get_site(i).y - 1) << i;
        despawn_vehicle(decks[i]);
    }
    EXPECT_TRUE(run_until([&] { return place_of(*find_vehicle(scene, cars.back())).y < sea.y + 2; }, 600));
}

TEST_F(despawned_partners_slow, a_floating_ship_can_go_from_under_a_car)
{
    constexpr uint32_t fleet_size = 10;
    constexpr double deck_height = 0.375, wheel_radius = 0.5; // above the ship's center
    std::vector<mm_vec3d> berths;
    for (uint32_t i = 0; i < fleet_size; ++i)
        berths.push_back(sea + mm_vec3d{i * 8.0 - 36, 0, 20});
    for (uint32_t round = 0; round < count / fleet_size; ++round)
    {
        const std::vector<uint32_t> ships = spawn_at(vehicle_design().shell({-12, 0, -12}, {12, 2, 12}), berths);
        run(5);
        std::vector<mm_vec3d> decks;
        for (const uint32_t ship : ships)
            decks.push_back(place_of(*find_vehicle(scene, ship)) + mm_vec3d{0, deck_height + wheel_radius + 0.1, 0});
        const std::vector<uint32_t> cars = spawn_at(make_car(), decks);
        const auto is_on_deck = [&](uint32_t car) {
            return !get_component<c_scene_vehicle_component_wheel>(*find_vehicle(scene, car), {2, 0, -2})
                        .anchors.empty();
        };
        for (uint32_t i = 0; i < fleet_size; ++i)
        {
            ASSERT_TRUE(run_until([&] { return is_on_deck(cars[i]); }, 100)) << round << i;
            despawn_vehicle(ships[i]);
            run(i % 3 + 3);
            ASSERT_FALSE(is_on_deck(cars[i]) || find_vehicle(scene, ships[i]));
        }
        for (const uint32_t car : cars)
            despawn_vehicle(car);
    }
}

TEST_F(despawned_partners_slow, a_vehicle_can_go_with_its_driver)
{
    const std::vector<uint32_t> vehicles = spawn_at_sites(vehicle_design().add("seat", {}).make_static());
    c_pseudo_object& driver = *get_player().character;
    for (uint32_t i = 0; i < count; ++i)
    {
        network.send_to_all<c_server_to_client_event_attach_character_to_seat>(driver.id, get_player().peer_id,
                                                                               c_component_address{vehicles[i], 0, {}});
        ASSERT_TRUE(run_until([&] { return driver.get_character()->is_seated(); }, 100)) << i;
        run(i % 3);
        despawn_vehicle(vehicles[i]);
        run(2);
        ASSERT_FALSE(driver.get_character()->is_seated());
    }
}

TEST_F(despawned_partners_slow, players_can_leave_who_stand_against_a_turning_wheel)
{
    constexpr uint32_t player_count = 25;
    const uint32_t vehicle = add_vehicle_file(vehicle_design()
                                                  .add("wheel_medium", {})
                                                  .turn(turned::as_wheel)
                                                  .add("motor_large", {1, 0, 0})
                                                  .turn("0,0,-1,0,1,0,1,0,0") // its shaft faces the wheel
                                                  .make_static()
                                                  .to_xml()
                                                  .c_str(),
                                              get_site(0));
    const auto& wheel = get_component<c_scene_vehicle_component_wheel>(*find_vehicle(scene, vehicle), {});
    vehicle_rig::set_input(*find_vehicle(scene, vehicle), {1, 0, 0}, 0.5f);
    for (uint32_t round = 0; round < count / player_count; ++round)
    {
        for (uint32_t i = 0; i < player_count; ++i)
            join(1000 + round * player_count + i);
        ASSERT_TRUE(run_until(
            [&]
            {
                const mm_vec3d place = mat4d_get_translation(wheel.sphere->transform) + mm_vec3d{0, 0, 0.6};
                for (const auto& player : bare_clients)
                    send_record<c_client_to_server_request_set_authoritative_transform>(player->requests(), place,
                                                                                        place, 0u, 0u);
                return wheel.anchors.size() == player_count && vec3_length(wheel.sphere->angular_velocity) > 5;
            },
            500))
            << wheel.anchors.size() << ' ' << vec3_length(wheel.sphere->angular_velocity);
        for (uint32_t i = 0; i < player_count; ++i)
        {
            bare_clients[i]->link.post_disconnect();
            run(i % 3);
        }
        ASSERT_TRUE(run_until([&] { return wheel.anchors.empty(); }, 100));
        bare_clients.clear();
    }
}
