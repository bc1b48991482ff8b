// Players and their vehicles, with real processes.
#include <fstream>

#include "server/answers.h"
#include "server/vehicle_texts.h"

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
    running_server server{R"(starting_currency="100" infinite_resources="false" unlock_components="false" )"
                          R"(cleanup_vehicle="true")",
                          id_list("authorized", ada.id)};
    const std::string raft = write_file("raft.xml", vehicle_text({row_of_blocks(12)})); // costs 24
};
} // namespace

TEST_F(vehicle_players, bought_vehicle_is_seen_by_all_and_survives_a_restart)
{
    auto buyer = ada.join(server);
    auto other = bob.join(server);
    ASSERT_TRUE(buyer->prints("players connected") && other->prints("players connected"));
    buyer->say("spawn " + raft + " 490 20 490 01_block 1"); // claims one of the twelve blocks
    const std::string vehicle = wait_for_raft(*buyer);
    ASSERT_NE(vehicle, "") << server.program->output();
    for (running_program* player : {buyer.get(), other.get()})
    {
        ASSERT_EQ(wait_for_raft(*player), vehicle);
        EXPECT_TRUE(has_money(*player, 76));
        EXPECT_TRUE(sees_afloat(*player, vehicle, 490)) << "it falls into the sea before their eyes";
    }

    ASSERT_EQ(server.stop(), 0);
    server.start();
    buyer = ada.join(server);
    ASSERT_EQ(wait_for_raft(*buyer), vehicle);
    other = bob.join(server); // joins while the vehicle is loaded
    ASSERT_EQ(wait_for_raft(*other), vehicle);
    EXPECT_TRUE(sees_afloat(*other, vehicle, 490));
    EXPECT_TRUE(has_money(*other, 76));
    buyer->say("despawn " + vehicle.substr(vehicle.find(' ') + 1));
    EXPECT_TRUE(other->prints(vehicle + " has gone"));
}

TEST_F(vehicle_players, get_nothing_by_cheating)
{
    const auto buyer = ada.join(server);
    const auto stranger = bob.join(server);
    ASSERT_TRUE(buyer->prints("players connected") && stranger->prints("players connected"));
    stranger->say("spawn " + raft + " 0 20 0");
    ASSERT_TRUE(server.program->prints("(Bob) is refused: the player may not use workbenches"));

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
