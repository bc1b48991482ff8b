// A full client connected to a simulated server.
#include "characters/character.h"
#include "foundation/io/archive.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/logic_to_game_events.h"
#include "serialisation/characters/item_definition.h"
#include "support/simulated/simulated_session.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

class client : public testing::Test, public simulated_session
{
protected:
    static constexpr uint64_t account = 10;

    simulated_machine& enter_world()
    {
        simulated_machine& started = start_client(account);
        EXPECT_TRUE(run_until([&] { return started.application.scene->local_player != nullptr; }));
        run(60);
        return started;
    }
    void leave_wardrobe(simulated_machine& machine, c_character_visual_data looks)
    {
        mm_archive archive(e_archive_format::binary, true);
        looks.serialize(archive);
        mm_buffer chosen;
        archive.get_output_buffer(chosen);
        machine.ask<c_client_to_server_request_leave_wardrobe>(chosen);
        run(10);
    }
    static e_game_state get_state(const simulated_machine& machine)
    {
        return machine.application.game_states->current_index;
    }
    uint32_t get_lag(const simulated_machine& machine) const
    {
        return network.network_tick - machine.network->network_tick;
    }
    mm_network_peer& get_peer() { return *network.joined_peers.back(); }
};

} // namespace

TEST_F(client, catches_up_after_a_stall_by_ten_updates_a_step)
{
    simulated_machine& player = enter_world();
    EXPECT_LE(get_lag(player), 6u);
    auto stalled = std::move(clients);
    run(100);
    clients = std::move(stalled);
    uint32_t longest_stride = 0;
    for (int step = 0; step < 60; ++step)
    {
        const uint32_t before = player.network->network_tick;
        run(1);
        longest_stride = std::max(longest_stride, player.network->network_tick - before);
    }
    EXPECT_EQ(longest_stride, 10u);
    EXPECT_LE(get_lag(player), 10u);
}

TEST_F(client, notifies_its_player_while_the_computer_is_too_slow)
{
    simulated_machine& player = enter_world();
    uint32_t count = 0;
    player.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        const auto* const notification = event.get_if<c_event_logic_to_game_notification>();
        count += notification && notification->title == get_localized_text(e_text::delayed) ? 1 : 0;
    };
    const auto run_with_pauses = [&](uint32_t pause, uint32_t repetitions)
    {
        for (uint32_t i = 0; i < repetitions; ++i)
        {
            auto stopped = std::move(clients);
            run(pause);
            clients = std::move(stopped);
            run(1);
        }
    };
    run_with_pauses(400, 1);
    run(600);
    EXPECT_EQ(count, 0u); // it caught up after the pause
    run_with_pauses(20, 60);
    EXPECT_EQ(count, 1u);
    player.application.on_logic_to_game_event = nullptr;
}

TEST_F(client, chooses_its_appearance_once_then_reports_its_position)
{
    simulated_machine& first_visit = enter_world();
    EXPECT_EQ(get_state(first_visit), e_game_state::character_editor);
    c_character_visual_data looks;
    looks.color_mesh_hair = {1, 2, 3, 255};
    leave_wardrobe(first_visit, looks);
    EXPECT_EQ(get_state(first_visit), e_game_state::simulation);
    stop_client(first_visit);
    ASSERT_TRUE(run_until([&] { return network.peers.size() == 1; }));

    simulated_machine& second_visit = enter_world();
    EXPECT_EQ(get_state(second_visit), e_game_state::simulation);
    c_scene& scene = *second_visit.application.scene;
    EXPECT_EQ(scene.local_player->visual_data.color_mesh_hair, looks.color_mesh_hair);
    scene.get_local_character()->set_position(*scene.physics, {30, 4, 50});
    run(10);
    EXPECT_NEAR(get_peer().sync_position.x, 30, 0.5);

    second_visit.ask<c_client_to_server_request_use_wardrobe>();
    run(10);
    EXPECT_EQ(get_state(second_visit), e_game_state::character_editor);
    second_visit.ask<c_client_to_server_request_notify_dead>();
    run(10);
    EXPECT_EQ(get_state(second_visit), e_game_state::simulation);
}

TEST_F(client, sees_its_clothes_in_the_wardrobe_and_its_worn_outfit_outside)
{
    simulated_machine& player = enter_world();
    ASSERT_EQ(get_state(player), e_game_state::character_editor);
    const uint32_t id = player.application.scene->local_player->id;
    network.send_to_all<c_server_to_client_event_set_inventory_item>(
        id, static_cast<int32_t>(c_character_inventory::outfit_slot),
        make_full_item(c_item_data::inventory_outfit_firefighting), true);
    run(10);
    const auto get_drawn_outfit = [&]
    { return static_cast<int32_t>(player.application.scene->get_local_character()->visual_data.special_outfit_mesh); };
    EXPECT_EQ(get_drawn_outfit(), 0);

    for (const auto& [is_male, outfit] : {std::pair{false, 5}, {true, 2}})
    {
        c_character_visual_data looks;
        looks.is_male = is_male;
        leave_wardrobe(player, looks);
        EXPECT_EQ(get_state(player), e_game_state::simulation);
        EXPECT_EQ(get_drawn_outfit(), outfit);
        EXPECT_EQ(
            static_cast<int32_t>(server.application.scene->dynamics->find_object(id)->visual_data.special_outfit_mesh),
            outfit);
    }
}

TEST_F(client, receives_statistics_rights_and_disconnects)
{
    network.settings.admins.push_back(20);
    bare_client& admin = join(20);
    simulated_machine& player = enter_world();
    run(120);
    const mm_network_peer_info& own = *player.network->local_player;
    EXPECT_EQ(own.statistics[0], 62u); // steps per second
    EXPECT_GT(own.round_trip_ms, 0u);

    const struct
    {
        const char* command;
        bool is_admin, is_authorized;
    } steps[] = {
        {"?add_admin ", true, true}, {"?kick ", true, true},          {"?remove_admin ", false, false},
        {"?add_auth ", false, true}, {"?remove_admin ", false, true}, {"?remove_auth ", false, false},
    };
    for (const auto& step : steps)
    {
        SCOPED_TRACE(step.command);
        send_record<c_client_to_server_request_send_chat_message>(admin.requests(),
                                                                  step.command + std::to_string(own.peer_id));
        run(10);
        EXPECT_EQ(own.is_admin, step.is_admin);
        EXPECT_EQ(own.is_authorized, step.is_authorized);
        EXPECT_EQ(network.settings.is_admin(account), step.is_admin);
        EXPECT_EQ(network.settings.is_authorized(account), step.is_authorized);
    }
    EXPECT_FALSE(player.application_data.is_disconnected);
    network.find_peer(own.peer_id)->send<c_server_to_client_event_chat_message>("You need a ticket", "[Door]");
    send_record<c_client_to_server_request_send_chat_message>(admin.requests(), "?kick " + std::to_string(own.peer_id));
    run(10);
    EXPECT_TRUE(player.application_data.is_disconnected);
    const std::string_view text = player.network->disconnect_text.view();
    EXPECT_TRUE(text.starts_with("You were kicked from the server.\n") && text.ends_with("\n[Door]: You need a ticket"))
        << text;
}
