#include "environment/hazards/scene_emitter_registry.h"
#include "game/game_session.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/game_to_logic_events.h"
#include "scene/logic_to_game_events.h"
#include "scene/save_task.h"
#include "scene/world_clock.h"
#include "serialisation/game_data.h"
#include "support/test_folder.h"
#include "world_objects/pseudo_object_live.h"
#include "world_objects/pseudo_object_table.h"

namespace
{

class ticks : public testing::Test
{
protected:
    ticks()
    {
        g_is_server = g_is_dedicated_server = true;
        server_directory_override() = folder.path + "/";
        session.emplace("");
    }
    ~ticks() override
    {
        session.reset();
        g_is_server = g_is_dedicated_server = false;
        server_directory_override() = mm_string();
        get_game_settings().reset(false);
    }

    void run(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            ++network.network_tick;
            session->logic.tick(session->platform, network, events, session->application_data);
        }
    }
    template <class payload> void tell(const payload& told)
    {
        session->logic.handle_game_to_logic_event(session->platform, {told});
    }

    test_folder folder;
    std::optional<game_session> session;
    mm_network_api network;
    c_logic_to_game_queue events;
};

} // namespace

TEST_F(ticks, move_the_clock_and_the_bodies)
{
    mm_physics_scene& physics = *session->scene.physics;
    const mm_physics_scene_object_box* box = physics.create_box({0, 100, 0}, {1, 1, 1}, 10, 0, 0, false, true);
    const int32_t start = session->scene.clock->time;
    run(61);
    EXPECT_EQ(session->scene.clock->time - start, 60);
    const double fallen = 100 - box->transform.columns[3].xyz.y;
    EXPECT_NEAR(fallen, 4.9, 0.3); // after a second
}

TEST_F(ticks, stand_still_while_the_session_is_paused)
{
    run(1);
    const int32_t start = session->scene.clock->time;
    tell(c_event_game_to_logic_set_is_simulation_paused{true});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start);
    tell(c_event_game_to_logic_set_is_simulation_paused{false});
    tell(c_event_game_to_logic_debug_set_is_scene_paused{true});
    tell(c_event_game_to_logic_debug_scene_step{});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start + 1) << "a single step";
    session->logic.is_photo_mode = session->logic.is_photo_mode_paused = true;
    tell(c_event_game_to_logic_debug_set_is_scene_paused{false});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start + 6) << "nobody's photo stops a server";
}

TEST_F(ticks, save_once_more_when_asked_during_a_save)
{
    mm_network_peer& player = network.add_peer(1, 42);
    player.open_update(0, 16);
    session->scene.game_data->currency = 111;
    tell(c_event_game_to_logic_save_scene{});
    session->scene.game_data->currency = 222;
    session->scene.is_named_save_requested = true;
    session->scene.requested_save_name = "named";
    tell(c_event_game_to_logic_save_scene{});

    while (session->logic.save_task || session->logic.save_requested)
    {
        run(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    mm_string named;
    ASSERT_TRUE(session->platform.file_system.read_user_text_file("saves/named/scene.xml", named));
    EXPECT_NE(named.view().find("currency=\"222\""), std::string::npos) << "the later save is the one asked for";
    const c_event_list& heard = *player.get_events();
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(static_cast<const c_server_to_client_event_chat_message&>(*heard[0]).message, "Saving Game..");
}

TEST_F(ticks, choose_the_physics_rate_by_the_time_spent_waiting)
{
    c_game_logic& logic = session->logic;
    const auto rate_after = [&](double milliseconds)
    {
        logic.physics_wait_samples = {static_cast<uint64_t>(milliseconds * 1'000'000)};
        logic.physics_rate_countdown = 1;
        logic.is_physics_wait_timed = false; // no samples of this machine's own
        run(1);
        return logic.physics_rate;
    };
    EXPECT_EQ(rate_after(1.1), 120);
    EXPECT_EQ(rate_after(0.7), 120);
    EXPECT_EQ(rate_after(1.1), 60);
    EXPECT_EQ(rate_after(1.1), 60);
    EXPECT_EQ(rate_after(0.4), 120);
    EXPECT_EQ(rate_after(0.4), 180);
    EXPECT_EQ(rate_after(0.4), 180);
    session->application_data.physics_rate = 120;
    EXPECT_EQ(rate_after(1.1), 180) << "a fixed rate leaves it alone";
}

TEST_F(ticks, drain_a_transponder_that_lies_around)
{
    c_pseudo_object_table& dynamics = *session->scene.dynamics;
    c_pseudo_object& object = dynamics.add_object({}, e_dynamic_object_type::item);
    object.item = {.item = c_item_data::inventory_equipment_transponder, .oxygen = 0.002f, .is_active = true};
    dynamics.make_live(object);
    auto& beacons = session->scene.env_data->transponders;
    run(1);
    ASSERT_EQ(beacons.size(), 1u);
    EXPECT_TRUE(beacons[0]->is_transmitting);
    run(1); // 100 units last half an hour: 0.0009 a tick
    EXPECT_TRUE(object.item.is_active);
    run(2);
    EXPECT_FALSE(object.item.is_active);
    EXPECT_EQ(object.item.oxygen, 0);
    EXPECT_FALSE(beacons[0]->is_transmitting);
    EXPECT_EQ(beacons[0].owner_count(), 1) << "only the list holds it";
}

TEST_F(ticks, let_players_in_who_wait_at_the_door)
{
    mm_network_peer& player = network.add_peer(0, 0);
    player.open_update(0, 16);
    player.waiting_to_spawn = true;
    run(2);
    ASSERT_EQ(player.get_events()->size(), 1u);
    EXPECT_STREQ(get_event_name(static_cast<uint32_t>((*player.get_events())[0]->type_id)), "notify_ready_to_spawn");
}
