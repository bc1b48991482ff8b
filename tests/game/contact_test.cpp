#include "game/game_session.h"
#include "network/events/character_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "scene/logic_to_game_events.h"
#include "support/test_folder.h"
#include "world_objects/pseudo_object_live.h"
#include "world_objects/pseudo_object_table.h"

namespace
{

// A world in which something lies on a floor or falls on somebody, and a player who hears what it does.
class contacts : public testing::Test
{
protected:
    contacts()
    {
        g_is_server = g_is_dedicated_server = true;
        server_directory_override() = folder.path + "/";
        session.emplace("");
        floor = session->scene.physics->create_box({0, 0, 0}, {10, 1, 10}, 0, 1, -1, false, false);
        floor->owner = &floor_owner;
        victim.object_id = session->scene.dynamics->spawn_object({}, e_dynamic_object_type::character)->id;
    }
    ~contacts() override
    {
        session.reset();
        g_is_server = g_is_dedicated_server = false;
        server_directory_override() = mm_string();
        get_game_settings().reset(false);
    }

    mm_physics_scene_object_box* drop(c_physics_user_record& owner, double height, float mass)
    {
        mm_physics_scene_object_box* box =
            session->scene.physics->create_box({0, height, 0}, {0.5f, 0.5f, 0.5f}, mass, 0x100, -1, false, true);
        box->owner = &owner;
        return box;
    }

    // The damage that the player is told of in each tick.
    std::vector<std::vector<float>> run(int ticks)
    {
        std::vector<std::vector<float>> damage;
        for (int i = 0; i < ticks; ++i)
        {
            ++network.network_tick;
            player.open_update(network.network_tick, 16);
            session->logic.tick(session->platform, network, events, session->application_data);
            std::vector<float> told;
            for (const auto& event : *player.get_events())
            {
                if (const auto* hurt = dynamic_cast<const c_server_to_client_event_damage_character*>(event.get()))
                    told.push_back(hurt->character_id == victim.object_id ? hurt->damage : -1);
            }
            if (!told.empty())
                damage.push_back(told);
            player.update_message = nullptr;
            player.list_queue.clear();
        }
        return damage;
    }

    test_folder folder;
    std::optional<game_session> session;
    mm_network_api network;
    mm_network_peer& player = network.add_peer(1, 42);
    c_logic_to_game_queue events;
    c_physics_user_record floor_owner, victim{e_physics_user::character}, creature{e_physics_user::creature};
    mm_physics_scene_object* floor = nullptr;
};

} // namespace

TEST_F(contacts, with_lava_burn_once_a_tick)
{
    floor_owner.kind = e_physics_user::lava;
    drop(victim, 1.5, 80);
    get_difficulty_settings().npc_damage = false;
    EXPECT_TRUE(run(20).empty());
    get_difficulty_settings().npc_damage = true;
    const auto damage = run(20);
    EXPECT_GT(damage.size(), 10u);
    for (const std::vector<float>& told : damage)
        EXPECT_EQ(told, (std::vector<float>{30}));
}

TEST_F(contacts, with_creatures_hurt_by_their_force)
{
    drop(victim, 1.5, 80);
    run(10);
    drop(creature, 6, 500);
    const auto damage = run(120);
    ASSERT_FALSE(damage.empty());
    EXPECT_GT(damage[0][0], 250.0f / 50);
}

TEST_F(contacts, of_joined_objects_do_nothing)
{
    floor_owner.kind = e_physics_user::lava;
    get_difficulty_settings().npc_damage = true;
    mm_physics_scene_object* lying = drop(victim, 1.5, 80);
    session->scene.physics->create_constraint_fixed(floor, lying, {}, {}, false);
    EXPECT_TRUE(run(20).empty());
}
