#include <gmock/gmock.h>

#include "game/events/event_handlers.h"
#include "game/requests/request_handlers.h"
#include "game_states/simulation/simulation_state.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "server/application/application_state_game.h"
#include "support/captured_log.h"
#include "support/session_in_memory.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

using testing::HasSubstr;

// Runs research from the request to its completion, on a server without remote players.
TEST(research, reaches_the_game_data)
{
    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    mm_network_api network;
    c_application_state_game application;
    c_game_state_simulation simulation(*application.logic);
    const c_session& session = application.open_session(platform, application_data, network, simulation);

    c_game_data& game_data = *application.scene->game_data;
    c_vehicle_component_definition_library& library = *application.scene->tech_tree;
    library.load_definitions(platform.file_system);
    library.finalise_research_tree(game_data);
    game_data.research_points = 20;
    mm_network_peer& own_player = network.add_peer(0, 0);
    own_player.is_loopback = true;
    own_player.state = mm_network_peer::joined;

    c_client_to_server_request_begin_research request;
    for (const uint32_t kind : {7, 0, 0}) // an unknown kind, a valid one, and one too many
    {
        request.kind = kind;
        handle_request(session, own_player, request);
    }
    EXPECT_EQ(library.active_research.size(), 1u);
    EXPECT_EQ(game_data.research_points, 5);
    ASSERT_EQ(own_player.waiting_events.size(), 4u) << "the research, its price, who began it, and the refusal";
    EXPECT_TRUE(dynamic_cast<const c_server_to_client_event_add_hud_notification*>(own_player.waiting_events[3].get()));

    // The player's copy advances between events but waits for the server to complete it.
    apply_game_events(session, own_player.waiting_events);
    own_player.waiting_events.clear();
    ASSERT_EQ(library.local_active_research.size(), 1u);
    library.advance_local_research(7);
    EXPECT_EQ(library.local_active_research[0].ticks, 7u);
    library.advance_local_research(UINT32_MAX);
    EXPECT_EQ(library.local_active_research[0].ticks,
              library.find_research_node(e_research_node_type::technology, 0, "")->ticks);
    EXPECT_EQ(library.active_research[0].ticks, 0u);

    library.advance_research(network, UINT32_MAX);
    apply_game_events(session, own_player.waiting_events);
    EXPECT_TRUE(library.local_active_research.empty());
    ASSERT_EQ(game_data.unlocked_research.size(), 1u);
    EXPECT_EQ(game_data.unlocked_research[0], 0u);
}

TEST(research, needs_a_right_and_everybody_learns_who_began_it)
{
    session_in_memory server;
    c_scene& scene = server.session.scene;
    scene.tech_tree->load_definitions(server.platform.file_system);
    scene.tech_tree->finalise_research_tree(*scene.game_data);
    scene.game_data->research_points = 20;
    mm_network_peer &visitor = server.join(1, {}), &builder = server.join(2, {});
    builder.is_authorized = true;
    const captured_log log;
    server.ask<c_client_to_server_request_begin_research>(visitor, 0u, 0u, "");
    EXPECT_EQ(scene.game_data->research_points, 20);
    EXPECT_THAT(take<c_server_to_client_event_add_hud_notification>(visitor).at(0).message.c_str(),
                HasSubstr("needs the right to use workbenches"));
    EXPECT_EQ(log.text(), "");

    server.ask<c_client_to_server_request_begin_research>(builder, 0u, 0u, "");
    EXPECT_EQ(scene.game_data->research_points, 5);
    const std::string action =
        " began to research " +
        std::string(scene.tech_tree->find_research_node(e_research_node_type::technology, 0, "")->name.c_str()) +
        " for 15 research points.";
    EXPECT_EQ(take<c_server_to_client_event_add_hud_notification>(visitor).at(0).message,
              builder.name + action.c_str());
    EXPECT_THAT(log.text(), HasSubstr(action));
}

TEST(research, can_unlock_every_component_of_the_game)
{
    mm_platform platform;
    c_vehicle_component_definition_library library;
    c_game_data game_data;
    library.load_definitions(platform.file_system);
    library.finalise_research_tree(game_data);
    game_data.research_points = 10'000;
    const auto is_offered = [](const auto& node)
    { return !node->hidden && node->state == e_research_node_state::available; };
    for (auto next = library.research_nodes.begin();
         (next = std::ranges::find_if(library.research_nodes, is_offered)) != library.research_nodes.end();)
    {
        ASSERT_TRUE(library.begin_research(**next, game_data)) << (*next)->name.c_str();
        library.active_research.clear();
        library.unlock_research(**next, game_data);
    }
    for (const c_vehicle_component_definition* const definition : library.definitions)
        EXPECT_TRUE(definition->unlocked || definition->is_microprocessor() ||
                    !c_vehicle_bill::is_for_sale(*definition))
            << definition->name;
}
