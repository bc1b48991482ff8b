#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "network/events/environment_events.h"
#include "network/events/wildlife_events.h"
#include "support/simulated/simulated_session.h"
#include "wildlife/wildlife_manager.h"

TEST(shared_environment, client_has_the_servers_sea)
{
    simulated_session session(60, 1234);
    const simulated_machine& client = session.start_client(10);
    const auto get_heights = [](const simulated_machine& machine)
    {
        std::vector<double> heights;
        for (double x = 0; x < 200; x += 7)
            heights.push_back(machine.application.scene->ocean->get_surface_height({x, 0, 2 * x}));
        return heights;
    };
    std::map<uint32_t, std::vector<double>> on_server; // by tick, since the client plays each one later
    session.after_server_step = [&] { on_server[session.network.network_tick] = get_heights(session.server); };
    session.run(300);

    const std::vector<double>& expected = on_server.at(client.network->network_tick);
    const std::vector<double> heights = get_heights(client);
    EXPECT_GT(std::ranges::max(expected) - std::ranges::min(expected), 0.1);
    for (size_t i = 0; i < heights.size(); ++i)
        EXPECT_NEAR(heights[i], expected[i], 0.01);
}

TEST(shared_environment, server_announces_the_end_of_its_last_tornado)
{
    simulated_session session;
    c_scene_weather& weather = *session.server.application.scene->weather;
    for (const float lifespan : {0.5f, 1.0f})
    {
        weather.spawn_tornado(5000, 0, 5000);
        weather.tornadoes.back().active_factor = 1;
        weather.tornadoes.back().lifespan = lifespan;
    }
    const bare_client& late = session.join(10);
    const auto count_ends = [&] { return late.get_events<c_server_to_client_event_despawn_tornado>().size(); };
    ASSERT_TRUE(session.run_until([&] { return !weather.tornadoes[0].is_active; }, 100));
    session.run(5);
    EXPECT_EQ(count_ends(), 0u);
    session.run(60);
    EXPECT_EQ(count_ends(), 1u);
}

TEST(shared_environment, wildlife_setting_reaches_players_in_the_world)
{
    simulated_session session;
    const bare_client& player = session.join(10);
    session.run(60);
    const auto get_announced = [&] { return player.get_events<c_server_to_client_event_set_wildlife_enabled>(); };
    ASSERT_EQ(get_announced().size(), 1u);
    EXPECT_TRUE(get_announced()[0]->enabled);

    session.server.application_data.wildlife_enabled = false;
    session.run(60);
    ASSERT_EQ(get_announced().size(), 2u);
    EXPECT_FALSE(get_announced()[1]->enabled);
    EXPECT_FALSE(session.server.application.scene->wildlife->active);
}
