#include "network/events/character_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "support/game_session.h"
#include "support/process_state.h"
#include "support/stored_vehicle.h"
#include "support/test_folder.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

using vehicle_hit = c_server_to_client_event_add_vehicle_physics_contact;

// A world with objects in contact and one player who receives the resulting events.
class contacts : public testing::Test
{
protected:
    contacts()
    {
        session.emplace("");
        floor = session->scene.physics->create_box({0, 0, 0}, {10, 1, 10}, 0, 1, -1, false, false);
        floor->owner = &floor_owner;
        victim.object_id = session->scene.dynamics->spawn_object({}, e_dynamic_object_type::character)->id;
    }

    mm_physics_scene_object_box* drop(c_physics_user_record& owner, double height, float mass)
    {
        mm_physics_scene_object_box* box =
            session->scene.physics->create_box({0, height, 0}, {0.5f, 0.5f, 0.5f}, mass, 0x100, -1, false, true);
        box->owner = &owner;
        return box;
    }

    // Returns the damage sent to the player in each tick.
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
                else if (const auto* hit = dynamic_cast<const vehicle_hit*>(event.get()))
                    vehicle_hits.push_back(*hit);
                else if (dynamic_cast<const c_server_to_client_event_pfx_play_once*>(event.get()))
                    ++effect_count;
            }
            if (!told.empty())
                damage.push_back(told);
            player.update_message = nullptr;
            player.list_queue.clear();
        }
        return damage;
    }

    // Adds a settled slab of 144 blocks.
    c_scene_vehicle& add_slab(const mm_vec3d& position, bool is_static = false)
    {
        std::string blocks;
        for (int i = 0; i < 144; ++i)
            blocks += block_at(i / 12, 0, i % 12);
        c_vehicle_record& record = store_vehicle(session->scene, session->platform.file_system, position, blocks);
        record.is_no_sleep = true;
        record.is_static = is_static;
        stream_world(session->scene, session->platform.file_system, network);
        record.entry->vehicle->update_count = 1000;
        return *record.entry->vehicle;
    }

    std::vector<vehicle_hit> vehicle_hits;
    uint32_t effect_count = 0;
    test_folder folder;
    const scoped_process_state process{e_test_role::dedicated_server, &folder};
    std::optional<game_session> session;
    mm_network_api network;
    mm_network_peer& player = network.add_peer(1, 42);
    c_logic_to_game_queue events;
    c_physics_user_record floor_owner, victim{e_physics_user::character}, creature{e_physics_user::creature};
    mm_physics_scene_object* floor = nullptr;
};

} // namespace

TEST_F(contacts, lava_burns_once_per_tick)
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

TEST_F(contacts, creature_damage_scales_with_force)
{
    drop(victim, 1.5, 80);
    run(10);
    drop(creature, 6, 500);
    const auto damage = run(120);
    ASSERT_FALSE(damage.empty());
    EXPECT_GT(damage[0][0], 250.0f / 50);
}

TEST_F(contacts, joined_objects_do_not_damage_each_other)
{
    floor_owner.kind = e_physics_user::lava;
    get_difficulty_settings().npc_damage = true;
    mm_physics_scene_object* lying = drop(victim, 1.5, 80);
    session->scene.physics->create_constraint_fixed(floor, lying, {}, {}, false);
    EXPECT_TRUE(run(20).empty());
}

TEST_F(contacts, falling_on_the_ground_damages_a_vehicle)
{
    const struct
    {
        bool vehicle_damage, is_invulnerable;
        uint32_t age;
        double height;
        bool is_damaged;
        bool hits_tree = false; // which breaks instead
    } cases[] = {{true, false, 1000, 80, true}, {true, false, 1000, 0.3, false}, {false, false, 1000, 80, false},
                 {true, true, 1000, 80, false}, {true, false, 0, 80, false},     {true, false, 1000, 80, false, true}};
    double x = 0;
    for (const auto& fall : cases)
    {
        x += 100;
        get_difficulty_settings().vehicle_damage = fall.vehicle_damage;
        if (fall.hits_tree)
            session->scene.physics->create_capsule_tree({x, 94, 0}, 5, 2, 0, 1, -1);
        else
            session->scene.physics->create_box({x, 99, 0}, {10, 1, 10}, 0, 1, -1, false, false);
        c_scene_vehicle& slab = add_slab({x, 100 + fall.height, 0});
        slab.is_invulnerable = fall.is_invulnerable;
        slab.update_count = fall.age;
        session->scene.physics->set_mass(20000, slab.bodies[0]->physics_object);
        vehicle_hits.clear();
        run(290);
        ASSERT_EQ(!vehicle_hits.empty(), fall.is_damaged) << x;
        for (const vehicle_hit& hit : vehicle_hits)
        {
            EXPECT_EQ(hit.vehicle_id, slab.vehicle_id);
            EXPECT_TRUE(hit.strength > 0 && hit.radius <= 4 && !hit.is_incendiary);
            EXPECT_GT(hit.point.y, -0.125) << "inside the slab";
            EXPECT_LT(hit.point.y, 0.125);
        }
    }
}

TEST_F(contacts, being_stuck_does_not_damage_a_vehicle)
{
    get_difficulty_settings().vehicle_damage = true;
    for (const double height : {98.95, 101.05}) // 0.1 m apart, which is less than the slab's thickness
        session->scene.physics->create_box({0, height, 0}, {10, 1, 10}, 0, 1, -1, false, false);
    const c_scene_vehicle& slab = add_slab({0, 100, 0});
    session->scene.physics->set_mass(600, slab.bodies[0]->physics_object);
    run(290);
    EXPECT_EQ(vehicle_hits.size(), 0u);
}

TEST_F(contacts, fire_spreads_to_a_touching_vehicle)
{
    get_difficulty_settings().vehicle_damage = true;
    c_scene_vehicle_body& burning = *add_slab({0, 100, 0}, true).bodies[0];
    for (const auto& component : burning.components)
        burning.fire.ignite_component(burning.simulation, *component);
    const c_scene_vehicle& touching = add_slab({0, 100.7, 0});
    session->scene.physics->set_mass(2000, touching.bodies[0]->physics_object);
    run(60);
    ASSERT_FALSE(vehicle_hits.empty());
    for (const vehicle_hit& hit : vehicle_hits)
        EXPECT_TRUE(hit.vehicle_id == touching.vehicle_id && hit.is_incendiary && hit.strength == 0);
}

TEST_F(contacts, lava_ignites_a_vehicle_at_the_contact)
{
    const struct
    {
        bool vehicle_damage, is_invulnerable;
    } cases[] = {{false, false}, {true, true}, {true, false}};
    floor_owner.kind = e_physics_user::lava;
    session->scene.physics->create_box({0, 99, 0}, {10, 1, 10}, 0, 1, -1, false, false)->owner = &floor_owner;
    c_scene_vehicle& slab = add_slab({0, 100.2, 0});
    for (const auto& rules : cases)
    {
        get_difficulty_settings().vehicle_damage = rules.vehicle_damage;
        slab.is_invulnerable = rules.is_invulnerable;
        effect_count = 0;
        run(70);
        EXPECT_EQ(effect_count > 0, rules.vehicle_damage);
        ASSERT_EQ(!vehicle_hits.empty(), rules.vehicle_damage && !rules.is_invulnerable);
    }
    for (const vehicle_hit& hit : vehicle_hits)
    {
        ASSERT_TRUE(hit.vehicle_id == slab.vehicle_id && hit.is_incendiary && hit.strength == 0);
        ASSERT_NEAR(hit.point.y, -0.075, 0.04) << "a little above its underside";
    }
}
