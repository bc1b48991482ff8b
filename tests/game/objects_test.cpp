// Objects and vehicles in the real game tick, with the physics step and hull tasks on their threads.
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/ticking_world.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/streaming/world_sync.h"
#include "support/game_session.h"
#include "support/run_until.h"
#include "support/test_folder.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// A closed box of 3 m around the origin.
static mm_string make_caisson()
{
    constexpr int half = 6;
    std::string text = R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)";
    for (int x = -half; x <= half; ++x)
        for (int y = -half; y <= half; ++y)
            for (int z = -half; z <= half; ++z)
                if (std::max({std::abs(x), std::abs(y), std::abs(z)}) == half)
                    text += R"(<c><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(x) + "\" y=\"" +
                            std::to_string(y) + "\" z=\"" + std::to_string(z) + "\"/></o></c>";
    return mm_string(text + "</components></body></bodies></vehicle>");
}

TEST(objects_on_a_vehicle, stay_dry_in_a_compartment_and_detach_when_it_is_removed_mid_step)
{
    const test_folder folder;
    g_is_server = g_is_dedicated_server = true;
    server_directory_override() = folder.path + "/";
    game_session session("");
    c_scene& scene = session.scene;
    mm_network_api network;
    c_logic_to_game_queue events;
    const auto run = [&](int ticks)
    {
        for (int i = 0; i < ticks; ++i)
        {
            ++network.network_tick;
            session.logic.tick(session.platform, network, events, session.application_data);
            scene.range_table->update(scene, session.platform.file_system, network);
        }
    };

    constexpr double depth = -20;
    c_vehicle_record& caisson = scene.vehicles->add_record(at(100, depth, 0));
    caisson.is_static = caisson.is_no_sleep = true;
    ASSERT_TRUE(
        session.platform.file_system.write_user_text_file_bin(get_vehicle_file_path(caisson.id), make_caisson()));
    network.add_peer(1, 42).character = &scene.dynamics->spawn_character({}, e_char_type::player, 0, 0, {});
    const c_pseudo_object& crate = *scene.dynamics->spawn_object(at(100, depth, 0), e_dynamic_object_type::none);
    c_pseudo_object& bomb = *scene.dynamics->spawn_object(at(100, depth, 0), e_dynamic_object_type::bomb);
    bomb.bomb_vehicle_id = caisson.id;
    bomb.bomb_body_id = 1;
    bomb.bomb_body_offset = {0, 1.75f, 0};
    ASSERT_TRUE(step_until([&] { return crate.live != nullptr; }, [&] { run(1); }, 10000));
    run(120);
    EXPECT_NEAR(crate.get_position().y, depth - 1.375 + 0.475, 0.1) << "on the floor, not under the ceiling";
    EXPECT_NEAR(bomb.get_position().y, depth + 1.75, 0.05);

    ASSERT_TRUE(scene.physics->is_step_pending());
    caisson.request_removal();
    run(120);
    EXPECT_TRUE(scene.physics->fixed_constraints.empty());
    EXPECT_GT(crate.get_position().y, depth);
    EXPECT_GT(bomb.get_position().y, depth + 2.5);
    g_is_server = g_is_dedicated_server = false;
    server_directory_override() = mm_string();
}
