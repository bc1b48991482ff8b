// Playback of motion snapshots on a client.
#include "world_objects/pseudo_objects/object_motion.h"

#include <numeric>

#include "support/live_world.h"

using snapshot_playback = live_world;

// A driven body that moved there would fling whoever is between the two places.
TEST_F(snapshot_playback, skipped_way_is_not_moved_along)
{
    struct row
    {
        const char* name;
        std::vector<uint32_t> ticks; // of the snapshots, each of which is 10 m further along x
        double first;                // of the places that are shown
    };
    std::vector<uint32_t> crowd(c_snapshot_buffer::max_snapshots + 1);
    std::iota(crowd.begin(), crowd.end(), 1);
    const row rows[] = {{"first snapshot", {1}, 10}, {"long gap", {1, 401, 445}, 20}, {"crowd", crowd, 40}};
    mm_physics_scene& physics = *scene.physics;
    for (const row& tested : rows)
    {
        auto* const driven = physics.create_sphere({}, 0.5f, 10, 0, 0, false);
        auto* const swimmer = physics.create_sphere({5, 0, 0}, 0.5f, 80, 0, 0, false);
        physics.set_gravity(0, swimmer);
        physics.set_collision_flags(driven, physics_flag_driven);
        physics.set_ccd(driven, 0.4f);
        c_snapshot_buffer snapshots;
        double x = 0;
        for (const uint32_t tick : tested.ticks)
            snapshots.add(tick, at(x += 10, 0, 0));
        snapshots.smooth_snapshot_object(physics, *driven, *scene.local_vehicles);
        physics.apply_commands();
        physics.step(1.0f / 60, 1.0f / 60);
        physics.sync_from_world();
        EXPECT_NEAR(driven->transform.columns[3].xyz.x, tested.first, 2) << tested.name;
        EXPECT_EQ(swimmer->linear_velocity, mm_vec3{}) << tested.name;
        physics.destroy_sphere(driven);
        physics.destroy_sphere(swimmer);
        physics.apply_commands();
    }
}
