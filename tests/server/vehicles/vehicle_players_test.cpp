// Players and their vehicles, with real processes.
#include <csignal>
#include <filesystem>
#include <fstream>

#include "server/answers.h"
#include "server/vehicle_texts.h"
#include "support/addon_files.h"

namespace
{
// Waits for the raft and returns its name, such as "vehicle 3". The islands bring vehicles of their own.
std::string wait_for_raft(running_program& player)
{
    const std::string arrival = " has come with a mass of 12\n";
    if (!player.prints(arrival))
        return "";
    const std::string output = player.output();
    const size_t end = output.find(arrival), start = output.rfind("vehicle ", end);
    return output.substr(start, end - start);
}

bool sees_afloat(running_program& player, const std::string& vehicle, double expected_x)
{
    return answers(player, vehicle, vehicle + " is at ",
                   [&](std::istringstream place)
                   {
                       double x = 0, y = 0;
                       place >> x >> y;
                       return std::abs(x - expected_x) < 30 && std::abs(y) < 3;
                   });
}

bool has_money(running_program& player, int expected)
{
    player.say("money");
    return player.prints("money " + std::to_string(expected) + "\n");
}

struct vehicle_players : testing::Test
{
    std::string write_file(const char* name, const std::string& text) const
    {
        const std::string path = server.folder.path + "/" + name;
        std::ofstream(path) << text;
        return path;
    }

    const player_account ada{"Ada"}, bob{"Bob"};
    running_server server{
        R"(starting_currency="100" infinite_resources="false" infinite_fuel="true" unlock_components="false" )"
        R"(cleanup_vehicle="true" settings_menu_lock="false")",
        id_list("authorized", ada.id)};
    const std::string raft = write_file("raft.xml", vehicle_text({row_of_blocks(12)})); // costs 24
};
} // namespace

TEST_F(vehicle_players, bought_vehicle_is_seen_by_all_and_survives_a_restart)
{
    auto buyer = ada.join(server);
    auto other = bob.join(server);
    ASSERT_TRUE(buyer->prints(" connected") && other->prints(" connected"));
    buyer->say("spawn " + raft + " 100 20 -150 01_block 1"); // claims one of the twelve blocks
    const std::string vehicle = wait_for_raft(*buyer);
    ASSERT_NE(vehicle, "") << server.program->output();
    for (running_program* player : {buyer.get(), other.get()})
    {
        ASSERT_EQ(wait_for_raft(*player), vehicle);
        EXPECT_TRUE(has_money(*player, 76));
        EXPECT_TRUE(sees_afloat(*player, vehicle, 100)) << "it falls into the sea before their eyes";
    }

    ASSERT_EQ(server.stop(), 0);
    server.start();
    buyer = ada.join(server);
    ASSERT_EQ(wait_for_raft(*buyer), vehicle);
    other = bob.join(server); // joins while the vehicle is loaded
    ASSERT_EQ(wait_for_raft(*other), vehicle);
    EXPECT_TRUE(sees_afloat(*other, vehicle, 100));
    EXPECT_TRUE(has_money(*other, 76));
    buyer->say("despawn " + vehicle.substr(vehicle.find(' ') + 1));
    EXPECT_TRUE(other->prints(vehicle + " has gone"));
}

TEST_F(vehicle_players, get_nothing_by_cheating)
{
    const auto buyer = ada.join(server);
    const auto stranger = bob.join(server);
    ASSERT_TRUE(buyer->prints(" connected") && stranger->prints(" connected"));
    stranger->say("spawn " + raft + " 0 20 0");
    ASSERT_TRUE(server.program->prints("(Bob) is refused: no permission to use workbenches"));

    const std::string bomb = write_file("bomb.xml", vehicle_text({row_of_blocks(1)}) + std::string(65 << 20, ' '));
    buyer->say("spawn " + bomb + " 0 20 0");
    ASSERT_TRUE(server.program->prints("(Ada) is refused: its data is damaged or too large"));
    buyer->say("spawn " + write_file("dear.xml", vehicle_text({row_of_blocks(51)})) + " 0 20 0");
    ASSERT_TRUE(server.program->prints("(Ada) is refused: it costs too much"));
    buyer->say("spawn " + write_file("locked.xml", vehicle_text({part("hatch", 0)})) + " 0 20 0 01_block 1");
    ASSERT_TRUE(server.program->prints("(Ada) is refused: it has components that aren't unlocked"));

    buyer->say("spawn " + raft + " 0 20 0");
    ASSERT_NE(wait_for_raft(*stranger), "");
    EXPECT_TRUE(has_money(*stranger, 76));
}

TEST(burning_hull, burns_on_after_the_server_was_killed)
{
    // The addon spawns the hull in a new world. "?cells" raises the number of burning cells as an error, which the
    // players see in the chat.
    constexpr const char* arsonist = R"lua(
        function onCreate(is_new)
            if is_new then g_savedata = {hull = server.spawnVehicle(matrix.translation(490, 30, 490), "hull")} end
        end
        function onCustomCommand()
            matrix.invert({server.getVehicleFireCount(g_savedata.hull) .. " cells burn"})
        end
    )lua";
    std::string hull = vehicle_text({row_of_blocks(40)});
    hull.insert(hull.find("<bodies>") - 1, " is_static=\"true\"");
    std::string fires = "<outer_compartment_fires count=\"3\">";
    for (int x = 10; x < 13; ++x)
        fires += "<active_fire" + std::to_string(x) + "><nodes><f type=\"2\" active=\"true\"/></nodes><pos x=\"" +
                 std::to_string(x) + "\"/></active_fire" + std::to_string(x) + ">";
    hull.insert(hull.find("</body>"), fires + "</outer_compartment_fires>");

    const player_account ada("Ada");
    running_server server("", R"(<playlists><path path="data/missions/arsonist"/></playlists>)" +
                                  id_list("admins", ada.id));
    server.stop();
    std::filesystem::remove_all(server.folder.path + "/saves");
    write_addon(server.folder.path, "arsonist", arsonist);
    std::filesystem::create_directories(server.folder.path + "/data/vehicles");
    std::ofstream(server.folder.path + "/data/vehicles/hull.xml") << hull;
    server.start();

    const auto count_cells = [](running_program& player, int at_least)
    {
        int count = 0;
        EXPECT_TRUE(answers(player, "say ?cells", "chat data/missions/arsonist:  6: bad value in matrix: ",
                            [&](std::istringstream answer) { return answer >> count && count >= at_least; }))
            << player.output();
        return count;
    };
    auto player = ada.enter(server, 1);
    const int burning = count_cells(*player, 3);
    player->say("say ?save");
    ASSERT_TRUE(player->prints("Saving Game.."));
    server.program->signal(SIGKILL);
    server.program->wait();

    server.start();
    player = ada.enter(server, 1);
    EXPECT_LT(count_cells(*player, burning), 40) << "it has not burned all over";
    EXPECT_EQ(server.stop(), 0);
}
