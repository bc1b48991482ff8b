#include <csignal>
#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>

#include "foundation/io/disk.h"
#include "platform/p2p/udp_socket.h"
#include "server/processes.h"
#include "server/status_screen.h"
#include "support/full_disk.h"
#include "support/run_until.h"

using testing::HasSubstr, testing::Not;

TEST(server, starts_again_with_the_world_and_the_settings_it_had)
{
    running_server server;
    ASSERT_TRUE(server.program->has_printed("Players connect to UDP port " + std::to_string(server.port)));
    const std::string settings = server.read("server_config.xml");
    EXPECT_EQ(server.stop(), 0);
    const std::string world = server.read("saves/autosave_server/scene.xml");
    EXPECT_NE(world.find("seed=\"77\""), std::string::npos);

    server.start();
    EXPECT_EQ(server.read("server_config.xml"), settings);
    EXPECT_EQ(server.stop(), 0);
    EXPECT_NE(server.read("saves/autosave_server/scene.xml").find("seed=\"77\""), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(server.folder.path + "/working_server"));
}

TEST(server, resumes_a_named_world)
{
    running_server server("save_name=\"harbour\"");
    EXPECT_EQ(server.stop(), 0);
    const std::string file = "saves/harbour/scene.xml";
    std::string world = server.read(file);
    const std::string money = "currency=\"20000\"";
    ASSERT_NE(world.find(money), std::string::npos);
    world.replace(world.find(money), money.size(), "currency=\"12345\"");
    std::ofstream(server.folder.path + "/" + file) << world;

    server.start();
    EXPECT_EQ(server.stop(), 0);
    EXPECT_NE(server.read(file).find("currency=\"12345\""), std::string::npos);
}

TEST(server, advertises_the_content_packs_of_the_world_that_it_loaded)
{
    running_server server("dlc_arid=\"true\"");
    EXPECT_EQ(server.stop(), 0);
    std::ofstream(server.folder.path + "/server_config.xml") << "<server_data port=\"" << server.port << "\"/>";
    server.start();

    mm_udp_socket asking;
    ASSERT_TRUE(asking.open({0x7F000001, 0}));
    std::string answer;
    ASSERT_TRUE(
        step_until([&] { return !answer.empty(); },
                   [&]
                   {
                       asking.send({0x7F000001, static_cast<uint16_t>(server.port + 1)}, std::vector<uint8_t>(512));
                       asking.flush();
                       std::this_thread::sleep_for(std::chrono::milliseconds(20));
                       for (const mm_udp_datagram& datagram : asking.receive())
                           answer.assign(datagram.data.begin(), datagram.data.end());
                   },
                   1000));
    EXPECT_NE(answer.find("tags=v1.8.8-2-"), std::string::npos) << answer;
    EXPECT_THAT(server.program->output(), Not(HasSubstr("seed="))) << "the config has none that the world could ignore";
}

TEST(server, reveals_the_map_when_its_settings_say_so)
{
    running_server server("clear_fow=\"true\"");
    ASSERT_TRUE(server.program->prints("Ready for players.")); // printed in the first frame
    EXPECT_EQ(server.stop(), 0);
    EXPECT_NE(server.read("saves/autosave_server/scene.xml").find("<value x=\"-127\" y=\"-127\"/>"), std::string::npos);
}

TEST(server, warns_about_an_island_where_nobody_can_start)
{
    for (const std::string warning : {"\"data/tiles/island11.xml\" has no place for players to start",
                                      "\"data/tiles/island999.xml\" is not on the map, or its file is missing"})
    {
        const running_server server("base_island=" + warning.substr(0, warning.find(' ')));
        EXPECT_TRUE(server.program->prints("[WARNING] base_island=" + warning));
    }
}

TEST(server, refuses_to_start_and_says_why)
{
    running_server running;
    const std::string settings = running.read("server_config.xml");
    const std::string server = "tidewright_server";

    running_program same_folder({server, "+server_dir", running.folder.path, "+bind_ip", "127.0.0.2"});
    EXPECT_TRUE(same_folder.prints("Another server uses the folder"));
    EXPECT_EQ(same_folder.wait(), 1);

    running_program file_as_folder({server, "+server_dir", running.folder.path + "/server_config.xml/world"});
    EXPECT_TRUE(file_as_folder.prints("can't be created or written"));
    EXPECT_EQ(file_as_folder.wait(), 1);

    const test_folder folder;
    const std::string file = folder.path + "/server_config.xml";
    std::filesystem::copy_file(running.folder.path + "/server_config.xml", file);
    running_program same_ports({server, "+server_dir", folder.path, "+bind_ip", "127.0.0.1"});
    EXPECT_TRUE(same_ports.prints(std::to_string(running.port + 1) + " of 127.0.0.1 can't be used"));
    EXPECT_EQ(same_ports.wait(), 1);
    EXPECT_FALSE(same_ports.has_printed("Server created."));

    std::ofstream(file) << settings.substr(0, settings.size() / 2);
    running_program damaged({server, "+server_dir", folder.path, "+bind_ip", "127.0.0.1"});
    EXPECT_TRUE(damaged.prints("repair the server_config.xml"));
    EXPECT_EQ(damaged.wait(), 1);
    EXPECT_EQ(std::filesystem::file_size(file), settings.size() / 2);

    std::ofstream(file) << settings;
    {
        const full_disk disk(/*largest_file*/ 16 * 1024); // holds the config, but not the new world
        running_program new_world({server, "+server_dir", folder.path, "+bind_ip", "127.0.0.3"});
        EXPECT_TRUE(new_world.prints("The new world can't be saved")) << new_world.output();
        EXPECT_EQ(new_world.wait(), 1);
        EXPECT_FALSE(new_world.has_printed("Server created."));
    }

    const std::filesystem::path project_folder = std::filesystem::current_path();
    std::filesystem::current_path(folder.path);
    running_program without_data({server, "+server_dir", folder.path});
    running_program player_without_data({"headless_client", "25564", folder.path, "Ada"});
    std::filesystem::current_path(project_folder);
    EXPECT_TRUE(without_data.prints("The game data is missing"));
    EXPECT_EQ(without_data.wait(), 1);
    EXPECT_TRUE(player_without_data.prints("The game data is missing"));
    EXPECT_EQ(player_without_data.wait(), 2);
}

TEST(server_slow, shows_its_status_on_a_terminal_and_does_not_race_after_a_stall)
{
    using namespace std::chrono_literals;
    running_server server("name=\"Harbour\"");
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(server.stop(), 0);
    EXPECT_FALSE(server.program->has_printed("Uptime")) << "not in a log";

    server.start(true);
    ASSERT_TRUE(server.program->prints(" | 60 ticks"));
    for (const char* line :
         {"Server Name     : Harbour", "Players  : 0 connected", "seed     : 77", "weather  : enabled"})
        EXPECT_TRUE(server.program->prints(line)) << line;

    server.program->signal(SIGSTOP);
    std::this_thread::sleep_for(2s);
    const std::string screens = server.program->output();
    const int shown = std::stoi(screens.substr(screens.find("| ", screens.rfind("Uptime")) + 2));
    const auto start = std::chrono::steady_clock::now();
    server.program->signal(SIGCONT);
    ASSERT_TRUE(server.program->prints(" | " + std::to_string(shown + 180) + " ticks")) << server.program->output();
    EXPECT_GT(std::chrono::steady_clock::now() - start, 110 * 16ms) << "120 turns at least, and few are made up for";
}

TEST(server, counts_its_uptime_beyond_the_range_of_the_clock)
{
    constexpr uint32_t hour = 3'600'000;
    uint32_t now = 5;
    c_server_pace pace(now);
    for (int i = 0; i < 100 * 24 + 1; ++i)
        pace.count_turn(now += hour, 0, 0);
    pace.count_turn(now + 61'000, 0, 0);
    EXPECT_EQ(format_uptime(pace.uptime), "100:01:01:01");
}

TEST(server, saves_although_stop_signals_repeat)
{
    for (const int signal : {SIGHUP, SIGTERM, SIGINT})
    {
        running_server server;
        std::filesystem::remove_all(server.folder.path + "/saves");
        for (int i = 0; i < 3; ++i)
        {
            server.program->signal(signal);
            std::this_thread::sleep_for(std::chrono::milliseconds(2)); // pending signals would merge
        }
        EXPECT_EQ(server.program->wait(), 0) << signal;
        EXPECT_NE(server.read("saves/autosave_server/scene.xml"), "") << signal;
    }
}

TEST(server, keeps_trying_to_save_when_it_stops_until_it_is_stopped_again)
{
    for (const bool is_repaired : {true, false})
    {
        running_server server;
        const player_account anna("Anna");
        const std::unique_ptr<running_program> player = anna.enter(server, 1);
        const std::string obstacle = server.folder.path + "/working_server/tree_state.bin";
        std::filesystem::remove(obstacle);
        std::filesystem::create_directories(obstacle + "/in the way");
        std::filesystem::remove_all(server.folder.path + "/saves");
        server.program->signal(SIGTERM);
        EXPECT_TRUE(server.program->prints("press Ctrl-C again")) << server.program->output();
        EXPECT_TRUE(player->prints("disconnected")) << player->output();
        if (is_repaired)
            std::filesystem::remove_all(obstacle);
        else
            server.program->signal(SIGTERM);
        EXPECT_EQ(server.program->wait(), is_repaired ? 0 : 1) << server.program->output();
        EXPECT_EQ(server.read("saves/autosave_server/scene.xml").empty(), !is_repaired);
    }
}

TEST(server, stores_the_rights_and_bans_that_it_could_not_write_before_it_stops)
{
    const player_account ada("Ada"), bob("Bob");
    const struct
    {
        bool bans, is_repaired;
        int status;
    } cases[] = {{false, false, 0}, {true, true, 0}, {true, false, 1}};
    for (const auto& row : cases)
    {
        running_server server("", id_list("admins", ada.id));
        const auto admin = ada.enter(server, 1);
        const auto guest = bob.enter(server, 2);
        const std::string obstacle = server.folder.path + "/" + disk_unfinished_file_name;
        std::filesystem::create_directories(obstacle + "/in the way");
        if (row.bans)
        {
            admin->say("say ?ban 2");
            ASSERT_TRUE(admin->prints("This couldn't be stored yet.")) << admin->output();
        }
        server.program->signal(SIGTERM);
        const std::string message =
            "Not stored in server_config.xml yet: " + std::to_string(bob.id) + " (Bob) added to <blacklist>.";
        EXPECT_TRUE(!row.bans || server.program->prints(message)) << server.program->output();
        if (row.is_repaired)
            std::filesystem::remove_all(obstacle);
        else if (row.bans)
            server.program->signal(SIGTERM);
        EXPECT_EQ(server.program->wait(), row.status) << server.program->output();
        EXPECT_EQ(server.read("server_config.xml").find("Bob") != std::string::npos, row.is_repaired);
    }
}

TEST(server, loads_no_graphics_library_and_neither_does_a_client_before_its_first_screenshot)
{
    const running_server server;
    const player_account anna("Anna");
    const std::unique_ptr<running_program> player = anna.enter(server, 1);
    for (const char* const library : {"libGL", "libEGL", "libOpenGL", "llvmpipe"})
    {
        EXPECT_FALSE(server.program->has_loaded(library)) << library;
        EXPECT_FALSE(player->has_loaded(library)) << library;
    }
}

TEST(server_slow, client_saves_a_screenshot)
{
    const running_server server;
    const player_account anna("Anna");
    const std::unique_ptr<running_program> player = anna.enter(server, 1);
    const std::string file = server.folder.path + "/screen.png";
    player->say("screenshot " + file);
    ASSERT_TRUE(player->prints("saved " + file)) << player->output();
    EXPECT_GT(std::filesystem::file_size(file), 1000u);
}
