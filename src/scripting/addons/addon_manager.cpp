#include "scripting/addons/addon_manager.h"

#include "foundation/io/archive.h"
#include "foundation/io/disk_error.h"
#include "foundation/log.h"
#include "network/events/session_events.h"
#include "network/network_peer.h"
#include "platform/role.h"
#include "platform/settings/server_playlist_entry.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/host/script_host.h"
#include "tiles/tree_manager.h"

#include <cstdio>

static constexpr const char* addons_folder = "data/missions";
static constexpr uint32_t reported_burning_trees = 6; // scripts hear of no smaller fire

void c_tracked_forest_fire::serialize(mm_archive& archive)
{
    archive.serialize("pos", area);
    archive.serialize("world_pos", world_pos);
    archive.serialize("objective_id", objective_id);
}

c_addon_manager::c_addon_manager() = default;

c_addon_manager::~c_addon_manager() = default;

// From the first of the stores that has it; null when none does.
static std::unique_ptr<c_addon> load_addon(mm_file_system& files, const mm_string& folder,
                                           std::initializer_list<mm_file_root> stores)
{
    auto addon = std::make_unique<c_addon>();
    for (const mm_file_root store : stores)
    {
        if (addon->load(files, folder.replace_all("\\", "/"), store))
            return addon;
    }
    return nullptr;
}

void c_addon_manager::scan_addon_folders(mm_file_system& files, const mm_ring_queue<mm_string>& paths)
{
    addons.clear();
    enabled_paths.clear();
    mm_ring_queue<mm_string> wanted_paths = paths;
    scan_root(files, mm_file_root::user, wanted_paths);
    scan_root(files, mm_file_root::rom, wanted_paths);
    // Sorts the addons that were found into the order of `paths`.
    const auto position = [&](const std::unique_ptr<c_addon>& addon)
    { return std::find(paths.begin(), paths.end(), addon->get_full_path()) - paths.begin(); };
    std::stable_sort(addons.begin(), addons.end(),
                     [&](const auto& a, const auto& b) { return position(a) < position(b); });
    for (const std::unique_ptr<c_addon>& addon : addons)
        enabled_paths.push_back(addon->get_full_path());
    for (const mm_string& path : wanted_paths)
        enabled_paths.push_back(path);
    missing_paths = wanted_paths;
    report_list_mistakes(files);
}

// Loads the wanted addons of one root and removes their paths from `wanted_paths`.
void c_addon_manager::scan_root(mm_file_system& files, mm_file_root store, mm_ring_queue<mm_string>& wanted_paths)
{
    mm_ring_queue<c_file_directory_entry> entries;
    const mm_string root = get_full_addon_path(store, addons_folder);
    if (store == mm_file_root::user)
        list_user_directory(files, entries, "", false, true, root.to_wstring());
    else
        files.list_directory(entries, "", false, true, root);
    for (const c_file_directory_entry& entry : entries)
    {
        const mm_string folder =
            addons_folder + entry.file_path.substr(static_cast<uint32_t>(entry.file_path.find_last("/")));
        const mm_string path = get_full_addon_path(store, folder);
        if (addons.size() == max_addon_count ||
            std::find(wanted_paths.begin(), wanted_paths.end(), path) == wanted_paths.end())
            continue;
        if (std::unique_ptr<c_addon> addon = load_addon(files, folder, {store}))
        {
            addons.push_back(std::move(addon));
            wanted_paths.remove_value(path);
        }
    }
}

void c_addon_manager::load_addons(mm_file_system& files, const mm_ring_queue<mm_string>& paths)
{
    vehicle_mistakes.clear();
    reported_vehicle_mistakes = 0;
    addons.clear();
    enabled_paths = paths;
    for (uint32_t i = 0; i < std::min(paths.size(), max_addon_count); ++i)
        addons.push_back(
            paths[i].empty()
                ? nullptr
                : load_addon(files, paths[i], {mm_file_root::user, mm_file_root::plain_too, mm_file_root::rom}));
    while (!addons.empty() && !addons.back())
        addons.pop_back();
    report_list_mistakes(files);
}

void c_addon_manager::report_list_mistakes(mm_file_system& files) const
{
    std::string removed; // on purpose, so one line is enough for all of them
    std::string unlisted_but_running;
    for (uint32_t i = 0; i < std::min(enabled_paths.size(), max_addon_count); ++i)
    {
        const auto listed_before = std::find(enabled_paths.begin(), enabled_paths.begin() + i, enabled_paths[i]);
        if (listed_before != enabled_paths.begin() + i && find_addon_index(enabled_paths[i]))
        {
            log_line("The addon \"%s\" is listed twice in <playlists>, so two copies of its script run.",
                     enabled_paths[i].c_str());
            continue;
        }
        if (std::ranges::find(unlisted_paths, enabled_paths[i]) != unlisted_paths.end())
        {
            std::string& list = get_addon(i) ? unlisted_but_running : removed;
            list += (list.empty() ? "" : ", ") + std::string(enabled_paths[i].c_str());
            continue;
        }
        const auto is_this_path = [&](const char* path) { return enabled_paths[i] == path; };
        if (!get_addon(i) && !enabled_paths[i].empty() && std::ranges::none_of(get_default_playlists(), is_this_path))
        {
            mm_string text;
            const mm_file_root store =
                enabled_paths[i].view().starts_with("rom/") ? mm_file_root::plain_too : mm_file_root::user;
            const bool is_read = read_addon_file(files, store, enabled_paths[i] + "/playlist.xml", text);
            log_line("The addon \"%s\" is not loaded. %s", enabled_paths[i].c_str(),
                     is_read ? "A new world starts only with addons listed as data/missions/NAME. This one joins at "
                               "the world's next start."
                             : get_disk_error().text.c_str());
        }
    }
    if (!unlisted_but_running.empty())
        log_line("This world goes on with addons that <playlists> doesn't list, until their folders are removed: %s",
                 unlisted_but_running.c_str());
    if (!removed.empty())
        log_line("Removed addons, whose data the world keeps: %s", removed.c_str());
}

const c_addon* c_addon_manager::get_addon(uint32_t index) const
{
    return index < addons.size() ? addons[index].get() : nullptr;
}

std::optional<uint32_t> c_addon_manager::find_addon_index(const mm_string& full_path) const
{
    for (uint32_t i = 0; i < addons.size(); ++i)
    {
        if (addons[i] && addons[i]->get_full_path() == full_path)
            return i;
    }
    return std::nullopt;
}

void c_addon_manager::note_vehicle_mistake(const mm_string& path, const std::string& problem)
{
    constexpr size_t max_mistakes = 100; // a script may try any number of files
    const c_vehicle_mistake mistake = {path, "The vehicle file " + problem + ". It isn't spawned."};
    if (vehicle_mistakes.size() == max_mistakes ||
        std::ranges::find(vehicle_mistakes, mistake) != vehicle_mistakes.end())
        return;
    log_line("%s: %s", path.c_str(), mistake.text.c_str());
    vehicle_mistakes.push_back(mistake);
}

void c_addon_manager::report_mistakes(const mm_ring_queue<mm_network_peer*>& peers)
{
    // Returns whether anybody could read it.
    const auto send = [&](const std::string& mistake, const mm_string& source)
    {
        bool is_reported = false;
        for (mm_network_peer* const peer : peers)
        {
            c_event_list* const events = peer->get_events();
            if (!events || (peer->is_loopback && g_is_dedicated_server))
                continue;
            send_record<c_server_to_client_event_chat_message>(*events, mm_string(mistake), source);
            is_reported = true;
        }
        return is_reported;
    };
    for (const std::unique_ptr<c_addon>& addon : addons)
        if (addon)
            std::erase_if(addon->mistakes,
                          [&](const std::string& mistake) { return send(mistake, addon->folder_path); });
    while (reported_vehicle_mistakes < vehicle_mistakes.size())
    {
        const c_vehicle_mistake& mistake = vehicle_mistakes[reported_vehicle_mistakes];
        if (!send(mistake.text, mistake.path))
            return;
        ++reported_vehicle_mistakes;
    }
}

void c_addon_manager::track_forest_fires(const c_tree_manager& trees, c_playlist_script_host& scripts)
{
    const std::vector<c_tree_manager::tree_cell*> areas = trees.burning_cells; // a copy: scripts may start fires
    for (uint32_t i = 0; i < tracked_fires.size();)
    {
        const auto is_its = [&](const c_tree_manager::tree_cell* area)
        { return area->coordinates == tracked_fires[i].area; };
        if (std::any_of(areas.begin(), areas.end(), is_its))
        {
            ++i;
            continue;
        }
        const c_tracked_forest_fire fire = tracked_fires.take_at(i);
        scripts.call_on_forest_fire_extinguished(fire.objective_id, fire.world_pos);
    }
    for (uint32_t i = 0; i < areas.size(); ++i)
    {
        const c_tree_manager::tree_cell& area = *areas[i];
        const auto is_its = [&](const c_tracked_forest_fire& fire) { return fire.area == area.coordinates; };
        if (area.burning.size() < reported_burning_trees ||
            std::any_of(tracked_fires.begin(), tracked_fires.end(), is_its))
            continue;
        c_tracked_forest_fire fire = {area.coordinates, (area.bounds.min + area.bounds.max) * 0.5, 1};
        for (const c_tracked_forest_fire& other : tracked_fires)
            fire.objective_id = std::max(fire.objective_id, other.objective_id + 1);
        tracked_fires.push_back(fire);
        scripts.call_on_forest_fire_spawned(fire.objective_id, fire.world_pos);
    }
}

void c_addon_manager::serialize(mm_archive& archive)
{
    archive.serialize_list("tracked_fires", "f", tracked_fires);
    if (archive.is_binary())
        return;
    if (!archive.is_writing())
        missing_paths.clear();
    archive.serialize_list("missing_addons", "path", missing_paths);
}
