// Projectiles, grenades, bombs and meteors, from the request to the damage.
#include <gmock/gmock.h>

#include "characters/character_actions.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/sky/scene_weather_particles.h"
#include "network/events/object_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"
#include "support/captured_log.h"
#include "support/vehicle_rig.h"
#include "tiles/volcano_manager.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "wildlife/sea_animals/animal.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

namespace
{

class weapons : public world_session
{
protected:
    using world_session::world_session;

    const mm_vec3d muzzle = sea + mm_vec3d{0, 320, 0};

    void fire(int32_t type, float speed = 600)
    {
        scene.projectiles->add_projectile(type, e_ammunition::kinetic, muzzle, {speed, 0, 0}, {1, 0, 0},
                                          c_projectile::no_owner);
    }
    // Returns the state of the only projectile in its last tick.
    std::pair<uint32_t, mm_vec3d> follow_projectile()
    {
        std::pair<uint32_t, mm_vec3d> last;
        for (; !scene.projectiles->projectiles.empty(); run(1))
            last = {scene.projectiles->projectiles[0].age, scene.projectiles->projectiles[0].position};
        return last;
    }
    static float get_flooding(const c_scene& world, uint32_t vehicle_id)
    {
        return find_vehicle(world, vehicle_id)->bodies[0]->simulation.compartments[0]->fill;
    }
    void expect_flooding_on_both_sides(uint32_t boat)
    {
        EXPECT_TRUE(
            run_until([&] { return get_flooding(scene, boat) > 0.005f && get_flooding(seen(), boat) > 0.005f; }, 1500))
            << get_flooding(scene, boat) << " " << get_flooding(seen(), boat);
    }
    const c_pseudo_object& add_person(const mm_vec3d& position)
    {
        return wait_until_live(objects.spawn_character(placed_at(position), e_char_type::npc, 0, 0, {}));
    }
    static c_pseudo_object* find_live(const c_scene& world, e_dynamic_object_type type)
    {
        for (c_pseudo_object* const object : world.dynamics->live_objects)
        {
            if (object->type == type)
                return object;
        }
        return nullptr;
    }
};

struct eruptions_slow : weapons
{
    eruptions_slow() : weapons(e_test_world::islands) {}
};

} // namespace

TEST_F(weapons, pistol_bullet_ends_after_230_meters)
{
    fire(projectile_pistol);
    const auto [age, position] = follow_projectile();
    EXPECT_NEAR(age, 62, 1);
    EXPECT_NEAR(position.x - muzzle.x, 230.1, 1.5);
    EXPECT_NEAR(muzzle.y - position.y, 7.8, 0.3);
}

TEST_F(weapons, pistol_bullet_stops_at_a_wall_in_range)
{
    add_wall(muzzle + mm_vec3d{225.5, 0, 0}, {0.5f, 20, 50});
    run(2);
    fire(projectile_pistol);
    EXPECT_LT(follow_projectile().second.x - muzzle.x, 225);
}

TEST_F(weapons, bullets_end_at_a_vehicle_on_both_sides)
{
    const mm_vec3d gun = sea + mm_vec3d{0, 20, 0}, target = gun + mm_vec3d{40, 0, 0};
    add_vehicle_file(vehicle_design().fill({0, -8, -8}, {0, 8, 8}).make_static().to_xml().c_str(), target);
    for (const c_scene* const world : {&scene, &seen()})
    {
        const auto& flying = world->projectiles->projectiles;
        world->projectiles->add_projectile(projectile_pistol, e_ammunition::kinetic, gun, {600, 0, 0}, {1, 0, 0},
                                           c_projectile::no_owner);
        double farthest = 0;
        ASSERT_TRUE(run_until(
            [&]
            {
                farthest = flying.empty() ? farthest : flying[0].position.x;
                return flying.empty();
            },
            600));
        EXPECT_LT(farthest, target.x);
    }
}

TEST_F(weapons, every_projectile_type_ends)
{
    for (int32_t type = 0; type < projectile_type_count; ++type)
        fire(type);
    EXPECT_EQ(scene.projectiles->projectiles.size(), projectile_type_count);
    EXPECT_TRUE(run_until([&] { return scene.projectiles->projectiles.empty(); }));
}

TEST_F(weapons, players_fire_only_what_handheld_weapons_do)
{
    const auto shoot = [&](int32_t type, float speed, e_ammunition ammunition = e_ammunition::kinetic)
    {
        client->ask<c_client_to_server_request_spawn_projectile>(type, static_cast<int32_t>(ammunition), mm_vec3d(),
                                                                 mm_vec3{0, speed, 0}, mm_vec3(), uint16_t{0});
    };
    for (const int32_t type : {-1, 15, 100000, int32_t{projectile_bertha_cannon}, int32_t{projectile_large_rocket}})
        shoot(type, 600);
    shoot(projectile_pistol, 600, e_ammunition::high_explosive);
    shoot(projectile_rifle, 5000);
    EXPECT_FALSE(run_until([&] { return !scene.projectiles->projectiles.empty(); }, 60));
    shoot(projectile_rifle, 800);
    EXPECT_TRUE(run_until([&] { return !scene.projectiles->projectiles.empty(); }, 60));
}

TEST_F(weapons, grenade_breaches_a_boat_which_floods_on_both_sides)
{
    const uint32_t boat = add_vehicle(hollow_box(12, 8, 40), sea + mm_vec3d{100, 0, 0});
    run(300);
    ASSERT_EQ(get_flooding(scene, boat), 0);
    scene.add_live_object(network, objects.add_object(get_body(boat).transform, e_dynamic_object_type::grenade));
    expect_flooding_on_both_sides(boat);
}

TEST_F(weapons, bomb_goes_with_its_boat_and_breaches_it_when_detonated)
{
    const uint32_t boat = add_vehicle(hollow_box(12, 8, 40), sea + mm_vec3d{30, 0, 0});
    const mm_vec3d place = {0, -0.6, 0};
    client->ask<c_client_to_server_request_place_bomb>(c_component_address{boat, /*body id*/ 1, {}}, false, -1,
                                                       placed_at(place));
    ASSERT_TRUE(run_until(
        [&] { return find_live(scene, e_dynamic_object_type::bomb) && find_live(seen(), e_dynamic_object_type::bomb); },
        100));
    const double start = get_body(boat).transform.columns[3].xyz.x;
    for (int tick = 0; tick < 300; ++tick, run(1))
        scene.physics->set_linear_velocity(&get_body(boat), {3, 0, 0});
    EXPECT_GT(get_body(boat).transform.columns[3].xyz.x, start + 5);
    scene.physics->set_linear_velocity(&get_body(boat), {});
    run(120); // until the client's boat has caught up
    for (const c_scene* const world : {&scene, &seen()})
    {
        const mm_mat4d& hull = find_vehicle(*world, boat)->bodies[0]->physics_object->transform;
        EXPECT_LT(vec3d_distance(find_live(*world, e_dynamic_object_type::bomb)->get_position(), hull * place), 0.5)
            << (world == &scene ? "server" : "client");
        EXPECT_EQ(get_flooding(*world, boat), 0);
    }

    client->ask<c_client_to_server_request_detonate_bomb>(0);
    expect_flooding_on_both_sides(boat);
    EXPECT_FALSE(find_live(scene, e_dynamic_object_type::bomb) || find_live(seen(), e_dynamic_object_type::bomb));
}

TEST_F(weapons, bomb_goes_with_the_animal_that_it_sticks_to)
{
    constexpr int32_t dog = 28, kraken = 4;
    add_wall(sea + mm_vec3d{0, 295, 0}, {100, 5, 100});
    const auto stick_bomb = [&](const c_pseudo_object& holder, const mm_vec3d& point)
    {
        client->ask<c_client_to_server_request_place_bomb>(
            c_component_address{UINT32_MAX, -1, {}}, false, static_cast<int32_t>(holder.id),
            mat4d_inverse(holder.live->get_scene_object()->transform) * placed_at(point));
        EXPECT_TRUE(run_until([&] { return find_live(scene, e_dynamic_object_type::bomb) != nullptr; }, 30));
        return find_live(scene, e_dynamic_object_type::bomb);
    };

    teleport_player(sea + mm_vec3d{20, 302, 0});
    c_pseudo_object& pet = wait_until_live(*objects.spawn_creature(1, placed_at(sea + mm_vec3d{0, 301, 0}), dog));
    c_pseudo_object* bomb = stick_bomb(pet, pet.get_position() + mm_vec3d{0, 0.5, 0});
    ASSERT_TRUE(bomb);
    run(120);
    EXPECT_LT(vec3d_distance(bomb->get_position(), pet.get_position()), 1.5);
    bomb->mark_for_removal();
    run(30);

    teleport_player(sea);
    const c_pseudo_object& monster =
        wait_until_live(*objects.spawn_animal(1, placed_at(sea - mm_vec3d{0, 40, 0}), kraken));
    run(60);
    const c_ragdoll& body = monster.live->animal->ragdoll.parts;
    const mm_physics_scene_object& tip = *body.links.back().body;
    bomb = stick_bomb(monster, tip.transform.columns[3].xyz);
    ASSERT_TRUE(bomb);
    const mm_vec3d place = mat4d_inverse_transform_point(tip.transform, bomb->get_position());
    EXPECT_LT(vec3d_length(place), 1);
    run(300);
    EXPECT_LT(vec3d_distance(mat4d_inverse_transform_point(tip.transform, bomb->get_position()), place), 0.5);
}

TEST_F(weapons, damaged_drum_explodes_with_the_effect_of_its_rounds)
{
    const bare_client& witness = join(7);
    const uint32_t boat =
        add_vehicle_file(vehicle_design()
                             .add("weapon_drum", {}, R"(property_ammo_type="9" property_ammo_damage="4")")
                             .make_static()
                             .to_xml()
                             .c_str(),
                         sea + mm_vec3d{30, 20, 0});
    run(10);
    auto& drum = get_component<c_scene_vehicle_component_weapon>(*find_vehicle(scene, boat), {});
    ASSERT_GT(drum.get_round_count(), 0u);
    drum.damage = 10;
    run(20);
    EXPECT_EQ(drum.get_round_count(), 0u);
    const auto impacts = witness.get_events<c_server_to_client_event_spawn_impact>();
    ASSERT_EQ(impacts.size(), 1u);
    EXPECT_EQ(impacts[0]->impact_kind, projectile_heavy_autocannon);
    EXPECT_EQ(e_ammunition(impacts[0]->value), e_ammunition::incendiary);
    EXPECT_LT(vec3d_distance(impacts[0]->position, sea + mm_vec3d{30, 20, 0}), 1);
}

TEST_F(weapons, log_who_harms_whom_once)
{
    const auto add = [&](const vehicle_design& design, const mm_vec3d& position, uint64_t owner)
    {
        const uint32_t id = add_vehicle_file(vehicle_design(design).make_static().to_xml().c_str(), position);
        scene.vehicles->find_record(id)->spawner_account = owner;
        return id;
    };
    const mm_vec3d range = sea + mm_vec3d{0, 20, 0};
    const mm_vec3i seat = {0, 0, 8};
    const char* const barrel_to_right = "0,-1,0,1,0,0,0,0,1";
    const uint32_t target = add(vehicle_design().fill({0, -8, -8}, {0, 8, 8}), range + mm_vec3d{30, 0, 0}, 77);
    const uint32_t gun = add(vehicle_design()
                                 .add("weapon_machine_gun", {})
                                 .turn(barrel_to_right)
                                 .add("weapon_drum", {0, 1, 0}, "property_ammo_type='6'")
                                 .add("seat", seat),
                             range, 78);
    const uint32_t drum =
        add(vehicle_design().add("weapon_drum", {}, "property_ammo_type='9'"), sea + mm_vec3d{30, 2.5, -30}, 79);
    const uint32_t boat = add_vehicle(hollow_box(12, 8, 12), sea + mm_vec3d{30, 0, -30});
    scene.vehicles->find_record(boat)->spawner_account = 81;
    c_pseudo_object& absent =
        objects.spawn_character(placed_at(range + mm_vec3d{0, 200, 0}), e_char_type::npc, 0, 0, {});
    absent.char_steam_id = 80;
    absent.time_alive = short_visit_ticks; // short visitors are stored
    wait_until_live(absent);
    const mm_network_peer& player = get_player();
    const std::string account = "account " + std::to_string(player.steam_id) + " (" + player.name.c_str() + ")";
    const std::string damaged = " damaged vehicle " + std::to_string(target) + " of account 77.\n";
    const std::string gun_name = "Vehicle " + std::to_string(gun) + " of account 78";
    const auto shoot = [&](const mm_vec3d& from, int32_t type = projectile_rifle) {
        scene.projectiles->add_projectile(type, e_ammunition::kinetic, from, {800, 0, 0}, {1, 0, 0}, player.peer_id);
    };
    const auto sit = [&]
    {
        teleport_player(range + mm_vec3d{0, 1, 3});
        client->ask<c_client_to_server_request_attach_character_to_seat>(player.character->id,
                                                                         c_component_address{gun, 0, seat});
    };
    const auto pull_trigger = [&](bool is_pulled) { vehicle_rig::set_input(*find_vehicle(scene, gun), {}, is_pulled); };
    const struct
    {
        std::string line;
        std::function<void()> act;
    } attacks[] = {
        {"The player of " + account + damaged,
         [&] {
             shoot(range + mm_vec3d{20, 1, 0});
         }},
        {"The player of " + account + " wounded the player of account 80.\n",
         [&] {
             shoot(absent.get_position() - mm_vec3d{5, 0, 0});
         }},
        {gun_name + damaged, [&] { pull_trigger(true); }},
        {gun_name + ", with " + account + " in its seats," + damaged, sit},
        {"Vehicle " + std::to_string(drum) + " of account 79 damaged vehicle " + std::to_string(boat) +
             " of account 81.\n",
         [&]
         {
             pull_trigger(false);
             get_component<c_scene_vehicle_component_weapon>(*find_vehicle(scene, drum), {}).damage = 10;
         }},
    };
    const captured_log log;
    for (const auto& attack : attacks)
    {
        attack.act();
        EXPECT_TRUE(run_until([&] { return log.text().find(attack.line) != std::string::npos; }, 300))
            << attack.line << log.text();
        attack.act();
        run(60);
        EXPECT_EQ(log.text().find(attack.line), log.text().rfind(attack.line)) << log.text();
    }
}

TEST_F(weapons, server_names_who_damages_another_players_vehicle_in_a_collision)
{
    constexpr mm_vec3i helm = {0, 2, -4}, bench = {0, 2, 4}, dial = {3, 2, 0};
    constexpr uint64_t absent = 77, other = 78;
    const mm_network_peer& player = get_player();
    const std::string account = "account " + std::to_string(player.steam_id) + " (" + player.name.c_str() + ")";
    const std::string boat = vehicle_design()
                                 .add("seat", helm)
                                 .add("seat", bench)
                                 .add("dial", dial)
                                 .link(helm, dial, e_logic_node_type::number)
                                 .fill({-6, -2, -10}, {6, 1, 10})
                                 .to_xml();
    const struct
    {
        const char* action; // empty if nobody is to blame
        uint64_t owner;
        mm_vec3i seat;
        bool hits_boat;
    } collisions[] = {{" ran into and badly damaged vehicle ", other, bench, true},
                      {" was badly damaged in a collision.", absent, helm, false},
                      {"", absent, bench, false},
                      {"", player.steam_id, helm, false}};
    mm_vec3d place = sea;
    for (const auto& collision : collisions)
    {
        place.z += 60;
        const uint32_t ship = add_vehicle_file(boat.c_str(), place);
        scene.vehicles->find_record(ship)->spawner_account = collision.owner;
        const mm_vec3d target = place + mm_vec3d{20, 0, 0};
        const uint32_t moored = collision.hits_boat ? add_vehicle_file(boat.c_str(), target) : 0;
        if (moored != 0)
            scene.vehicles->find_record(moored)->spawner_account = absent;
        else
            add_wall(target, {2, 20, 10});
        teleport_player(place + mm_vec3d{0, 2, 0});
        client->ask<c_client_to_server_request_attach_character_to_seat>(player.character->id,
                                                                         c_component_address{ship, 0, collision.seat});
        run(400); // new vehicles can't be damaged
        const captured_log log;
        for (int tick = 0; tick < 60; ++tick, run(1))
            if (get_body(ship).transform.columns[3].xyz.x < target.x - 6)
                scene.physics->set_linear_velocity(&get_body(ship), {60, 0, 0});
        const std::string victim = moored == 0 ? "" : std::to_string(moored) + " of account 77.";
        const std::string line = "Vehicle " + std::to_string(ship) + " of account " + std::to_string(collision.owner) +
                                 ", with " + account + " in its seats," + collision.action + victim + "\n";
        EXPECT_EQ(log.text(), *collision.action ? line : "");
    }
}

TEST_F(weapons, server_names_who_overturns_another_players_boat_by_a_push_that_damages_nothing)
{
    const std::string boat = vehicle_design().fill({-6, -2, -10}, {6, 1, 10}).to_xml();
    const uint32_t ship = add_vehicle_file(boat.c_str(), sea);
    const uint32_t moored = add_vehicle_file(boat.c_str(), sea + mm_vec3d{6, 0, 0});
    scene.vehicles->find_record(ship)->spawner_account = 78;
    scene.vehicles->find_record(moored)->spawner_account = 77;
    run(400); // new vehicles can't be damaged
    const captured_log log;
    const double start = get_body(moored).transform.columns[3].xyz.x;
    const auto is_pushed = [&] { return get_body(moored).transform.columns[3].xyz.x > start + 0.5; };
    for (int tick = 0; tick < 300 && !is_pushed(); ++tick, run(1))
        scene.physics->set_linear_velocity(&get_body(ship), {3, 0, 0});
    run(120);
    EXPECT_EQ(log.text(), "");
    for (int tick = 0; tick < 60; ++tick, run(1))
        scene.physics->set_angular_velocity(&get_body(moored), {0, 0, -3});
    run(30);
    EXPECT_EQ(log.text(), "Vehicle " + std::to_string(ship) + " of account 78 ran into and overturned vehicle " +
                              std::to_string(moored) + " of account 77.\n");
}

TEST_F(weapons, server_names_whose_vehicle_wounds_a_player)
{
    constexpr uint64_t other = 78;
    const mm_network_peer& player = get_player();
    const std::string account = "account " + std::to_string(player.steam_id) + " (" + player.name.c_str() + ")";
    const auto spin = [&](uint32_t id)
    {
        for (const c_scene* const world : {&scene, &seen()})
        {
            auto& part = get_component<c_scene_vehicle_component_force_emitter>(*find_vehicle(*world, id), {});
            part.prop_vel = part.render_rotation_vel = 10;
        }
    };
    const auto ignite = [&](uint32_t id) { vehicle_rig::set_input(*find_vehicle(scene, id), {}, true); };
    const auto rush = [&](uint32_t id) { scene.physics->set_linear_velocity(&get_body(id), {60, 0, 0}); };
    const auto creep = [&](uint32_t id) { scene.physics->set_linear_velocity(&get_body(id), {2, 0, 0}); };
    const vehicle_design rotor = vehicle_design().add("large_rotor", {}).fill({-3, -3, -3}, {3, -3, 3});
    const vehicle_design truck = vehicle_design().fill({-4, -3, -4}, {4, 4, 4});
    const struct
    {
        const char* what;
        vehicle_design design;
        mm_vec3d position; // relative to the player
        std::function<void(uint32_t)> act;
        uint64_t owner = other;
        bool is_vulnerable = true, is_wounded = true;
    } trials[] = {
        {"rotor", rotor, {1.5, -0.1, 0}, spin},
        {"their own rotor", rotor, {1.5, -0.1, 0}, spin, player.steam_id},
        {"the world's rotor", rotor, {1.5, -0.1, 0}, spin, 0},
        {"rotor without damage", rotor, {1.5, -0.1, 0}, spin, other, false, false},
        {"rocket", vehicle_design().add("rocket_booster", {}).make_static(), {0, -0.8, 0}, ignite},
        {"truck", truck, {-6, 0.2, 0}, rush},
        {"slow truck", truck, {-2, 0.2, 0}, creep, other, true, false},
    };
    mm_vec3d place = sea + mm_vec3d{0, 60, 0};
    add_wall(place + mm_vec3d{0, -2, 0}, {100, 1, 200});
    for (const auto& trial : trials)
    {
        SCOPED_TRACE(trial.what);
        place.z += 20;
        server.settings.difficulty.player_damage = client->settings.difficulty.player_damage = trial.is_vulnerable;
        player.character->pseudo_health = seen().local_player->pseudo_health = 100;
        teleport_player(place);
        const captured_log log;
        const uint32_t id = add_vehicle_file(vehicle_design(trial.design).to_xml().c_str(), place + trial.position);
        scene.vehicles->find_record(id)->spawner_account = trial.owner;
        for (int tick = 0; tick < 120; ++tick, run(1))
            trial.act(id);
        EXPECT_EQ(player.character->pseudo_health < 100, trial.is_wounded) << player.character->pseudo_health;
        EXPECT_EQ(log.text(),
                  trial.is_wounded && trial.owner == other
                      ? "Vehicle " + std::to_string(id) + " of account 78 wounded the player of " + account + ".\n"
                      : "");
        scene.vehicles->find_record(id)->request_removal();
        run(200);
    }
}

TEST_F(weapons, explosion_that_destroys_a_vehicle_names_who_caused_it)
{
    const uint32_t boat = add_vehicle(hollow_box(3, 3, 3), sea + mm_vec3d{2, 0, 0});
    scene.vehicles->find_record(boat)->spawner_account = 77;
    const captured_log log;
    client->ask<c_client_to_server_request_spawn_grenade>(mat4d_get_translation(get_body(boat).transform), mm_vec3());
    EXPECT_TRUE(run_until([&] { return !scene.vehicles->find_record(boat); }, 600));
    EXPECT_THAT(log.text(),
                testing::HasSubstr("An explosion destroyed vehicle " + std::to_string(boat) +
                                   " of account 77. The player of account " + std::to_string(get_player().steam_id)));
}

TEST_F(weapons, explosion_wave_pushes_a_loose_object_away)
{
    add_wall(sea + mm_vec3d{0, 299, 0}, {100, 1, 100});
    const c_pseudo_object& crate =
        wait_until_live(*objects.spawn_object(placed_at(sea + mm_vec3d{10, 301, 0}), e_dynamic_object_type{2}));
    run(120);
    const double before = crate.get_position().x;
    scene.explosions->queue_explosion_record(sea + mm_vec3d{0, 301, 0}, 2, 1);
    run(60);
    EXPECT_GT(crate.get_position().x, before + 0.1);
}

TEST_F(weapons, hits_push_boats_and_crates_away_from_the_shooter)
{
    const mm_vec3d range = sea + mm_vec3d{0, 300, 0};
    add_wall(range - mm_vec3d{0, 1, 0}, {100, 1, 100});
    const c_pseudo_object& crate =
        wait_until_live(*objects.spawn_object(placed_at(range + mm_vec3d{10, 1, 0}), e_dynamic_object_type{2}));
    const uint32_t boat = add_vehicle(hollow_box(12, 8, 12), sea + mm_vec3d{10, 0, 0});
    run(300);
    const mm_vec3d boat_position = get_body(boat).transform.columns[3].xyz;
    for (const auto& [target, mass_center] :
         {std::pair{&get_body(boat), boat_position}, std::pair{crate.live->get_body(), crate.get_position()}})
    {
        scene.projectiles->add_projectile(projectile_rifle, e_ammunition::kinetic, mass_center - mm_vec3d{8, 0, 0},
                                          {800, 0, 0}, {1, 0, 0}, c_projectile::no_owner);
        float fastest = 0;
        for (int tick = 0; tick < 10; ++tick, run(1))
            fastest = std::abs(target->linear_velocity.x) > std::abs(fastest) ? target->linear_velocity.x : fastest;
        EXPECT_GT(fastest, 0.01f) << (target == &get_body(boat) ? "boat" : "crate");
    }
}

TEST_F(weapons, shells_throw_light_parts_no_faster_than_500_m_s)
{
    for (const int length : {1, 3, 16})
    {
        const uint32_t part = add_vehicle_file(vehicle_design().fill({0, 0, 0}, {0, length - 1, 0}).to_xml().c_str(),
                                               sea + mm_vec3d{10, 300.0 + 50 * length, 0});
        mm_physics_scene_object& body = get_body(part);
        scene.physics->set_linear_velocity(&body, {}); // it has been falling
        run(1);
        scene.projectiles->add_projectile(projectile_bertha_cannon, e_ammunition::kinetic,
                                          body.transform.columns[3].xyz + mm_vec3d{-4, length * 0.1 - 0.05, 0},
                                          {500, 0, 0}, {1, 0, 0}, c_projectile::no_owner);
        float fastest = 0;
        for (int tick = 0; tick < 60; ++tick, run(1))
            fastest = max(fastest, vec3_length(body.linear_velocity));
        EXPECT_GT(fastest, 100) << length;
        EXPECT_LT(fastest, 510) << length;
        EXPECT_LT(vec3_length(body.angular_velocity), 1000) << length;
    }
}

TEST_F(weapons, camera_shake_fades_once_per_tick)
{
    float& shake = client->application.simulation->game_logic.camera_shake;
    shake = 0.5f;
    run(100);
    EXPECT_NEAR(shake, 0.25f, 0.02f);
}

TEST_F(weapons, meteor_falls_and_kills_a_swimmer_100_meters_away)
{
    const c_pseudo_object& swimmer = add_person(sea + mm_vec3d{300, 0, 0});
    client->ask<c_client_to_server_request_spawn_meteor>(sea + mm_vec3d{400, 0, 0}, 0.2f);
    ASSERT_TRUE(run_until([&] { return !seen().env_data->meteors.empty(); }, 100));
    run(900);
    EXPECT_GT(swimmer.pseudo_health, 50);
    EXPECT_TRUE(run_until([&] { return !scene.explosions->records.empty() && !seen().explosions->records.empty(); }));
    EXPECT_TRUE(run_until([&] { return scene.env_data->meteors.empty() && seen().env_data->meteors.empty(); }));
    EXPECT_TRUE(run_until([&] { return swimmer.pseudo_health <= 0; }, 60)) << swimmer.pseudo_health;
}

TEST_F(eruptions_slow, eruption_throws_rocks_and_kills_a_person_near_the_crater)
{
    ASSERT_FALSE(scene.volcano_manager->volcanoes.empty());
    const c_volcano_manager::volcano& volcano = *scene.volcano_manager->volcanoes[0];
    const mm_vec3d platform = volcano.position + mm_vec3d{250, 60, 0};
    add_wall(platform, {200, 1, 20});
    teleport_player(platform + mm_vec3d{170, 2, 0});
    const c_pseudo_object& person = add_person(platform + mm_vec3d{-150, 2, 0});
    ASSERT_TRUE(
        run_until([&] { return scene.tiles->find_simulating_definition(volcano.position) != nullptr; }, 100000));

    client->ask<c_client_to_server_request_spawn_volcanic_eruption>(sea);
    ASSERT_TRUE(run_until([&] { return volcano.is_eruption_triggered; }, 100));
    run(600);
    EXPECT_GT(person.pseudo_health, 50);
    const auto is_erupting = [&](const c_scene& world)
    { return world.volcano_manager->find_by_tile(volcano.tile)->is_erupting; };
    ASSERT_TRUE(run_until([&] { return is_erupting(scene) && is_erupting(seen()); }, 600));
    EXPECT_TRUE(run_until([&] { return person.pseudo_health <= 0; }, 300)) << person.pseudo_health;
    EXPECT_TRUE(run_until([&] { return find_live(seen(), e_dynamic_object_type::volcanic_rock) != nullptr; }, 600));
    mm_vec3d slope = volcano.position + mm_vec3d{30, 0, 0};
    slope.y = volcano.sample_heightmap(slope) + 1;
    teleport_player(slope);
    const auto count_ash = [&] { return seen().weather_particles->pools[2].active_count; };
    EXPECT_TRUE(run_until([&] { return count_ash() > 0; }, 600)) << "in the cloud";
}
