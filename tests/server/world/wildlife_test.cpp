// Creatures, sea animals and fish on a server and its clients.
#include "characters/character.h"
#include "characters/skeleton_library.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/ocean/scene_ocean.h"
#include "network/events/character_events.h"
#include "network/events/wildlife_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/shapes/physics_mesh_data.h"
#include "platform/input/input_action.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/objects/marker_objects.h"
#include "serialisation/characters/item_definition.h"
#include "server/addons/script_session.h"
#include "server/world/world_session.h"
#include "support/sample_file.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "wildlife/birds/bird.h"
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
    static constexpr int32_t shark = 0, whale = 1, kraken = 4, dog = 28, wolf = 61;
    static constexpr double ground = 300;

    wildlife() { connect_addon(*this, addon); }

    std::string run_script(const std::string& call) { return evaluate_on_server(*this, addon, call); }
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
    // Puts the player and a dog next to each other, on land.
    void meet_dog()
    {
        add_land();
        teleport_player(mat4d_get_translation(on_land(0, -2)));
        pet_id = wait_until_live(*objects.spawn_creature(1, on_land(0, 2), dog)).id;
        player_id = get_player().character->id;
    }
    // Waits until the dog is in this state on the server and on the client.
    [[nodiscard]] bool is_dog(const std::function<bool(const c_scene_object_creature&)>& matches, uint32_t ticks = 200)
    {
        return run_until(
            [&] { return matches(*objects.find_creature(pet_id)) && matches(*seen().dynamics->find_creature(pet_id)); },
            ticks);
    }
    static std::map<uint32_t, int32_t> list_fish(const c_scene& world)
    {
        std::map<uint32_t, int32_t> species;
        for (const std::unique_ptr<c_fish>& fish : world.wildlife->fish)
            species[fish->uid] = fish->species;
        return species;
    }
    // Puts a person into a wolf's mouth.
    c_scene_object_creature& feed_wolf()
    {
        add_land();
        const c_scene_object_character& victim = *add_person(on_land(0, 0)).live->character;
        c_scene_object_creature& hunter =
            *wait_until_live(*objects.spawn_creature(1, on_land(0, 4), wolf)).live->creature;
        run(60);
        network.send_to_all<c_server_to_client_event_set_animal_dragging>(hunter.id, victim.record->id, true);
        after_server_step = [&hunter]
        {
            hunter.alert_level = 10;
            hunter.set_behaviour_mode(e_creature_mode::attack);
        };
        run(30);
        EXPECT_EQ(victim.carrier, &hunter);
        return hunter;
    }
    void expect_monster_holds_ship_until_despawned(int32_t kind, float scale)
    {
        const uint32_t ship = add_vehicle(hollow_box(12, 6, 32), sea + mm_vec3d{100, 0, 0});
        find_vehicle(scene, ship)->total_mass = 10000; // heavy enough to attract monsters
        server.settings.difficulty.vehicle_damage = false;
        c_scene_object_animal& monster = *add_animal(kind, scale, {100, -80, 30}).live->animal;
        // Monsters circle deep below their prey for minutes, and a kraken takes hold only at the end of a siege. This
        // one attacks from there as soon as it has found the ship, and its siege is always about to end.
        ASSERT_TRUE(run_until(
            [&]
            {
                if (monster.state == e_animal_state::chase || monster.state == e_animal_state::bite)
                {
                    monster.state = e_animal_state::bite;
                    monster.state_timer = 150;
                }
                return monster.seized_vehicle_id == ship;
            },
            20000))
            << static_cast<int>(monster.state) << " at depth " << monster.get_position().y;
        run(30);
        EXPECT_EQ(run_script("server.despawnVehicle(" + std::to_string(ship) + ", true)"), "true");
        ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, ship); }));
        EXPECT_FALSE(monster.is_holding_prey());
        run(120);
        EXPECT_LT(vec3d_distance(monster.get_position(), sea), 2000);
    }

    uint32_t pet_id = 0, player_id = 0;
    test_addon addon{*scene.scripts};
};

using wildlife_slow = wildlife;

} // namespace

TEST_F(wildlife, hostile_numbers_spawn_nothing)
{
    server.application_data.fish_spawn_rate = 0;
    const uint32_t boat = add_vehicle(hollow_box(8, 4, 12), sea + mm_vec3d{100, 0, 0});
    const uint32_t store = add_vehicle_file(
        vehicle_design().add("coal_hopper", {}, R"(fill_fraction="0")").make_static().to_xml().c_str(), sea);
    server.settings.difficulty.sharks = false;
    const uint32_t last_id = objects.object_counter;
    client->ask<c_client_to_server_request_debug_spawn_animal>(placed_at(sea), 7, 1.0f);
    client->ask<c_client_to_server_request_spawn_creature>(placed_at(sea), 100000, 1.0f);
    client->ask<c_client_to_server_request_spawn_fish>(43, sea, mm_vec3{0, 0, 1}, 1.0f);
    client->ask<c_client_to_server_request_spawn_fish>(0, sea, mm_vec3{0, 0, 1}, 1e9f);
    client->ask<c_client_to_server_request_spawn_projectile>(15, 0, mm_vec3d(), mm_vec3{0, 600, 0}, mm_vec3(),
                                                             uint16_t{0});
    server.ask<c_client_to_server_request_spawn_coal>(sea + mm_vec3d{0, 0.25, 0}, mm_vec3(), 43);
    run(120);
    const auto& hopper = get_component<c_scene_vehicle_component_steam>(*find_vehicle(scene, store), {});
    EXPECT_EQ(std::ranges::count(hopper.coal_island->amount, 0), std::ssize(hopper.coal_island->amount));
    EXPECT_EQ(objects.object_counter, last_id);
    for (const std::unique_ptr<c_fish>& fish : scene.wildlife->fish)
        EXPECT_TRUE(fish->species < 43 && fish->scale <= 100);
    EXPECT_LT(vec3_length(get_body(boat).linear_velocity), 5);
}

TEST_F(wildlife, fish_follow_the_spawn_rate_during_the_session)
{
    const mm_ring_queue<std::unique_ptr<c_fish>>& fish = scene.wildlife->fish;
    server.application_data.fish_spawn_rate = 0;
    run(2);
    const uint32_t count = fish.size();
    run(60);
    EXPECT_LE(fish.size(), count);
    server.application_data.fish_spawn_rate = 3;
    EXPECT_TRUE(run_until([&] { return fish.size() > 2 * c_wildlife_manager::fish_per_spawn_rate; }, 3000));
}

TEST_F(wildlife, fish_swims_on_the_server_and_on_the_client)
{
    server.application_data.fish_spawn_rate = 0;
    run(60); // fish only stay once there is a player in the water
    const mm_vec3d start = sea + mm_vec3d{40, -10, 0};
    const uint32_t id = scene.wildlife->next_fish_id;
    scene.wildlife->spawn_fish(network, 0, start, {1, 0, 0}, 1);
    for (const c_scene* const world : {&scene, &seen()})
    {
        const auto has_swum = [&]
        {
            const c_fish* const fish = world->wildlife->find_fish(id);
            return fish && vec3d_distance(fish->get_position(), start) > 5;
        };
        EXPECT_TRUE(run_until(has_swum, 2000));
    }
}

TEST_F(wildlife, fish_sink_with_the_water_of_a_whirlpool)
{
    server.application_data.fish_spawn_rate = 0;
    run(60); // fish only stay once there is a player in the water
    const uint32_t first = scene.wildlife->next_fish_id;
    for (const double distance : {30, 60, 100})
        scene.wildlife->spawn_fish(network, 0, sea + mm_vec3d{distance, -4, 0}, {1, 0, 0}, 1);
    run_script("server.spawnWhirlpool(matrix.translation(" + std::to_string(sea.x) + ", 0, " + std::to_string(sea.z) +
               "), 1)");
    for (int second = 0; second < 15; ++second)
    {
        run(60);
        for (const c_scene* const world : {&scene, &seen()})
            for (uint32_t id = first; id < first + 3; ++id)
            {
                const c_fish* const fish = world->wildlife->find_fish(id);
                ASSERT_TRUE(fish);
                EXPECT_LT(fish->get_position().y, world->ocean->get_surface_height(fish->get_position()) + 1);
            }
    }
    EXPECT_LT(scene.ocean->get_surface_height(sea), -10);
}

TEST_F(wildlife, gunfire_scares_fish_as_far_as_it_is_heard)
{
    server.application_data.fish_spawn_rate = 0;
    run(60); // fish only stay once there is a player in the water
    const c_fish& fish = *scene.wildlife->add_fish(0, sea + mm_vec3d{60, -5, 0}, {1, 0, 0}, 1);
    run(30);
    const auto hit_water = [&](double distance)
    {
        scene.projectiles->explosion_feedback.push_back({fish.get_position() + mm_vec3d{distance, 0, 0}, 500});
        run(2);
        return fish.state == e_fish_state::fleeing;
    };
    EXPECT_FALSE(hit_water(600));
    EXPECT_TRUE(hit_water(400));
}

// Snapshots are frequent for fish within 25 m.
TEST_F(wildlife, distance_of_a_large_fish_ends_at_its_surface)
{
    server.application_data.fish_spawn_rate = 0;
    run(60);                   // fish only stay once there is a player in the water
    constexpr int32_t cod = 9; // 1 m long
    const auto count_snapshots = [&](float scale)
    {
        const c_fish& fish = *scene.wildlife->add_fish(cod, sea + mm_vec3d{32, -12, 0}, {0, 0, 1}, scale);
        run(60);
        std::set<uint32_t> ticks;
        for (int i = 0; i < 100; ++i)
        {
            run(1);
            ticks.insert(fish.mesh_state.peer_states[0].last_send_tick);
        }
        return ticks.size();
    };
    EXPECT_LE(count_snapshots(1), 2u);
    EXPECT_GE(count_snapshots(60), 8u) << "its radius is 15 m";
}

TEST_F(wildlife, character_released_by_a_wolf_stands_on_the_ground)
{
    c_scene_object_creature& hunter = feed_wolf();
    const c_scene_object_character& victim = *hunter.held_object->as_character();
    ASSERT_LT(victim.get_position().y, ground + 0.7); // dragged along on its back
    after_server_step = {};
    hunter.set_behaviour_mode(e_creature_mode::idle);
    ASSERT_TRUE(run_until([&] { return !victim.carrier; }, 10));
    EXPECT_NEAR(victim.get_position().y, ground + 0.8, 0.05);
}

TEST_F(wildlife, wolf_that_a_script_leads_away_leaves_its_prey)
{
    c_scene_object_creature& hunter = feed_wolf();
    after_server_step = {};
    const mm_vec3d target = mat4d_get_translation(on_land(0, 60));
    run_script("server.setCreatureMoveTarget(" + std::to_string(hunter.id) + ", matrix.translation(" +
               std::to_string(target.x) + ", " + std::to_string(target.y) + ", " + std::to_string(target.z) + "))");
    EXPECT_TRUE(run_until([&] { return vec3d_distance(hunter.get_position(), target) < 4; }, 900));
}

TEST_F(wildlife, player_who_joins_sees_whom_a_wolf_drags)
{
    const c_scene_object_creature& hunter = feed_wolf();
    const uint32_t victim = hunter.held_object->as_character()->record->id;
    simulated_machine& late = start_client(3);
    ASSERT_TRUE(run_until([&] { return late.application.scene->local_player != nullptr; }));
    late.ask<c_client_to_server_request_teleport>(hunter.get_position() + mm_vec3d{20, 0, 0});
    EXPECT_TRUE(run_until(
        [&]
        {
            const c_scene_object_character* const copy = late.application.scene->dynamics->find_character(victim);
            return copy && copy->carrier && copy->carrier == late.application.scene->dynamics->find_creature(hunter.id);
        },
        600));
}

TEST_F(wildlife_slow, players_who_join_beside_a_fast_boat_have_the_servers_fish)
{
    const uint32_t boat = add_vehicle(hollow_box(12, 6, 32) + part_at("seat", 6, 6, 16), sea);
    client->ask<c_client_to_server_request_attach_character_to_seat>(get_player().character->id,
                                                                     c_component_address{boat, 0, {6, 6, 16}});
    after_server_step = [&] {
        scene.physics->set_linear_velocity(&get_body(boat), {30, get_body(boat).linear_velocity.y, 0});
    };
    const auto sail_to = [&](double distance)
    { return run_until([&] { return get_body(boat).transform.columns[3].xyz.x > sea.x + distance; }, 6000); };
    ASSERT_TRUE(sail_to(250)); // the first fish are left behind now
    const uint32_t first_id = scene.wildlife->next_fish_id;
    for (uint64_t account = 3; account < 13; ++account)
    {
        const c_scene& world = *start_client(account).application.scene;
        ASSERT_TRUE(run_until([&] { return world.local_player != nullptr; }));
        ASSERT_TRUE(sail_to(250 + 20.0 * static_cast<double>(account)));
    }
    after_server_step = {};
    server.application_data.fish_spawn_rate = 0;
    EXPECT_GT(scene.wildlife->next_fish_id, first_id + 10) << "few fish appeared while the players joined";
    ASSERT_GT(scene.wildlife->fish.size(), 10u);
    for (const std::unique_ptr<simulated_machine>& machine : clients)
        EXPECT_TRUE(run_until([&] { return list_fish(*machine->application.scene) == list_fish(scene); }, 200));
}

TEST_F(wildlife, zombie_bites_the_character_in_front_of_it)
{
    add_land();
    const c_pseudo_object& victim = add_person(on_land(0, 0));
    const mm_vec3d place = mat4d_get_translation(on_land(0, 10));
    const std::string spawned = run_script("server.spawnCreature(matrix.translation(" + std::to_string(place.x) + "," +
                                           std::to_string(place.y) + "," + std::to_string(place.z) + "), 64, 1)");
    EXPECT_TRUE(spawned.ends_with(" true")) << spawned;
    const auto get_health = [&]
    { return std::stof(run_script("server.getCharacterData(" + std::to_string(victim.id) + ").hp")); };
    ASSERT_TRUE(run_until([&] { return victim.pseudo_health < 100; }, 3600));
    EXPECT_EQ(get_health(), 75);
    run(60);
    EXPECT_EQ(get_health(), 75);
    EXPECT_TRUE(run_until([&] { return victim.pseudo_health < 75; }, 3600));
    EXPECT_EQ(get_health(), 50);
}

// A script that spawns a horde at one point must not kill it.
TEST_F(wildlife, creatures_that_appear_in_one_place_push_each_other_apart_alive)
{
    add_land();
    std::vector<const c_pseudo_object*> horde;
    for (int i = 0; i < 8; ++i)
        horde.push_back(objects.spawn_creature(1, on_land(0, 0), 64));
    run(240);
    for (const c_pseudo_object* const zombie : horde)
        EXPECT_GT(zombie->pseudo_health, 0) << zombie->id;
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
    ASSERT_FALSE(all.empty());
    for (const int32_t kind : {shark, whale, kraken})
        all.push_back(&add_animal(kind, 1, {-60.0 * (kind + 1), -20, 0}));
    run(1200);
    // The copies lag behind, so each is compared with the places where the original has been during the last second.
    std::map<const c_pseudo_object*, std::vector<mm_vec3d>> paths;
    for (int tick = 0; tick < 60; ++tick, run(1))
    {
        for (const c_pseudo_object* const object : all)
            paths[object].push_back(object->get_position());
    }
    for (const c_pseudo_object* const object : all)
    {
        SCOPED_TRACE(testing::Message() << "creature " << object->creature_type << ", animal " << object->animal_type);
        const c_scene_object* const copy = seen().dynamics->find_live_object(object->id);
        ASSERT_TRUE(object->live && copy);
        EXPECT_GT(object->pseudo_health, 0);
        EXPECT_LT(vec3d_distance(object->get_position(), sea), 1000);
        double error = DBL_MAX;
        for (const mm_vec3d& place : paths[object])
            error = std::min(error, vec3d_distance(place, copy->get_position()));
        EXPECT_LT(error, 1);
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

TEST_F(wildlife, dog_fetches_a_light_and_holds_it_until_it_is_gone)
{
    constexpr int32_t smoldering = 4;
    add_land();
    const c_scene_object_creature& fetcher =
        *wait_until_live(*objects.spawn_creature(1, on_land(0, 0), dog)).live->creature;
    for (const auto type : {e_dynamic_object_type::glow_stick, e_dynamic_object_type::flare})
    {
        c_pseudo_object& light = *objects.spawn_object(on_land(3, -4), type);
        light.flare_state = smoldering;
        wait_until_live(light);
        ASSERT_TRUE(run_until(
            [&] { return fetcher.held_object && seen().dynamics->find_creature(fetcher.id)->held_object; }, 2000));
        if (light.is_flare())
            light.live->flare->smoulder_time = 0.5f;
        else
            light.lifespan = light.time_alive + 30;
        run(120);
        EXPECT_FALSE(fetcher.held_object || seen().dynamics->find_creature(fetcher.id)->held_object);
        EXPECT_FALSE(fetcher.owner.attach_state.carrying_object.is_attached);
    }
}

TEST_F(wildlife, dog_is_carried_to_a_seat_lifted_out_and_put_down)
{
    meet_dog();
    const uint32_t bench = add_vehicle_file(vehicle_design().add("seat_passenger", {}).make_static().to_xml().c_str(),
                                            mat4d_get_translation(on_land(3, -2)));
    for (int journey = 0; journey < 2; ++journey)
    {
        client->ask<c_client_to_server_request_attach_character_to_character>(player_id, pet_id);
        ASSERT_TRUE(is_dog([](const c_scene_object_creature& it) { return it.carrier && !it.seat; }));
        if (journey == 1)
            break;
        client->ask<c_client_to_server_request_attach_character_to_seat>(pet_id, c_component_address{bench, 0, {}});
        ASSERT_TRUE(is_dog([](const c_scene_object_creature& it)
                           { return !it.carrier && it.seat && it.seat->creature == &it; }));
    }
    const auto& seat = get_component<c_scene_vehicle_component_seat>(*find_vehicle(scene, bench), {});
    EXPECT_FALSE(seat.has_occupant());
    client->ask<c_client_to_server_request_pickup_movable_object>(player_id, 0u, false, mm_vec3());
    EXPECT_TRUE(is_dog([](const c_scene_object_creature& it) { return !it.carrier && !it.seat; }));
    run(60);
    EXPECT_NEAR(objects.find_creature(pet_id)->get_position().y, ground + 0.5, 1);
}

TEST_F(wildlife, seated_dog_moves_to_another_seat)
{
    meet_dog();
    constexpr mm_vec3i seats[] = {{0, 0, 0}, {0, 0, 8}};
    vehicle_design design;
    for (const mm_vec3i& voxel : seats)
        design.add("seat_passenger", voxel);
    const uint32_t bench =
        add_vehicle_file(design.make_static().to_xml().c_str(), mat4d_get_translation(on_land(3, -2)));
    for (const mm_vec3i& voxel : seats)
    {
        network.send_to_all<c_server_to_client_event_attach_character_to_seat>(pet_id, uint16_t{0},
                                                                               c_component_address{bench, 0, voxel});
        EXPECT_TRUE(
            is_dog([&](const c_scene_object_creature& it) { return it.seat && it.seat->voxel_position == voxel; }));
    }
}

TEST_F(wildlife, despawned_vehicle_leaves_its_seated_dog_behind)
{
    meet_dog();
    const uint32_t bench = add_vehicle_file(vehicle_design().add("seat_passenger", {}).make_static().to_xml().c_str(),
                                            mat4d_get_translation(on_land(3, -2)));
    client->ask<c_client_to_server_request_attach_character_to_character>(player_id, pet_id);
    ASSERT_TRUE(is_dog([](const c_scene_object_creature& it) { return it.carrier != nullptr; }));
    client->ask<c_client_to_server_request_attach_character_to_seat>(pet_id, c_component_address{bench, 0, {}});
    ASSERT_TRUE(is_dog([](const c_scene_object_creature& it) { return it.seat != nullptr; }));
    scene.vehicles->find_record(bench)->request_removal();
    ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, bench) && !find_vehicle(seen(), bench); }));
    EXPECT_TRUE(is_dog([](const c_scene_object_creature& it) { return it.alive && !it.seat; }));
}

TEST_F(wildlife, dog_on_a_deck_stands_on_firm_ground_for_the_player)
{
    const mm_vec3d deck = sea + mm_vec3d{0, 20, 0};
    add_vehicle_file(vehicle_design().fill({-10, 0, -10}, {10, 0, 10}).make_static().to_xml().c_str(), deck);
    const uint32_t id = wait_until_live(*objects.spawn_creature(1, placed_at(deck + mm_vec3d{0, 1.2, 0}), dog)).id;
    EXPECT_TRUE(run_until([&] { return seen().dynamics->find_creature(id)->ground_contact; }, 200));
}

TEST_F(wildlife, only_a_calm_dog_can_be_petted)
{
    meet_dog();
    const auto is_petted = [](const c_scene_object_creature& it)
    { return it.behaviour_mode == e_creature_mode::petted; };
    c_scene_object_creature& pet = *objects.find_creature(pet_id);
    pet.set_behaviour_mode(e_creature_mode::flee);
    client->ask<c_client_to_server_request_pet_creature>(player_id, pet_id);
    EXPECT_FALSE(run_until([&] { return is_petted(pet); }, 30));

    pet.set_behaviour_mode(e_creature_mode::idle);
    const float health = std::exchange(pet.owner.pseudo_health, 0);
    client->ask<c_client_to_server_request_pet_creature>(player_id, pet_id);
    EXPECT_FALSE(run_until([&] { return is_petted(pet); }, 30));
    pet.owner.pseudo_health = health;

    pet.set_behaviour_mode(e_creature_mode::idle);
    client->ask<c_client_to_server_request_pet_creature>(/*claims to be*/ pet_id, pet_id);
    ASSERT_TRUE(is_dog(is_petted));
    EXPECT_EQ(pet.target_id, player_id);
    EXPECT_TRUE(is_dog([&](const c_scene_object_creature& it) { return !is_petted(it); }));
}

TEST_F(wildlife, dog_comes_and_stops_when_its_whistle_says_so)
{
    meet_dog();
    const auto key = [&](int32_t action, int32_t is_down, uint32_t ticks)
    {
        post_event(client->application.game_to_logic_queue, c_event_game_to_logic_key_action{action, is_down});
        run(ticks);
    };
    const auto blow = [&](uint32_t ticks)
    {
        key(action_equipment_use, 1, ticks);
        key(action_equipment_use, 0, 10);
    };
    client->ask<c_client_to_server_request_sync_item_slot>(
        1, make_full_item(c_item_data::inventory_equipment_dog_whistle));
    run(30);
    key(action_equipment_cycle_next, 1, 10);
    blow(10);
    blow(10);
    const c_scene_object_creature& pet = *objects.find_creature(pet_id);
    ASSERT_TRUE(run_until([&] { return pet.behaviour_mode == e_creature_mode::follow; }, 100));
    EXPECT_EQ(pet.target_id, player_id);
    blow(60);
    EXPECT_TRUE(run_until([&] { return pet.behaviour_mode == e_creature_mode::idle; }, 100));
}

TEST_F(wildlife, player_who_joins_sees_a_dog_follow_its_owner)
{
    meet_dog();
    c_scene_object_creature& pet = *objects.find_creature(pet_id);
    pet.set_behaviour_mode(e_creature_mode::follow);
    pet.set_target_id(player_id);
    const simulated_machine& late = start_client(3);
    EXPECT_TRUE(run_until(
        [&]
        {
            const c_scene_object_creature* const copy = late.application.scene->dynamics->find_creature(pet_id);
            return copy && copy->behaviour_mode == e_creature_mode::follow && copy->target_id == player_id;
        }));
}

TEST_F(wildlife, bird_flees_from_a_person_and_comes_down_on_the_water)
{
    c_scene_object_perch perch;
    mat4d_get_translation(perch.transform) = sea + mm_vec3d{0, 5, 0};
    c_scene_bird bird(perch, 0, scene.skeletons->get("meshes/animal_bird_seagull.anim"));
    const auto update_until = [&](e_bird_state state, const c_wildlife_disturbances& disturbances, int ticks)
    {
        for (; ticks > 0 && bird.state != state; --ticks)
            bird.update(*scene.ocean, *scene.tiles, disturbances);
        return bird.state == state;
    };
    const auto make_visitor = [&](double distance) -> c_wildlife_disturbances {
        return {{.is_character = true, .position = perch.get_position() + mm_vec3d{distance, 0, 0}, .movement = 64}};
    };
    EXPECT_FALSE(update_until(e_bird_state::taking_off, make_visitor(14), 3000));
    EXPECT_TRUE(perch.occupied);

    ASSERT_TRUE(update_until(e_bird_state::taking_off, make_visitor(12), 1));
    EXPECT_FALSE(perch.occupied);
    EXPECT_LT(bird.heading.x, 0);
    ASSERT_TRUE(update_until(e_bird_state::flying, {}, 10000));
    EXPECT_GT(bird.get_position().y, 300);
    ASSERT_TRUE(update_until(e_bird_state::landing, {}, 100000));
    ASSERT_TRUE(update_until(e_bird_state::perched, {}, 10000));
    EXPECT_NEAR(bird.get_position().y, scene.ocean->get_surface_height(bird.get_position()), 0.1);
}

TEST_F(wildlife, creature_keeps_its_head_turned_to_who_stands_beside_it)
{
    add_land();
    add_person(on_land(4, -4));
    const uint32_t id = wait_until_live(*objects.spawn_creature(1, on_land(0, 0), dog)).id;
    ASSERT_TRUE(run_until(
        [&]
        {
            const c_scene_object_creature* const copy = seen().dynamics->find_creature(id);
            return copy && std::abs(copy->head_yaw) > 0.4f;
        },
        200));
    run(10);
    EXPECT_TRUE(seen().dynamics->find_creature(id)->looking);
}

TEST_F(wildlife, killed_creature_collapses_on_both_sides)
{
    add_land();
    c_scene_object_creature& victim = *wait_until_live(*objects.spawn_creature(1, on_land(0, 0), dog)).live->creature;
    run(60);
    const double standing = victim.get_position().y - ground;
    victim.direct_damage = -victim.owner.pseudo_health;
    run(200);
    for (const c_scene_object_creature* const body : {&victim, seen().dynamics->find_creature(victim.id)})
    {
        ASSERT_FALSE(body->ragdoll.empty());
        EXPECT_LT(body->ragdoll.get_position().y - ground, 0.6 * standing) << "it lies on its side";
    }
    EXPECT_NEAR(victim.get_position().y, ground, 1);

    const mm_vec3d start = victim.get_position();
    victim.ragdoll.set_velocity(*scene.physics, {8, 4, 0}); // as by an explosion
    run(200);
    EXPECT_GT(vec3d_distance(victim.get_position(), start), 2);
    const c_scene_object_creature& copy = *seen().dynamics->find_creature(victim.id);
    EXPECT_LT(vec3d_distance(copy.get_position(), victim.get_position()), 0.5);
    EXPECT_LT(vec3d_distance(copy.ragdoll.get_position(), victim.ragdoll.get_position()), 1.5);

    victim.ragdoll.set_velocity(*scene.physics, {0, 30, 0});
    run(1);
    const mm_vec3d target = start + mm_vec3d{0, 50, 0};
    run_script("server.setObjectPos(" + std::to_string(victim.id) + ", matrix.translation(" + std::to_string(target.x) +
               ", " + std::to_string(target.y) + ", " + std::to_string(target.z) + "))");
    run(20);
    EXPECT_NEAR(victim.get_position().y, target.y, 1) << "what a script moves starts at rest";
}

// It is 100 m long, and scripts and players put it into water of any depth.
TEST_F(wildlife, kraken_with_its_tentacles_in_the_ground_stays_in_the_sea)
{
    constexpr float half = 120, step = 12;
    std::vector<mm_vec3> triangles;
    for (float x = -half; x < half; x += step)
        for (float z = -half; z < half; z += step)
            for (const mm_vec2& corner : {mm_vec2{0, 0}, {0, step}, {step, 0}, {step, 0}, {0, step}, {step, step}})
                triangles.push_back({x + corner.x, 0, z + corner.y});
    std::vector<const c_pseudo_object*> krakens;
    for (const double depth : {32, 46})
    {
        const mm_vec3d surface = sea + mm_vec3d{krakens.size() * 300.0, 0, 0};
        auto mesh =
            std::make_unique<mm_physics_scene_object_triangle_mesh>(surface - mm_vec3d{0, depth, 0}, 0.0f, 0, 0);
        mesh->build_shape(triangles);
        auto set = std::make_unique<mm_physics_mesh_data>();
        set->mesh_objects.push_back(mesh.release());
        set->update_bounds();
        mm_physics_scene_object& seabed = *set->mesh_objects[0];
        scene.physics->add_triangle_mesh_set(std::move(set));
        scene.physics->set_collision_flags(&seabed, physics_flag_static); // as scenery does
        krakens.push_back(&wait_until_live(*objects.spawn_animal(1, placed_at(surface - mm_vec3d{0, 6, 0}), kraken)));
    }
    for (int second = 0; second < 5; ++second)
    {
        run(60);
        for (const c_pseudo_object* const animal : krakens)
            EXPECT_LT(animal->get_position().y, sea.y + 5);
    }
}

TEST_F(wildlife, shark_releases_its_prey_when_the_rules_forbid_hunting)
{
    server.settings.difficulty.player_damage = false;
    const c_pseudo_object& swimmer = add_person(placed_at(sea + mm_vec3d{30, 0, 0}));
    c_scene_object_animal& hunter = *add_animal(shark, 1, {35, -1, 0}).live->animal;
    hunter.target_id = swimmer.id;
    hunter.state = e_animal_state::bite;
    ASSERT_TRUE(run_until([&] { return hunter.seized_character != nullptr; }, 3000));
    server.settings.difficulty.sharks = false;
    run(10);
    EXPECT_FALSE(hunter.is_holding_prey());
    EXPECT_EQ(hunter.state, e_animal_state::roam);
}

TEST_F(wildlife_slow, shark_attacks_a_swimmer)
{
    server.settings.difficulty.player_damage = false;
    add_wall(sea + mm_vec3d{-150, 0, 0}, {60, 5, 60});
    teleport_player(sea + mm_vec3d{-150, 6.2, 0}); // out of its reach
    add_person(placed_at(sea + mm_vec3d{30, 0, 0}));
    c_scene_object_animal& hunter = *add_animal(shark, 1, {30, -3, 30}).live->animal;
    hunter.circle_radius = 0; // skips the long approach
    ASSERT_TRUE(run_until([&] { return hunter.seized_character != nullptr; }, 8000)) << static_cast<int>(hunter.state);
    const c_scene_object_character& prey = *hunter.seized_character;
    run(60);
    EXPECT_LT(vec3d_distance(prey.get_position(), hunter.get_position()), 3);
    EXPECT_TRUE(run_until([&] { return !prey.is_held(); }, 1300));
}

TEST_F(wildlife_slow, shark_does_not_push_a_ship_with_people_on_deck)
{
    server.settings.difficulty.player_damage = false;
    const uint32_t ship = add_vehicle_file(read_sample("fishing_boat").c_str(), sea + mm_vec3d{30, 0, 0});
    run(300);
    const auto get_place = [&] { return mat4d_get_translation(find_vehicle(scene, ship)->transform); };
    const c_pseudo_object& person = add_person(placed_at(get_place() + mm_vec3d{0, 4, 0}));
    run(120);
    const mm_vec3d start = get_place();
    c_scene_object_animal& hunter = *add_animal(shark, 1, {50, -3, 20}).live->animal;
    hunter.circle_radius = 0; // skips the long approach
    double nearest = 1000;
    for (int second = 0; second < 40; ++second)
    {
        run(60);
        nearest = std::min(nearest, vec3d_distance(get_place(), hunter.get_position()));
    }
    EXPECT_EQ(person.live->character->ground.vehicle_id, ship);
    EXPECT_LT(vec3d_distance(get_place(), start), 5) << "waves alone move it by up to 3 m";
    EXPECT_LT(nearest, 30) << "the shark has come for the person";
}

TEST_F(wildlife_slow, megalodon_holds_a_ship_until_it_is_despawned)
{
    expect_monster_holds_ship_until_despawned(shark, 11);
}

TEST_F(wildlife_slow, kraken_holds_a_ship_until_it_is_despawned)
{
    expect_monster_holds_ship_until_despawned(kraken, 1);
}

TEST_F(wildlife_slow, land_animals_stay_on_their_island)
{
    constexpr double half_side = 8;
    constexpr int32_t cow = 18;
    add_wall(sea + mm_vec3d{0, -4.5, 0}, {half_side, 5, half_side});
    teleport_player(sea + mm_vec3d{0, 2, 0});
    std::vector<uint32_t> herd;
    for (int32_t i = 0; i < 4; ++i)
        herd.push_back(
            wait_until_live(*objects.spawn_creature(1, placed_at(sea + mm_vec3d{4.0 * i - 6, 1.5, 0}), cow)).id);
    run(3000);
    for (const uint32_t id : herd)
    {
        const mm_vec3d place = objects.find_creature(id)->get_position() - sea;
        EXPECT_LT(max(std::abs(place.x), std::abs(place.z)), half_side + 1)
            << place.x << " " << place.y << " " << place.z;
    }
}

TEST_F(wildlife_slow, land_animals_that_roam_or_run_on_a_beach_stay_dry)
{
    constexpr float half = 60, step = 4, slope = 0.12f, summit = 3;
    std::vector<mm_vec3> triangles;
    for (float x = -half; x < half; x += step)
    {
        for (float z = -half; z < half; z += step)
        {
            for (const mm_vec2& corner : {mm_vec2{0, 0}, {step, 0}, {0, step}, {step, 0}, {step, step}, {0, step}})
            {
                const mm_vec2 place = {x + corner.x, z + corner.y};
                triangles.push_back({place.x, summit - slope * std::hypot(place.x, place.y), place.y});
            }
        }
    }
    auto mesh = std::make_unique<mm_physics_scene_object_triangle_mesh>(sea, 0.0f, 0, 0);
    mesh->build_shape(triangles);
    auto set = std::make_unique<mm_physics_mesh_data>();
    set->mesh_objects.push_back(mesh.release());
    set->update_bounds();
    mm_physics_scene_object& island = *set->mesh_objects[0];
    scene.physics->add_triangle_mesh_set(std::move(set));
    scene.physics->set_collision_flags(&island, physics_flag_static); // as scenery does
    add_person(placed_at(sea + mm_vec3d{0, summit + 1.5, 0}));        // frightens hares

    std::vector<uint32_t> herd;
    for (int i = 0; i < 12; ++i)
    {
        const int32_t kind = std::array{creature_hereford_cow, creature_mountain_hare, creature_highland_sheep}[i % 3];
        const mm_vec3d place = {12 * std::sin(0.52 * i), summit, 12 * std::cos(0.52 * i)};
        herd.push_back(wait_until_live(*objects.spawn_creature(1, placed_at(sea + place), kind)).id);
    }
    std::map<uint32_t, int> seconds_afloat;
    double travel = 0;
    for (int second = 0; second < 90; ++second)
    {
        for (size_t i = 0; i < herd.size() && second % 20 == 0; i += 2)
            objects.find_creature(herd[i])->set_behaviour_mode(e_creature_mode::panic);
        run(60);
        for (const uint32_t id : herd)
        {
            const c_scene_object_creature& animal = *objects.find_creature(id);
            seconds_afloat[id] += animal.submersion > animal.swimming_submersion;
            travel += vec3_length(animal.velocity);
        }
    }
    for (const auto& [id, seconds] : seconds_afloat)
        EXPECT_LE(seconds, 2) << objects.find_creature(id)->definition.mesh.c_str();
    EXPECT_GT(travel, 1000);
}

TEST_F(wildlife_slow, animals_go_around_a_parked_car)
{
    add_land();
    const uint32_t car = add_vehicle_file(read_example_vehicle("car").c_str(), sea + mm_vec3d{0, ground + 1, 0});
    run(300);
    const auto get_place = [&] { return get_body(car).transform.columns[3].xyz; };
    const mm_vec3d start = get_place();
    c_scene_object_creature& cow =
        *wait_until_live(*objects.spawn_creature(1, on_land(-6, 0), creature_hereford_cow)).live->creature;
    for (int crossing = 0; crossing < 12; ++crossing)
    {
        const bool is_led = crossing % 4 < 2;
        const mm_vec3d target = get_place() + mm_vec3d{crossing % 2 ? -8.0 : 8.0, 0, 0};
        cow.set_behaviour_mode(is_led ? e_creature_mode::go_to_point : e_creature_mode::wander);
        cow.move_target = target;
        run(600);
        EXPECT_LT(vec3d_distance(get_place(), start), 0.3);
        EXPECT_TRUE(!is_led || vec3d_distance(cow.get_position(), target) < 4);
    }
}
