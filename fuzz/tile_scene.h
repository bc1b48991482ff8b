// An empty scene for the targets that load tiles and trees.
#pragma once

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/file_system.h"
#include "physics/physics_scene.h"
#include "scene/scene.h"
#include "tiles/streaming/simulating_tile.h"

// Returns the same scene each time. Its physics world is made once, because that takes longer than an input.
inline c_scene& get_tile_scene()
{
    static mm_file_system files;
    static c_scene scene;
    scene.files = &files;
    scene.env_data = std::make_unique<c_scene_emitter_registry>();
    scene.env_data->particles = scene.particles.get();
    [[maybe_unused]] static const bool has_physics = (scene.physics->init(nullptr, nullptr), true);
    return scene;
}

// Takes a loaded tile through its whole life, using each of its objects once.
inline void simulate_tile_briefly(c_scene& scene, c_simulating_tile& tile, const mm_buffer& state_file)
{
    tile.build_sea_floor({});
    tile.activate(scene, state_file);
    tile.definition.for_each_object([](c_scene_object& object) { object.toggle(); });
    tile.apply_purchases(*scene.physics);
    for (int tick = 0; tick < 3; ++tick)
    {
        tile.definition.update(*scene.physics, 10);
        scene.physics->apply_commands();
        scene.physics->step(1.0f / 60, 1.0f / 60);
        scene.physics->sync_from_world();
    }
    tile.write_state_file(*scene.physics);
    tile.deactivate(scene);
    scene.physics->apply_commands();
}
