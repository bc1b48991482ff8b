#include <csignal>

#include "server/processes.h"

static std::string id_list(const char* name, uint64_t id)
{
    return "<" + std::string(name) + "><id value=\"" + std::to_string(id) + "\"/></" + name + ">";
}

TEST(players, meet_on_the_server)
{
    running_server server;
    const player_account ada("Ada"), bob("Bob");
    const auto first = ada.join(server);
    ASSERT_TRUE(first->prints("There are 1 players connected"));
    const auto second = bob.join(server);
    ASSERT_TRUE(second->prints("There are 2 players connected"));
    EXPECT_TRUE(first->prints("note Player Joined: Bob has joined the game"));
    EXPECT_TRUE(second->prints("other 1 Ada"));
    first->say("say hello");
    EXPECT_TRUE(second->prints("chat Ada: hello"));
    second->say("quit");
    EXPECT_TRUE(first->prints("gone 2"));
    EXPECT_EQ(second->wait(), 0);
    server.stop();
    EXPECT_TRUE(first->prints("disconnected: Disconnected from server"));
}

TEST(players, are_refused_for_a_reason)
{
    const player_account ada("Ada"), eve("Eve");
    const struct
    {
        const char* reason;
        std::string settings;
        std::string lists;
        std::string password;
    } cases[] = {
        {"0", "password=\"open\"", "", ""},          {"1", "password=\"open\"", "", "Open"},
        {"3", "max_players=\"1\"", "", ""},          {"5", "", id_list("whitelist", ada.id), ""},
        {"6", "", id_list("blacklist", eve.id), ""},
    };
    for (const auto& refused : cases)
    {
        const running_server server(refused.settings, refused.lists);
        const auto inside = ada.join(server, "open");
        ASSERT_TRUE(inside->prints("There are 1 players connected"));
        const auto outside = eve.join(server, refused.password);
        EXPECT_TRUE(outside->prints("refused the connection, for reason " + std::string(refused.reason)));
        outside->say("say let me in");
        inside->say("say who is there");
        EXPECT_TRUE(inside->prints("chat Ada: who is there"));
        EXPECT_FALSE(inside->has_printed("let me in"));
        EXPECT_FALSE(outside->has_printed("chat"));
    }
}

TEST(players, come_back_to_where_they_were)
{
    running_server server;
    const player_account ada("Ada");
    auto client = ada.join(server);
    ASSERT_TRUE(client->prints("There are 1 players connected"));
    client->say("go 120 3 -450");
    client->say("say done");
    ASSERT_TRUE(client->prints("chat Ada: done"));
    client->signal(SIGKILL);
    EXPECT_EQ(server.stop(), 0);

    server.start();
    client = ada.join(server);
    ASSERT_TRUE(client->prints("There are 1 players connected"));
    client->say("where");
    EXPECT_TRUE(client->prints("at 120 3 -450"));
}

TEST(players, obey_administrators_only)
{
    const player_account ada("Ada"), eve("Eve");
    running_server server("", id_list("admins", ada.id));
    const auto admin = ada.join(server);
    ASSERT_TRUE(admin->prints("There are 1 players connected"));
    const auto guest = eve.join(server);
    ASSERT_TRUE(guest->prints("There are 2 players connected"));
    EXPECT_TRUE(admin->prints("To authorize Eve to use workbenches and other tools, type: ?add_auth 2"));

    guest->say("say ?ban 1");
    guest->say("say ?add_admin 2");
    guest->say("say ?save mine");
    guest->say("say there");
    ASSERT_TRUE(admin->prints("chat Eve: there"));
    EXPECT_EQ(server.read("server_config.xml").find("<blacklist><id"), std::string::npos);

    admin->say("say ?add_auth 2");
    ASSERT_TRUE(guest->prints("chat [Server]: Authed Eve"));
    admin->say("say ?save my world");
    admin->say("say ?save kept");
    ASSERT_TRUE(admin->prints("chat [Server]: Saving Game.."));
    EXPECT_FALSE(server.read("saves/kept/scene.xml").empty());
    EXPECT_TRUE(server.read("saves/mine/scene.xml").empty());

    admin->say("say ?ban 2");
    EXPECT_TRUE(guest->prints("disconnected"));
    const std::string settings = server.read("server_config.xml");
    EXPECT_EQ(settings.find(std::to_string(eve.id)) != std::string::npos, true);
    EXPECT_EQ(server.stop(), 0);
    server.start();
    EXPECT_TRUE(eve.join(server)->prints("refused the connection, for reason 6"));
}

TEST(players, share_one_world)
{
    const player_account ada("Ada"), bob("Bob");
    const running_server server("", id_list("admins", ada.id));
    const auto first = ada.join(server);
    ASSERT_TRUE(first->prints("There are 1 players connected"));
    const auto second = bob.join(server);
    ASSERT_TRUE(second->prints("There are 2 players connected"));
    ASSERT_TRUE(first->prints("Bob has joined the game"));

    first->say("travel 100 5 -20");
    first->say("time 0.5");
    first->say("say one"); // overtakes the others, which the next one doesn't
    ASSERT_TRUE(first->prints("chat Ada: one"));
    first->say("say two");
    ASSERT_TRUE(second->prints("chat Ada: two"));
    second->say("find Ada");
    EXPECT_TRUE(second->prints("Ada is at 100 5 -20"));
    second->say("players");
    EXPECT_TRUE(second->prints("time 12:00 with"));

    ASSERT_TRUE(first->prints("chat Ada: two"));
    first->say("where");
    EXPECT_TRUE(first->prints("at 100 5 -20"));
}
