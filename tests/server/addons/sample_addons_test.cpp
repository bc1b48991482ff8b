// Three addons as their authors would write them, together on one server with two players, over a reload and a restart.
#include "server/addons/script_session.h"
#include "server/player/sample_vehicle.h"

namespace
{

class sample_addons_slow : public testing::Test
{
protected:
    sample_addons_slow()
    {
        const std::string& folder = session.server.folder.path;
        for (const std::string name : {"deliveries", "convoy", "disasters"})
        {
            write_addon(folder, name, read("tests/server/addons/scripts/" + name + ".lua"));
            session.server.application_data.playlists.push_back({("data/missions/" + name).c_str()});
        }
        std::filesystem::create_directories(folder + "/data/vehicles");
        std::ofstream(folder + "/data/vehicles/convoy_ship.xml")
            << name_helm(read("rom/data/vehicles/fishing_boat.xml"));
        std::ofstream(folder + "/data/vehicles/convoy_helicopter.xml") << make_helicopter();
        std::filesystem::remove_all(folder + "/saves"); // so that the restart creates a new world
        restart();
    }

    static std::string read(const std::string& path)
    {
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        EXPECT_FALSE(text.str().empty()) << path;
        return text.str();
    }
    static std::string name_helm(std::string design)
    {
        const size_t seat = design.find("<c d=\"seat_helm\"");
        EXPECT_NE(seat, std::string::npos);
        return design.insert(design.find("<o ", seat) + 3, "custom_name=\"Helm\" ");
    }
    void restart()
    {
        session.restart_server();
        session.run(10); // the server's own peer first receives the initial rules
        c_game_mode_settings& rules = session.server.settings.mode;
        rules.infinite_fuel = rules.infinite_batteries = true;
        session.server.settings.difficulty.vehicle_damage = false;
        ada = &session.join(76561198000000001);
        bob = &session.join(76561198000000002);
        for (mm_network_peer* const peer : session.network.joined_peers)
            peer->is_admin = true;
        session.run(10);
    }
    void say(bare_client& player, const char* line)
    {
        send_record<c_client_to_server_request_send_chat_message>(player.requests(), mm_string(line));
        session.run(30);
    }
    std::string evaluate(uint32_t addon, const std::string& expression)
    {
        return test_addon::evaluate(session.server.application.scene->scripts->scripts[addon]->script, expression);
    }
    void wait_for(uint32_t addon, const std::string& condition, int minutes)
    {
        EXPECT_TRUE(session.run_until([&] { return evaluate(addon, "(" + condition + ")") == "true"; },
                                      static_cast<uint32_t>(minutes) * 3600))
            << condition;
    }
    void expect_no_errors()
    {
        for (const auto& instance : session.server.application.scene->scripts->scripts)
            EXPECT_TRUE(instance->script.errors.empty())
                << instance->path.c_str() << ": " << instance->script.errors.front().c_str();
    }

    enum : uint32_t
    {
        deliveries,
        convoy,
        disasters
    };
    simulated_session session;
    bare_client* ada = nullptr;
    bare_client* bob = nullptr;
};

} // namespace

TEST_F(sample_addons_slow, work_together_over_a_reload_and_a_restart)
{
    say(*ada, "?disasters 0");
    say(*ada, "?job");
    say(*bob, "?job");
    EXPECT_EQ(evaluate(deliveries, "g_savedata.jobs[1].account, g_savedata.jobs[2].account"),
              "76561198000000001 76561198000000002");
    const std::string text = evaluate(deliveries, "g_savedata.jobs[2].text");
    wait_for(convoy, "#g_savedata.arrivals >= 2", 10);
    say(*bob, "?mayday");
    wait_for(convoy, "g_savedata.caller.is_reached", 5);
    say(*bob, "?thanks");

    say(*ada, "?reload_scripts");
    session.run(300);
    EXPECT_EQ(evaluate(deliveries, "g_savedata.jobs[2].text"), text);
    wait_for(convoy, "#g_savedata.arrivals >= 3", 10);
    expect_no_errors();

    session.server.save();
    restart();
    EXPECT_EQ(evaluate(deliveries, "g_savedata.jobs[2].text"), text);
    evaluate(deliveries, "server.setObjectPos(g_savedata.jobs[2].crate, matrix.translation(600, 1, 0))");
    wait_for(deliveries, "g_savedata.accounts['76561198000000002'] ~= nil", 1);
    EXPECT_EQ(evaluate(deliveries, "g_savedata.jobs[1] ~= nil, g_savedata.jobs[2]"), "true nil");
    wait_for(convoy, "#g_savedata.arrivals >= 4", 10);

    say(*ada, "?disasters 0.1");
    wait_for(disasters, "#g_savedata.history >= 2", 5);
    expect_no_errors();
}
