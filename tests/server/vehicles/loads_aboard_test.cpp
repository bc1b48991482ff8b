// Loads and people on a fast vehicle are in the same place aboard on every machine.
#include "scene/objects/scenery_objects.h"
#include "server/characters/shared_world.h"
#include "support/vehicle_rig.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

namespace
{
struct loads_aboard_slow : shared_world
{
    static constexpr mm_vec3d start = {0, 120, -100}; // above the start island, whose crate goes along

    // A deck of 5 by 10 m with a wall across it.
    loads_aboard_slow() : shared_world(e_test_world::islands)
    {
        const vehicle_design design = vehicle_design().fill({-10, 0, -20}, {10, 0, 20}).fill({-10, 1, 4}, {10, 4, 4});
        teleport(ada, start + mm_vec3d{0, 3, 3});
        teleport(bob, start + mm_vec3d{0, 3, 1});
        session.after_server_step = [&] { drive(); };
        id = session.place_vehicle(make_rigid_transform(start, {}), design.to_xml());
        EXPECT_TRUE(session.run_until_loaded(id));
    }

    c_scene_vehicle* find_vehicle(simulated_machine& machine) const
    {
        return scene_of(machine).local_vehicles->find_vehicle(id);
    }
    mm_physics_scene_object& get_hull(simulated_machine& machine) const
    {
        return *find_vehicle(machine)->bodies[0]->physics_object;
    }

    void drive()
    {
        if (!find_vehicle(session.server))
            return;
        mm_physics_scene_object& hull = get_hull(session.server);
        const mm_vec3d offset = hull.transform.columns[3].xyz - start;
        server.physics->set_angular_velocity(&hull, {});
        server.physics->set_linear_velocity(&hull,
                                            {static_cast<float>(-offset.x), static_cast<float>(-offset.y), speed});
    }

    static c_scene_object_physics_dynamic& get_island_crate(simulated_machine& machine)
    {
        return *scene_of(machine).tiles->find_simulating_definition({})->physics_dynamics.begin();
    }
    mm_vec3d place_aboard(simulated_machine& machine, uint32_t object) const
    {
        const mm_physics_scene_object* const body =
            object == c_pseudo_object::no_id ? get_island_crate(machine).physics_object
                                             : scene_of(machine).dynamics->find_object(object)->live->get_body();
        return mat4d_inverse_transform_point(get_hull(machine).transform, body->transform.columns[3].xyz);
    }

    uint32_t id = 0;
    float speed = 0; // m/s, ahead
};
} // namespace

TEST_F(loads_aboard_slow, keep_their_places_at_20_meters_per_second)
{
    constexpr auto crate = static_cast<e_dynamic_object_type>(2);
    teleport(ada, start + mm_vec3d{0, 1.5, 3});
    const uint32_t load =
        server.dynamics->spawn_object(make_rigid_transform(start + mm_vec3d{0, 0.8, 0.2}, {}), crate)->id;
    const uint32_t survivor = add_survivor(start + mm_vec3d{-1.5, 1.5, -3});
    const uint32_t rider = add_survivor(start + mm_vec3d{0, 2.5, 0.2}); // on the crate
    ASSERT_TRUE(session.run_until([&] { return scene_of(ada).tiles->find_simulating_definition({}); }));
    c_scene_object_physics_dynamic& island_crate = get_island_crate(session.server);
    island_crate.set_position(*server.physics, start + mm_vec3d{1.5, 0.8, -2});
    server.physics->set_activate(island_crate.physics_object);
    session.run(180);
    const std::map<uint32_t, const char*> loads = {{load, "the crate"},
                                                   {survivor, "the survivor"},
                                                   {rider, "the survivor on the crate"},
                                                   {c_pseudo_object::no_id, "the island's crate"}};
    std::map<uint32_t, double> errors;
    for (int tick = 0; tick < 900; ++tick)
    {
        speed = std::min(speed + 0.04f, 20.0f);
        session.run(1);
        for (const auto& [object, name] : loads)
            errors[object] = std::max(errors[object],
                                      vec3d_distance(place_aboard(ada, object), place_aboard(session.server, object)));
    }
    EXPECT_EQ(speed, 20);
    EXPECT_GT(place_aboard(session.server, rider).y, 1.5);
    for (const auto& [object, name] : loads)
        EXPECT_LT(errors[object], 0.1) << name;
}
