// Where players appear on the start island, and what they see first.
#include "characters/character.h"
#include "game/game_logic.h"
#include "game_states/simulation/simulation_state.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "scene/arrival.h"
#include "support/run_until.h"
#include "support/simulated/simulated_session.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
struct arrival_slow : testing::Test
{
    arrival_slow()
    {
        EXPECT_TRUE(poll_until([&] { return server.tiles->find_simulating_definition({}) != nullptr; },
                               [&] { session.run(1); }));
    }

    simulated_machine& enter(uint64_t account)
    {
        simulated_machine& client = session.start_client(account);
        c_scene& scene = *client.application.scene;
        EXPECT_TRUE(poll_until(
            [&]
            {
                scene.is_local_appearance_ready = true; // skips the character editor
                return scene.get_local_character() && client.application.get_game_state() == e_game_state::simulation;
            },
            [&] { session.run(1); }));
        session.run(60);
        return client;
    }
    static c_scene_object_character& own(simulated_machine& client)
    {
        return *client.application.scene->get_local_character();
    }

    // Everybody stands on the ground of the yard, beside the others, and looks at a workbench.
    void expect_good_places(const std::vector<simulated_machine*>& players) const
    {
        for (simulated_machine* const player : players)
        {
            const c_scene_object_character& character = own(*player);
            const mm_vec3d position = character.get_position();
            EXPECT_TRUE(character.is_grounded);
            EXPECT_NEAR(position.y, 2.8, 0.1);
            EXPECT_LT(vec3d_distance(position, server.tiles->spawn_position), 5);
            EXPECT_NEAR(character.look_yaw, find_arrival_yaw(server, position).value(), 0.1);
            for (const std::unique_ptr<c_pseudo_object>& other : server.dynamics->objects)
            {
                if (other->type == e_dynamic_object_type::character && other->id != character.record->id)
                {
                    EXPECT_GT(vec3d_distance(other->get_position(), position), 0.9);
                }
            }
        }
    }

    simulated_session session{60, 1, e_test_world::islands};
    c_scene& server = *session.server.application.scene;
};
} // namespace

TEST_F(arrival_slow, players_appear_beside_each_other_and_face_a_workbench)
{
    simulated_machine& ada = enter(10);
    simulated_machine& departed = enter(11);
    session.stop_client(departed);
    simulated_machine& bob = enter(12);
    expect_good_places({&ada, &bob});

    bob.ask<c_client_to_server_request_teleport>(mm_vec3d{40, 4, 30});
    ASSERT_TRUE(session.run_until([&] { return own(bob).get_position().x > 30; }, 600));
    bob.application.simulation->player_camera.yaw = 1;
    bob.ask<c_client_to_server_request_respawn_player>();
    ASSERT_TRUE(session.run_until([&] { return own(bob).get_position().x < 10; }, 600));
    session.run(300);
    expect_good_places({&ada, &bob});
}

TEST_F(arrival_slow, ground_slopes_down_to_the_sea_floor)
{
    constexpr double step = 10, max_drop = 12;
    for (const mm_vec3d& direction : {mm_vec3d{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}, {0.7, 0, 0.7}})
    {
        double previous = 0;
        for (double distance = 0; distance < 490; distance += step)
        {
            const mm_vec3d at = direction * distance;
            mm_ring_queue<mm_raycast_hit> hits;
            ASSERT_TRUE(server.physics->raycast_all_solid({at + mm_vec3d{0, 100, 0}, at - mm_vec3d{0, 400, 0}}, hits,
                                                          127, 255));
            const double height = hits[0].point.y;
            if (distance > 60)
            {
                EXPECT_LT(std::abs(height - previous), max_drop) << at.x << " " << at.z;
            }
            previous = height;
        }
        EXPECT_LT(previous, -20);
    }
}
