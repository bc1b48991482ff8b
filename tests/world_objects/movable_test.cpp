#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_groups.h"
#include "physics/collision_groups.h"
#include "physics/shapes/physics_mesh_data.h"
#include "physics/ticking_world.h"
#include "world_objects/movables/scene_object_movable.h"

#include <gtest/gtest.h>

TEST(movables, dropped_from_a_helicopter_lie_on_the_ground)
{
    ticking_world world;
    auto ground = std::make_unique<mm_physics_mesh_data>();
    auto mesh = std::make_unique<mm_physics_scene_object_triangle_mesh>(mm_vec3d{0, 10, 0}, 0.0f, collision::fixed,
                                                                        collision::default_mask & ~collision::fixed);
    const mm_vec3 triangles[] = {{-200, 0, -200}, {200, 0, -200}, {-200, 0, 200},
                                 {200, 0, -200},  {200, 0, 200},  {-200, 0, 200}};
    mesh->build_shape(triangles);
    ground->mesh_objects.push_back(mesh.release());
    ground->update_bounds();
    world.physics.add_triangle_mesh_set(std::move(ground));

    std::vector<std::unique_ptr<c_scene_object_movable>> dropped;
    for (int type = 0; type < static_cast<int>(e_movable_type::drill_rod); ++type)
        for (const double height : {2, 20, 60, 100})
            if (const int place = static_cast<int>(dropped.size());
                movable_type_size(static_cast<e_movable_type>(type)).x < 2)
                dropped.push_back(std::make_unique<c_scene_object_movable>(
                    nullptr, world.physics, at(place % 24 * 4, 10 + height, place / 24 * 4), 1,
                    static_cast<e_movable_type>(type), 1.0f, 1u));
    const c_scene_ocean ocean;
    c_particle_group_list splashes;
    for (int tick = 0; tick < 60 * 12; ++tick)
    {
        world.tick();
        for (const auto& object : dropped)
            object->update_in_water(world.physics, splashes, ocean, {});
    }
    for (const auto& object : dropped)
    {
        const double y = position_of(object->body).y;
        EXPECT_GT(y, 10) << static_cast<int>(object->type) << " " << object->size.y;
        EXPECT_LT(y, 12) << static_cast<int>(object->type) << " " << object->size.y;
        object->release_physics(world.physics);
    }
}
