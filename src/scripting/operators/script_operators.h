// What scripts can do to the world, apart from how Lua asks for it. Indices count from 0.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/string.h"

#include <optional>

class c_scene;
class mm_file_system;
struct lua_State;

class c_script_operators
{
public:
    explicit c_script_operators(c_scene& scene) : scene(scene) {}

    // ---- Spawning what addons hold: at the transform, or with the identity on a tile that the location fits on.
    // Nothing is spawned without such a tile, or for an index or name that there isn't ----

    // Both return where the location lies.
    std::optional<mm_mat4d> spawn_addon_location(mm_file_system& files, uint32_t addon_index, uint32_t location_index,
                                                 const mm_mat4d& transform);
    std::optional<mm_mat4d> spawn_named_addon_location(mm_file_system& files, const mm_string& full_addon_path,
                                                       const mm_string& location_name, const mm_mat4d& transform);
    // With true it has pushed a table that describes the component. The parent is 0 for none.
    bool spawn_addon_component(lua_State* lua, mm_file_system& files, uint32_t addon_index, uint32_t location_index,
                               uint32_t component_index, const mm_mat4d& transform, uint32_t parent_vehicle_id);

private:
    c_scene& scene;
};
