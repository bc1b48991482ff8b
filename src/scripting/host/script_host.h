// Runs the scripts of the world's addons and tells them what happens. Only a server has any.
//
// Each call_on_... calls the Lua function of that name ("onPlayerJoin") in every script, in the order of the list, on
// the logic thread. A script may change the world before the call returns: keep ids across it, no references into
// lists.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"

#include <functional>
#include <memory>
#include <string>

class c_lua_script;
class c_scene_vehicle_component_base;
class c_script_operators;
class mm_archive;
class mm_file_system;
class mm_http_manager_task;
class mm_network_api;
class mm_platform;
struct c_playlist_script_context;
struct c_playlist_script_instance;
struct mm_network_peer;

// What the scripts hear at the start of their next tick.
struct c_script_load_notification
{
    enum class e_kind : uint32_t
    {
        vehicle_spawned,
        vehicle_loaded,
        vehicle_unloaded,
        vehicle_teleported,
        vehicle_despawned,
        object_loaded,
        object_unloaded
    };

    e_kind kind;
    uint32_t id;          // of the vehicle or the object
    uint16_t peer_id = 0; // who spawned, teleported or despawned it
    mm_vec3d position;    // where it was spawned or teleported to
};

// A change to a vehicle component that a script has asked for. It is applied at the end of the scripts' tick.
struct c_script_component_action
{
    enum e_kind : uint32_t
    {
        button_press,
        keypad,
        tank,
        battery,
        hopper,
        weapon
    };

    mm_vec3i voxel;
    uint32_t vehicle_id = 0;
    uint32_t age = 0;    // ticks
    float value_a = 0;   // a keypad's first value, or the amount
    float value_b = 0;   // a keypad's second value
    int32_t value_c = 0; // the type of fluid or resource
    e_kind kind = button_press;
};

class c_playlist_script_host
{
public:
    static constexpr uint16_t no_peer = 0xFFFF; // the server itself, or a script

    static constexpr uint32_t max_callback_depth = 16;          // callbacks that are nested deeper are dropped
    static constexpr uint32_t max_http_requests_in_flight = 10; // of one script, each to another port
    static constexpr uint32_t max_pending_http_requests = 1000; // of one script; further ones fail at the tick's end

    c_playlist_script_host();
    ~c_playlist_script_host();

    // ---- The scripts' life ----

    c_playlist_script_instance& add_script(); // with the next id
    // Reads and runs all of them; unless the world is new, each then gets its data from the working folder.
    void load_scripts(const c_playlist_script_context& context, mm_file_system& files, bool skip_savedata);
    // "onDestroy", the same again with the data that they hold then, and "onCreate".
    void reload_scripts(mm_file_system& files);
    void call_on_create(bool is_world_create);
    void call_on_destroy(); // and closes their states

    // Delivers the notifications that are waiting now, then calls "onTick".
    void tick(const mm_ring_queue<mm_network_peer*>& peers, int32_t game_ticks);
    // Delivers the queued notifications about one vehicle now, so that none follows its despawn.
    void deliver_vehicle_notifications(uint32_t vehicle_id);
    void queue_notification(const c_script_load_notification& notification);
    void queue_vehicle_spawn_notification(uint32_t vehicle_id, uint16_t peer_id, const mm_vec3d& position);
    void queue_vehicle_teleport_notification(uint32_t vehicle_id, uint16_t peer_id, const mm_vec3d& position);

    // Queues a GET to localhost. A script's requests to one port run one after the other.
    void queue_http_request(const c_lua_script& sender, uint32_t port, const mm_string& request);
    // Call these two after each tick. The first starts at most one request of each script; the platform must outlive
    // the host.
    void process_http_requests(mm_platform& platform);
    // `is_held` returns whether a player holds the button, so that the end of a script's press doesn't release it.
    void process_component_actions(c_script_operators& operators, mm_network_api& network,
                                   const std::function<bool(c_scene_vehicle_component_base&)>& is_held);

    void serialize(mm_archive& archive); // which scripts there are

    // ---- Players ----

    // Returns whether a script has called a function of the table "server" for it or has failed.
    bool call_on_custom_command(const mm_string& message, uint16_t peer_id, bool is_admin, bool is_auth);
    // Returns whether a script that still gets ticks has the command, such as "?go", in quotes.
    bool knows_command(const std::string& word) const;
    void call_on_chat_message(uint16_t peer_id, const mm_string& sender_name, const mm_string& message);
    void call_on_player_join(const mm_network_peer& peer);
    void call_on_player_leave(const mm_network_peer& peer);
    void call_on_player_die(const mm_network_peer& peer);
    void call_on_player_respawn(uint16_t peer_id);
    void call_on_toggle_map(uint16_t peer_id, bool is_open);

    // ---- Seats, and what characters carry ----

    void call_on_player_sit(uint16_t peer_id, uint32_t vehicle_id, const mm_string& seat_name);
    void call_on_player_unsit(uint16_t peer_id, uint32_t vehicle_id, const mm_string& seat_name);
    void call_on_character_sit(uint32_t character_id, uint32_t vehicle_id, const mm_string& seat_name);
    void call_on_character_unsit(uint32_t character_id, uint32_t vehicle_id, const mm_string& seat_name);
    void call_on_creature_sit(uint32_t creature_id, uint32_t vehicle_id, const mm_string& seat_name);
    void call_on_creature_unsit(uint32_t creature_id, uint32_t vehicle_id, const mm_string& seat_name);
    void call_on_character_pickup(uint32_t carrier_id, uint32_t character_id);
    void call_on_creature_pickup(uint32_t carrier_id, uint32_t creature_id, int32_t creature_type);
    void call_on_equipment_pickup(uint32_t character_id, uint32_t object_id, int32_t equipment_type);
    void call_on_equipment_drop(uint32_t character_id, uint32_t object_id, int32_t equipment_type);

    // ---- Vehicles and addons' components ----

    void call_on_vehicle_spawn(uint32_t vehicle_id, uint16_t peer_id, const mm_vec3d& position, int32_t cost);
    void call_on_vehicle_teleport(uint32_t vehicle_id, uint16_t peer_id, const mm_vec3d& position);
    void call_on_vehicle_despawn(uint32_t vehicle_id, uint16_t peer_id);
    void call_on_vehicle_damaged(uint32_t vehicle_id, int32_t amount, const mm_vec3i& voxel, int32_t body_index);
    void call_on_button_press(uint32_t vehicle_id, uint16_t peer_id, const mm_string& button_name, bool is_pressed);
    void call_on_spawn_addon_component(uint32_t id, const mm_string& name, const char* type_name, uint32_t addon_index);

    // ---- Hazards ----

    void call_on_tsunami(const mm_mat4d& transform, float magnitude);
    void call_on_whirlpool(const mm_mat4d& transform, float magnitude);
    void call_on_meteor(const mm_mat4d& transform, float magnitude);
    void call_on_tornado(const mm_mat4d& transform);
    void call_on_volcano(const mm_mat4d& transform);
    void call_on_fire_extinguished(const mm_vec3d& position);
    void call_on_forest_fire_spawned(uint32_t objective_id, const mm_vec3d& position);
    void call_on_forest_fire_extinguished(uint32_t objective_id, const mm_vec3d& position);
    void call_on_oil_spill(const mm_vec2i& tile, float change, float amount, int32_t source_id); // -1: no source

    void call_http_reply(uint32_t port, const mm_string& request, const mm_string& reply); // "httpReply"

    mm_ring_queue<std::unique_ptr<c_playlist_script_instance>> scripts;
    mm_ring_queue<c_script_load_notification> pending_notifications;
    mm_ring_queue<c_script_component_action> component_actions;
    uint32_t next_script_id = 0;

private:
    struct http_request
    {
        const c_lua_script* sender; // only compared; the script may be gone
        std::unique_ptr<mm_http_manager_task> task;
    };
    struct refused_request
    {
        uint32_t port;
        mm_string request;
    };

    template <class... value_types> void call_all(const char* name, const value_types&... values);
    void call_with_player(const char* name, const mm_network_peer& peer);
    void deliver_load_notification(const c_script_load_notification& notification);
    void start_http_requests();
    void count_time_for(c_playlist_script_instance* next);

    mm_ring_queue<c_script_load_notification> due_notifications; // the rest of those that the tick is delivering
    mm_ring_queue<http_request> http_pending, http_in_flight;
    mm_ring_queue<refused_request> http_refused;
    mm_platform* http_platform = nullptr; // runs the requests in flight
    uint32_t callback_depth = 0;
    c_playlist_script_instance* timed_script = nullptr; // whose time counts now; null outside the callbacks
    uint64_t timed_since = 0;                           // nanoseconds of the thread's CPU time
};
