// Creates the addons' scripts and locations in a new world.
#include "platform/application_data.h"
#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawner.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "tiles/tile_grid.h"

// Calls visit(index) for each configured addon that was found, in configuration order.
template <class function>
static void for_each_selected_addon(const c_addon_manager& manager, const c_application_data& session, function visit)
{
    for (const c_server_playlist_entry& playlist : session.playlists)
    {
        if (const std::optional<uint32_t> index = manager.find_addon_index(playlist.path))
            visit(*index);
    }
}

void c_scene::create_addon_scripts(const c_application_data& session)
{
    const auto create_script = [&](uint32_t index)
    {
        const c_addon& addon = *missions_global->get_addon(index);
        if (addon.script_source.empty())
            return;
        c_playlist_script_instance& instance = scripts->add_script();
        instance.source = addon.script_source;
        instance.path = addon.folder_path;
        instance.store = addon.file_store;
    };
    for_each_selected_addon(*missions_global, session, create_script);
}

void c_scene::spawn_addon_environments(mm_file_system& files, const c_application_data& session)
{
    for_each_selected_addon(*missions_global, session, [&](uint32_t index) { spawn_addon_location(files, index); });
}

void c_scene::spawn_addon_location(mm_file_system& files, uint32_t addon_index)
{
    c_addon_spawner(*this, files, *missions_global->get_addon(addon_index), addon_index).spawn_environments();
}

bool c_scene::spawn_test_location(mm_file_system& files, const mm_string& folder, mm_file_root store,
                                  uint32_t location_id)
{
    c_addon addon; // loaded again, because the author may have changed its files
    if (!addon.load(files, folder, store))
        return false;
    const auto location = std::ranges::find(addon.locations, location_id, &c_addon_location::id);
    if (location == addon.locations.end())
        return false;
    c_addon_spawner spawner(*this, files, addon,
                            missions_global->find_addon_index(addon.get_full_path()).value_or(UINT32_MAX));
    const std::optional<mm_vec2i> tile = spawner.find_tile(*location, c_addon_spawner::environment_range);
    if (!tile)
        return false;
    for (const c_addon_spawned_component& spawned : spawner.spawn_location(*location, get_tile_transform(*tile)))
    {
        if (spawned.global_vehicle_id != 0)
            test_location.vehicles.push_back(spawned.global_vehicle_id);
        else if (spawned.dynamic_object_id != 0)
            test_location.objects.push_back(spawned.dynamic_object_id);
        else if (is_addon_zone(spawned.component_type))
            test_location.zones.push_back(spawned.unique_id);
    }
    return true;
}
