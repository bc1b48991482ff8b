// Creatures, sea animals and fish on a server and its clients.
#include "characters/character.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/fish/fish.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_actions.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/weapons/projectiles.h"

namespace
{

class wildlife : public world_session
{
protected:
    static constexpr int32_t shark = 0, whale = 1, kraken = 4, dog = 28, zombie = 64;
    static constexpr double ground = 300;

    void add_land() { add_wall(sea + mm_vec3d{0, ground - 5, 0}, {600, 5, 600}); }
    mm_mat4d on_land(double x, double z) const { return placed_at(sea + mm_vec3d{x, ground + 1.2, z}); }
    c_pseudo_object& add_person(const mm_mat4d& place)
    {
        return wait_until_live(objects.spawn_character(place, e_char_type::npc, 0, 0, {}));
    }
    c_pseudo_object& add_animal(int32_t kind, float scale, const mm_vec3d& offset)
    {
        mm_mat4d place;
        mat4d_set_rotation_z(place, pi_f64 / 2);
        mat4d_get_translation(place) = sea + offset;
        return wait_until_live(*objects.spawn_animal(scale, place, kind));
    }
    static std::map<uint32_t, int32_t> list_fish(const c_scene& world)
    {
        std::map<uint32_t, int32_t> species;
        for (const std::unique_ptr<c_fish>& fish : world.wildlife->fish)
            species[fish->uid] = fish->species;
        return species;
    }
    void expect_monster_holds_ship_until_despawned(int32_t kind, float scale)
    {
        const uint32_t ship = add_vehicle(hollow_box(12, 6, 32), sea + mm_vec3d{100, 0, 0});
        find_vehicle(scene, ship)->total_mass = 10000; // heavy enough to attract monsters
        server.settings.difficulty.vehicle_damage = false;
        c_scene_object_animal& monster = *add_animal(kind, scale, {100, -25, 120}).live->animal;
        monster.circle_radius = 0; // skips the long approach
        ASSERT_TRUE(run_until([&] { return monster.seized_vehicle_id == ship; }, 20000))
            << static_cast<int>(monster.state) << " at depth " << monster.get_position().y;
        run(30);
        scene.vehicles->find_record(ship)->request_removal();
        ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, ship); }));
        EXPECT_FALSE(monster.is_holding_prey());
        run(120);
        EXPECT_LT(vec3d_distance(monster.get_position(), sea), 2000);
    }
};

using wildlife_slow = wildlife;

} // namespace

TEST_F(wildlife, hostile_numbers_spawn_nothing)
{
    scene.wildlife->fish_limit = 0;
    const uint32_t boat = add_vehicle(hollow_box(8, 4, 12), sea + mm_vec3d{100, 0, 0});
    server.settings.difficulty.sharks = false;
    const uint32_t last_id = objects.object_counter;
    client->ask<c_client_to_server_request_debug_spawn_animal>(placed_at(sea), 7, 1.0f);
    client->ask<c_client_to_server_request_spawn_creature>(placed_at(sea), 100000, 1.0f);
    client->ask<c_client_to_server_request_spawn_fish>(43, sea, mm_vec3{0, 0, 1}, 1.0f);
    client->ask<c_client_to_server_request_spawn_fish>(0, sea, mm_vec3{0, 0, 1}, 1e9f);
    run(120);
    EXPECT_EQ(objects.object_counter, last_id);
    for (const std::unique_ptr<c_fish>& fish : scene.wildlife->fish)
        EXPECT_TRUE(fish->species < 43 && fish->scale <= 100);
    EXPECT_LT(vec3_length(get_body(boat).linear_velocity), 5);
}

TEST_F(wildlife_slow, players_who_join_among_fish_agree_with_the_server)
{
    after_server_step = [&]
    {
        if (network.network_tick % 3 == 0)
            client->ask<c_client_to_server_request_spawn_fish>(static_cast<int32_t>(network.network_tick % 43),
                                                               sea + mm_vec3d{network.network_tick % 50 * 1.0, -5, 20},
                                                               mm_vec3{0, 0, 1}, 1.0f);
    };
    for (uint64_t account = 3; account < 6; ++account)
    {
        const c_scene& world = *start_client(account).application.scene;
        ASSERT_TRUE(run_until([&] { return world.local_player != nullptr; }));
    }
    run(60);
    after_server_step = {};
    ASSERT_GT(scene.wildlife->fish.size(), 10u);
    for (const std::unique_ptr<simulated_machine>& machine : clients)
        EXPECT_TRUE(run_until([&] { return list_fish(*machine->application.scene) == list_fish(scene); }, 200));
}

TEST_F(wildlife, zombie_bites_the_character_in_front_of_it)
{
    add_land();
    const c_pseudo_object& victim = add_person(on_land(0, 0));
    objects.spawn_creature(1, on_land(0, 10), zombie);
    ASSERT_TRUE(run_until([&] { return victim.pseudo_health < 100; }, 3600));
    EXPECT_EQ(victim.pseudo_health, 75);
    run(60);
    EXPECT_EQ(victim.pseudo_health, 75);
    EXPECT_TRUE(run_until([&] { return victim.pseudo_health < 75; }, 3600));
}

TEST_F(wildlife, pistol_bullet_costs_9_health_at_100_meters)
{
    add_land();
    const c_pseudo_object& victim = add_person(on_land(100, 0));
    run(120);
    const auto fire = [&](const mm_vec3d& muzzle)
    {
        scene.projectiles->add_projectile(projectile_pistol, e_ammunition::kinetic, muzzle, {600, 0, 0}, {1, 0, 0},
                                          c_projectile::no_owner);
    };
    // A trial shot overhead shows the drop and the drift.
    const mm_vec3d trial = victim.get_position() + mm_vec3d{-100, 10, 0};
    fire(trial);
    ASSERT_TRUE(run_until([&] { return scene.projectiles->projectiles[0].position.x > trial.x + 98; }, 50));
    const mm_vec3d error = scene.projectiles->projectiles[0].position - trial;
    fire(victim.get_position() - mm_vec3d{100, error.y, error.z});
    run(40);
    EXPECT_NEAR(victim.pseudo_health, 100 - 9.2, 0.2);
}

TEST_F(wildlife_slow, every_type_lives_and_is_seen_where_it_is)
{
    add_land();
    server.settings.difficulty.sharks = false;
    std::vector<const c_pseudo_object*> all;
    for (int32_t type = 0; get_creature_definition(type); ++type)
        all.push_back(objects.spawn_creature(1, on_land(type % 10 * 12, type / 10 * 12), type));
    ASSERT_EQ(all.size(), 105u);
    for (const int32_t kind : {shark, whale, kraken})
        all.push_back(&add_animal(kind, 1, {-60.0 * (kind + 1), -20, 0}));
    run(1200);
    for (const c_pseudo_object* const object : all)
    {
        SCOPED_TRACE(testing::Message() << "creature " << object->creature_type << ", animal " << object->animal_type);
        const c_scene_object* const copy = seen().dynamics->find_live_object(object->id);
        ASSERT_TRUE(object->live && copy);
        EXPECT_GT(object->pseudo_health, 0);
        EXPECT_LT(vec3d_distance(object->get_position(), sea), 1000);
        EXPECT_LT(vec3d_distance(object->get_position(), copy->get_position()), object->live->animal ? 30 : 12);
        if (object->live->creature)
        {
            EXPECT_NEAR(object->get_position().y, ground + 1, 2);
        }
    }

    mm_archive writer(e_archive_format::binary, true), reader(e_archive_format::binary, false);
    objects.serialize(writer);
    scene.wildlife->serialize(writer, *scene.physics);
    mm_buffer saved;
    writer.get_output_buffer(saved);
    reader.load_buffer(saved);
    c_scene reloaded;
    reloaded.dynamics->serialize(reader);
    reloaded.wildlife->serialize(reader, *reloaded.physics);
    EXPECT_EQ(list_fish(reloaded), list_fish(scene));
    for (const c_pseudo_object* const object : all)
    {
        const c_pseudo_object* const copy = reloaded.dynamics->find_object(object->id);
        ASSERT_TRUE(copy);
        EXPECT_LT(vec3d_distance(copy->get_position(), object->get_position()), 0.01);
    }
}

TEST_F(wildlife, dog_fetches_a_glow_stick_and_holds_it_until_it_is_gone)
{
    add_land();
    const c_scene_object_creature& fetcher =
        *wait_until_live(*objects.spawn_creature(1, on_land(0, 0), dog)).live->creature;
    c_pseudo_object& stick = wait_until_live(*objects.spawn_object(on_land(3, -4), e_dynamic_object_type::glow_stick));
    ASSERT_TRUE(run_until(
        [&] { return fetcher.held_object && seen().dynamics->find_creature(fetcher.id)->held_object; }, 2000));
    stick.lifespan = stick.time_alive + 30;
    run(120);
    EXPECT_FALSE(fetcher.held_object || seen().dynamics->find_creature(fetcher.id)->held_object);
    EXPECT_FALSE(fetcher.owner.attach_state.carrying_object.is_attached);
}

TEST_F(wildlife, killed_creature_collapses_on_both_sides)
{
    add_land();
    c_scene_object_creature& victim = *wait_until_live(*objects.spawn_creature(1, on_land(0, 0), dog)).live->creature;
    victim.direct_damage = -victim.owner.pseudo_health;
    run(200);
    EXPECT_FALSE(victim.ragdoll.empty() || seen().dynamics->find_creature(victim.id)->ragdoll.empty());
    EXPECT_NEAR(victim.get_position().y, ground, 1);
}

TEST_F(wildlife_slow, shark_attacks_a_swimmer)
{
    server.settings.difficulty.player_damage = false;
    add_person(placed_at(sea + mm_vec3d{30, 0, 0}));
    c_scene_object_animal& hunter = *add_animal(shark, 1, {30, -3, 30}).live->animal;
    hunter.circle_radius = 0; // skips the long approach
    ASSERT_TRUE(run_until([&] { return hunter.seized_character != nullptr; }, 8000)) << static_cast<int>(hunter.state);
    const c_scene_object_character& prey = *hunter.seized_character;
    run(60);
    EXPECT_LT(vec3d_distance(prey.get_position(), hunter.get_position()), 3);
    EXPECT_TRUE(run_until([&] { return !prey.is_held(); }, 1300));
}

TEST_F(wildlife_slow, megalodon_holds_a_ship_until_it_is_despawned)
{
    expect_monster_holds_ship_until_despawned(shark, 11);
}

TEST_F(wildlife_slow, kraken_holds_a_ship_until_it_is_despawned)
{
    expect_monster_holds_ship_until_despawned(kraken, 1);
}
