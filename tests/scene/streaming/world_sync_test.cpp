#include <algorithm>

#include "foundation/io/file_system.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "scripting/addons/addon_spawned_component.h"
#include "support/run_until.h"
#include "support/test_addon.h"
#include "support/test_folder.h"
#include "support/values.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// A world with one player, who starts at its middle.
class world_sync : public testing::Test
{
protected:
    world_sync()
    {
        g_is_server = g_is_dedicated_server = true;
        server_directory_override() = folder.path + "/";
        player.character = &scene.dynamics->spawn_character(at(0), e_char_type::player, 0, 0, {});
        scene.dynamics->unregister_object(*player.character);
        scene.dynamics->make_live(scene, *player.character);
        player.state = mm_network_peer::joined;
        run(1); // the first search
        heard.clear();
    }
    ~world_sync() override
    {
        g_is_server = g_is_dedicated_server = false;
        server_directory_override() = mm_string();
    }

    void run(int updates)
    {
        for (int i = 0; i < updates; ++i)
        {
            player.open_update(0, 16);
            scene.tiles->update_player_tiles(scene, network);
            scene.tiles->update(scene, network);
            scene.range_table->update(scene, files, network);
            for (const auto& event : *player.get_events())
                heard.push_back(get_event_name(static_cast<uint32_t>(event->type_id)));
            player.update_message = nullptr;
            player.list_queue.clear();
        }
    }
    // Long enough for a search.
    void run_search() { run(61); }

    void go_to(double x) { player.sync_position = {x, 0, 0}; }
    bool is_live(uint32_t id) const
    {
        const c_pseudo_object* object = scene.dynamics->find_object(id);
        return object && object->state == e_pseudo_object_state::live;
    }
    uint32_t spawn(double x, bool discard = false)
    {
        c_pseudo_object& object = *scene.dynamics->spawn_object(at(x), e_dynamic_object_type::loot);
        object.is_discard = discard;
        object.bounds = {{-1, -1, -1}, {1, 1, 1}};
        return object.id;
    }

    test_folder folder;
    mm_file_system files;
    mm_network_api network;
    mm_network_peer& player = network.add_peer(1, 42);
    c_scene scene;
    std::vector<std::string> heard; // the names of the events that the player got
};

} // namespace

TEST_F(world_sync, loads_what_is_near_and_keeps_it_until_it_is_left_behind)
{
    const uint32_t near = spawn(1000);
    const uint32_t border = spawn(1900);
    const uint32_t within = spawn(-1899.9);
    run_search();
    EXPECT_TRUE(is_live(near));
    EXPECT_FALSE(is_live(border));
    EXPECT_TRUE(is_live(within));
    EXPECT_EQ(heard, (std::vector<std::string>{"add_object", "add_object"}));

    go_to(-1050); // 2,050 m from the first one
    run_search();
    EXPECT_TRUE(is_live(near));
    heard.clear();
    go_to(-1101);
    run_search();
    EXPECT_FALSE(is_live(near));
    EXPECT_EQ(heard, (std::vector<std::string>{"remove_object"}));
    EXPECT_NE(scene.dynamics->find_object(near), nullptr);

    go_to(0);
    run_search();
    EXPECT_TRUE(is_live(near));
}

TEST_F(world_sync, loads_together_what_touches)
{
    const uint32_t near = spawn(1899);
    const uint32_t resting = spawn(1902); // their boxes are 1 m apart, which is within the margin
    const uint32_t apart = spawn(1910);
    run_search();
    EXPECT_TRUE(is_live(near));
    EXPECT_TRUE(is_live(resting));
    EXPECT_FALSE(is_live(apart));
}

TEST_F(world_sync, loads_a_heap_of_objects_only_in_part)
{
    constexpr uint32_t heap = 3 * c_stream_search::max_live_objects_per_cubic_meter;
    std::vector<uint32_t> ids;
    for (uint32_t i = 0; i < heap; ++i)
        ids.push_back(spawn(100.5));
    const uint32_t beside = spawn(105.5);
    const auto count_live = [&] { return std::ranges::count_if(ids, [&](uint32_t id) { return is_live(id); }); };
    run_search();
    EXPECT_EQ(count_live(), c_stream_search::max_live_objects_per_cubic_meter);
    EXPECT_TRUE(is_live(beside));
    run_search();
    EXPECT_EQ(count_live(), c_stream_search::max_live_objects_per_cubic_meter);

    for (const uint32_t id : ids)
    {
        if (is_live(id))
            scene.dynamics->find_object(id)->mark_for_removal();
    }
    run_search();
    run_search();
    std::erase_if(ids, [&](uint32_t id) { return !scene.dynamics->find_object(id); });
    EXPECT_EQ(ids.size(), heap - c_stream_search::max_live_objects_per_cubic_meter);
    EXPECT_EQ(count_live(), c_stream_search::max_live_objects_per_cubic_meter); // the next ones take their place
}

// Any number of accounts may join and leave.
TEST_F(world_sync, few_characters_of_departed_players_are_live_and_returning_players_find_theirs)
{
    constexpr uint32_t most = c_stream_search::max_live_departed, count = 3 * most;
    std::vector<c_pseudo_object*> characters;
    for (uint32_t i = 0; i < count; ++i)
    {
        constexpr double interval = 60; // meters; those who stand closer together are in the way
        const bool is_in_heap = i == count - 1;
        characters.push_back(&scene.dynamics->spawn_character(
            is_in_heap ? at(-500) : at(interval * (i % 16), 0, interval * (i / 16)), e_char_type::npc, 0, 0, {}));
        characters.back()->time_alive = 20000; // more than a short visit
        characters.back()->char_steam_id = 1000 + i;
    }
    c_pseudo_object& carrier = *characters[count - 2]; // whom it carries could walk away if it weren't loaded
    carrier.attach_state.carrying_object = {characters[0]->id, true};
    for (uint32_t i = 0; i < 2 * c_stream_search::max_live_objects_per_cubic_meter; ++i)
        spawn(-500);
    const auto count_live = [&] {
        return std::ranges::count_if(characters,
                                     [&](const c_pseudo_object* character) { return is_live(character->id); });
    };
    run_search();
    EXPECT_EQ(count_live(), most + 1);
    EXPECT_TRUE(is_live(carrier.id));

    for (c_pseudo_object* const character : characters)
        character->char_type = e_char_type::player; // they return, one of them into a heap of objects
    // An update stops adding objects after a while.
    EXPECT_TRUE(step_until([&] { return count_live() == count; }, [&] { run(1); }, 100));
    for (c_pseudo_object* const character : characters)
        character->char_type = e_char_type::npc;
    run_search();
    EXPECT_EQ(count_live(), most);
    EXPECT_TRUE(is_live(carrier.id));
    EXPECT_EQ(std::ranges::count(heard, "remove_object"), count - most);
    EXPECT_EQ(scene.dynamics->find_object(characters[0]->id), characters[0]);
}

TEST_F(world_sync, absent_players_who_are_in_the_way_are_stored)
{
    c_vehicle_record& boat = scene.vehicles->add_record(at(0));
    c_vehicle_record& pier = scene.vehicles->add_record(at(0));
    boat.is_unreadable = pier.is_unreadable = pier.is_static = true; // they needn't load
    const struct
    {
        const char* name;
        int count, expected;
        std::function<void(c_pseudo_object&)> prepare;
    } cases[] = {
        {"visitors", 6, 0, [](c_pseudo_object& person) { person.time_alive = 18000; }},
        {"players with rights", 6, 4,
         [&](c_pseudo_object& person)
         {
             person.time_alive = 18000;
             network.settings.add_authorized(person.char_steam_id);
         }},
        {"players of some minutes", 6, 4, [](c_pseudo_object&) {}},
        {"players aboard a boat", 6, 6, [&](c_pseudo_object& person) { person.left_vehicle_id = boat.id; }},
        {"visitors aboard a boat", 6, 0,
         [&](c_pseudo_object& person)
         {
             person.time_alive = 18000;
             person.left_vehicle_id = boat.id;
         }},
        {"players on a pier", 6, 4, [&](c_pseudo_object& person) { person.left_vehicle_id = pier.id; }},
        {"injured visitors", 6, 4,
         [](c_pseudo_object& person)
         {
             person.time_alive = 0;
             person.pseudo_incapacitated_ticks = 9000;
         }},
    };
    double x = -1000;
    std::vector<std::vector<uint32_t>> groups;
    for (const auto& given : cases)
    {
        groups.emplace_back();
        x += 200;
        for (int i = 0; i < given.count; ++i)
        {
            c_pseudo_object& person = scene.dynamics->spawn_character(at(x + i), e_char_type::npc, 0, 0, {});
            person.char_steam_id = 1000 + person.id;
            person.time_alive = 20000;
            given.prepare(person);
            groups.back().push_back(person.id);
        }
    }
    run_search();
    for (size_t i = 0; i < groups.size(); ++i)
        EXPECT_EQ(std::ranges::count_if(groups[i], [&](uint32_t id) { return is_live(id); }), cases[i].expected)
            << cases[i].name;
}

TEST_F(world_sync, dropped_things_go_wherever_they_lie)
{
    constexpr uint32_t hour = 225'000, day = 24 * hour; // ticks
    constexpr double far_away = 9000;
    const auto drop = [&](double x, uint32_t lifespan)
    {
        c_pseudo_object& item = *scene.dynamics->spawn_object(at(x), e_dynamic_object_type::item);
        item.lifespan = lifespan;
        return item.id;
    };
    const auto exists = [&](uint32_t id) { return scene.dynamics->find_object(id) != nullptr; };
    const auto wait = [&](uint32_t ticks)
    {
        for (uint32_t tick = 0; tick < ticks; tick += 144)
        {
            network.network_tick = network.network_tick / 144 * 144 + 144;
            scene.range_table->update(scene, files, network);
        }
    };
    const uint32_t dropped = drop(far_away, 36000), placed_by_script = drop(far_away, 0);
    c_vehicle_record& vehicle = scene.vehicles->add_record(at(2 * far_away));
    vehicle.edit_grid_id = "workbench";
    vehicle.bounds = {{-5, -5, -5}, {5, 5, 5}};
    const uint32_t aboard = drop(2 * far_away, 36000);
    wait(12 * hour);
    EXPECT_TRUE(exists(dropped)) << "its owner may return for it";
    wait(day / 2);
    EXPECT_FALSE(exists(dropped));
    EXPECT_TRUE(exists(placed_by_script));
    EXPECT_TRUE(exists(aboard));
    EXPECT_LT(scene.dynamics->find_object(aboard)->time_alive, 36000u);

    constexpr uint64_t honest_account = 7, first_flooding_account = 100;
    const auto drop_as = [&](uint64_t account, const char* address)
    {
        const uint32_t id = drop(far_away, 36000);
        scene.dynamics->find_object(id)->creator_account = account;
        scene.dynamics->find_object(id)->creator_address = address;
        return id;
    };
    std::vector<uint32_t> flood, honest;
    for (int i = 0; i < 1200; ++i)
        flood.push_back(drop_as(first_flooding_account + i / 10, "10.0.0.1"));
    for (int i = 0; i < 20; ++i)
        honest.push_back(drop_as(honest_account, "10.0.0.2"));
    wait(hour / 4);
    EXPECT_LE(std::ranges::count_if(flood, exists), 1000);
    EXPECT_EQ(std::ranges::count_if(honest, exists), 20) << "whoever has less loses nothing to the others";
}

TEST_F(world_sync, loads_the_destination_before_a_traveler_spawns)
{
    network.joined_peers.push_back(&player);
    const uint32_t crate = spawn(20000);
    scene.range_table->await_surroundings(player.peer_id);
    run(1);
    go_to(20000); // the server takes over a reported position in the next update
    const auto is_admitted = [&] { return std::count(heard.begin(), heard.end(), "notify_ready_to_spawn") == 1; };
    EXPECT_TRUE(step_until(
        is_admitted, [&] { run(1); }, 1000));
    EXPECT_TRUE(is_live(crate));
}

TEST_F(world_sync, deletes_what_is_not_to_be_kept)
{
    const uint32_t shot = spawn(1000, true);
    run_search();
    ASSERT_TRUE(is_live(shot));
    go_to(-5000);
    run_search();
    EXPECT_EQ(scene.dynamics->find_object(shot), nullptr);

    const uint32_t marked = spawn(-5000);
    run_search();
    heard.clear();
    scene.dynamics->find_object(marked)->mark_for_removal();
    run(1);
    EXPECT_EQ(scene.dynamics->find_object(marked), nullptr);
    EXPECT_EQ(heard, (std::vector<std::string>{"remove_object"}));
}

TEST_F(world_sync, forgets_the_character_that_it_deletes)
{
    scene.local_player = player.character;
    player.character->mark_for_removal();
    run(1);
    EXPECT_EQ(player.character, nullptr);
    EXPECT_EQ(scene.local_player, nullptr);
}

TEST_F(world_sync, keeps_the_zones_of_the_maps_up_to_date)
{
    for (const char* name : {"first", "second"})
    {
        auto zone = std::make_unique<c_addon_spawned_component>();
        zone->display_name = name;
        zone->show_zone_on_map = true;
        scene.cargo.push_back(std::move(zone));
    }
    run(60);
    EXPECT_EQ(heard, (std::vector<std::string>{"update_map_addon_zone", "update_map_addon_zone"}));
    heard.clear();
    run(60);
    EXPECT_TRUE(heard.empty());

    scene.cargo.remove_at(0);
    run(60);
    EXPECT_EQ(heard, (std::vector<std::string>{"remove_map_addon_zone", "update_map_addon_zone"}));
    ASSERT_EQ(player.map_zones.size(), 1u);
    EXPECT_EQ(player.map_zones[0].name, "second");
}

TEST_F(world_sync, shows_vehicles_on_the_maps_until_they_are_gone)
{
    c_vehicle_record& vehicle = scene.vehicles->add_record(at(3));
    const uint32_t id = vehicle.id;
    ASSERT_TRUE(files.write_user_text_file(get_vehicle_state_file_path(id), "state"));
    run(1);
    EXPECT_EQ(heard, (std::vector<std::string>{"add_map_vehicle"}));
    heard.clear();
    run(60);
    EXPECT_EQ(heard, (std::vector<std::string>{"update_map_vehicle"}));
    heard.clear();
    vehicle.request_removal();
    run(1);
    EXPECT_EQ(heard, (std::vector<std::string>{"remove_map_vehicle"}));
    EXPECT_EQ(scene.vehicles->find_record(id), nullptr);
    scene.local_vehicles->jobs.finish_all();
    EXPECT_FALSE(files.user_file_exists(get_vehicle_state_file_path(id)));
}

TEST_F(world_sync, takes_a_hidden_vehicle_off_the_maps)
{
    c_vehicle_record& vehicle = scene.vehicles->add_record(at(3));
    run(1);
    heard.clear();
    vehicle.on_map = false;
    run(1);
    EXPECT_EQ(heard, (std::vector<std::string>{"remove_map_vehicle"}));
    heard.clear();
    vehicle.on_map = true;
    run(1);
    EXPECT_EQ(heard, (std::vector<std::string>{"add_map_vehicle"}));
}

TEST_F(world_sync, lists_a_players_vehicles_in_the_order_of_their_records)
{
    for (int i = 0; i < 4; ++i)
        scene.vehicles->add_record(at(3));
    for (const bool on_map : {false, true})
    {
        scene.vehicles->find_record(2)->on_map = on_map;
        run(1);
    }
    EXPECT_THAT(player.map_vehicles, testing::ElementsAre(1u, 2u, 3u, 4u)) << "else every update searches the list";
}

TEST_F(world_sync, tells_the_addons_which_objects_come_and_go)
{
    test_addon addon(*scene.scripts);
    spawn(1000);
    run_search();
    go_to(-5000);
    run_search();
    scene.scripts->tick({}, 1);
    EXPECT_THAT(addon.take_calls(), testing::ElementsAre("onObjectLoad 2", "onObjectUnload 2"));
}
