// The records of all vehicles in the world, loaded or not.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/world/active_transponder.h"

class c_vehicle_local_container;
class mm_archive;
class mm_camera;
class mm_immediate_drawing;
class mm_network_api;
struct c_vehicle_local_container_entry;

// An item that a player had put into a locker.
struct c_stored_item
{
    void serialize(mm_archive& archive);

    c_item_data item;
    mm_string locker; // name of its definition
};

// What players had put into a vehicle that starts as new.
struct c_vehicle_cargo
{
    void serialize(mm_archive& archive);
    bool is_empty() const { return ore.empty() && items.empty(); }

    uint64_t account = 0;     // see c_vehicle_record_list::waiting_cargo
    std::vector<int32_t> ore; // by the vehicle's coal stores, and for each by c_vehicle_coal_island::e_material
    std::vector<c_stored_item> items;
};

// What somebody did to a player's vehicle or character while the player wasn't in the session.
struct c_owner_note
{
    void serialize(mm_archive& archive);

    uint64_t account = 0;
    mm_string text;
    uint32_t vehicle_id = 0; // the last vehicle that it is about; 0 if it isn't about a vehicle
    bool is_removal = false; // the vehicle is gone
    uint32_t count = 1;      // how often it happened
};

struct c_vehicle_record
{
    void serialize(mm_archive& archive);

    mm_aabb get_world_bounds() const { return aabb_transform(transform, bounds); }
    const mm_vec3d& get_position() const { return transform.columns[3].xyz; }
    // Returns whether its bodies have moved far apart, such as a ship and its tender. Players near any of them keep all
    // of them loaded.
    bool is_spread_out() const;
    // Returns whether it and its surroundings stay loaded without players nearby. One that is deleted when it unloads
    // no longer does.
    bool stays_loaded() const { return is_no_sleep && !is_discard; }
    // Returns the places where it needs ground, also without players nearby. Most vehicles have none.
    std::vector<mm_vec3d> get_remote_places() const;
    // Returns the name that players know it by, at most 64 bytes; empty if it has none.
    mm_string get_display_name() const;
    mm_string get_quoted_name() const; // for messages and log lines, such as `"Workboat"`; empty if it has none
    std::string get_log_name() const;  // such as `vehicle 14 "Workboat"`
    // Returns its number, its owner or addon, and last its name, because players choose it, such as
    // `vehicle 14 of account 77 (Bob) ("Workboat")`. A part of an island has its sign and its place instead.
    std::string describe_for_log(const mm_network_api& network) const;
    void request_removal() { remove_requested = true; }
    // Returns whether it has a workbench to return to. Those of islands and scripts have none.
    bool has_workbench() const { return player_created && !edit_grid_id.empty(); }

    bool remove_requested = false; // the next world synchronization deletes it and its files
    bool is_unreadable = false;    // its file failed to load and isn't tried again
    bool is_discard = false;       // it is deleted when it unloads
    uint32_t id = 0;
    mm_mat4d transform;
    mm_mat4d initial_transform;
    mm_vec2i tile_offset; // the tile that it stands on
    mm_string edit_grid_id;
    mm_vec3d edit_grid_position;
    mm_string custom_tooltip;
    bool on_map = true;
    bool player_created = true;
    bool is_static = false;
    bool is_render_vehicle = true;
    bool is_first_spawn = true;
    bool is_restored = false;       // from a save, or moved by setVehiclePosSafe: its next load raises it if buried
    bool is_reset = false;          // by a script: its next first spawn ignores the damage and fire in its file
    bool is_awaiting_reset = false; // start_as_new continues once it's loaded
    bool starts_at_rest = false;    // a script moved it: its next load drops the speed in its file
    bool is_no_sleep = false;       // by its parts or its addon, see stays_loaded
    bool is_editable = true;
    bool is_invulnerable = false;
    bool is_mission = false;
    bool is_switched_off = false;                     // it cost too much, see scene/vehicle_overload.h
    c_vehicle_local_container_entry* entry = nullptr; // while it's loaded
    mm_aabb bounds;                                   // in its own frame
    float sync_distance = 0;                          // squared distance to the player that it was loaded for
    uint32_t file_size = 0;                           // bytes of its text, when it was last loaded
    mm_string source_path = "Error";                  // the file that it was created from
    mm_string addon_display_name;                     // of the addon's component that it was created from
    uint64_t spawner_account = 0;                     // of the player who bought it
    bool is_free = false;                             // the rules gave it to the player, so it isn't refunded
    uint32_t spawned_body_count = 0;                  // its bodies, if a player bought it
    uint32_t spawned_file_size = 0;                   // bytes of its text, if a player bought it
    c_vehicle_cargo cargo;                            // is aboard after its next first spawn
    mm_string addon_tags;
    mm_string parent_mission_path; // the full path of the addon that spawned it
    uint32_t parent_mission_component_id = UINT32_MAX;
    mm_ring_queue<c_active_transponder> active_transponders;
};

// What the vehicles of one account have lately taken from the stocks of workbenches, in their units, less what was
// refunded.
struct c_fuel_use
{
    float diesel = 0, jet_fuel = 0, coal = 0;
    uint32_t network_tick = 0; // when it was last updated
};

class c_vehicle_record_list
{
public:
    // For the loaded vehicles that one account has bought, unless it is an administrator's. Loading and ticking grow
    // with the number of pairs of bodies.
    static constexpr uint32_t max_bodies_per_account = 1024;
    // For the files of all vehicles that one account has bought, loaded or not. Each counts at least the minimum, so
    // that there are at most 256 of them: all players' maps show each.
    static constexpr uint64_t max_file_size_per_account = 256 << 20, min_counted_file_size = 1 << 20;

    uint32_t reserve_id() { return ++vehicle_counter; }
    c_vehicle_record& add_record(const mm_mat4d& transform) { return add_record(transform, reserve_id()); }
    c_vehicle_record& add_record(const mm_mat4d& transform, uint32_t reserved_id);
    c_vehicle_record* find_record(uint32_t id) const; // null when there is none

    // Keeps the last few different ones of each account.
    void add_owner_note(uint64_t account, const mm_string& text, uint32_t vehicle_id = 0);
    // Keeps the first few different ones of each account, and counts the others. They replace other notes about the
    // same vehicles.
    void add_removal_note(uint64_t account, const mm_string& text, const std::vector<const c_vehicle_record*>& removed);
    // Returns the notes that the player hasn't read yet, the oldest first.
    std::vector<mm_string> take_owner_notes(uint64_t account);

    void refresh_from_container(const c_vehicle_local_container& container);

    void serialize(mm_archive& archive);
    // Outlines the vehicles within 1 km: red if unloaded, yellow while loading, green when ready.
    void draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t debug_flags) const;

    uint32_t vehicle_counter = 0;                             // the last id handed out
    mm_ring_queue<std::unique_ptr<c_vehicle_record>> records; // in creation order
    // Of the vehicles that were taken into a workbench, for those that their owners spawn next. One per account.
    std::vector<c_vehicle_cargo> waiting_cargo;
    std::vector<c_owner_note> owner_notes;
    std::map<uint64_t, c_fuel_use> fuel_use; // by account
};
