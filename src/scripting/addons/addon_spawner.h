// Puts an addon's locations and components into the world: for a new world, for scripts, and for who tries one out.
// The scripts hear of each component before the next is spawned.
#pragma once

#include "scripting/addons/addon_spawned_component.h"

#include <optional>
#include <vector>

class c_scene;
class mm_file_system;
struct c_addon;
struct c_addon_component;
struct c_addon_location;
struct c_vehicle_record;

// How far out locations of the open ocean may lie, in meters.
struct c_addon_ocean_range
{
    float temperate; // from the world's origin
    float arctic;    // from the middle of the arctic
};

class c_addon_spawner
{
public:
    static constexpr c_addon_ocean_range environment_range = {25000, 20000};
    static constexpr c_addon_ocean_range script_range = {8000, 8000};

    // Of one addon in a new world: a short file can ask for a location on each of two thousand tiles.
    static constexpr uint32_t max_environment_components = 1 << 16;

    c_addon_spawner(c_scene& scene, mm_file_system& files, const c_addon& addon, uint32_t addon_index)
        : scene(scene), files(files), addon(addon), addon_index(addon_index)
    {
    }

    // All locations that belong to each new world, each time on a tile that none of the others has.
    void spawn_environments();

    // A tile that the location fits on.
    std::optional<mm_vec2i> find_tile(const c_addon_location& location, const c_addon_ocean_range& range,
                                      const mm_ring_queue<mm_vec2i>& excluded = {}) const;

    // Returns what was spawned. Of that the scene keeps the zones.
    std::vector<c_addon_spawned_component> spawn_location(const c_addon_location& location, const mm_mat4d& transform);

    // Without use_spawn_transform the component itself is put at the transform, not its location. 0 is no vehicle.
    std::optional<c_addon_spawned_component> spawn_component(const c_addon_component& component,
                                                             const mm_mat4d& transform, bool use_spawn_transform,
                                                             uint32_t parent_vehicle_id);

    // Adds the record of a vehicle component, placed like a single component, without calling the scripts. Returns null
    // if its file can't be loaded.
    c_vehicle_record* add_vehicle(const c_addon_component& component, const mm_mat4d& transform);

private:
    // What was spawned, and where the scene keeps it.
    struct c_spawned
    {
        c_addon_spawned_component record;
        const c_addon_component* component;
        c_addon_spawned_component* zone = nullptr;
    };

    std::optional<c_spawned> spawn_addon_location_components(const c_addon_component& component,
                                                             const mm_mat4d& transform, bool use_spawn_transform);
    c_vehicle_record* load_vehicle(const c_addon_component& component, const mm_mat4d& place);
    bool spawn_vehicle(c_addon_spawned_component& spawned, const c_addon_component& component);
    bool spawn_object(c_addon_spawned_component& spawned, const c_addon_component& component);
    void notify_component_spawned(const c_addon_spawned_component& spawned);
    void attach_to_vehicle(c_spawned& spawned, uint32_t vehicle_id);
    void add_path_nodes(const c_addon_location& location, const mm_mat4d& transform);

    c_scene& scene;
    mm_file_system& files;
    const c_addon& addon;
    const uint32_t addon_index;
};
