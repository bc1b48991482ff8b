#include <csignal>

#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/transport/network_object_client.h"
#include "platform/p2p/p2p_service.h"
#include "platform/p2p/p2p_sessions.h"
#include "serialisation/characters/item_data.h"
#include "server/answers.h"
#include "server/processes.h"
#include "support/run_until.h"

// A player falls into the sea and drifts, so the position is only approximate.
static bool is_near(running_program& client, const std::string& question, const std::string& words, double x, double z)
{
    return answers(client, question, words,
                   [&](std::istringstream answer)
                   {
                       mm_vec3d place;
                       answer >> place.x >> place.y >> place.z;
                       return std::hypot(place.x - x, place.z - z) < 30;
                   });
}

// The server moves a character to a reported position over five ticks, and each chat line takes at least one.
static void wait_for_move(running_program& client)
{
    for (int line = 0; line < 7; ++line)
    {
        client.say("say step " + std::to_string(line));
        ASSERT_TRUE(client.prints(": step " + std::to_string(line)));
    }
}

static bool is_listed(const running_server& server, const std::string& list, const player_account& account)
{
    const std::string settings = server.read("server_config.xml");
    const size_t end = settings.find("</" + list + ">");
    return end != settings.npos && settings.find(std::to_string(account.id), settings.find("<" + list + ">")) < end;
}

TEST(players, read_that_their_account_has_joined_from_elsewhere)
{
    const running_server server;
    const player_account ada("Ada");
    const auto first = ada.enter(server, 1);
    const auto second = ada.join(server);
    EXPECT_TRUE(first->prints("disconnected: Your account has joined the server again from elsewhere."));
    EXPECT_TRUE(server.program->prints("Peer 1 left, because their account joined again on another connection: Ada"));
    EXPECT_TRUE(second->prints("self "));
}

TEST(players, meet_on_the_server)
{
    running_server server;
    const player_account ada("Ada"), bob("Bob");
    const auto first = ada.enter(server, 1);
    const auto second = bob.enter(server, 2);
    EXPECT_TRUE(first->prints("note Player Joined: Bob has joined the game"));
    EXPECT_TRUE(second->prints("other 1 Ada"));
    first->say("say hello");
    EXPECT_TRUE(second->prints("chat Ada: hello"));
    second->say("type hello; yourself!");
    EXPECT_TRUE(first->prints("chat Bob: hello yourself!"));
    second->say("quit");
    EXPECT_TRUE(first->prints("gone 2"));
    EXPECT_EQ(second->wait(), 0);
    server.stop();
    EXPECT_TRUE(first->prints("disconnected: Disconnected from server"));
}

TEST(players, play_on_the_update_thread_until_kicked)
{
    const player_account ada("Ada"), bob("Bob");
    running_server server("", id_list("admins", ada.id));
    const auto first = ada.enter(server, 1);
    const auto second = bob.enter(server, 2);
    EXPECT_FALSE(second->has_thread("update"));
    second->say("dress");
    second->say("say dressed");
    ASSERT_TRUE(second->prints("chat Bob: dressed"));
    ASSERT_TRUE(poll_until([&] { return second->has_thread("update"); }, [] {}))
        << "it starts once the island is loaded";

    for (const std::string word : {"one", "two", "three"})
    {
        second->say("type " + word);
        EXPECT_TRUE(second->prints("chat Bob: " + word));
    }
    EXPECT_FALSE(server.program->has_thread("update"));
    first->say("say ?kick 2");
    EXPECT_TRUE(second->prints("disconnected: "));
    EXPECT_EQ(second->wait(), 0);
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
        const auto inside = ada.enter(server, 1, "open");
        const auto outside = eve.join(server, refused.password);
        EXPECT_TRUE(outside->prints("refused the connection, for reason " + std::string(refused.reason)));
        outside->say("say let me in");
        inside->say("say who is there");
        EXPECT_TRUE(inside->prints("chat Ada: who is there"));
        EXPECT_FALSE(inside->has_printed("let me in"));
        EXPECT_FALSE(outside->has_printed("chat"));
        EXPECT_TRUE(outside->prints("disconnected: The server refused the connection ("));
    }
}

// Sends a custom handshake and returns the refusal reason.
static std::optional<uint32_t> ask_to_join(const running_server& server, const player_account& account,
                                           void change(c_network_message_client_to_server_handshake&))
{
    mm_p2p_service service;
    EXPECT_TRUE(service.start_client(account.folder.path + "/account.key", account.name));
    mm_network_api network(service);
    network.client = network.create_client(make_server_id({0x7F000001, server.port}));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    for (bool is_asked = false; std::chrono::steady_clock::now() < end;)
    {
        network.update_client(0);
        if (network.host_peer && !std::exchange(is_asked, true))
        {
            change(static_cast<c_network_message_client_to_server_handshake&>(*network.host_peer->list_queue[0]));
            network.flush_client_queues();
        }
        else if (network.host_peer && !network.host_peer->incoming.empty())
        {
            const c_network_message& answer = *network.host_peer->incoming[0];
            if (answer.type_id != network_record_id<c_network_message_server_to_client_fail_handshake>)
                return {};
            return static_cast<const c_network_message_server_to_client_fail_handshake&>(answer).reason;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return {};
}

TEST(players, are_refused_with_another_version_or_a_false_ticket)
{
    const running_server server;
    const player_account eve("Eve");
    using handshake = c_network_message_client_to_server_handshake;
    EXPECT_EQ(ask_to_join(server, eve, [](handshake& said) { said.version = "v0.1.0"; }), 2u);
    EXPECT_EQ(ask_to_join(server, eve, [](handshake& said) { said.auth_ticket = ""; }), 9u);
    EXPECT_EQ(ask_to_join(server, eve, [](handshake& said) { said.auth_ticket.data()[20] ^= 1; }), 9u);
    EXPECT_EQ(ask_to_join(server, eve, [](handshake&) {}), std::nullopt);
}

// Otherwise the editors couldn't save the work in progress.
TEST(players, leave_in_order_when_their_client_is_told_to_stop)
{
    const running_server server;
    const player_account ada("Ada");
    for (const int signal : {SIGTERM, SIGINT, SIGHUP})
    {
        const auto client = ada.enter(server, 1);
        client->signal(signal);
        EXPECT_EQ(client->wait(), 0) << signal;
    }
}

// The server is full and hasn't noticed yet that the player's client died.
TEST(players, come_back_at_once_after_a_crash)
{
    const running_server server("max_players=\"1\"");
    const player_account ada("Ada");
    auto client = ada.enter(server, 1);
    client->say("go 120 3 -450");
    wait_for_move(*client);
    client->signal(SIGKILL);
    client = ada.enter(server, 1);
    EXPECT_TRUE(is_near(*client, "where", "\nat ", 120, -450));
}

TEST(players, are_disconnected_once_a_server_has_restarted_after_a_crash)
{
    running_server server;
    const auto client = player_account("Ada").enter(server, 1);
    server.program->signal(SIGKILL);
    server.program->wait();
    server.start();
    EXPECT_TRUE(client->prints("disconnected: Disconnected from server"));
}

TEST(players_slow, come_back_to_where_they_were_with_what_they_carried)
{
    running_server server;
    const player_account ada("Ada"), bob("Bob");
    auto first = ada.enter(server, 1), second = bob.enter(server, 2);
    first->say("go 120 3 -450");
    first->say("take " + std::to_string(c_item_data::inventory_equipment_compass));
    second->say("go -120 3 -450");
    second->say("take " + std::to_string(c_item_data::inventory_equipment_dog_whistle));
    ASSERT_TRUE(is_near(*first, "find Bob", "Bob is at ", -120, -450));
    wait_for_move(*first);
    first->signal(SIGKILL);
    EXPECT_EQ(server.stop(), 0);

    server.start();
    second = bob.enter(server, 1);
    first = ada.enter(server, 2);
    const auto carries = [](running_program& client, int32_t wanted)
    {
        return answers(client, "inventory", "carries",
                       [&](std::istringstream items)
                       {
                           int32_t item = 0;
                           return items >> item && item == wanted;
                       });
    };
    EXPECT_TRUE(is_near(*first, "where", "\nat ", 120, -450));
    EXPECT_TRUE(carries(*first, c_item_data::inventory_equipment_compass));
    EXPECT_TRUE(is_near(*second, "where", "\nat ", -120, -450));
    EXPECT_TRUE(carries(*second, c_item_data::inventory_equipment_dog_whistle));
}

TEST(players, obey_administrators_only)
{
    const player_account ada("Ada"), bob("Bob"), eve("Eve");
    running_server server("", id_list("admins", ada.id));
    const auto admin = ada.enter(server, 1);
    const auto guest = eve.enter(server, 2);
    EXPECT_TRUE(admin->prints("To authorize Eve to use workbenches and other tools, type: ?add_auth 2"));

    guest->say("say ?ban 1");
    guest->say("say ?add_admin 2");
    guest->say("say ?save mine");
    guest->say("say there");
    ASSERT_TRUE(admin->prints("chat Eve: there"));
    EXPECT_FALSE(is_listed(server, "admins", eve));

    admin->say("say ?add_auth 2");
    ASSERT_TRUE(guest->prints("chat [Server]: Authed Eve"));
    EXPECT_TRUE(is_listed(server, "authorized", eve));
    admin->say("say ?save my world");
    admin->say("say ?save kept");
    ASSERT_TRUE(admin->prints("chat [Server]: Saving Game.."));
    EXPECT_FALSE(server.read("saves/kept/scene.xml").empty());
    EXPECT_TRUE(server.read("saves/mine/scene.xml").empty());

    const auto deputy = bob.enter(server, 3);
    admin->say("say ?add_admin 3");
    ASSERT_TRUE(deputy->prints("chat [Server]: Admin Bob"));
    EXPECT_TRUE(is_listed(server, "admins", bob));
    deputy->say("say ?ban 2");
    EXPECT_TRUE(guest->prints("disconnected: You were banned from the server."));
    EXPECT_TRUE(is_listed(server, "blacklist", eve));
    EXPECT_TRUE(server.program->prints("Banned peer 2, account " + std::to_string(eve.id) + ": Eve"));
    EXPECT_TRUE(server.program->prints("Peer 2 left: Eve"));

    server.program->signal(SIGKILL); // so that it writes nothing at shutdown
    server.program->wait();
    server.start();
    EXPECT_TRUE(eve.join(server)->prints("refused the connection, for reason 6"));
    const auto again = bob.join(server);
    ASSERT_TRUE(again->prints(" connected"));
    again->say("say ?save later");
    EXPECT_TRUE(again->prints("chat [Server]: Saving Game.."));
    again->say("say ?save later");
    EXPECT_TRUE(again->prints("chat [Server]: This replaced the save \"later\" of "));
}

TEST(players, can_be_banned_after_they_have_left)
{
    const player_account ada("Ada"), bob("Bob"), mallory("Mallory"), eve("Eve");
    const running_server server("", id_list("admins", ada.id));
    const auto admin = ada.enter(server, 1);
    const auto guest = bob.enter(server, 2);
    const auto kicked = mallory.enter(server, 3);
    admin->say("say ?kick 3");
    EXPECT_TRUE(kicked->prints("disconnected: You were kicked from the server."));
    guest->say("quit");
    EXPECT_TRUE(server.program->prints("Peer 2 left: Bob"));
    const std::pair<std::string, const char*> answers[] = {{"2", "[Server] Banned Bob"},
                                                           {"2", "already banned"},
                                                           {"99", "No player has the number 99."},
                                                           {std::to_string(eve.id), "is banned."},
                                                           {std::to_string(ada.id), "Administrators can't be removed"}};
    for (const auto& [number, answer] : answers)
    {
        admin->say("say ?ban " + number);
        EXPECT_TRUE(admin->prints(answer)) << number << admin->output();
    }
    for (const auto& [command, refusal] :
         {std::pair{"?ban " + std::to_string(ada.id), "Administrators can't be removed"},
          std::pair{std::string("?ban 99"), "No player has the number 99."}})
        EXPECT_TRUE(server.program->prints(command + " by administrator Ada, account " + std::to_string(ada.id) +
                                           ", was refused: " + refusal));
    for (const player_account* const banned : {&bob, &eve})
        EXPECT_TRUE(banned->join(server)->prints("refused the connection, for reason 6"));
}

TEST(players, can_be_unbanned_and_then_have_no_rights)
{
    const player_account ada("Ada"), bob("Bob"), eve("Eve"), ann("Ann Lee"), twin("eve");
    const auto entry = [](const player_account& player, const char* name)
    { return "<id value=\"" + std::to_string(player.id) + "\" name=\"" + name + "\"/>"; };
    const running_server server("", id_list("admins", ada.id) + "<authorized>" + entry(bob, "Bob") +
                                        entry(ann, "Ann Lee") + "</authorized><blacklist>" + entry(eve, "Eve") +
                                        entry(twin, "eve") + "</blacklist>");
    const auto admin = ada.enter(server, 1);
    const auto guest = bob.enter(server, 2);
    const std::pair<std::string, std::string> answers[] = {
        {"?ban 2", "To lift this ban, type: ?unban " + std::to_string(bob.id)},
        {"?ban " + std::to_string(ann.id), "[Server] Banned Ann Lee"}, // has never been here
        {"?unban 2", "Unbanned Bob"},
        {"?unban ann lee", "Unbanned Ann Lee"},
        {"?unban Eve", "2 banned players have that name"},
        {"?unban " + std::to_string(eve.id), "Unbanned Eve"}};
    for (const auto& [command, answer] : answers)
    {
        admin->say("say " + command);
        EXPECT_TRUE(admin->prints(answer)) << command << admin->output();
    }
    for (const player_account* const player : {&bob, &ann, &eve})
    {
        EXPECT_FALSE(is_listed(server, "blacklist", *player) || is_listed(server, "authorized", *player));
        EXPECT_TRUE(player->join(server)->prints(" connected"));
    }
    EXPECT_TRUE(is_listed(server, "blacklist", twin));
    EXPECT_TRUE(server.program->prints("The ban takes away the rights of account " + std::to_string(bob.id)));
}

TEST(players, share_one_world)
{
    const player_account ada("Ada"), bob("Bob");
    const running_server server("", id_list("admins", ada.id));
    const auto first = ada.enter(server, 1);
    const auto second = bob.enter(server, 2);
    ASSERT_TRUE(first->prints("Bob has joined the game"));

    first->say("travel 100 5 -20");
    first->say("time 0.25");
    first->say("say one"); // this line may overtake the earlier requests; the next one can't
    ASSERT_TRUE(first->prints("chat Ada: one"));
    first->say("say two");
    ASSERT_TRUE(second->prints("chat Ada: two"));
    EXPECT_TRUE(is_near(*second, "find Ada", "Ada is at ", 100, -20));
    second->say("players");
    EXPECT_TRUE(second->prints("time 06:")); // on a slow machine, some minutes after six

    ASSERT_TRUE(first->prints("chat Ada: two"));
    EXPECT_TRUE(is_near(*first, "where", "\nat ", 100, -20));
}
