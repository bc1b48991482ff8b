// The addons of the world and what they keep an eye on.
//
// Scripts know an addon by its index and keep that in their data. So it is the addon's place in the world's list of
// folders for good, whichever of the others are there.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

class c_playlist_script_host;
class c_tree_manager;
class mm_archive;
class mm_file_system;
enum class mm_file_root : uint8_t;
struct c_addon;
struct mm_network_peer;

// A forest fire that the scripts were told of.
struct c_tracked_forest_fire
{
    void serialize(mm_archive& archive);

    mm_vec2i area;
    mm_vec3d world_pos;
    uint32_t objective_id = 0;
};

class c_addon_manager
{
public:
    c_addon_manager();
    ~c_addon_manager();

    // For a new world: loads those of the paths that are in "data/missions", in the order given. Afterwards
    // enabled_paths is the world's list: these, then the other paths.
    void scan_addon_folders(mm_file_system& files, const mm_ring_queue<mm_string>& paths);
    // By the world's list. An empty path is a free place in it.
    void load_addons(mm_file_system& files, const mm_ring_queue<mm_string>& paths);

    const c_addon* get_addon(uint32_t index) const; // null when there is none
    std::optional<uint32_t> find_addon_index(const mm_string& full_path) const;

    // Logs why a vehicle file can't be spawned and keeps it for the players: each text once until the addons are loaded
    // again.
    void note_vehicle_mistake(const mm_string& path, const std::string& problem);
    // Tells the players what is wrong with the playlists and vehicle files, as they are told of the scripts' errors.
    // Once a tick.
    void report_mistakes(const mm_ring_queue<mm_network_peer*>& peers);

    void track_forest_fires(const c_tree_manager& trees, c_playlist_script_host& scripts); // once a tick

    void serialize(mm_archive& archive);

    mm_ring_queue<std::unique_ptr<c_addon>> addons; // null in the place of a missing one, if others follow
    mm_ring_queue<c_tracked_forest_fire> tracked_fires;
    mm_ring_queue<mm_string> enabled_paths;
    mm_ring_queue<mm_string> missing_paths;  // addons of the world that were never there, so it lacks their locations
    mm_ring_queue<mm_string> unlisted_paths; // addons of the world that the operator doesn't list any more

private:
    struct c_vehicle_mistake
    {
        bool operator==(const c_vehicle_mistake&) const = default;

        mm_string path;
        std::string text;
    };

    void scan_root(mm_file_system& files, mm_file_root store, mm_ring_queue<mm_string>& wanted_paths);
    void report_list_mistakes(mm_file_system& files) const;

    std::vector<c_vehicle_mistake> vehicle_mistakes;
    size_t reported_vehicle_mistakes = 0;
};
