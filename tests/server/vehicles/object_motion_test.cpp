// Motion snapshots of objects that clients don't simulate.
#include "game/game_logic.h"
#include "network/events/vehicle_events.h"
#include "support/simulated/simulated_session.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

class object_motion : public testing::Test, public simulated_session
{
protected:
    // It becomes live as soon as a player is near.
    const c_pseudo_object& add_rod(const mm_vec3d& position)
    {
        mm_mat4d transform;
        mat4d_get_translation(transform) = position;
        return *server.application.scene->dynamics->spawn_object(transform, e_dynamic_object_type::drill_rod);
    }

    void watch_falling_rod()
    {
        const c_scene& seen = *start_client(2).application.scene;
        ASSERT_TRUE(run_until([&] { return seen.local_player != nullptr; }));
        rod = &add_rod({0, 150, 0});
        ASSERT_TRUE(run_until([&] { return seen.dynamics->find_live_object(rod->id) != nullptr; }));
        copy = seen.dynamics->find_object(rod->id);
        run(60);
    }

    const c_pseudo_object* rod = nullptr;
    const c_pseudo_object* copy = nullptr; // the client's
};

} // namespace

TEST_F(object_motion, falling_drill_rod_moves_smoothly_on_a_client)
{
    ASSERT_NO_FATAL_FAILURE(watch_falling_rod());

    uint32_t moves = 0;
    for (int turn = 0; turn < 120; ++turn)
    {
        const double before = copy->get_position().y;
        run(1);
        const double fallen = before - copy->get_position().y;
        ASSERT_TRUE(fallen >= 0 && fallen < 1.5) << fallen << " in turn " << turn;
        moves += fallen > 0;
    }
    EXPECT_GT(moves, 100u);
    EXPECT_LT(copy->get_position().y, 130);
    EXPECT_GT(copy->get_position().y, rod->get_position().y) << "a little behind";
}

// It would fling whoever is on the way.
TEST_F(object_motion, teleported_drill_rod_passes_through_nothing_on_a_client)
{
    ASSERT_NO_FATAL_FAILURE(watch_falling_rod());

    constexpr double distance = 100;
    server.application.logic->script_operators.set_object_pos(*server.network, rod->id, {distance, 150, 0});
    ASSERT_TRUE(run_until([&] { return copy->get_position().x != 0; }));
    for (int turn = 0; turn < 60; ++turn)
    {
        EXPECT_NEAR(copy->get_position().x, distance, 1) << "in turn " << turn;
        run(1);
    }
}

TEST_F(object_motion, nearer_objects_are_sent_more_often)
{
    const bare_client& player = join(2);
    const uint32_t near_id = add_rod({0, 8, 5}).id, far_id = add_rod({1505, 0, 0}).id;
    run(500);
    std::map<uint32_t, std::vector<uint32_t>> ticks;
    for (const auto* const told : player.get_events<c_server_to_client_event_set_dynamic_motion_state>())
        ticks[told->object_id].push_back(told->tick);
    ASSERT_TRUE(ticks[near_id].size() > 1 && ticks[far_id].size() > 1);
    EXPECT_EQ(ticks[near_id][1] - ticks[near_id][0], 7u);
    EXPECT_EQ(ticks[far_id][1] - ticks[far_id][0], 156u);
}
