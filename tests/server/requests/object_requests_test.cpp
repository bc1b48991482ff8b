#include <gmock/gmock.h>

#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "game/requests/object_budget.h"
#include "network/events/object_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "physics/ticking_world.h"
#include "support/captured_log.h"
#include "support/near.h"
#include "support/record_copy.h"
#include "support/session_in_memory.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectile_types.h"

namespace
{

using e_type = e_dynamic_object_type;

struct object_requests : testing::Test, session_in_memory
{
    object_requests() { get_content_pack_flags().weapons_content_enabled = true; }

    c_pseudo_object& add(e_type type, const mm_mat4d& transform, uint32_t segments = 1)
    {
        c_pseudo_object& object = objects.add_object(transform, type);
        object.drill_segments = segments;
        scene.add_live_object(network, object);
        return object;
    }
    // Joins with everything that players throw.
    mm_network_peer& join_equipped(uint16_t id)
    {
        mm_network_peer& peer = join(id, {});
        uint32_t slot = 3;
        for (const c_item_data::e_item item :
             {c_item_data::inventory_equipment_flare, c_item_data::inventory_equipment_flaregun,
              c_item_data::inventory_equipment_glowstick})
            peer.character->inventory.slots[slot++] = {.item = item, .uses = 1};
        return peer;
    }
    c_pseudo_object& newest() const { return *objects.objects.back(); }
    uint32_t add_vehicle(uint64_t owner)
    {
        c_vehicle_record& record = scene.vehicles->add_record({});
        record.spawner_account = owner;
        return record.id;
    }
    // Handles a request that a vehicle's part has queued on the server.
    template <class request> c_pseudo_object& ask_as_vehicle(request&& filled)
    {
        c_request_list requests;
        send_record<request>(requests, std::move(filled));
        handle_client_request(session, *network.find_peer(0), requests);
        return newest();
    }

    c_scene& scene = *application.scene;
    c_pseudo_object_table& objects = *scene.dynamics;
    mm_network_peer& player = join_equipped(1);
};

} // namespace

TEST_F(object_requests, launch_the_flare_that_is_asked_for_and_keep_no_more_than_32)
{
    const auto launch = [&](const mm_vec3& velocity, bool is_fired, bool is_small, bool is_chaff)
    {
        ask<c_client_to_server_request_launch_flare>(*network.find_peer(0), mm_vec3d{1, 2, 3}, velocity, 0.0f, 0x00FF00,
                                                     is_fired, is_small, false, true, false, is_chaff);
        return newest().type;
    };
    EXPECT_EQ(launch({}, false, true, true), e_type::flare);
    const c_pseudo_object& first = newest();
    EXPECT_EQ(first.transform, at(1, 2, 3)) << "without a direction it isn't turned";
    EXPECT_TRUE(take<c_server_to_client_event_launch_flare>(player).empty());
    EXPECT_EQ(launch({0, 9, 0}, true, true, true), e_type::chaff);
    EXPECT_EQ(launch({0, 9, 0}, true, true, false), e_type::small_flare);
    EXPECT_EQ(launch({0, 9, 0}, true, false, false), e_type::big_flare);
    EXPECT_TRUE(near(newest().transform.columns[2].xyz, {0, 1, 0}, 1e-4));
    EXPECT_EQ(newest().live->movable->body->linear_velocity, (mm_vec3{0, 9, 0}));
    EXPECT_EQ(newest().flare_color, (mm_color8{0, 255, 0, 0}));
    EXPECT_EQ(take<c_server_to_client_event_add_object>(player).size(), 4u);

    for (int flares = 3; flares < 32; ++flares)
        launch({}, true, false, false);
    ask<c_client_to_server_request_launch_glowstick>(player);
    EXPECT_TRUE(newest().live->light);
    EXPECT_FALSE(first.is_marked_for_removal());
    launch({}, true, false, false);
    EXPECT_TRUE(first.is_marked_for_removal());
}

TEST_F(object_requests, players_launch_only_the_flares_that_they_carry)
{
    const auto launch = [&](bool is_fired)
    {
        const uint32_t before = objects.objects.size();
        ask<c_client_to_server_request_launch_flare>(player, mm_vec3d{1, 2, 3}, mm_vec3{0, 9, 0}, 0.0f, -1, is_fired,
                                                     !is_fired, true, !is_fired, true, is_fired);
        return objects.objects.size() > before;
    };
    for (const bool is_fired : {false, true})
    {
        ASSERT_TRUE(launch(is_fired));
        const c_pseudo_object& flare = newest();
        EXPECT_EQ(flare.type, is_fired ? e_type::small_flare : e_type::flare);
        EXPECT_EQ(flare.flare_parachute, is_fired);
        EXPECT_FALSE(flare.flare_smoke || flare.flare_infrared);
        EXPECT_EQ(flare.flare_color, (mm_color8{255, 64, 32, 255}));
    }

    const captured_log log;
    for (int i = 0; i < 10; ++i)
        ask<c_client_to_server_request_launch_glowstick>(player);
    EXPECT_THAT(log.text(), testing::ContainsRegex("^8 flares or glow sticks of account 1001 .*\n$")) << "once";

    player.character->inventory = {};
    EXPECT_FALSE(launch(false) || launch(true));
    const uint32_t before = objects.objects.size();
    ask<c_client_to_server_request_launch_glowstick>(player);
    EXPECT_EQ(objects.objects.size(), before);
}

TEST_F(object_requests, light_beyond_the_limit_puts_out_one_of_whoever_has_the_most)
{
    std::vector<mm_network_peer*> crowd; // accounts of one address
    for (uint32_t id = 2; id < 22; ++id)
        crowd.push_back(&join_equipped(id));
    for (mm_network_peer* const peer : crowd)
        peer->address = "192.0.2.2";
    player.address = "192.0.2.1";
    for (const bool is_flare : {true, false})
    {
        const auto launch = [&](mm_network_peer& thrower)
        {
            if (is_flare)
                ask<c_client_to_server_request_launch_flare>(thrower, mm_vec3d(), mm_vec3(), 0.0f, 0, true, false,
                                                             false, false, false, false);
            else
                ask<c_client_to_server_request_launch_glowstick>(thrower);
            return &newest();
        };
        std::vector<const c_pseudo_object*> own, others;
        for (int i = 0; i < 10; ++i)
            own.push_back(launch(player));
        for (int i = 0; i < 40; ++i)
            others.push_back(launch(*crowd[i % crowd.size()]));
        const auto is_removed = [](const c_pseudo_object* object) { return object->is_marked_for_removal(); };
        EXPECT_EQ(std::ranges::count_if(own, is_removed), 0);
        EXPECT_EQ(std::ranges::count_if(others, is_removed), 18);
    }
}

TEST_F(object_requests, what_a_vehicle_creates_counts_for_its_owner)
{
    constexpr uint64_t absent = 77;
    const uint32_t own = add_vehicle(player.steam_id), others = add_vehicle(absent), ownerless = add_vehicle(0);
    std::map<uint32_t, std::vector<const c_pseudo_object*>> created;
    const auto count_left = [&](uint32_t vehicle_id)
    { return std::ranges::count(created[vehicle_id], false, &c_pseudo_object::is_marked_for_removal); };

    for (const auto& [vehicle_id, count] : {std::pair(own, 8), {ownerless, 8}, {others, 40}})
        for (int i = 0; i < count; ++i)
        {
            c_client_to_server_request_launch_flare request;
            request.flare = true;
            request.vehicle_id = vehicle_id;
            created[vehicle_id].push_back(&ask_as_vehicle(std::move(request)));
        }
    EXPECT_EQ(count_left(own), 8);
    EXPECT_EQ(count_left(ownerless), 8);
    EXPECT_EQ(count_left(others), 16);

    created.clear();
    player.character->inventory.slots[2] = {.item = c_item_data::inventory_equipment_fire_extinguisher};
    ask<c_client_to_server_request_discard_inventory_item>(player, 2, c_item_data(), player.character->id,
                                                           c_wire_matrix(at(0, 1, 0)), mm_vec3());
    const c_pseudo_object& dropped = newest();
    ASSERT_EQ(dropped.type, e_type::item);
    for (const auto& [vehicle_id, count] : {std::pair(others, 20), {own, 140}})
        for (int i = 0; i < count; ++i)
        {
            c_client_to_server_request_spawn_coal request;
            request.vehicle_id = vehicle_id;
            created[vehicle_id].push_back(&ask_as_vehicle(std::move(request)));
        }
    EXPECT_EQ(count_left(others), 20);
    EXPECT_EQ(count_left(own), 128);
    EXPECT_FALSE(dropped.is_marked_for_removal()) << "a drill takes away nothing that its owner has dropped";
    EXPECT_EQ(newest().creator_account, player.steam_id);
}

// A heap of hundreds of rods never comes to rest, and slows the server down.
TEST_F(object_requests, loose_drill_rods_are_limited_per_owner)
{
    const captured_log log;
    std::map<uint64_t, std::vector<c_pseudo_object*>> rods; // by account
    constexpr uint64_t nobody = 0, rigger = 77;             // rods of older worlds have no owner
    for (const auto& [account, count] : {std::pair(player.steam_id, 50), {nobody, 300}, {rigger, 130}})
        for (int i = 0; i < count; ++i)
        {
            c_pseudo_object& rod = add(e_type::drill_rod, at(i, 0, 0));
            rod.creator_account = account;
            if (account == rigger)
                rod.drill_rod->vehicle_constraints.push_back({}); // held by a rig
            rods[account].push_back(&rod);
        }
    const auto count_left = [&](uint64_t account)
    { return std::ranges::count(rods[account], false, &c_pseudo_object::is_marked_for_removal); };
    network.network_tick = 0;
    limit_loose_drill_rods(scene, network);
    EXPECT_EQ(count_left(player.steam_id), 50);
    EXPECT_EQ(count_left(nobody), 128);
    EXPECT_TRUE(rods[nobody].front()->is_marked_for_removal());
    EXPECT_EQ(count_left(rigger), 130);

    for (c_pseudo_object* const rod : rods[rigger])
        rod->drill_rod->vehicle_constraints.clear();
    limit_loose_drill_rods(scene, network);
    EXPECT_EQ(count_left(player.steam_id), 50);
    EXPECT_EQ(count_left(nobody) + count_left(rigger), 206) << "256 in the loaded world";
    EXPECT_NE(log.text().find("Too many drill rods of account 77 lie around"), std::string::npos) << log.text();

    c_pseudo_object& saved = *rods[player.steam_id][0];
    c_pseudo_object loaded;
    read_xml(write_xml(saved).c_str(), loaded);
    EXPECT_EQ(loaded.creator_account, player.steam_id);
}

TEST_F(object_requests, leave_no_light_of_a_player_who_is_kicked)
{
    ask<c_client_to_server_request_launch_flare>(player, mm_vec3d(), mm_vec3(), 0.0f, 0, false, false, false, false,
                                                 false, false);
    const c_pseudo_object& flare = newest();
    ask<c_client_to_server_request_launch_glowstick>(player);
    const c_pseudo_object& stick = newest();
    ask<c_client_to_server_request_spawn_grenade>(player, mm_vec3d(), mm_vec3());
    for (const bool is_kicked : {false, true})
    {
        if (is_kicked)
            network.kick_peer(player.peer_id);
        clean_up_after_player(scene, network, player);
        EXPECT_EQ(flare.is_marked_for_removal(), is_kicked);
        EXPECT_EQ(stick.is_marked_for_removal(), is_kicked);
        EXPECT_FALSE(newest().is_marked_for_removal());
    }
}

TEST_F(object_requests, make_lumps_of_known_materials_only)
{
    ask<c_client_to_server_request_spawn_coal>(player, mm_vec3d(), mm_vec3(), 0); // only the server mines
    for (const int32_t material : {-1, 11, 12})
        ask<c_client_to_server_request_spawn_coal>(*network.find_peer(0), mm_vec3d(), mm_vec3(), material);
    ASSERT_EQ(objects.live_objects.size(), 1u);
    EXPECT_EQ(newest().live->movable->type, e_movable_type::uranium_ingot);
}

TEST_F(object_requests, bomb_needs_an_existing_target)
{
    const c_pseudo_object& crate = add(e_type::none, at(10, 0, 0));
    const auto place = [&](uint32_t vehicle_id, int32_t object_id)
    {
        const uint32_t before = objects.object_counter;
        ask<c_client_to_server_request_place_bomb>(player, c_component_address{vehicle_id, 1}, false, object_id,
                                                   c_wire_matrix(at(0, 1, 0)));
        objects.update_live_objects(scene, network);
        return objects.object_counter != before;
    };
    EXPECT_FALSE(place(7, -1));
    EXPECT_FALSE(place(c_pseudo_object::no_id, 99));
    ASSERT_TRUE(place(c_pseudo_object::no_id, static_cast<int32_t>(crate.id)));
    EXPECT_EQ(newest().get_position(), (mm_vec3d{10, 1, 0}));
    EXPECT_TRUE(newest().live->movable->is_attached());
    ASSERT_TRUE(place(c_pseudo_object::no_id, -1));
    EXPECT_EQ(newest().get_position(), (mm_vec3d{0, 1, 0}));
    EXPECT_TRUE(newest().live->movable->body->collision_flags & physics_flag_static);
}

TEST_F(object_requests, weapons_need_to_be_allowed)
{
    const auto shoot = [&](mm_network_peer& sender)
    {
        ask<c_client_to_server_request_spawn_projectile>(sender, projectile_pistol, 0, mm_vec3d(), mm_vec3{0, 600, 0},
                                                         mm_vec3(), uint16_t{0});
        return take<c_server_to_client_event_spawn_projectile>(player).size() == 1;
    };
    const auto count_thrown = [&]
    {
        const uint32_t before = objects.object_counter;
        ask<c_client_to_server_request_spawn_grenade>(player, mm_vec3d(), mm_vec3());
        ask<c_client_to_server_request_place_bomb>(player, c_component_address{c_pseudo_object::no_id, 1}, false, -1,
                                                   c_wire_matrix(at(0, 1, 0)));
        objects.update_live_objects(scene, network);
        return objects.object_counter - before;
    };
    const auto detonate = [&](mm_network_peer& sender)
    {
        ask<c_client_to_server_request_detonate_bomb>(sender, 0);
        return !scene.explosions->pending_detonations.empty();
    };
    EXPECT_TRUE(shoot(player));
    EXPECT_EQ(count_thrown(), 2u);
    for (const bool has_content : {true, false})
    {
        get_content_pack_flags().weapons_content_enabled = has_content;
        get_game_mode_settings().ceasefire = has_content;
        EXPECT_FALSE(shoot(player));
        EXPECT_EQ(count_thrown(), 0u);
        EXPECT_FALSE(detonate(player));
        EXPECT_TRUE(shoot(*network.find_peer(0))); // for vehicle guns
    }
    get_content_pack_flags().weapons_content_enabled = true;
    mm_network_peer& other = join(2, {});
    EXPECT_FALSE(detonate(other));
    other.steam_id = player.steam_id; // as if the player had connected again
    EXPECT_TRUE(detonate(other));
}

TEST_F(object_requests, weld_and_cut_drill_rods_by_their_own_lengths)
{
    const c_pseudo_object& rod = add(e_type::drill_rod, at(0, 0, 10), 2);
    const c_pseudo_object& other = add(e_type::drill_rod, at(0, 0, 35), 3);
    const auto weld = [&](uint32_t id)
    {
        ask<c_client_to_server_request_weld_drill_rods>(player, c_wire_transform(), rod.id, id, uint8_t{255},
                                                        uint8_t{255});
    };
    const auto cut = [&](uint8_t kept, uint8_t split)
    { ask<c_client_to_server_request_unweld_drill_rods>(player, rod.id, false, kept, split); };
    weld(rod.id);
    weld(other.id);
    weld(other.id);
    EXPECT_EQ(rod.drill_segments, 5u);
    EXPECT_EQ(rod.drill_rod->p1.z, 0);
    EXPECT_EQ(rod.drill_rod->p2.z, 50);

    cut(0, 5);
    cut(5, 0);
    cut(200, 200);
    EXPECT_EQ(&newest(), &other);
    cut(1, 4);
    EXPECT_EQ(rod.drill_rod->p2.z, 10);
    EXPECT_EQ(newest().drill_rod->p1.z, 10);
    EXPECT_EQ(newest().drill_rod->p2.z, 50);
}

TEST_F(object_requests, pieces_of_drill_rods_count_as_the_players_objects)
{
    const c_pseudo_object& rod = add(e_type::drill_rod, at(0, 0, 10), 250);
    const auto cut = [&](uint32_t count)
    {
        for (; count > 0; --count)
        {
            const auto kept = static_cast<uint8_t>(rod.drill_segments - 1);
            const double half_length = rod.drill_segments * movable_type_size(e_movable_type::drill_rod).z / 2;
            player.sync_position = rod.transform * mm_vec3d{0, 0, half_length}; // the player follows the end
            ask<c_client_to_server_request_unweld_drill_rods>(player, rod.id, false, kept, uint8_t{1});
        }
    };
    const auto count_pieces = [&]
    {
        return std::ranges::count_if(objects.objects,
                                     [](const auto& object) {
                                         return object->type == e_type::drill_rod && !object->is_marked_for_removal();
                                     }) -
               1;
    };
    cut(100);
    EXPECT_EQ(count_pieces(), 64) << "at once";
    EXPECT_EQ(rod.drill_segments, 250u - 64) << "a refused cut leaves the rod whole";

    newest().drill_rod->vehicle_constraints.push_back({}); // held by a rig
    for (int round = 0; round < 2; ++round)
    {
        network.network_tick += 64 * 15;
        cut(64);
    }
    EXPECT_EQ(count_pieces(), 129) << "loose ones, and the one in the rig";
}

TEST_F(object_requests, throw_no_faster_than_a_person_can)
{
    scene.physics->init(nullptr, nullptr);
    objects.unregister_object(*player.character);
    scene.add_live_object(network, *player.character);
    c_scene_object_character& thrower = *player.character->get_character();
    thrower.is_driven = true;
    thrower.update_collision_flags(*scene.physics);
    player.character->inventory.slots[2] = {.item = c_item_data::inventory_equipment_fire_extinguisher};
    constexpr float own = c_scene_object_character::max_own_speed;
    const mm_vec3 none, ship = {20, 0, 0}, aircraft = {0, 0, 100}, falling = {0, -40, 0};
    const struct
    {
        const char* name;
        mm_vec3 ground; // what the thrower stands on, or has left
        mm_vec3 reported;
        bool is_in_air;
        mm_vec3 sent, dropped;
    } cases[] = {
        {"standing", none, none, false, none, none},
        {"sprinting", none, {6, 0, 0}, false, {6, 0, 0}, {6, 0, 0}},
        {"hurled", none, none, false, {0, 200, 0}, {0, own, 0}},
        {"hurled at any speed", none, none, false, {1e30f, 0, 0}, none},
        {"on a ship", ship, ship, false, {22, 5, 0}, {22, 5, 0}},
        {"hurled from a ship", ship, ship, false, {-200, 0, 0}, {20 - own, 0, 0}},
        {"in an aircraft", aircraft, aircraft, false, aircraft, aircraft},
        {"out of an aircraft", aircraft, {0, -40, 90}, true, {0, -45, 80}, {0, -45, 80}},
        {"under a parachute", aircraft, {0, -5, 0}, true, {3, -5, 0}, {3, -5, 0}},
        {"off a cliff", none, falling, true, falling, falling},
        {"flying", none, aircraft, false, aircraft, {0, 0, own}},
        {"flying in the air", none, aircraft, true, aircraft, {0, 0, own}},
        {"flying upwards", none, {0, 90, 0}, true, {0, 90, 0}, {0, own, 0}},
    };
    for (const auto& thrown : cases)
    {
        SCOPED_TRACE(thrown.name);
        thrower.ground_velocity = thrown.ground;
        thrower.velocity = thrown.reported;
        thrower.is_grounded = !thrown.is_in_air;
        player.character->inventory.slots[2] = {.item = c_item_data::inventory_equipment_fire_extinguisher};
        ask<c_client_to_server_request_discard_inventory_item>(player, 2, c_item_data(), player.character->id,
                                                               c_wire_matrix(at(0, 1, 0)), thrown.sent);
        EXPECT_EQ(newest().type, e_type::item);
        EXPECT_TRUE(near(newest().movable_velocity, thrown.dropped, 0.2)); // it falls
    }

    thrower.ground_velocity = thrower.velocity = {};
    const mm_vec3 hurled = {0, 1000, 0};
    const auto launch_flare = [&](bool is_fired)
    {
        ask<c_client_to_server_request_launch_flare>(player, mm_vec3d(), hurled, 0.0f, 0, is_fired, false, false, false,
                                                     false, false);
        return newest().movable_velocity.y - own;
    };
    EXPECT_NEAR(launch_flare(true), 50, 0.01);
    EXPECT_NEAR(launch_flare(false), 10, 0.01);
    ask<c_client_to_server_request_launch_glowstick>(player, mm_vec3d(), hurled, 0);
    EXPECT_NEAR(newest().movable_velocity.y - own, 10, 0.01);
    ask<c_client_to_server_request_spawn_grenade>(player, mm_vec3d(), hurled);
    EXPECT_NEAR(newest().movable_velocity.y - own, 15, 0.01);
}
