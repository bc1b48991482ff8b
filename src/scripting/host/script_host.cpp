#include "scripting/host/script_host.h"

#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "network/network_peer.h"
#include "platform/http_task.h"
#include "platform/platform.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/host/script_instance.h"

// For the callbacks that the server itself can cause.
static int32_t peer_or_none(uint16_t peer_id)
{
    return peer_id == c_playlist_script_host::no_peer ? -1 : peer_id;
}

c_playlist_script_host::c_playlist_script_host() = default;

c_playlist_script_host::~c_playlist_script_host()
{
    // Deleting a request would wait for it.
    while (!http_in_flight.empty())
        http_platform->abandon(http_in_flight.pop_front().task);
}

template <class... value_types> void c_playlist_script_host::call_all(const char* name, const value_types&... values)
{
    if (scripts.empty())
        return;
    if (callback_depth == max_callback_depth)
        return log_once("Addon callbacks are nested more than %u deep; \"%s\" is dropped.", max_callback_depth, name);
    const mm_ring_queue<c_lua_script_argument> arguments = make_script_arguments(values...);
    ++callback_depth;
    c_playlist_script_instance* const caller = timed_script; // a script can cause callbacks
    for (const auto& instance : scripts)
    {
        count_time_for(instance.get());
        instance->script.call_callback(name, arguments);
    }
    count_time_for(caller);
    --callback_depth;
}

// Ends the measurement of one script's time and begins that of the next, so a script that causes callbacks in others
// isn't charged for them.
void c_playlist_script_host::count_time_for(c_playlist_script_instance* next)
{
    const uint64_t now = get_rough_thread_time_nanoseconds();
    if (timed_script)
        timed_script->tick_time += now - timed_since;
    timed_script = next;
    timed_since = now;
}

// ---- The scripts' life ----

c_playlist_script_instance& c_playlist_script_host::add_script()
{
    c_playlist_script_instance& instance = *scripts.push_back(std::make_unique<c_playlist_script_instance>());
    instance.script_id = next_script_id++;
    return instance;
}

void c_playlist_script_host::load_scripts(const c_playlist_script_context& context, mm_file_system& files,
                                          bool skip_savedata)
{
    int32_t index = 0;
    for (const auto& instance : scripts)
    {
        instance->script.context = context;
        instance->script.addon_count = static_cast<int32_t>(scripts.size());
        instance->script.addon_index = index++;
        instance->load_script(files);
        if (!skip_savedata)
            instance->load_savedata(files);
    }
}

void c_playlist_script_host::reload_scripts(mm_file_system& files)
{
    call_all("onDestroy");
    for (const auto& instance : scripts)
    {
        mm_string savedata; // newer than that of the last save
        const bool is_taken = instance->script.has_savedata() && instance->script.save_savedata(savedata);
        instance->load_script(files);
        if (!is_taken)
            instance->load_savedata(files);
        else if (!instance->script.load_savedata(savedata))
        {
            const mm_string file = instance->get_savedata_path();
            if (!files.write_user_text_file(file, savedata))
                log_line("The latest data of the addon \"%s\" can't be written. Those of the last save are kept.",
                         instance->path.c_str());
            instance->stop_without_savedata();
        }
    }
    call_on_create(false);
}

void c_playlist_script_host::call_on_create(bool is_world_create)
{
    if (callback_depth == max_callback_depth)
        return log_once("Addon callbacks are nested more than %u deep; \"onCreate\" is dropped.", max_callback_depth);
    ++callback_depth;
    for (const auto& instance : scripts)
    {
        const bool is_new = std::exchange(instance->is_new, false) || is_world_create;
        instance->script.call_callback("onCreate", make_script_arguments(is_new));
    }
    --callback_depth;
}

void c_playlist_script_host::call_on_destroy()
{
    for (const auto& instance : scripts)
    {
        instance->script.call_callback("onDestroy", {});
        instance->script.close_state();
    }
}

void c_playlist_script_host::tick(const mm_ring_queue<mm_network_peer*>& peers, int32_t game_ticks)
{
    due_notifications = std::exchange(pending_notifications, {}); // those that they cause wait for the next tick
    while (!due_notifications.empty())
        deliver_load_notification(due_notifications.pop_front());
    for (const auto& instance : scripts)
    {
        count_time_for(instance.get());
        instance->script.call_on_tick(peers, game_ticks);
    }
    count_time_for(nullptr);
}

void c_playlist_script_host::queue_notification(const c_script_load_notification& notification)
{
    if (!scripts.empty())
        pending_notifications.push_back(notification);
}

void c_playlist_script_host::queue_vehicle_spawn_notification(uint32_t vehicle_id, uint16_t peer_id,
                                                              const mm_vec3d& position)
{
    queue_notification({c_script_load_notification::e_kind::vehicle_spawned, vehicle_id, peer_id, position});
}

void c_playlist_script_host::queue_vehicle_teleport_notification(uint32_t vehicle_id, uint16_t peer_id,
                                                                 const mm_vec3d& position)
{
    queue_notification({c_script_load_notification::e_kind::vehicle_teleported, vehicle_id, peer_id, position});
}

void c_playlist_script_host::deliver_vehicle_notifications(uint32_t vehicle_id)
{
    std::vector<c_script_load_notification> due; // collected first, since the scripts may queue more
    for (mm_ring_queue<c_script_load_notification>* const queue : {&due_notifications, &pending_notifications})
        for (const c_script_load_notification& notification : std::exchange(*queue, {}))
        {
            if (notification.id == vehicle_id &&
                notification.kind <= c_script_load_notification::e_kind::vehicle_despawned)
                due.push_back(notification);
            else
                queue->push_back(notification);
        }
    for (const c_script_load_notification& notification : due)
        deliver_load_notification(notification);
}

void c_playlist_script_host::deliver_load_notification(const c_script_load_notification& notification)
{
    switch (notification.kind)
    {
        using enum c_script_load_notification::e_kind;
    case vehicle_spawned:
        return call_on_vehicle_spawn(notification.id, notification.peer_id, notification.position, 0);
    case vehicle_loaded:
        return call_all("onVehicleLoad", notification.id);
    case vehicle_unloaded:
        return call_all("onVehicleUnload", notification.id);
    case vehicle_teleported:
        return call_on_vehicle_teleport(notification.id, notification.peer_id, notification.position);
    case vehicle_despawned:
        return call_on_vehicle_despawn(notification.id, notification.peer_id);
    case object_loaded:
        return call_all("onObjectLoad", notification.id);
    case object_unloaded:
        return call_all("onObjectUnload", notification.id);
    }
}

void c_playlist_script_host::serialize(mm_archive& archive)
{
    if (!archive.is_writing())
        scripts.clear();
    archive.serialize_items("scripts", "s", scripts.size(),
                            [&](uint32_t i)
                            {
                                if (archive.is_writing())
                                    scripts[i]->serialize(archive);
                                else if (i < max_addon_count)
                                    add_script().serialize(archive);
                            });
}

// ---- Players ----

bool c_playlist_script_host::call_on_custom_command(const mm_string& message, uint16_t peer_id, bool is_admin,
                                                    bool is_auth)
{
    const auto count_server_calls = [&]
    {
        uint64_t count = 0;
        for (const auto& instance : scripts)
            count += instance->script.server_calls;
        return count;
    };
    const uint64_t earlier_calls = count_server_calls();
    mm_ring_queue<mm_string> words;
    message.split(" ", words);
    call_all("onCustomCommand", message, peer_or_none(peer_id), is_admin, is_auth, words);
    const auto has_failed = [](const auto& instance) // the players read the error instead
    { return instance->script.state == e_playlist_script_state::callback_failed; };
    // A script that knows the command may have set a variable only, and act in a later tick.
    return count_server_calls() != earlier_calls || std::ranges::any_of(scripts, has_failed) ||
           knows_command(words.empty() ? "" : words[0].c_str());
}

bool c_playlist_script_host::knows_command(const std::string& word) const
{
    const auto is_in_source = [&](const auto& instance)
    {
        if (!instance->script.gets_ticks())
            return false;
        const std::string_view source = instance->source.view();
        if (source.find("onCustomCommand") == source.npos) // it may be misspelled
            return false;
        const auto has = [&](char quote) { return source.find(quote + word + quote) != std::string_view::npos; };
        return has('"') || has('\'');
    };
    return std::ranges::any_of(scripts, is_in_source);
}

void c_playlist_script_host::call_on_chat_message(uint16_t peer_id, const mm_string& sender_name,
                                                  const mm_string& message)
{
    call_all("onChatMessage", peer_id, sender_name, message);
}

void c_playlist_script_host::call_with_player(const char* name, const mm_network_peer& peer)
{
    call_all(name, peer.steam_id, peer.name, peer.peer_id, peer.is_admin, peer.is_authorized);
}

void c_playlist_script_host::call_on_player_join(const mm_network_peer& peer)
{
    call_with_player("onPlayerJoin", peer);
}

void c_playlist_script_host::call_on_player_leave(const mm_network_peer& peer)
{
    call_with_player("onPlayerLeave", peer);
}

void c_playlist_script_host::call_on_player_die(const mm_network_peer& peer)
{
    call_with_player("onPlayerDie", peer);
}

void c_playlist_script_host::call_on_player_respawn(uint16_t peer_id)
{
    call_all("onPlayerRespawn", peer_id);
}

void c_playlist_script_host::call_on_toggle_map(uint16_t peer_id, bool is_open)
{
    call_all("onToggleMap", peer_id, is_open);
}

// ---- Seats, and what characters carry ----

void c_playlist_script_host::call_on_player_sit(uint16_t peer_id, uint32_t vehicle_id, const mm_string& seat_name)
{
    call_all("onPlayerSit", peer_id, static_cast<int32_t>(vehicle_id), seat_name);
}

void c_playlist_script_host::call_on_player_unsit(uint16_t peer_id, uint32_t vehicle_id, const mm_string& seat_name)
{
    call_all("onPlayerUnsit", peer_id, static_cast<int32_t>(vehicle_id), seat_name);
}

void c_playlist_script_host::call_on_character_sit(uint32_t character_id, uint32_t vehicle_id,
                                                   const mm_string& seat_name)
{
    call_all("onCharacterSit", character_id, static_cast<int32_t>(vehicle_id), seat_name);
}

void c_playlist_script_host::call_on_character_unsit(uint32_t character_id, uint32_t vehicle_id,
                                                     const mm_string& seat_name)
{
    call_all("onCharacterUnsit", character_id, static_cast<int32_t>(vehicle_id), seat_name);
}

void c_playlist_script_host::call_on_creature_sit(uint32_t creature_id, uint32_t vehicle_id, const mm_string& seat_name)
{
    call_all("onCreatureSit", creature_id, vehicle_id, seat_name);
}

void c_playlist_script_host::call_on_creature_unsit(uint32_t creature_id, uint32_t vehicle_id,
                                                    const mm_string& seat_name)
{
    call_all("onCreatureUnsit", creature_id, vehicle_id, seat_name);
}

void c_playlist_script_host::call_on_character_pickup(uint32_t carrier_id, uint32_t character_id)
{
    call_all("onCharacterPickup", carrier_id, character_id);
}

void c_playlist_script_host::call_on_creature_pickup(uint32_t carrier_id, uint32_t creature_id, int32_t creature_type)
{
    call_all("onCreaturePickup", carrier_id, creature_id, creature_type);
}

void c_playlist_script_host::call_on_equipment_pickup(uint32_t character_id, uint32_t object_id, int32_t equipment_type)
{
    call_all("onEquipmentPickup", character_id, object_id, equipment_type);
}

void c_playlist_script_host::call_on_equipment_drop(uint32_t character_id, uint32_t object_id, int32_t equipment_type)
{
    call_all("onEquipmentDrop", character_id, object_id, equipment_type);
}

// ---- Vehicles and addons' components ----

void c_playlist_script_host::call_on_vehicle_spawn(uint32_t vehicle_id, uint16_t peer_id, const mm_vec3d& position,
                                                   int32_t cost)
{
    call_all("onVehicleSpawn", vehicle_id, peer_or_none(peer_id), position, static_cast<double>(cost));
}

void c_playlist_script_host::call_on_vehicle_teleport(uint32_t vehicle_id, uint16_t peer_id, const mm_vec3d& position)
{
    call_all("onVehicleTeleport", vehicle_id, peer_or_none(peer_id), position);
}

void c_playlist_script_host::call_on_vehicle_despawn(uint32_t vehicle_id, uint16_t peer_id)
{
    // Signed, because a script can despawn the id -1 of a failed spawn and then compares with that.
    call_all("onVehicleDespawn", static_cast<int32_t>(vehicle_id), peer_or_none(peer_id));
}

void c_playlist_script_host::call_on_vehicle_damaged(uint32_t vehicle_id, int32_t amount, const mm_vec3i& voxel,
                                                     int32_t body_index)
{
    if (amount != 0)
        call_all("onVehicleDamaged", vehicle_id, static_cast<double>(amount),
                 mm_vec3d{double(voxel.x), double(voxel.y), double(voxel.z)}, body_index);
}

void c_playlist_script_host::call_on_button_press(uint32_t vehicle_id, uint16_t peer_id, const mm_string& button_name,
                                                  bool is_pressed)
{
    call_all("onButtonPress", vehicle_id, peer_or_none(peer_id), button_name, is_pressed);
}

void c_playlist_script_host::call_on_spawn_addon_component(uint32_t id, const mm_string& name, const char* type_name,
                                                           uint32_t addon_index)
{
    call_all("onSpawnAddonComponent", id, name, type_name, addon_index);
}

// ---- Hazards ----

void c_playlist_script_host::call_on_tsunami(const mm_mat4d& transform, float magnitude)
{
    call_all("onTsunami", transform, magnitude);
}

void c_playlist_script_host::call_on_whirlpool(const mm_mat4d& transform, float magnitude)
{
    call_all("onWhirlpool", transform, magnitude);
}

void c_playlist_script_host::call_on_meteor(const mm_mat4d& transform, float magnitude)
{
    call_all("onMeteor", transform, magnitude);
}

void c_playlist_script_host::call_on_tornado(const mm_mat4d& transform)
{
    call_all("onTornado", transform);
}

void c_playlist_script_host::call_on_volcano(const mm_mat4d& transform)
{
    call_all("onVolcano", transform);
}

void c_playlist_script_host::call_on_fire_extinguished(const mm_vec3d& position)
{
    call_all("onFireExtinguished", position);
}

void c_playlist_script_host::call_on_forest_fire_spawned(uint32_t objective_id, const mm_vec3d& position)
{
    call_all("onForestFireSpawned", objective_id, position);
}

void c_playlist_script_host::call_on_forest_fire_extinguished(uint32_t objective_id, const mm_vec3d& position)
{
    call_all("onForestFireExtinguished", objective_id, position);
}

void c_playlist_script_host::call_on_oil_spill(const mm_vec2i& tile, float change, float amount, int32_t source_id)
{
    call_all("onOilSpill", static_cast<double>(tile.x), static_cast<double>(tile.y), change, amount, source_id);
}

void c_playlist_script_host::call_http_reply(uint32_t port, const mm_string& request, const mm_string& reply)
{
    call_all("httpReply", port, request, reply);
}
