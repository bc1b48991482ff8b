#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "foundation/io/archive.h"
#include "foundation/threads/task_thread.h"
#include "platform/role.h"
#include "scene/save/save_task.h"
#include "scene/world_clock.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "serialisation/game_data.h"
#include "support/captured_log.h"
#include "support/full_disk.h"
#include "support/game_session.h"
#include "support/near.h"
#include "support/process_state.h"
#include "support/run_until.h"
#include "support/test_folder.h"
#include "support/values.h"
#include "support/vehicle_rig.h"
#include "tiles/streaming/tile_tasks.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/machinery/water.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

#include <csignal>
#include <deque>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <latch>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

namespace
{

class saves : public testing::Test
{
protected:
    saves()
    {
        server_directory_override() = folder.path + "/";
        g_is_server = g_is_dedicated_server = true;
    }
    ~saves() override
    {
        g_is_server = g_is_dedicated_server = false;
        server_directory_override() = mm_string();
        get_game_settings().reset(false);
    }

    std::string scene_file(const std::string& save) const { return folder.path + "/saves/" + save + "/scene.xml"; }
    std::string read(const std::string& file) const
    {
        std::ifstream stream(file);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    std::vector<std::string> names() const
    {
        std::vector<std::string> found;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path + "/saves"))
            found.push_back(entry.path().filename());
        std::sort(found.begin(), found.end());
        return found;
    }

    test_folder folder;
};

} // namespace

TEST_F(saves, restore_the_world)
{
    {
        game_session first("autosave_server", 77);
        EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server"}));
        first.scene.clock->set_time(30, 17);
        first.scene.clock->set_date(4, 8, 2040);
        first.scene.clock->advance(0, *first.scene.game_data);
        get_game_mode_settings().day_night_length = 90;
        first.scene.dynamics->spawn_object({}, e_dynamic_object_type::loot);
        first.scene.tiles->revealed_tiles.insert({3, -4}, true);
        first.scene.tiles->purchased_tiles.push_back({5, 6});
        first.scene.oil_spill->set_oil({}, 55);
        first.scene.test_location.vehicles = {4};
        first.scene.test_location.zones = {5, 6};
        first.save();
    }
    game_session second("autosave_server", 1);
    EXPECT_EQ(second.application_data.seed, 77u);
    EXPECT_EQ(second.scene.clock->world_seed, 77u);
    EXPECT_EQ(format_clock_time(second.scene.clock->get_time()), "17:30");
    EXPECT_EQ(format_clock_date(second.scene.clock->get_time()), "05/09/2040");
    EXPECT_EQ(get_game_mode_settings().day_night_length, 90u);
    EXPECT_EQ(second.scene.dynamics->objects.size(), 1u);
    EXPECT_TRUE(second.scene.tiles->revealed_tiles.contains({3, -4}));
    EXPECT_EQ(second.scene.tiles->purchased_tiles, (mm_ring_queue<mm_vec2i>{{5, 6}}));
    EXPECT_EQ(second.scene.oil_spill->get_oil_amount({}), 55);
    EXPECT_EQ(second.scene.test_location.vehicles, (mm_ring_queue<uint32_t>{4}));
    EXPECT_TRUE(second.scene.test_location.objects.empty());
    EXPECT_EQ(second.scene.test_location.zones, (mm_ring_queue<uint32_t>{5, 6}));
}

TEST_F(saves, say_when_they_were_written_even_if_a_copy_has_newer_files)
{
    {
        game_session first("autosave_server", 77);
    }
    const std::string copy = folder.path + "/saves/copy";
    std::filesystem::copy(folder.path + "/saves/autosave_server", copy, std::filesystem::copy_options::recursive);
    constexpr int three_days = 3 * 24 * 3600;
    std::ofstream(copy + "/save_time.txt") << std::time(nullptr) - three_days;
    const captured_log log;
    {
        game_session second("copy");
        second.save();
    }
    EXPECT_THAT(log.text(), testing::ContainsRegex("The save \"copy\" of [^\n]* \\(3 days ago\\) is loaded"));
    const game_session third("copy");
    EXPECT_THAT(log.text(), testing::ContainsRegex("The save \"copy\" of [^\n]* \\([01] minutes? ago\\) is loaded"));
}

// None of these saves can be loaded, and none may be lost.
TEST_F(saves, unreadable_save_is_kept)
{
    {
        game_session first("autosave_server", 77);
    }
    const std::string whole = read(scene_file("autosave_server"));
    ASSERT_FALSE(whole.empty());
    uint32_t kept = 1;
    const std::string other_version = "can't be read: its scene.xml isn't a world of this version.";
    const std::pair<std::string, std::string> cases[] = {
        {whole.substr(0, whole.size() / 2), "can't be read: scene.xml, line "},
        {"", "can't be read: its file scene.xml is missing or empty."},
        {"no world", "can't be read: scene.xml, line 1: expected <"},
        {"<other/>", other_version},
        {"<scene/>", other_version},
        {"<scene version=\"5\"/>", other_version}};
    for (const auto& [damaged, cause] : cases)
    {
        std::ofstream(scene_file("autosave_server")) << damaged;
        const captured_log log;
        game_session next("autosave_server", 5);
        EXPECT_THAT(log.text(), testing::HasSubstr(cause));
        EXPECT_EQ(next.scene.tiles->seed, 5u);
        EXPECT_EQ(next.scene.version, 4u);
        const std::vector<std::string> all = names();
        ASSERT_EQ(all.size(), ++kept);
        EXPECT_TRUE(std::any_of(all.begin(), all.end(),
                                [&](const std::string& name) {
                                    return name.starts_with("autosave_server.unreadable-") &&
                                           read(scene_file(name)) == damaged;
                                }))
            << damaged;
        EXPECT_NE(read(scene_file("autosave_server")).find("seed=\"5\""), std::string::npos);
    }
}

TEST_F(saves, another_worlds_save_is_kept)
{
    {
        game_session first("autosave_server", 77);
    }
    game_session mistyped("autosave_servre", 5);
    const std::vector<std::string> all = names();
    ASSERT_EQ(all.size(), 3u);
    EXPECT_EQ(all[0], "autosave_server");
    EXPECT_NE(read(scene_file(all[0])).find("seed=\"5\""), std::string::npos);
    EXPECT_NE(read(scene_file(all[1])).find("seed=\"77\""), std::string::npos);
    mistyped.save();
    EXPECT_EQ(names(), all) << "only the first save finds another world";
}

// The operator may have missed the line that a world was replaced, or why it couldn't be loaded or saved.
TEST_F(saves, each_start_logs_the_worlds_that_earlier_ones_have_kept)
{
    const auto start = [](const char* name)
    {
        const captured_log log;
        game_session world(name);
        return log.text();
    };
    const auto has_kept = [](const std::string& kept, const std::string& content)
    { return testing::ContainsRegex("\"" + kept + "\\.[^\"]*\" of [^\"]* is kept\\. " + content); };
    const auto other_world = has_kept("saves/autosave_server", "It holds another world\\. [^\"]* set save_name to");

    EXPECT_THAT(start("autosave_server"), testing::Not(testing::HasSubstr("is kept")));
    start("autosave_servre");
    for (const char* const name : {"autosave_servre", "autosave_server"})
        EXPECT_THAT(start(name), other_world);
    start(names().at(1).c_str());
    EXPECT_THAT(start(names().at(1).c_str()), testing::Not(other_world)) << "it is loaded";

    std::ofstream(scene_file("autosave_server")) << "damaged";
    start("autosave_server");
    std::filesystem::copy(folder.path + "/saves/autosave_server", folder.path + "/unsaved_world.2026-12-24T18-30-00Z",
                          std::filesystem::copy_options::recursive);
    std::filesystem::create_directory(folder.path + "/saves/autosave_server.old"); // the operator's own
    for (const char* const name : {"autosave_server", "new"})
    {
        const std::string log = start(name);
        EXPECT_THAT(log, other_world);
        EXPECT_THAT(log, has_kept("saves/autosave_server", "It couldn't be read"));
        EXPECT_THAT(log, has_kept("unsaved_world", "It holds what the server couldn't save"));
        EXPECT_THAT(log, testing::Not(testing::HasSubstr("server.old\" ")));
    }
}

TEST_F(saves, changing_between_named_worlds_adds_no_copies)
{
    for (int visit = 0; visit < 2; ++visit)
        for (const auto& [name, seed] : {std::pair("harbour", 77u), std::pair("reef", 5u)})
        {
            game_session session(name, seed);
            EXPECT_EQ(session.scene.tiles->seed, seed);
            session.save();
        }
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "harbour", "reef"}));
}

TEST_F(saves, world_is_saved_again_after_its_saves_were_deleted)
{
    game_session world("harbour", 77);
    world.save();
    std::filesystem::remove_all(folder.path + "/saves");
    const captured_log log;
    world.save();
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "harbour"}));
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("is empty"))) << "nothing is missing";
}

// The named save is damaged, and the default save has the only whole file.
TEST_F(saves, whole_copy_of_a_damaged_save_is_kept)
{
    const std::string saves = folder.path + "/saves/";
    const auto damage = [](const std::string& file) { std::filesystem::resize_file(file, 1); };
    const auto lose = [](const std::string& file) { std::filesystem::remove(file); };
    const std::tuple<const char*, std::function<void(const std::string&)>, bool> cases[] = {
        {"vehicles/1.xml.bin", lose, false},       {"vehicles/1.xml.bin", damage, false},
        {"vehicles/1.xml.bin", lose, true},        {"vehicles/1_state.xml", lose, false},
        {"tiles/tile_0000_0000.bin", lose, false}, {"tiles/tile_0000_0000.bin", damage, false},
        {"tree_state.bin", damage, false},         {"oil_spill_state.bin", lose, false}};
    for (const auto& [file, harm, crashes_between_copies] : cases)
    {
        SCOPED_TRACE(file);
        {
            game_session first("harbour", 77);
            mm_file_system& files = first.platform.file_system;
            const uint32_t id = first.scene.vehicles->add_record({}).id;
            ASSERT_TRUE(files.write_user_text_file_bin(get_vehicle_file_path(id),
                                                       vehicle_design().add("01_block", {0, 0, 0}).to_xml().c_str()));
            ASSERT_TRUE(files.write_user_text_file(get_vehicle_state_file_path(id), "<vehicle_state/>"));
            ASSERT_TRUE(files.write_user_text_file("working_server/tiles/tile_0000_0000.bin", "state"));
            first.save();
            std::filesystem::copy(saves + "autosave_server", folder.path + "/older",
                                  std::filesystem::copy_options::recursive);
            ++first.scene.game_data->currency;
            first.save();
        }
        if (crashes_between_copies)
        {
            std::filesystem::remove_all(saves + "autosave_server");
            std::filesystem::rename(folder.path + "/older", saves + "autosave_server");
        }
        const std::string whole = read(saves + "autosave_server/" + file);
        ASSERT_GT(whole.size(), 1u);
        harm(saves + "harbour/" + file);
        for (int start = 0; start < 2; ++start)
        {
            game_session("harbour").save();
            const std::vector<std::string> all = names();
            ASSERT_EQ(all.size(), 3u) << "start " << start;
            EXPECT_EQ(read(saves + all[1] + "/" + file), whole);
        }
        std::filesystem::remove_all(folder.path);
    }
}

// The scene file alone doesn't make a backup.
TEST_F(saves, world_whose_only_other_copy_is_incomplete_is_kept)
{
    const std::string saves = folder.path + "/saves/";
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"a link", [&] { std::filesystem::create_directory_symlink("autosave_server", saves + "backup"); }},
        {"a file is missing",
         [&]
         {
             std::filesystem::create_directory(saves + "backup");
             std::filesystem::copy(scene_file("autosave_server"), scene_file("backup"));
         }},
        {"a file differs", [&]
         {
             std::filesystem::copy(saves + "autosave_server", saves + "backup",
                                   std::filesystem::copy_options::recursive);
             std::ofstream(saves + "backup/oil_spill_state") << "damaged";
         }}};
    for (const auto& [backup, make_backup] : cases)
    {
        {
            game_session harbour("autosave_server", 77);
        }
        make_backup();
        game_session reef("reef", 5);
        const std::vector<std::string> all = names();
        ASSERT_EQ(all.size(), 4u) << backup;
        EXPECT_NE(read(scene_file(all[1])).find("seed=\"77\""), std::string::npos) << backup;
        std::filesystem::remove_all(folder.path);
    }
}

TEST_F(saves, another_worlds_save_is_kept_after_a_failed_save)
{
    {
        game_session harbour("harbour", 5);
    }
    {
        game_session other("autosave_server", 1);
        other.scene.tiles->seed = 77;
        other.save();
    }
    game_session harbour("harbour");
    {
        const full_disk disk;
        harbour.save();
    }
    harbour.save();
    const std::vector<std::string> all = names();
    ASSERT_EQ(all.size(), 3u);
    EXPECT_NE(read(scene_file(all[1])).find("seed=\"77\""), std::string::npos);
}

// There was no "?save" and no save at shutdown.
TEST_F(saves, named_world_resumes_from_its_last_autosave)
{
    for (uint32_t start = 0; start < 3; ++start)
    {
        game_session server("harbour.1", 77 + start);
        EXPECT_EQ(server.scene.tiles->seed, 77u);
        EXPECT_EQ(static_cast<uint32_t>(server.scene.game_data->currency),
                  get_difficulty_settings().starting_currency + start);
        ++server.scene.game_data->currency;
        server.save();
    }
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "harbour.1"})) << "it's one world all the time";
}

TEST_F(saves, full_disk_at_load_leaves_the_save_in_place)
{
    {
        game_session first("autosave_server", 77);
    }
    {
        const full_disk disk;
        EXPECT_TRUE(game_session("autosave_server").logic.saver.is_save_inaccessible);
    }
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server"}));
    EXPECT_EQ(game_session("autosave_server").scene.tiles->seed, 77u);
}

TEST_F(saves, file_in_the_place_of_a_save_is_named_and_kept)
{
    std::filesystem::create_directory(folder.path + "/saves");
    std::ofstream(folder.path + "/saves/autosave_server") << "a backup";
    const captured_log log;
    EXPECT_TRUE(game_session("autosave_server").logic.saver.is_save_inaccessible);
    EXPECT_THAT(log.text(), testing::HasSubstr("saves/autosave_server: Not a directory"));
    EXPECT_EQ(read(folder.path + "/saves/autosave_server"), "a backup");
}

TEST_F(saves, restore_transponders_of_unloaded_vehicles)
{
    {
        game_session first("autosave_server");
        first.scene.vehicles->add_record({}).active_transponders = {{1, 2, {3, 4, 5}, true, {600, 7, -800}}};
        first.save();
    }
    game_session second("autosave_server");
    ASSERT_EQ(second.scene.env_data->transponders.size(), 1u);
    EXPECT_EQ(second.scene.env_data->get_transponder(1, 2, {3, 4, 5})->position, (mm_vec3d{600, 7, -800}));
}

TEST_F(saves, leave_out_vehicles_that_are_being_removed)
{
    uint32_t kept = 0, removed = 0;
    {
        game_session first("autosave_server");
        kept = first.scene.vehicles->add_record({}).id;
        c_vehicle_record& record = first.scene.vehicles->add_record({});
        removed = record.id;
        record.request_removal();
        for (const uint32_t id : {kept, removed})
            ASSERT_TRUE(first.platform.file_system.write_user_text_file(get_vehicle_state_file_path(id), "state"));
        first.save();
    }
    game_session second("autosave_server");
    EXPECT_TRUE(second.scene.vehicles->find_record(kept));
    EXPECT_FALSE(second.scene.vehicles->find_record(removed));
    EXPECT_TRUE(second.platform.file_system.user_file_exists(get_vehicle_state_file_path(kept)));
    EXPECT_FALSE(second.platform.file_system.user_file_exists(get_vehicle_state_file_path(removed)));
}

// Whatever a save lost must be in the log, even before a player comes by, and damaged files may be repaired by hand.
TEST_F(saves, damaged_and_missing_files_are_reported_and_kept)
{
    const std::string save = folder.path + "/saves/autosave_server/";
    const auto run_with_vehicles = [](std::initializer_list<uint32_t> ids, bool is_new)
    {
        session_network network;
        game_session server("autosave_server");
        c_logic_to_game_queue events;
        if (is_new)
            server.scene.scripts->add_script().path = "data/missions/lost"; // without a state, so nothing is saved
        for (const uint32_t id : ids)
        {
            if (!is_new)
                continue;
            c_vehicle_record& record = server.scene.vehicles->add_record(at(0, 50, 50.0 * id));
            record.is_static = record.is_no_sleep = true;
            ASSERT_EQ(record.id, id);
            ASSERT_TRUE(server.platform.file_system.write_user_text_file_bin(
                get_vehicle_file_path(id), vehicle_design().add("01_block", {0, 0, 0}).to_xml().c_str()));
        }
        const auto run = [&]
        {
            ++network.network.network_tick;
            server.logic.tick(server.platform, network.network, events, server.application_data);
            server.scene.range_table->update(server.scene, server.platform.file_system, network.network);
        };
        const auto is_loaded = [&](uint32_t id) { return server.scene.local_vehicles->find_vehicle(id) != nullptr; };
        ASSERT_TRUE(poll_until([&] { return std::ranges::all_of(ids, is_loaded); }, run));
        server.scene.physics->join_step();
        server.save();
    };
    run_with_vehicles({1, 2, 3, 4, 5}, true);
    const std::string state = read(save + "vehicles/1_state.xml");
    ASSERT_GT(state.size(), 20u);
    std::ofstream(save + "vehicles/1_state.xml") << state.substr(0, state.size() / 2);
    std::filesystem::remove(save + "vehicles/2_state.xml");
    std::filesystem::remove(save + "vehicles/3.xml.bin");
    std::ofstream(save + "vehicles/4_state.xml") << "<html/>";
    std::filesystem::resize_file(save + "vehicles/5.xml.bin", 40);
    const std::string design = read(save + "vehicles/5.xml.bin");
    std::filesystem::remove(save + "tree_state.bin");
    std::ofstream(save + "oil_spill_state.bin") << "short";

    const captured_log log;
    {
        const game_session before_anybody_comes("autosave_server");
        EXPECT_THAT(log.text(), testing::HasSubstr("\"vehicles/5.xml.bin\" is damaged"));
        EXPECT_THAT(log.text(), testing::HasSubstr("\"vehicles/1_state.xml\" is damaged"));
    }
    run_with_vehicles({1, 2, 4}, false);
    const std::string lines = log.text();
    for (const char* const expected :
         {"\"vehicles/1_state.xml.damaged-1\"", "lacks the state of vehicle 2", "lacks the file of vehicle 3",
          "has no data of the addon \"data/missions/lost\"", "\"vehicles/4_state.xml.damaged-1\"",
          "lacks the file \"tree_state.bin\"", "\"oil_spill_state.bin.damaged-1\""})
        EXPECT_THAT(lines, testing::HasSubstr(expected));
    EXPECT_EQ(read(save + "vehicles/1_state.xml.damaged-1"), state.substr(0, state.size() / 2));
    EXPECT_EQ(read(save + "vehicles/1_state.xml"), state);
    EXPECT_EQ(read(save + "vehicles/5.xml.bin"), design);
    EXPECT_EQ(read(save + "vehicles/4_state.xml.damaged-1"), "<html/>");
    EXPECT_EQ(read(save + "oil_spill_state.bin.damaged-1"), "short");
}

TEST_F(saves, loaded_world_drops_the_sea_animals_that_nobody_met)
{
    session_network connection;
    const auto update = [&](game_session& world)
    { world.scene.range_table->update(world.scene, world.platform.file_system, connection.network); };
    {
        game_session first("autosave_server");
        const auto& objects = first.scene.dynamics->objects;
        first.scene.dynamics->spawn_animal(1, {}, 0); // as by an addon

        // Whales live in the north, on one tile in eight.
        for (int32_t x = 0; x < 100 && objects.size() == 1; ++x)
        {
            first.scene.tiles->activate_tile({x, 80}, connection.network);
            first.scene.tiles->update(first.scene, connection.network);
            first.scene.physics->apply_commands();
        }
        const uint32_t count = objects.size();
        ASSERT_GT(count, 1u);
        first.save();
        update(first);
        EXPECT_EQ(objects.size(), count) << "this session goes on with them";
    }
    game_session second("autosave_server");
    update(second);
    EXPECT_EQ(second.scene.dynamics->objects.size(), 1u);
}

// The vehicles' snapshots are taken over several ticks, and the characters are written at the end.
struct saves_of_two_vehicles : saves
{
    // Each vehicle fills a tick with its batteries, so that the second one has to wait for the next tick.
    void load_vehicles(vehicle_design design, double distance)
    {
        design.fill({0, 0, 0}, {9, 0, 9}, "battery_small").make_static();
        for (const double z : {50.0, 50 + distance})
        {
            const uint32_t id = scene.vehicles->add_record(at(0, 50, z)).id;
            ASSERT_TRUE(server.platform.file_system.write_user_text_file_bin(get_vehicle_file_path(id),
                                                                             design.to_xml().c_str()));
        }
        ASSERT_TRUE(poll_until([&] { return find_vehicle(1) && find_vehicle(2); }, [&] { run(); }));
    }
    c_scene_vehicle* find_vehicle(uint32_t id) { return scene.local_vehicles->find_vehicle(id); }
    void run()
    {
        ++network.network_tick;
        server.logic.tick(server.platform, network, events, server.application_data);
        scene.range_table->update(scene, server.platform.file_system, network);
    }
    void finish_save()
    {
        ASSERT_TRUE(poll_until([&] { return !server.logic.saver.is_saving(); }, [&] { run(); }));
        scene.physics->join_step();
    }
    // Returns a vehicle's design and state.
    std::string read_saved_vehicle(uint32_t id)
    {
        const mm_string vehicle = "saves/autosave_server/vehicles/" + mm_string(std::to_string(id));
        mm_string design, state;
        EXPECT_TRUE(server.platform.file_system.read_user_text_file_bin(vehicle + ".xml", design));
        EXPECT_TRUE(server.platform.file_system.read_user_text_file(vehicle + "_state.xml", state));
        return std::string(design.view()) + std::string(state.view());
    }

    session_network network_owner;
    mm_network_api& network = network_owner.network;
    game_session server{""};
    c_scene& scene = server.scene;
    c_pseudo_object& character = scene.dynamics->spawn_character({}, e_char_type::player, 0, 0, {});
    mm_network_peer& player = network.add_peer(1, 42);
    c_logic_to_game_queue events;
};

TEST_F(saves_of_two_vehicles, item_that_leaves_its_locker_meanwhile_exists_once)
{
    constexpr mm_vec3i locker_voxel = {0, 4, 0};
    constexpr int32_t mark = 4321; // no other number in the save
    player.character = &character;
    load_vehicles(vehicle_design().add("inventory_small", locker_voxel), 50);
    auto& locker = get_component<c_scene_vehicle_component_inventory>(*find_vehicle(1), locker_voxel);
    locker.item_data = {.item = c_item_data::inventory_equipment_flashlight, .uses = mark};

    server.logic.saver.save_requested = true;
    run();
    ASSERT_FALSE(server.logic.saver.save_task) << "the save waits for the second vehicle";
    character.set_inventory_item(2, std::exchange(locker.item_data, {}));
    finish_save();

    const std::string number = std::to_string(mark);
    EXPECT_EQ(read_saved_vehicle(1).find(number), std::string::npos);
    EXPECT_NE(read(scene_file("autosave_server")).find(number), std::string::npos);
}

TEST_F(saves_of_two_vehicles, fuel_that_flows_through_a_hose_meanwhile_exists_once)
{
    constexpr mm_vec3i tank_voxel = {0, 4, 0}, hook_voxel = {0, 4, 9};
    player.character = &character;
    load_vehicles(vehicle_design().add("fluid_tank_medium", tank_voxel).add("rope_hook_fluid", hook_voxel), 8);
    const auto get_tank = [&](uint32_t id) -> c_scene_vehicle_component_water&
    { return get_component<c_scene_vehicle_component_water>(*find_vehicle(id), tank_voxel); };
    const auto set_levels = [&](float first, float second)
    {
        get_tank(1).set_level(first, fluid_diesel);
        get_tank(2).set_level(second, fluid_diesel);
    };
    set_levels(64, 0);

    server.logic.saver.save_requested = true;
    run();
    ASSERT_FALSE(server.logic.saver.save_task) << "the save waits for the second vehicle";
    scene.ropes->add_pending_rope(1, hook_voxel, 2, hook_voxel, e_rope_type::hose, 10);
    run();
    ASSERT_EQ(scene.ropes->active.size(), 1u);
    set_levels(16, 48);
    finish_save();

    double diesel = 0;
    for (const uint32_t id : {1, 2})
    {
        const std::string vehicle = read_saved_vehicle(id), name = "vol_" + std::to_string(fluid_diesel) + "=\"";
        const size_t state = vehicle.find("<vehicle_state");
        for (size_t i = vehicle.find(name, state); i != vehicle.npos; i = vehicle.find(name, i + 1))
            diesel += std::stod(vehicle.substr(i + name.size()));
    }
    EXPECT_NEAR(diesel, 64, 0.5);
}

TEST_F(saves, named_save_writes_a_second_folder)
{
    game_session world("autosave_server");
    world.save_as("my world");
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "my world"}));
    EXPECT_EQ(read(scene_file("my world")), read(scene_file("autosave_server")));
    world.save_as("../outside");
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "my world"}));
}

TEST_F(saves, named_save_keeps_that_of_another_world)
{
    const auto save_copy = [&](uint32_t seed)
    {
        game_session world("autosave_server", seed);
        world.save_as("backup");
    };
    for (int start = 0; start < 2; ++start)
        save_copy(77);
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "backup"})) << "the same world after a restart";
    const std::string first = read(scene_file("backup"));

    std::filesystem::remove_all(std::filesystem::path(scene_file("autosave_server")).parent_path());
    save_copy(77); // a new world may have the same seed
    const std::vector<std::string> all = names();
    ASSERT_EQ(all.size(), 3u);
    EXPECT_EQ(read(scene_file(all[2])), first);
}

// Saves, and calls the function between the files that are written. Returns whether the save succeeded.
static bool save_meanwhile(game_session& world, const std::function<void()>& work)
{
    struct tile_task final : c_tile_task
    {
        ~tile_task() override { wait_until_unused(); }
        void run() override { work(); }
        std::function<void()> work;
    };
    // Each task queues the next one, so that one of them waits at any time.
    mm_task_thread& thread = *world.scene.streaming_thread;
    std::latch save_is_queued(1);
    std::deque<tile_task> tasks(100);
    for (size_t i = 0; i < tasks.size(); ++i)
    {
        tasks[i].work = [&, i]
        {
            if (i == 0)
                save_is_queued.wait();
            work();
            if (i + 1 < tasks.size())
                thread.push_task(&tasks[i + 1]);
        };
    }
    thread.push_task(&tasks[0]);
    world.logic.start_save(world.platform.file_system, "");
    save_is_queued.count_down();
    const bool is_saved = world.logic.wait_for_save();
    tasks.back().wait();
    return is_saved;
}

TEST_F(saves, islands_load_while_the_files_are_copied)
{
    game_session world("autosave_server");
    int passed = 0;
    EXPECT_TRUE(
        save_meanwhile(world, [&] { passed += std::filesystem::exists(folder.path + "/saves/.autosave_server.new"); }));
    EXPECT_GE(passed, 3) << "at least the scene, the trees and the oil are copied";
}

TEST_F(saves, last_save_of_a_session_needs_no_space_for_a_copy)
{
    for (const bool is_last : {false, true})
    {
        game_session world("autosave_server");
        world.scene.game_data->currency = 123 + is_last;
        world.logic.saver.is_last_save = is_last;
        std::optional<full_disk> disk;
        const auto fill_disk = [&]
        {
            if (!disk && std::filesystem::exists(folder.path + "/saves/.autosave_server.new"))
                disk.emplace(/*largest_file*/ 0);
        };
        EXPECT_EQ(save_meanwhile(world, fill_disk), is_last);
    }
    EXPECT_EQ(game_session("autosave_server").scene.game_data->currency, 124);
}

TEST_F(saves, failed_save_leaves_the_previous_one)
{
    game_session world("autosave_server");
    const std::string old = read(scene_file("autosave_server"));
    std::filesystem::remove_all(folder.path + "/working_server");
    std::ofstream(folder.path + "/working_server") << "in the way";
    world.scene.game_data->currency = 123;
    world.logic.start_save(world.platform.file_system, "");
    world.logic.saver.save_task->wait();
    EXPECT_FALSE(world.logic.saver.save_task->succeeded);
    EXPECT_EQ(read(scene_file("autosave_server")), old);
}

TEST_F(saves, complete_save_is_kept_when_the_working_folder_was_deleted)
{
    const auto count_saves = [&]
    {
        const std::filesystem::directory_iterator saves(folder.path + "/saves");
        return std::distance(begin(saves), end(saves));
    };
    std::string complete;
    {
        game_session world("autosave_server");
        world.save();
        EXPECT_EQ(count_saves(), 1);
        complete = read(scene_file("autosave_server"));
        std::filesystem::remove_all(folder.path + "/working_server");
        world.scene.game_data->currency = 123;
        world.save();
        world.save();
        EXPECT_EQ(count_saves(), 2);
    }
    for (const auto& entry : std::filesystem::directory_iterator(folder.path + "/saves"))
        EXPECT_EQ(read(entry.path() / "scene.xml") == complete, entry.path().filename() != "autosave_server");
    const captured_log log;
    const game_session next("autosave_server");
    EXPECT_THAT(log.text(), testing::HasSubstr("It holds another state of this world"));
}

TEST_F(saves, last_state_is_kept_outside_a_saves_folder_that_can_not_be_written)
{
    {
        game_session world("autosave_server");
        world.scene.game_data->currency = 123;
        world.logic.saver.is_last_save = true;
        std::filesystem::rename(folder.path + "/saves", folder.path + "/old_saves");
        std::ofstream(folder.path + "/saves") << "in the way";
        world.logic.start_save(world.platform.file_system, "");
        EXPECT_FALSE(world.logic.wait_for_save());
    }
    std::filesystem::remove(folder.path + "/saves");
    std::filesystem::create_directory(folder.path + "/saves");
    for (const auto& entry : std::filesystem::directory_iterator(folder.path))
        if (entry.path().filename().string().starts_with("unsaved_world."))
            std::filesystem::rename(entry.path(), folder.path + "/saves/autosave_server");
    EXPECT_EQ(game_session("autosave_server").scene.game_data->currency, 123);
}

TEST_F(saves, server_can_load_a_rogue_mode_save)
{
    {
        game_session first("autosave_server");
        get_difficulty_settings().rogue_mode = true;
        first.scene.game_data->rogue_mode_save = "one";
        first.save();
    }
    game_session second("one");
    EXPECT_FALSE(get_difficulty_settings().rogue_mode);
    second.scene.game_data->currency = 123;
    second.save();
    EXPECT_NE(read(scene_file("autosave_server")).find("currency=\"123\""), std::string::npos);
}

// A child process saves in a loop and is killed at a random moment. The next start must load one of its saves.
TEST_F(saves, survive_a_killed_server)
{
    const auto start = [](auto run)
    {
        const pid_t process = fork();
        if (process == 0)
        {
            run();
            _exit(0);
        }
        return process;
    };
    const auto save_on = [](uint32_t seed)
    {
        game_session server("autosave_server", seed);
        for (;;)
        {
            ++server.scene.game_data->currency;
            server.save();
        }
    };
    const auto check = []
    {
        game_session server("autosave_server", 1);
        _exit(server.scene.tiles->seed == 77 ? 0 : 1);
    };

    std::mt19937 random(std::random_device{}());
    pid_t server = start([&] { save_on(77); });
    ASSERT_TRUE(poll_until([&] { return std::filesystem::exists(scene_file("autosave_server")); }, [] {}));
    for (int kill_number = 0; kill_number < 5; ++kill_number)
    {
        usleep(random() % 200'000);
        kill(server, SIGKILL);
        waitpid(server, nullptr, 0);
        int result = -1;
        waitpid(start(check), &result, 0);
        ASSERT_EQ(result, 0) << "a new world";
        server = start([&] { save_on(1); });
    }
    kill(server, SIGKILL);
    waitpid(server, nullptr, 0);
    for (const std::string& name : names())
        EXPECT_TRUE(name == "autosave_server" || name == ".autosave_server.new") << name;
}

TEST_F(saves, crash_between_the_two_copies_leaves_no_stray_folder)
{
    const std::string autosave = folder.path + "/saves/autosave_server", older = folder.path + "/older";
    for (int crash = 0; crash < 2; ++crash)
    {
        game_session harbour("harbour");
        harbour.save();
        std::filesystem::copy(autosave, older, std::filesystem::copy_options::recursive);
        harbour.scene.game_data->currency += 5;
        harbour.save();
        std::filesystem::remove_all(autosave);
        std::filesystem::rename(older, autosave);
    }
    game_session("harbour").save();
    EXPECT_EQ(names(), (std::vector<std::string>{"autosave_server", "harbour"}));
}

TEST_F(saves, world_at_default_difficulty_keeps_its_rules)
{
    game_session world("autosave_server");
    mm_archive empty(e_archive_format::xml, false);
    get_difficulty_settings().serialize(empty);
    const c_difficulty_settings saved = get_difficulty_settings();
    world.save();
    ASSERT_EQ(read(scene_file("autosave_server")).find("difficulty_settings"), std::string::npos);

    const game_session loaded("autosave_server"); // starts from other values
    EXPECT_TRUE(get_difficulty_settings() == saved);
}

TEST_F(saves, world_keeps_its_content_packs_and_creatures)
{
    const scoped_process_state process; // restores the content packs
    get_content_pack_flags() = {.weapons_content_enabled = true, .arid_content_enabled = true};
    {
        game_session first("autosave_server");
        ASSERT_TRUE(first.scene.dynamics->spawn_creature(1, {}, 3));
        first.save();
    }
    get_content_pack_flags() = {};
    const game_session second("autosave_server");
    EXPECT_TRUE(get_content_pack_flags().weapons_content_enabled && is_arid_content_enabled());
    ASSERT_EQ(second.scene.dynamics->objects.size(), 1u);
    EXPECT_FALSE(second.scene.dynamics->objects[0]->is_marked_for_removal());
}

TEST_F(saves, oversized_addon_data_fails_the_save)
{
    game_session world("autosave_server");
    world.scene.scripts->add_script().script.start(
        "g_savedata = {} local text = ('x'):rep(8e6) for i = 1, 1000 do g_savedata[i] = text end");
    world.logic.start_save(world.platform.file_system, "");
    EXPECT_FALSE(world.logic.wait_for_save());
}

TEST_F(saves, client_leaves_the_working_folder_alone)
{
    const game_session server("autosave_server");
    g_is_server = g_is_dedicated_server = false;
    const game_session client("autosave_server");
    EXPECT_TRUE(std::filesystem::exists(folder.path + "/working_server/scene.xml"));
}

TEST_F(saves, loaded_world_has_the_waves_of_its_own_seed)
{
    const auto get_height = [](uint32_t configured_seed)
    {
        game_session session("autosave_server", configured_seed);
        for (uint32_t tick = 1; tick < 50; ++tick)
            session.scene.ocean->update(tick);
        return session.scene.ocean->get_surface_height({31, 0, 17});
    };
    const double created = get_height(1234);
    EXPECT_NE(created, 0);
    EXPECT_EQ(get_height(5), created);
}

TEST_F(saves, only_missing_addons_that_the_operator_listed_are_reported)
{
    const captured_log log;
    mm_ring_queue<c_server_playlist_entry> playlists;
    for (const char* path : get_default_playlists())
        playlists.push_back({path});
    const game_session first("autosave_server", 1, playlists);
    EXPECT_EQ(log.text().find("is not loaded"), std::string::npos) << log.text();
    playlists.push_back({"data/missions/mine"});
    const game_session second("other", 1, playlists);
    EXPECT_NE(log.text().find("\"data/missions/mine\" is not loaded"), std::string::npos) << log.text();
}
