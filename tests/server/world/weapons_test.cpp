// Projectiles, grenades, bombs and meteors, from the request to the damage.
#include "environment/hazards/scene_emitter_registry.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

namespace
{

class weapons : public world_session
{
protected:
    const mm_vec3d muzzle = sea + mm_vec3d{0, 320, 0};

    void fire(int32_t type, float speed = 600)
    {
        scene.projectiles->add_projectile(type, e_ammunition::kinetic, muzzle, {speed, 0, 0}, {1, 0, 0},
                                          c_projectile::no_owner);
    }
    // Returns the state of the only projectile in its last tick.
    std::pair<uint32_t, mm_vec3d> follow_projectile()
    {
        std::pair<uint32_t, mm_vec3d> last;
        for (; !scene.projectiles->projectiles.empty(); run(1))
            last = {scene.projectiles->projectiles[0].age, scene.projectiles->projectiles[0].position};
        return last;
    }
    static float get_flooding(const c_scene& world, uint32_t vehicle_id)
    {
        return find_vehicle(world, vehicle_id)->bodies[0]->simulation.compartments[0]->fill;
    }
};

} // namespace

TEST_F(weapons, pistol_bullet_ends_after_230_meters)
{
    fire(projectile_pistol);
    const auto [age, position] = follow_projectile();
    EXPECT_NEAR(age, 62, 1);
    EXPECT_NEAR(position.x - muzzle.x, 230.1, 1.5);
    EXPECT_NEAR(muzzle.y - position.y, 7.8, 0.3);
}

TEST_F(weapons, pistol_bullet_stops_at_a_wall_in_range)
{
    add_wall(muzzle + mm_vec3d{225.5, 0, 0}, {0.5f, 20, 50});
    run(2);
    fire(projectile_pistol);
    EXPECT_LT(follow_projectile().second.x - muzzle.x, 225);
}

TEST_F(weapons, every_projectile_type_ends)
{
    for (int32_t type = 0; type < projectile_type_count; ++type)
        fire(type);
    EXPECT_EQ(scene.projectiles->projectiles.size(), projectile_type_count);
    EXPECT_TRUE(run_until([&] { return scene.projectiles->projectiles.empty(); }));
}

TEST_F(weapons, unknown_projectile_type_is_ignored)
{
    for (const int32_t type : {-1, 15, 100000})
        client->ask<c_client_to_server_request_spawn_projectile>(type, 0, mm_vec3d(), mm_vec3{0, 600, 0}, mm_vec3(),
                                                                 uint16_t{0});
    EXPECT_FALSE(run_until([&] { return !scene.projectiles->projectiles.empty(); }, 60));
}

TEST_F(weapons, grenade_breaches_a_boat_which_floods_on_both_sides)
{
    const uint32_t boat = add_vehicle(hollow_box(12, 8, 40), sea + mm_vec3d{100, 0, 0});
    run(300);
    ASSERT_EQ(get_flooding(scene, boat), 0);
    const mm_mat4d& hull = get_body(boat).transform;
    client->ask<c_client_to_server_request_spawn_grenade>(mat4d_get_translation(hull), mm_vec3());
    EXPECT_TRUE(
        run_until([&] { return get_flooding(scene, boat) > 0.005f && get_flooding(seen(), boat) > 0.005f; }, 1500))
        << get_flooding(scene, boat) << " " << get_flooding(seen(), boat);
}

TEST_F(weapons, explosion_wave_pushes_a_loose_object_away)
{
    add_wall(sea + mm_vec3d{0, 299, 0}, {100, 1, 100});
    const c_pseudo_object& crate =
        wait_until_live(*objects.spawn_object(placed_at(sea + mm_vec3d{10, 301, 0}), e_dynamic_object_type{2}));
    run(120);
    const double before = crate.get_position().x;
    scene.explosions->queue_explosion_record(sea + mm_vec3d{0, 301, 0}, 2, 1);
    run(60);
    EXPECT_GT(crate.get_position().x, before + 0.1);
}

TEST_F(weapons, meteor_falls_and_explodes_for_everybody)
{
    client->ask<c_client_to_server_request_spawn_meteor>(sea + mm_vec3d{400, 0, 0}, 0.2f);
    ASSERT_TRUE(run_until([&] { return !seen().env_data->meteors.empty(); }, 100));
    EXPECT_TRUE(run_until([&] { return !scene.explosions->records.empty() && !seen().explosions->records.empty(); }));
    EXPECT_TRUE(run_until([&] { return scene.env_data->meteors.empty() && seen().env_data->meteors.empty(); }));
}
