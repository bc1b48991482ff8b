#include "scripting/operators/script_operators.h"

#include "foundation/log.h"
#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawner.h"
#include "tiles/tile_grid.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static std::optional<mm_mat4d> find_spawn_place(const c_addon_spawner& spawner, const c_addon_location& location,
                                                const mm_mat4d& requested)
{
    if (requested != mm_mat4d())
        return requested;
    const std::optional<mm_vec2i> tile = spawner.find_tile(location, c_addon_spawner::script_range);
    return tile ? std::optional(get_tile_transform(*tile)) : std::nullopt;
}

std::optional<mm_mat4d> c_script_operators::spawn_addon_location(mm_file_system& files, uint32_t addon_index,
                                                                 uint32_t location_index, const mm_mat4d& transform)
{
    const c_addon* const addon = scene.missions_global->get_addon(addon_index);
    if (!addon || location_index >= addon->locations.size())
        return std::nullopt;
    const c_addon_location& location = addon->locations[location_index];
    c_addon_spawner spawner(scene, files, *addon, addon_index);
    if (scene.dynamics->objects.size() + location.components.size() > c_addon_spawner::max_environment_components)
    {
        log_once("The addon \"%s\" can't place its location \"%s\": there would be more than %u objects.",
                 addon->folder_path.c_str(), location.name.c_str(), c_addon_spawner::max_environment_components);
        return std::nullopt;
    }
    const std::optional<mm_mat4d> place = find_spawn_place(spawner, location, transform);
    if (place)
        spawner.spawn_location(location, *place);
    return place;
}

std::optional<mm_mat4d> c_script_operators::spawn_named_addon_location(mm_file_system& files,
                                                                       const mm_string& full_addon_path,
                                                                       const mm_string& location_name,
                                                                       const mm_mat4d& transform)
{
    const std::optional<uint32_t> addon_index = scene.missions_global->find_addon_index(full_addon_path);
    if (!addon_index)
        return std::nullopt;
    const std::vector<c_addon_location>& locations = scene.missions_global->get_addon(*addon_index)->locations;
    const auto named = std::ranges::find(locations, location_name, &c_addon_location::name);
    if (named == locations.end())
        log_once("The addon \"%s\" has no location \"%s\".", full_addon_path.c_str(), location_name.c_str());
    return spawn_addon_location(files, *addon_index, static_cast<uint32_t>(named - locations.begin()), transform);
}

bool c_script_operators::spawn_addon_component(lua_State* lua, mm_file_system& files, uint32_t addon_index,
                                               uint32_t location_index, uint32_t component_index,
                                               const mm_mat4d& transform, uint32_t parent_vehicle_id)
{
    const c_addon* const addon = scene.missions_global->get_addon(addon_index);
    if (!addon || location_index >= addon->locations.size() ||
        component_index >= addon->locations[location_index].components.size())
        return false;
    const c_addon_location& location = addon->locations[location_index];
    c_addon_spawner spawner(scene, files, *addon, addon_index);
    const std::optional<mm_mat4d> place = find_spawn_place(spawner, location, transform);
    if (!place)
        return false;
    const bool is_on_tile = transform == mm_mat4d();
    const auto spawned =
        spawner.spawn_component(location.components[component_index], *place, is_on_tile, parent_vehicle_id);
    if (spawned)
        spawned->push_component_table(lua, *place);
    return spawned.has_value();
}
