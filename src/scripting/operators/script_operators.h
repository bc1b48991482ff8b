// The operations that addon scripts perform on the world. The functions in scripting/api read the Lua arguments and
// call these, on the server's logic thread.
//
// Indices count from 0. An operation that takes a lua_State pushes its result there, inside a protected call. Callers
// pass finite numbers and, where something is placed, a rigid transform. Many operations call the scripts in turn.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"
#include "scene/streaming/lost_vehicles.h"

#include <array>
#include <functional>
#include <optional>

class c_lua_script;
class c_pseudo_data_tile;
class c_pseudo_object;
class c_scene;
class c_scene_vehicle_component_base;
class c_scene_vehicle_component_dynamic_base;
class c_scene_vehicle_component_seat;
class mm_file_system;
class mm_network_api;
enum class mm_file_root : uint8_t;
struct c_item_data;
struct c_script_component_action;
struct c_tile_inventory;
struct c_vehicle_record;
struct lua_State;
struct mm_network_peer;

// The kinds of vehicle components that scripts can address.
enum class e_script_component
{
    sign,
    button, // includes keypads
    seat,
    dial,
    tank,
    battery,
    hopper,
    weapon,
    rope_hook
};

// Names one component of a vehicle, by its custom name or else by its voxel.
struct c_script_component_key
{
    uint32_t vehicle_id = 0;
    std::optional<mm_string> name;
    mm_vec3i voxel;
};

class c_script_operators
{
public:
    explicit c_script_operators(c_scene& scene) : scene(scene) {}

    // ---- Objects and characters (object_operators.cpp). The spawn functions return null if they refuse ----

    c_pseudo_object* find_object(uint32_t id) const;
    c_pseudo_object* spawn_object(const mm_mat4d& transform, uint32_t type);
    c_pseudo_object* spawn_character(const mm_mat4d& transform, uint32_t outfit);
    c_pseudo_object* spawn_animal(const mm_mat4d& transform, uint32_t kind, float scale);
    c_pseudo_object* spawn_creature(const mm_mat4d& transform, uint32_t creature_type, float scale);
    c_pseudo_object* spawn_equipment(const mm_mat4d& transform, const c_item_data& item);
    void despawn_object(uint32_t id, bool is_instant); // spares players' characters
    void despawn_absent_players();
    void set_object_pos(mm_network_api& network, uint32_t id, const mm_vec3d& position);
    // Returns false unless the item fits the slot. The record changes in the next update.
    bool set_character_item(mm_network_api& network, uint32_t id, uint32_t slot, const c_item_data& item);
    const c_item_data* get_character_item(uint32_t id, uint32_t slot) const;
    // Of a creature, or of a character who isn't a player's. Returns false if it can't leave its seat.
    bool set_move_target(mm_network_api& network, uint32_t id, const mm_vec3d& target);
    // Kills it in the next update. For a player's character, also calls "onPlayerDie".
    void kill_character(mm_network_api& network, uint32_t id, const mm_network_peer* player);
    std::optional<uint32_t> get_character_vehicle(uint32_t id) const;
    // Requests the seat for a live character or creature. Returns false if it can't sit there.
    bool set_seated(mm_network_api& network, uint32_t id, const c_script_component_key& seat);

    // ---- Vehicles (vehicle_operators.cpp) ----

    c_vehicle_record* find_vehicle(uint32_t id) const;
    c_vehicle_record* spawn_vehicle(mm_file_system& files, const mm_string& path, const mm_mat4d& transform,
                                    mm_file_root store);
    c_vehicle_record* spawn_addon_vehicle(mm_file_system& files, uint32_t addon_index, uint32_t component_id,
                                          const mm_mat4d& transform);
    void despawn_vehicle(mm_network_api& network, uint32_t id, bool is_instant);
    void clean_vehicles(mm_network_api& network);
    // Logs those of players, since the last call. An addon may remove hundreds in one tick.
    void log_removed_vehicles(const mm_network_api& network);
    // Returns whether the vehicle has moved. With `is_safe` it goes where find_vehicle_room finds room.
    bool set_vehicle_pos(mm_network_api& network, uint32_t id, const mm_mat4d& transform, bool is_safe);
    std::optional<mm_mat4d> get_vehicle_pos(uint32_t id, const mm_vec3i* voxel) const;
    bool is_location_clear(const mm_mat4d& transform, const mm_vec3& size) const;
    void reset_vehicle_state(mm_network_api& network, mm_file_system& files, uint32_t id);
    void detach_all_from_vehicle(mm_network_api& network, uint32_t id);
    static mm_string get_vehicle_name(const c_vehicle_record& record);
    static bool get_vehicle_simulating(const c_vehicle_record& record);
    bool get_vehicle_data(lua_State* lua, uint32_t id) const; // pushes nothing for an unknown vehicle
    uint32_t get_vehicle_fire_count(uint32_t id) const;
    void set_vehicle_transponder(uint32_t id, bool is_active);
    void set_vehicle_tooltip(uint32_t id, const mm_string& text);
    // Returns false if the loaded vehicle has no part at the voxel.
    bool add_damage(uint32_t id, float amount, float radius, const mm_vec3i& voxel);

    // ---- Components of loaded vehicles (component_operators.cpp) ----

    c_scene_vehicle_component_dynamic_base* find_component(e_script_component kind,
                                                           const c_script_component_key& key) const;
    void push_vehicle_components(lua_State* lua, uint32_t vehicle_id) const;
    // Returns whether the vehicle is loaded but has no such component.
    bool lacks_component(e_script_component kind, const c_script_component_key& key) const;
    // Fills in the action's vehicle and voxel, and queues it in the script host. Returns false if the loaded vehicle
    // lacks the component.
    bool queue_component_action(const c_script_component_key& key, c_script_component_action action);
    // Sends the events that carry out the action, or that release its button.
    void apply_component_action(mm_network_api& network, const c_script_component_action& action, bool is_release,
                                const std::function<bool(c_scene_vehicle_component_base&)>& is_held);
    void set_vehicle_seat(const c_script_component_key& key, const std::array<float, 4>& axes,
                          const std::array<bool, 6>& buttons, bool trigger);
    void spawn_vehicle_rope(const c_script_component_key& a, const c_script_component_key& b, float length,
                            uint32_t rope_type);

    // ---- Addons and zones (addon_operators.cpp) ----

    uint32_t get_addon_count() const;
    // These three push nil and return false for an index that is out of range.
    bool get_addon_data(lua_State* lua, uint32_t addon_index) const;
    bool get_location_data(lua_State* lua, uint32_t addon_index, uint32_t location_index) const;
    bool get_location_component_data(lua_State* lua, uint32_t addon_index, uint32_t location_index,
                                     uint32_t component_index) const;
    std::optional<uint32_t> get_addon_index_by_name(const mm_string& name) const;
    std::optional<uint32_t> get_addon_index_by_path(const mm_string& full_path) const;
    std::optional<uint32_t> get_location_index(uint32_t addon_index, const mm_string& name) const;
    std::optional<mm_string> get_addon_path(const mm_string& folder_name, bool is_rom) const;

    void get_zones_by_tags(lua_State* lua, const mm_string& tags) const; // no tags selects every zone
    void get_zones_filtered(lua_State* lua, int filter_index) const;
    static bool is_in_transform_area(const mm_vec3d& position, const mm_mat4d& area, const mm_vec3& size);
    std::optional<bool> is_in_zone(const mm_vec3d& position, const mm_string& name) const; // empty without such a zone

    // ---- Spawning an addon's content (script_operators.cpp): at the transform or, given the identity, on a tile that
    // fits the location. Nothing is spawned without such a tile, or for an unknown index or name ----

    // Both return where the location was placed.
    std::optional<mm_mat4d> spawn_addon_location(mm_file_system& files, uint32_t addon_index, uint32_t location_index,
                                                 const mm_mat4d& transform);
    std::optional<mm_mat4d> spawn_named_addon_location(mm_file_system& files, const mm_string& full_addon_path,
                                                       const mm_string& location_name, const mm_mat4d& transform);
    // On success, pushes a table that describes the component. The parent is 0 for none.
    bool spawn_addon_component(lua_State* lua, mm_file_system& files, uint32_t addon_index, uint32_t location_index,
                               uint32_t component_index, const mm_mat4d& transform, uint32_t parent_vehicle_id);

    // ---- Fires and disasters (hazard_operators.cpp) ----

    struct fire_settings
    {
        float size, magnitude;
        bool is_lit, is_explosive;
        uint32_t parent_vehicle_id; // 0 for none
        float ignition_point, explosion_magnitude;
    };
    c_pseudo_object* spawn_fire(const mm_mat4d& transform, const fire_settings& settings);
    void set_fire_data(mm_network_api& network, uint32_t id, bool is_lit, bool is_explosive);
    std::optional<bool> get_fire_data(uint32_t id) const; // whether it is lit
    void spawn_explosion(const mm_vec3d& position, float magnitude);
    // These two return false while a wave at least as strong is running.
    bool spawn_tsunami(mm_network_api& network, const mm_mat4d& transform, float magnitude);
    bool spawn_whirlpool(mm_network_api& network, mm_mat4d transform, float magnitude);
    void spawn_meteor(mm_network_api& network, const mm_mat4d& transform, float magnitude, bool raises_tsunami);
    void spawn_meteor_shower(mm_network_api& network, const mm_mat4d& transform, float magnitude, bool raises_tsunami);
    void spawn_tornado(mm_network_api& network, const mm_mat4d& transform);
    bool spawn_volcano(mm_network_api& network, const mm_mat4d& transform);
    void get_volcanos(lua_State* lua) const;

    // ---- The world's state (world_operators.cpp) ----

    uint32_t get_map_id();
    void execute_command(const mm_string& text);
    void http_get(const c_lua_script& sender, uint32_t port, const mm_string& request);

    int32_t get_currency() const;
    int32_t get_research_points() const;
    void set_currency(int32_t amount);
    void set_research_points(int32_t points);

    const c_pseudo_data_tile* get_tile(const mm_vec3d& position) const;
    bool get_tile_purchased(const mm_vec3d& position) const;
    void get_start_tile(lua_State* lua) const;
    std::optional<mm_mat4d> get_ocean_transform(const mm_vec3d& position, float minimum, float maximum) const;
    std::optional<mm_mat4d> get_tile_transform(const mm_vec3d& position, const mm_string& name, float radius) const;
    float get_ocean_floor(const mm_vec3d& position) const;
    const c_tile_inventory& get_tile_inventory(const mm_vec3d& position) const;
    void set_tile_inventory(mm_network_api& network, const mm_vec3d& position, c_tile_inventory stock);
    mm_ring_queue<mm_vec2> pathfind(const mm_vec3d& from, const mm_vec3d& to, const mm_ring_queue<mm_string>& required,
                                    const mm_ring_queue<mm_string>& excluded) const;

    float get_oil_spill(const mm_vec3d& position) const;
    void set_oil_spill(mm_network_api& network, const mm_vec3d& position, float amount);
    void get_oil_deposits(lua_State* lua) const;

    struct date
    {
        int32_t day_value;        // days since the start of a new world
        int32_t day, month, year; // day and month count from 0
    };
    date get_date() const;
    void get_time(lua_State* lua) const;
    void get_weather(lua_State* lua, const mm_vec3d& position) const;
    void set_weather(mm_network_api& network, float fog, float rain, float wind);

    bool tutorial = false; // only scripts read it

private:
    const c_scene_vehicle_component_seat* get_seat(uint32_t id) const;
    void report_removal(mm_network_api& network, std::vector<const c_vehicle_record*> removed);

    c_scene& scene;
    c_lost_vehicle_names removed_vehicles; // see log_removed_vehicles
};
