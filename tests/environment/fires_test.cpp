#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "physics/physics_user_record.h"
#include "physics/ticking_world.h"
#include "platform/role.h"
#include "support/run_until.h"
#include "vehicle/body/block_body.h"

#include <gtest/gtest.h>

namespace
{

class fires : public testing::Test
{
protected:
    fires() { registry.particles = &particles; }

    mm_shared_ptr<c_scene_fire_source> add_fire(double x, float magnitude, float size = 2)
    {
        const mm_shared_ptr<c_scene_fire_source> fire = registry.create_fire_effect(size);
        fire->position = {x, 10, 0};
        fire->magnitude = magnitude;
        return fire;
    }
    void tick(int count = 1)
    {
        for (int i = 0; i < count; ++i)
            (void)registry.update(ocean, hulls);
    }

    const c_scene_ocean ocean; // flat
    mm_ring_queue<const c_vehicle_hull*> hulls;
    c_particle_manager particles;
    c_scene_emitter_registry registry;
};

} // namespace

TEST_F(fires, spread_to_nearby_fires)
{
    const auto big = add_fire(0, 1), near = add_fire(3.5, 0.1f), far = add_fire(-4.5, 0.1f);
    near->is_lit = far->is_lit = false;
    tick(1900);
    EXPECT_FALSE(near->is_lit);
    EXPECT_FLOAT_EQ(near->magnitude, 0.1f);
    EXPECT_EQ(far->magnitude, 0);
    EXPECT_EQ(big->magnitude, 1);
    tick(200);
    EXPECT_TRUE(near->is_lit);
    EXPECT_GT(near->magnitude, 0.1f);
    EXPECT_TRUE(near->fire_effect.get_effect());

    const auto lonely = add_fire(1000, 0.3f);
    tick(1000);
    EXPECT_NEAR(lonely->magnitude, 0.4f, 0.001f);
}

TEST_F(fires, go_out_under_water)
{
    const auto afloat = add_fire(0, 0.9f), under_water = add_fire(100, 0.9f);
    under_water->position.y = -1;
    tick(60);
    EXPECT_NEAR(under_water->magnitude, 0.806f, 0.001f);
    tick(61 * 9);
    EXPECT_NEAR(under_water->magnitude, 0, 0.07f);
    EXPECT_GT(afloat->magnitude, 0.9f);
}

TEST_F(fires, explode_once)
{
    g_is_server = true;
    const auto bomb = add_fire(0, 0.69f);
    bomb->is_explosion_node = true;
    bomb->explosion_ignition_point = 0.8f;
    bomb->explosion_magnitude = 7;
    tick(50);
    EXPECT_FALSE(bomb->smoke_effect.get_effect());
    tick(100);
    ASSERT_TRUE(bomb->smoke_effect.get_effect());
    EXPECT_TRUE(particles.explosion_queue.empty());
    tick(2000);
    ASSERT_EQ(particles.explosion_queue.size(), 1u);
    EXPECT_EQ(particles.explosion_queue[0].magnitude, 7);
    EXPECT_FALSE(bomb->smoke_effect.get_effect()->active) << "the warning is over";

    const auto plain = add_fire(1000, 0.1f), small_bomb = add_fire(2000, 0);
    small_bomb->is_explosion_node = true;
    small_bomb->explosion_ignition_point = 0.1f;
    explode_fire(plain);
    explode_fire(small_bomb);
    explode_fire(nullptr);
    EXPECT_EQ(plain->magnitude, 0.1f);
    tick();
    EXPECT_EQ(particles.explosion_queue.size(), 2u);
    g_is_server = false;

    set_fire_lit(plain, true);
    EXPECT_EQ(plain->magnitude, 0.20005f);
    set_fire_magnitude(plain, 0.7f);
    set_fire_lit(plain, true);
    EXPECT_EQ(plain->magnitude, 0.7f);
    set_fire_lit(plain, false);
    EXPECT_EQ(plain->magnitude, 0);
}

// A flooded compartment extinguishes a fire at any altitude, and owns a radiation source inside it.
TEST_F(fires, use_compartment_water_level)
{
    block_body ship;
    ship.add_shell({0, 0, 0}, {6, 6, 6});
    ship.build();
    ticking_world world;
    mm_physics_scene_object& object = *world.physics.create_box({0, 100, 0}, {1, 1, 1}, 1000, 0, 0, false, false);
    world.tick();
    ship.hull.set_tick_inputs({.world_transform = at(0, 100, 0)}, ocean, object);
    ship.hull.sample_water();
    hulls.push_back(&ship.hull);

    const auto fire = add_fire(0.75, 0.9f);
    fire->position = {0.75, 100.5, 0.75};
    const auto reactor = registry.add_point_entry(fire->position, 1);
    tick();
    EXPECT_GT(fire->magnitude, 0.9f);
    EXPECT_EQ(reactor->owner, ship.hull.compartments[0].get());
    c_vehicle_compartment& room = *ship.hull.compartments[0];
    room.contents.vol[fluid_sea_water] = room.contents.vol_total = room.capacity;
    room.update_fill();
    tick(61);
    EXPECT_LT(fire->magnitude, 0.82f);
    reactor->position.y = 0;
    tick();
    EXPECT_EQ(reactor->owner, nullptr);
}

// ---- Water jets ----

TEST_F(fires, are_put_out_by_water)
{
    c_particle_water_trail_list water;
    const auto jet = water.add_trail(false);
    const auto fire = add_fire(0, 0.1f, 1);
    const auto spray = [&](double x) { jet->push({x, 10, 0}, {}, false, {}, 1); };
    spray(0);
    EXPECT_EQ(jet->points.size(), 1u);
    EXPECT_FALSE(water.apply_to_fire(*fire));
    EXPECT_FLOAT_EQ(fire->magnitude, 0.04f);
    EXPECT_FALSE(water.apply_to_fire(*fire)) << "that water is spent";
    spray(0); // released
    spray(1);
    EXPECT_EQ(jet->points.size(), 2u);
    EXPECT_TRUE(water.apply_to_fire(*fire));
    EXPECT_EQ(fire->magnitude, 0);
    EXPECT_FALSE(water.apply_to_fire(*fire));
}

TEST(water_trail, flies_sticks_and_ends)
{
    ticking_world world;
    mm_physics_scene_object& hull = *world.physics.create_box({20, 10, 0}, {1, 5, 5}, 0, 0, 0, false, false);
    c_physics_user_record record{.kind = e_physics_user::vehicle_body, .id = 7, .index = 2};
    hull.owner = &record;
    world.tick();

    c_particle_water_trail_list list;
    mm_shared_ptr<c_particle_water_trail> jet = list.add_trail(true);
    list.update(world.physics);
    EXPECT_EQ(list.trails.size(), 1u) << "the sprayer still holds it";
    const auto spray = [&] { jet->push({0, 10, 0}, {2, 0, 0}, false, {}, 1); };
    spray();
    spray();
    uint32_t hit_count = 0;
    for (int tick = 0; tick < 40; ++tick)
    {
        spray();
        list.update(world.physics);
        for (const c_particle_water_hit& hit : list.hits)
        {
            EXPECT_EQ(hit.vehicle_id, 7u);
            EXPECT_EQ(hit.body_index, 2u);
            EXPECT_NEAR(hit.point.x, 19, 0.01);
            ++hit_count;
        }
    }
    EXPECT_GT(hit_count, 3u);
    EXPECT_EQ(jet->points.front().state, c_particle_water_point::e_state::stuck);
    EXPECT_EQ(list.count_points(), jet->points.size());

    ASSERT_TRUE(step_until([&] { return jet->points.back().state == c_particle_water_point::e_state::attached; },
                           [&] { spray(); }, 10000));
    jet.release(); // The last point detaches, then the trail expires.
    int ticks = 0;
    for (; !list.trails.empty(); ++ticks)
        list.update(world.physics);
    EXPECT_GT(ticks, 30);
    EXPECT_LT(ticks, 345);
}

// ---- Flares and lights ----

TEST(flares, burn_through_their_states)
{
    using e_state = c_scene_flare::e_state;
    struct timing
    {
        c_scene_flares_and_lights::flare_kind kind;
        float ignition, burning; // seconds, at least; at most a fifth more
    };
    for (const timing& expected : {timing{{}, 0.2f, 180}, timing{{.is_smoke = true}, 0.2f, 300},
                                   timing{{.is_smoke = true, .is_drifting = true, .is_short = true}, 2, 60},
                                   timing{{.is_drifting = true}, 4, 180}})
    {
        ticking_world world;
        mm_physics_scene_object& body = *world.physics.create_box({}, {1, 1, 1}, 1, 0, 0, false, false);
        c_particle_manager particles;
        c_scene_flares_and_lights list;
        mm_shared_ptr<c_scene_flare> flare =
            list.add_flare(particles, {1, 2, 3}, {255, 0, 0, 255}, e_state::igniting, expected.kind);
        float seconds[6] = {};
        ASSERT_TRUE(step_until([&] { return flare->state == e_state::spent; },
                               [&]
                               {
                                   seconds[static_cast<uint32_t>(flare->state)] += 1 / 60.0f;
                                   update_flare(*flare, world.physics, body, {1, 0, 0});
                                   particles.update({});
                               },
                               1000000));
        EXPECT_GE(seconds[2], expected.ignition * 0.99f);
        EXPECT_LE(seconds[2], expected.ignition * 1.21f + 0.05f);
        EXPECT_GE(seconds[3], expected.burning * 0.99f);
        EXPECT_LE(seconds[3], expected.burning * 1.21f);
        EXPECT_NEAR(seconds[4], 30, 0.1f);
        EXPECT_TRUE(particles.flare_effects.empty()) << "smoke and light are gone";
        list.prune_flares_and_lights();
        EXPECT_EQ(list.flares.size(), 1u);
        flare.release();
        list.prune_flares_and_lights();
        EXPECT_TRUE(list.flares.empty());
    }
}

TEST(scene_lights, have_the_color_at_full_brightness)
{
    c_scene_flares_and_lights list;
    for (const auto& [source, color] :
         {std::pair(mm_color8{90, 90, 90, 255}, mm_vec3{1, 1, 1}),
          std::pair(mm_color8{100, 0, 0, 255}, mm_vec3{1, 0, 0}), std::pair(mm_color8{0, 0, 0, 255}, mm_vec3{1, 1, 1})})
    {
        EXPECT_EQ(list.add_scene_light({}, source)->color, color);
    }
    const auto kept = list.add_scene_light({}, {0, 0, 200, 255});
    EXPECT_GT(kept->color.z, 0.99f);
    EXPECT_LT(kept->color.x, 0.05f);
    list.prune_flares_and_lights();
    EXPECT_EQ(list.lights.size(), 1u);
}
