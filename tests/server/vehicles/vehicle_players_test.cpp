// Players and their vehicles, with real processes.
#include <fstream>

#include "server/answers.h"
#include "server/vehicle_texts.h"

namespace
{
bool sees_afloat(running_program& player, double expected_x)
{
    return answers(player, "vehicle 1", "vehicle 1 is at ",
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
    buyer->say("spawn " + raft + " 300 20 0 01_block 1"); // claims one of the twelve blocks
    for (running_program* player : {buyer.get(), other.get()})
    {
        ASSERT_TRUE(player->prints("vehicle 1 has come with a mass of 12\n")) << server.program->output();
        EXPECT_TRUE(has_money(*player, 76));
        EXPECT_TRUE(sees_afloat(*player, 300)) << "it falls into the sea before their eyes";
    }

    ASSERT_EQ(server.stop(), 0);
    server.start();
    buyer = ada.join(server);
    ASSERT_TRUE(buyer->prints("vehicle 1 has come with a mass of 12\n"));
    other = bob.join(server); // joins while the vehicle is loaded
    ASSERT_TRUE(other->prints("vehicle 1 has come with a mass of 12\n"));
    EXPECT_TRUE(sees_afloat(*other, 300));
    EXPECT_TRUE(has_money(*other, 76));
    buyer->say("despawn 1");
    EXPECT_TRUE(other->prints("vehicle 1 has gone"));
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
    ASSERT_TRUE(stranger->prints("vehicle 1 has come with a mass of 12\n")) << "the first of the world";
    EXPECT_TRUE(has_money(*stranger, 76));
}
