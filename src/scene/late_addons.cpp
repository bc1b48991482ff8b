#include "scene/late_addons.h"

#include "foundation/log.h"
#include "platform/application_data.h"
#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "serialisation/game_data.h"

static bool contains(const mm_ring_queue<mm_string>& paths, const mm_string& path)
{
    return std::find(paths.begin(), paths.end(), path) != paths.end();
}

// Notes the addons that the config doesn't list any more. Frees the places of those that were never there, such as
// misspelled ones: no script can know them.
static void note_unlisted_addons(c_scene& scene, const c_application_data& session)
{
    const auto is_configured = [&](const mm_string& path)
    {
        return std::ranges::any_of(session.playlists,
                                   [&](const c_server_playlist_entry& playlist) { return playlist.path == path; });
    };
    mm_ring_queue<mm_string>& listed = scene.game_data->active_playlists;
    mm_ring_queue<mm_string>& missing = scene.missions_global->missing_paths;
    mm_ring_queue<mm_string>& unlisted = scene.missions_global->unlisted_paths;
    unlisted.clear();
    for (mm_string& path : listed)
    {
        if (path.empty() || is_configured(path))
            continue;
        if (missing.remove_value(path))
            path = mm_string();
        else
            unlisted.push_back(path);
    }
    while (!listed.empty() && listed.back().empty())
        listed.pop_back();
}

void list_new_addons(c_scene& scene, const c_application_data& session)
{
    note_unlisted_addons(scene, session);
    mm_ring_queue<mm_string>& listed = scene.game_data->active_playlists;
    for (const c_server_playlist_entry& playlist : session.playlists)
    {
        if (contains(listed, playlist.path))
            continue;
        if (const auto free = std::find(listed.begin(), listed.end(), mm_string()); free != listed.end())
            *free = playlist.path;
        else if (listed.size() < max_addon_count)
            listed.push_back(playlist.path);
        else
            continue;
        scene.missions_global->missing_paths.push_back(playlist.path);
    }
}

void stop_removed_scripts(c_scene& scene)
{
    const c_addon_manager& addons = *scene.missions_global;
    for (const auto& instance : scene.scripts->scripts)
    {
        const mm_string path = get_full_addon_path(instance->store, instance->path);
        instance->is_removed = contains(addons.unlisted_paths, path) && !addons.find_addon_index(path);
    }
}

static bool lacks_script(const c_scene& scene, const std::unique_ptr<c_addon>& addon)
{
    const auto is_its = [&](const std::unique_ptr<c_playlist_script_instance>& instance)
    { return get_full_addon_path(instance->store, instance->path) == addon->get_full_path(); };
    const auto& scripts = scene.scripts->scripts;
    return addon && !addon->script_source.empty() && std::none_of(scripts.begin(), scripts.end(), is_its);
}

std::vector<mm_string> describe_incomplete_reload(const c_scene& scene)
{
    const c_addon_manager& addons = *scene.missions_global;
    std::vector<mm_string> notices;
    const auto add = [&](const mm_string& addon, const char* problem)
    { notices.push_back("The addon \"" + addon + "\" " + problem); };
    for (const auto& instance : scene.scripts->scripts)
        if (instance->has_former_source)
            add(get_full_addon_path(instance->store, instance->path),
                "goes on with its former script, because \"script.lua\" is missing or empty.");
    for (const mm_string& path : addons.enabled_paths)
        if (!path.empty() && !addons.find_addon_index(path) && !contains(addons.missing_paths, path) &&
            !contains(addons.unlisted_paths, path))
            add(path, "has no locations any more, because \"playlist.xml\" is missing or empty.");
    for (const std::unique_ptr<c_addon>& addon : addons.addons)
        if (lacks_script(scene, addon))
            add(addon->get_full_path(), "is new. It starts with the server's next start.");
    return notices;
}

void create_late_scripts(c_scene& scene)
{
    auto& scripts = scene.scripts->scripts;
    for (const std::unique_ptr<c_addon>& addon : scene.missions_global->addons)
    {
        if (!lacks_script(scene, addon))
            continue;
        uint32_t id = 0; // names the file of the script's data
        for (const auto& instance : scripts)
            id = std::max(id, instance->script_id + 1);
        c_playlist_script_instance& instance = scene.scripts->add_script();
        instance.script_id = id;
        instance.path = addon->folder_path;
        instance.store = addon->file_store;
        instance.is_new = true;
        log_line("The addon \"%s\" is new in this world.", addon->get_full_path().c_str());
    }
}

void spawn_late_environments(c_scene& scene, mm_file_system& files)
{
    mm_ring_queue<mm_string>& missing = scene.missions_global->missing_paths;
    const mm_ring_queue<mm_string> candidates = missing;
    for (const mm_string& path : candidates)
    {
        if (const std::optional<uint32_t> index = scene.missions_global->find_addon_index(path))
        {
            missing.remove_value(path);
            scene.spawn_addon_location(files, *index);
        }
    }
}
