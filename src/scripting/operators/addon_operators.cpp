#include "scripting/operators/script_operators.h"

#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawned_component.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "scripting/operators/lua_tables.h"

static const c_addon_location* find_addon_location(const c_scene& scene, uint32_t addon_index, uint32_t location_index)
{
    const c_addon* const addon = scene.missions_global->get_addon(addon_index);
    return addon && location_index < addon->locations.size() ? &addon->locations[location_index] : nullptr;
}

// Pushes an empty table for a record that was found, and nil otherwise.
static bool begin_result_table(lua_State* lua, bool is_found)
{
    if (is_found)
        lua_newtable(lua);
    else
        lua_pushnil(lua);
    return is_found;
}

uint32_t c_script_operators::get_addon_count() const
{
    return scene.missions_global->addons.size();
}

bool c_script_operators::get_addon_data(lua_State* lua, uint32_t addon_index) const
{
    const c_addon* const addon = scene.missions_global->get_addon(addon_index);
    if (!begin_result_table(lua, addon != nullptr))
        return false;
    set_optional_text_field(lua, "name", addon->name);
    set_optional_text_field(lua, "path_id", addon->folder_path);
    set_lua_field(lua, "file_store", addon->file_store == mm_file_root::user);
    set_lua_field(lua, "location_count", addon->locations.size());
    return true;
}

bool c_script_operators::get_location_data(lua_State* lua, uint32_t addon_index, uint32_t location_index) const
{
    const c_addon_location* const location = find_addon_location(scene, addon_index, location_index);
    if (!begin_result_table(lua, location != nullptr))
        return false;
    set_optional_text_field(lua, "name", location->name);
    set_optional_text_field(lua, "tile", location->tile);
    set_lua_field(lua, "env_spawn_count", location->env_mod_spawn_num);
    set_lua_field(lua, "env_mod", location->is_env_mod);
    set_lua_field(lua, "component_count", location->components.size());
    return true;
}

bool c_script_operators::get_location_component_data(lua_State* lua, uint32_t addon_index, uint32_t location_index,
                                                     uint32_t component_index) const
{
    const c_addon_location* const location = find_addon_location(scene, addon_index, location_index);
    if (!begin_result_table(lua, location && component_index < location->components.size()))
        return false;
    const c_addon_component& component = location->components[component_index];
    set_optional_text_field(lua, "display_name", component.display_name);
    set_lua_field(lua, "type", get_addon_component_type_name(component.component_type));
    set_lua_field(lua, "id", component.id);
    set_lua_field(lua, "dynamic_object_type", component.dynamic_object_type);
    set_tag_fields(lua, component.tags);
    set_lua_field(lua, "transform", mat4d_init_from_mat4(component.spawn_transform));
    set_lua_field(lua, "vehicle_parent_component_id", component.vehicle_parent_id);
    set_lua_field(lua, "character_outfit_type", component.character_outfit_category);
    return true;
}

std::optional<uint32_t> c_script_operators::get_addon_index_by_name(const mm_string& name) const
{
    for (uint32_t i = 0; i < get_addon_count(); ++i)
        if (const c_addon* const addon = scene.missions_global->get_addon(i); addon && addon->name == name)
            return i;
    return std::nullopt;
}

std::optional<uint32_t> c_script_operators::get_addon_index_by_path(const mm_string& full_path) const
{
    return scene.missions_global->find_addon_index(full_path);
}

std::optional<uint32_t> c_script_operators::get_location_index(uint32_t addon_index, const mm_string& name) const
{
    for (uint32_t i = 0; const c_addon_location* const location = find_addon_location(scene, addon_index, i); ++i)
        if (location->name == name)
            return i;
    return std::nullopt;
}

std::optional<mm_string> c_script_operators::get_addon_path(const mm_string& folder_name, bool is_rom) const
{
    std::optional<mm_string> path;
    for (const std::unique_ptr<c_playlist_script_instance>& instance : scene.scripts->scripts)
    {
        const std::string_view folder = instance->path;
        if (folder.substr(folder.rfind('/') + 1) == folder_name.view() &&
            (instance->store != mm_file_root::user) == is_rom)
            path = get_full_addon_path(instance->store, instance->path);
    }
    return path;
}

// ---- Zones ----

// Pushes the array of the zones that is_wanted accepts. Zones that it spawns meanwhile are left out; none is removed
// while a script runs.
template <class predicate> static void push_zones(lua_State* lua, const c_scene& scene, predicate is_wanted)
{
    lua_newtable(lua);
    lua_Integer pushed = 0;
    for (uint32_t i = 0, count = scene.cargo.size(); i < count; ++i)
    {
        const c_addon_spawned_component& zone = *scene.cargo[i];
        if (!is_wanted(zone))
            continue;
        lua_newtable(lua);
        zone.push_zone_table(lua, *scene.dynamics, *scene.vehicles);
        lua_rawseti(lua, -2, ++pushed);
    }
}

void c_script_operators::get_zones_by_tags(lua_State* lua, const mm_string& tags) const
{
    const mm_ring_queue<mm_string> required = split_tags(tags);
    push_zones(lua, scene,
               [&](const c_addon_spawned_component& zone)
               {
                   return tags.empty() || std::all_of(required.begin(), required.end(),
                                                      [&](const mm_string& tag) { return zone.has_tag(tag); });
               });
}

void c_script_operators::get_zones_filtered(lua_State* lua, int filter_index) const
{
    const auto passes_filter = [&](const c_addon_spawned_component& zone)
    {
        lua_pushvalue(lua, filter_index);
        lua_newtable(lua);
        for (uint32_t i = 0; i < zone.tags.size(); ++i)
        {
            if (zone.tags[i].empty())
                continue;
            lua_pushstring(lua, zone.tags[i].c_str());
            lua_rawseti(lua, -2, i + 1);
        }
        const bool has_failed = lua_pcall(lua, 1, 1, 0) != LUA_OK;
        const bool passes = !has_failed && lua_isboolean(lua, -1) && lua_toboolean(lua, -1);
        lua_pop(lua, 1);
        if (has_failed) // the filter must not swallow the error of the time limit
            c_lua_script::get_script(lua).count_many_steps();
        return passes;
    };
    push_zones(lua, scene, passes_filter);
}

static bool is_in_oriented_box(const mm_vec3d& position, const mm_mat4d& transform, const mm_aabb& box)
{
    const mm_vec3d local = mat4d_inverse(transform) * position;
    return local.x >= box.min.x && local.x <= box.max.x && local.y >= box.min.y && local.y <= box.max.y &&
           local.z >= box.min.z && local.z <= box.max.z;
}

bool c_script_operators::is_in_transform_area(const mm_vec3d& position, const mm_mat4d& area, const mm_vec3& size)
{
    const mm_vec3d half = vec3d_init_from_vec3(size / 2);
    return is_in_oriented_box(position, area, {-half, half});
}

std::optional<bool> c_script_operators::is_in_zone(const mm_vec3d& position, const mm_string& name) const
{
    bool is_found = false;
    for (const std::unique_ptr<c_addon_spawned_component>& zone : scene.cargo)
    {
        if (zone->display_name != name)
            continue;
        if (is_in_oriented_box(position, zone->get_world_transform(*scene.dynamics, *scene.vehicles), zone->zone_box))
            return true;
        is_found = true;
    }
    return is_found ? std::optional(false) : std::nullopt;
}
