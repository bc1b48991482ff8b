#include "wildlife/wildlife_manager.h"

#include "characters/character.h"
#include "characters/skeleton_library.h"
#include "environment/expiring_records.h"
#include "foundation/math/random.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/birds/bird.h"
#include "wildlife/fish/fish.h"
#include "wildlife/fish/fish_species.h"
#include "wildlife/tile_lookups.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// The climates in which each bird model appears, by model index.
static constexpr struct
{
    const char* file;
    float low, high;
} bird_climate_bands[] = {
    {"meshes/animal_bird_albatross.anim", 0, 0.3f},       {"meshes/animal_bird_pelican.anim", 0.25f, 0.4f},
    {"meshes/animal_bird_pelican_01.anim", 0.28f, 0.43f}, {"meshes/animal_bird_puffin.anim", 0.35f, 0.45f},
    {"meshes/animal_bird_swallow.anim", 0.42f, 0.5f},     {"meshes/animal_bird_seagull.anim", 0.5f, 1},
    {"meshes/animal_bird_seagull_01.anim", 0.5f, 1},      {"meshes/animal_bird_seagull_02.anim", 0.5f, 1},
    {"meshes/animal_bird_seagull_03.anim", 0.5f, 1},      {"meshes/animal_bird_seagull_04.anim", 0.5f, 1}};

c_wildlife_manager::c_wildlife_manager() = default;
c_wildlife_manager::~c_wildlife_manager() = default;

void c_wildlife_manager::load_models(c_scene& scene)
{
    active = true;
    bird_models.clear();
    fish_meshes.clear();
    if (g_is_dedicated_server)
        return;
    for (const auto& band : bird_climate_bands)
        bird_models.push_back(&scene.skeletons->get(band.file));
    if (const c_movable_resources* const resources = scene.movable_resources.get())
    {
        for (const c_fish_species& species : fish_species_table)
            fish_meshes.emplace_back(resources->files, resources->manager, species.mesh_path);
    }
}

void c_wildlife_manager::unload_models(mm_physics_scene& physics)
{
    for (const std::unique_ptr<c_scene_bird>& bird : birds)
        bird->leave_perch();
    birds.clear();
    clear_fish(physics);
    bird_models.clear();
    fish_meshes.clear();
    pending_disturbances.clear();
    active = false;
}

void c_wildlife_manager::add_disturbance(const mm_vec3d& position, float radius)
{
    if (active)
        pending_disturbances.push_back({.position = position, .radius = radius});
}

void c_wildlife_manager::update(c_scene& scene, mm_network_api& network, const mm_vec3d& focus)
{
    if (!active)
        return;
    c_wildlife_disturbances disturbances = std::exchange(pending_disturbances, {});
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        const c_scene_object_character* const character = object->live->character.get();
        if (!character)
            continue;
        const mm_vec3d& position = character->get_position();
        const double movement = vec3d_distance_squared(position, mat4d_get_translation(character->initial_transform));
        disturbances.push_back({.is_character = true, .position = position, .movement = static_cast<float>(movement)});
    }
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        mm_aabb bounds;
        entry->vehicle->get_bounds(bounds);
        disturbances.push_back({.position = mat4d_get_translation(entry->vehicle->transform),
                                .radius = static_cast<float>(vec3d_distance(bounds.min, bounds.max))});
    }
    update_birds(scene, focus, disturbances);
    update_fish(scene, network, disturbances);
}

// ---- Birds ----

static int32_t choose_bird_model(float climate)
{
    std::vector<int32_t> models;
    for (int32_t i = 0; i < std::ssize(bird_climate_bands); ++i)
    {
        if (climate >= bird_climate_bands[i].low && climate <= bird_climate_bands[i].high)
            models.push_back(i);
    }
    return models.empty() ? 0 : models[static_cast<size_t>(mm_rand()) % models.size()];
}

void c_wildlife_manager::spawn_birds(const c_pseudo_data_tile& tile)
{
    if (bird_models.empty())
        return;
    for (c_scene_object_perch* const perch : get_perches(tile))
    {
        if (mm_rand() % 3 != 0 || !is_bird_perch(*perch) || perch->occupied)
            continue;
        const int32_t model = choose_bird_model(get_climate(tile));
        birds.push_back(std::make_unique<c_scene_bird>(*perch, model, *bird_models[static_cast<size_t>(model)]));
    }
}

void c_wildlife_manager::forget_perches(const c_pseudo_data_tile& tile)
{
    const std::vector<c_scene_object_perch*> perches = get_perches(tile);
    for (const std::unique_ptr<c_scene_bird>& bird : birds)
    {
        if (std::ranges::find(perches, bird->perch) != perches.end())
            bird->leave_perch();
    }
}

void c_wildlife_manager::update_birds(c_scene& scene, const mm_vec3d& focus,
                                      const c_wildlife_disturbances& disturbances)
{
    constexpr double max_distance_squared = 8000000;
    const auto update_bird = [&](const std::unique_ptr<c_scene_bird>& bird)
    {
        bird->update(*scene.ocean, *scene.tiles, disturbances);
        if (vec3d_distance_squared(bird->get_position(), focus) <= max_distance_squared)
            return false;
        bird->leave_perch();
        return true;
    };
    remove_ended(birds, update_bird);
}
