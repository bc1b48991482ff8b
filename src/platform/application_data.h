// Data shared by the application state and all game states for the life of the process.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "platform/p2p/p2p_callback.h"
#include "platform/settings/graphics_settings.h"
#include "platform/settings/server_playlist_entry.h"
#include "platform/settings/user_settings.h"

#include <atomic>
#include <cstdio>
#include <optional>
#include <vector>

class mm_bitmap_font;
class mm_http_manager_task;
class mm_network_api;
class mm_platform;
class mm_resource_texture;

// The values for an addon script's property functions. Each value is returned once.
struct c_addon_properties
{
    struct value
    {
        bool checkbox = false;
        float slider = 0;
    };

    mm_string addon; // its path
    mm_ring_queue<value> values;
};

struct c_interface_font
{
    std::shared_ptr<mm_bitmap_font> font;
    mm_resource_texture* texture = nullptr;
};

// What the player has marked on a world's map, for their return to it.
struct c_map_marks
{
    uint32_t world_seed = 0;
    std::optional<uint32_t> mission; // the id of its map object
    std::optional<mm_vec3d> waypoint;
};

// Describes the machine in a benchmark report.
struct c_hardware_description
{
    mm_string gpu_vendor;
    mm_string gpu;
    mm_string opengl_version;
    mm_string cpu;
    uint32_t ram_mb = 0;
    mm_string os;
};

class c_application_data
{
public:
    // `connect_target` is the network API's member that is set when the player joins through a friends list.
    c_application_data(std::shared_ptr<mm_network_api> network_api, uint64_t& connect_target,
                       std::shared_ptr<c_character_visual_data> character_looks,
                       mm_p2p_service& service = get_p2p_service());
    ~c_application_data();

    static constexpr size_t max_earlier_map_marks = 32;

    void select_map_marks(uint32_t world_seed); // call on entering a world

    void add_http_task(std::unique_ptr<mm_http_manager_task> task);
    void update_http_tasks(mm_platform& platform); // once per frame: starts a task every 2 s and deletes finished ones

private:
    mm_ring_queue<std::unique_ptr<mm_http_manager_task>> pending_http_tasks;
    mm_ring_queue<std::unique_ptr<mm_http_manager_task>> running_http_tasks;
    uint32_t last_http_start;

public:
    struct
    {
        bool in_game = false;
        bool infinite_money = false;
        bool in_vehicle_editor = false;
        bool dedicated_server = false;
    } state_flags;

    c_user_settings settings;
    c_persistent_data_graphics::data graphics;

    // The session to start or resume.
    mm_string save_name;
    uint32_t seed = 0;
    bool is_bare_ocean = false; // a world without islands, loot or oil, for tests and benchmarks
    float physics_rate = 0;     // steps per second: 60, 120, 180, or 0 for automatic
    bool wildlife_enabled = true;
    uint32_t fish_spawn_rate = 2;
    mm_ring_queue<c_server_playlist_entry> playlists; // the addons it loads
    mm_ring_queue<c_addon_properties> addon_properties;
    bool has_starting_bonus = false;
    bool no_save_on_return = false; // skips the save when returning from an editor

    bool join_requested = false;               // from a friend's list, see mm_network_api::connect_target_steam_id
    std::atomic<bool> is_disconnected = false; // set by the logic
    bool is_exit_requested = false;            // the player wants to leave the session
    uint32_t vehicle_backup_slot = 0;          // the next one to write, 0 to 9
    uint32_t microcontroller_backup_slot = 0;
    c_map_marks map_marks;                      // of the world that was entered last
    std::vector<c_map_marks> earlier_map_marks; // of the worlds before it, the latest first

    bool is_benchmark = false;
    mm_string benchmark_name;
    std::shared_ptr<FILE> benchmark_report;

    const std::shared_ptr<mm_network_api> network;
    c_interface_font interface_font;
    c_interface_font code_font;
    c_hardware_description hardware;

private:
    void on_join_requested(const mm_p2p_event& event);

    uint64_t& connect_target;
    mm_p2p_callback join_callback; // declared last, because it uses the other members
};
