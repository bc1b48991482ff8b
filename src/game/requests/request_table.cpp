#include "game/requests/request_table.h"

#include "foundation/assert.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "foundation/threads/world_access.h"
#include "game/characters/equipment.h"
#include "game/game_logic.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "game/requests/workbench.h"
#include "network/account_budget.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/player_text.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "platform/platform.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "scene/objects/marker_objects.h"
#include "scene/scene.h"
#include "scene/streaming/first_spawn_fill.h"
#include "serialisation/game_settings.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/component_base.h"
#include "wildlife/sea_animals/animal.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// ---- What a request acts on ----

template <class request>
requires requires(request received)
{
    c_component_address(received.component);
}
std::optional<mm_vec3d> find_target(const c_scene& scene, const request& received)
{
    if constexpr (requires { received.press; })
        if (!received.press || received.release)
            return {}; // a button is released even if the player has moved away
    const c_scene_vehicle_component_base* const component = scene.local_vehicles->find_component(received.component);
    return component ? std::optional(component->get_world_position()) : std::nullopt;
}

std::optional<mm_vec3d> find_target(const c_scene& scene, const c_client_to_server_request_attach_to_handle& received)
{
    const c_scene_vehicle_component_base* const handle =
        received.attach ? scene.local_vehicles->find_component(received.component) : nullptr;
    return handle ? std::optional(handle->get_world_position()) : std::nullopt;
}

std::optional<mm_vec3d> find_target(const c_scene& scene, const c_client_to_server_request_attach_to_ladder& received)
{
    if (received.ladder_id == -1)
    {
        const c_scene_vehicle_component_base* const piece = scene.local_vehicles->find_component(received.component);
        return piece ? std::optional(piece->get_world_position()) : std::nullopt;
    }
    const c_pseudo_object* const climber = scene.dynamics->find_object(received.character_id);
    const c_scene_tile_definition* const tile =
        climber ? scene.tiles->find_simulating_definition(climber->get_position()) : nullptr;
    c_scene_object* const object = tile ? tile->find_object(static_cast<uint32_t>(received.ladder_id)) : nullptr;
    const c_scene_object_ladder* const ladder = object ? object->as_ladder() : nullptr;
    if (!ladder)
        return {};
    const mm_vec3d& up = ladder->transform.columns[1].xyz;
    const double height = vec3d_dot(climber->get_position() - ladder->get_position(), up);
    return ladder->get_position() + up * clamped<double>(height, 0, ladder->height);
}

std::optional<mm_vec3d> find_object_position(const c_scene& scene, uint32_t id)
{
    const c_pseudo_object* const object = scene.dynamics->find_object(id);
    return object ? std::optional(object->get_position()) : std::nullopt;
}

std::optional<mm_vec3d> find_target(const c_scene& scene,
                                    const c_client_to_server_request_pickup_movable_object& received)
{
    const c_pseudo_object* const object = received.pick_up ? scene.dynamics->find_object(received.object_id) : nullptr;
    if (!object)
        return {};
    // A drill rod can be much longer than the reach.
    const double half_length = object->drill_segments * movable_type_size(e_movable_type::drill_rod).z / 2;
    const double along = object->type == e_dynamic_object_type::drill_rod
                             ? clamped<double>(received.grab_offset.z, -half_length, half_length)
                             : 0;
    return object->get_position() + object->transform.columns[2].xyz * along;
}

std::optional<mm_vec3d> find_target(const c_scene& scene, const c_client_to_server_request_collect_loot& received)
{
    return find_object_position(scene, received.loot_id);
}

std::optional<mm_vec3d> find_target(const c_scene& scene,
                                    const c_client_to_server_request_collect_dynamic_item& received)
{
    return find_object_position(scene, received.object_id);
}

std::optional<mm_vec3d> find_target(const c_scene& scene,
                                    const c_client_to_server_request_attach_character_to_character& received)
{
    return find_object_position(scene, received.carried_id);
}

std::optional<mm_vec3d> find_target(const c_scene& scene,
                                    const c_client_to_server_request_character_follow_character& received)
{
    return find_object_position(scene, received.follower_id);
}

std::optional<mm_vec3d> find_target(const c_scene& scene, const c_client_to_server_request_recover_character& received)
{
    return find_object_position(scene, received.character_id);
}

std::optional<mm_vec3d> find_target(const c_scene& scene, const c_client_to_server_request_pet_creature& received)
{
    return find_object_position(scene, received.creature_id);
}

// ---- What an entry of the Custom Menu sets, as the menu shows it ----

template <class... value> std::string print(const char* format, value... values)
{
    char text[100];
    std::snprintf(text, sizeof(text), format, values...);
    return text;
}

template <class request>
requires requires(request received)
{
    received.stepping;
}
std::string describe_setting(const request& received)
{
    return received.stepping ? "off" : "on"; // the override
}

std::string describe_setting(const c_client_to_server_request_set_weather_parameters& received)
{
    return print("fog %.0f%%, wind %.0f%%, rain %.0f%%", received.fog * 100, received.wind * 100, received.rain * 100);
}

std::string describe_setting(const c_client_to_server_request_debug_spawn_animal& received)
{
    const auto kind = static_cast<e_animal_descriptor_type>(received.animal_kind);
    return kind == e_animal_descriptor_type::kraken                  ? "Kraken"
           : kind == e_animal_descriptor_type::whale                 ? "whale"
           : received.scale > c_scene_object_animal::megalodon_scale ? "Megalodon"
                                                                     : "shark";
}

std::string describe_setting(const c_client_to_server_request_set_time_of_day& received)
{
    return print("%02d:%02d", received.hours, received.minutes);
}

std::string describe_setting(const c_client_to_server_request_set_time_of_day_percent& received)
{
    const auto minutes = static_cast<int32_t>(std::clamp(received.fraction, 0.0f, 1.0f) * 24 * 60);
    return print("%02d:%02d", minutes / 60, minutes % 60);
}

std::string describe_setting(const c_client_to_server_request_set_wind_direction& received)
{
    return print("%.2f", (received.direction + pi) / (2 * pi));
}

// ---- Row types ----

// Of requests that search for a free place to stand, which can take milliseconds.
constexpr uint32_t cost_of_moving = 256;

// Getting up searches for a place beside the seat, which takes up to half a millisecond on the server and on each
// client. It is paid for in advance, because there are several ways to get up.
constexpr uint32_t cost_of_sitting_down = 32;

// A changed appearance rebuilds the character's body on the server and on each client.
constexpr uint32_t cost_of_dressing = 32;

// Of requests that write to the server's log whenever they come.
constexpr uint32_t cost_of_log_line = 512;

template <class request> constexpr c_request_row make_row(e_request_right right, c_request_row::function handler)
{
    c_request_row row = {network_record_id<request>, right, handler};
    if constexpr (requires(const c_scene& scene, const request& received) { find_target(scene, received); })
        row.find_target = [](const c_scene& scene, const c_client_to_server_request& received)
        { return find_target(scene, static_cast<const request&>(received)); };
    if constexpr (requires(const request& received) { describe_setting(received); })
        row.describe_setting = [](const c_client_to_server_request& received)
        { return describe_setting(static_cast<const request&>(received)); };
    if constexpr (requires { request::character_id; })
        row.get_character_id = [](const c_client_to_server_request& received)
        { return static_cast<uint32_t>(static_cast<const request&>(received).character_id); };
    return row;
}

template <class request> constexpr c_request_row handle(e_request_right right, uint32_t cost = 1)
{
    c_request_row row = make_row<request>(
        right, [](const c_session& session, mm_network_peer& sender, c_client_to_server_request& received)
        { handle_request(session, sender, static_cast<request&>(received)); });
    row.cost = cost;
    return row;
}

// Sends the request's fields to all players, or to those who can see or hear the sender, as an event. The sender's id
// precedes them if the event has one more field.
template <class request, class event, bool only_to_near>
void relay_fields(const c_session& session, mm_network_peer& sender, c_client_to_server_request& received)
{
    const auto send = [&](const auto&... field)
    {
        if constexpr (only_to_near)
            session.network.send_to_near<event>(sender.sync_position, field...);
        else
            session.network.send_to_all<event>(field...);
    };
    std::apply(
        [&](const auto&... field)
        {
            if constexpr (std::tuple_size_v<decltype(event().fields())> == sizeof...(field))
                send(field...);
            else
                send(sender.peer_id, field...);
        },
        static_cast<request&>(received).fields());
}

template <class request, class event> constexpr c_request_row relay(e_request_right right)
{
    return make_row<request>(right, relay_fields<request, event, /*only_to_near*/ false>);
}

template <class request, class event> constexpr c_request_row relay_to_near(e_request_right right)
{
    return make_row<request>(right, relay_fields<request, event, /*only_to_near*/ true>);
}

// A request that only the server or the sender needs, or that has a limit of its own.
constexpr c_request_row not_relayed(c_request_row row)
{
    row.is_relayed = false;
    return row;
}

constexpr c_request_row log_as(const char* menu_entry, c_request_row row)
{
    row.menu_entry = menu_entry;
    row.cost = cost_of_log_line;
    return row;
}

// A request that only older clients send.
template <class request> constexpr c_request_row ignore()
{
    return make_row<request>(e_request_right::anyone,
                             [](const c_session&, mm_network_peer&, c_client_to_server_request&) {});
}

using enum e_request_right;

constexpr c_request_row rows[] = {
    handle<c_client_to_server_request_set_input>(anyone),
    not_relayed(handle<c_client_to_server_request_send_chat_message>(anyone)),
    not_relayed(handle<c_client_to_server_request_send_voice_message>(anyone)),
    not_relayed(handle<c_client_to_server_request_update_voice_state>(anyone)),
    handle<c_client_to_server_request_use_interactable>(anyone),
    handle<c_client_to_server_request_pickup_movable_object>(own_character),
    handle<c_client_to_server_request_collect_loot>(anyone),
    relay<c_client_to_server_request_set_throwing, c_server_to_client_event_set_throwing>(anyone),
    relay<c_client_to_server_request_repair_vehicle, c_server_to_client_event_repair_vehicle>(anyone),
    handle<c_client_to_server_request_use_vehicle_button>(anyone),
    handle<c_client_to_server_request_set_vehicle_button_float_input>(anyone),
    handle<c_client_to_server_request_attach_character_to_seat>(anyone, cost_of_sitting_down),
    relay<c_client_to_server_request_detach_character_from_seat, c_server_to_client_event_detach_character_from_seat>(
        own_character),
    handle<c_client_to_server_request_attach_to_ladder>(own_character),
    relay<c_client_to_server_request_detach_from_ladder, c_server_to_client_event_detach_character_from_ladder>(
        own_character),
    handle<c_client_to_server_request_attach_to_handle>(own_character),
    handle<c_client_to_server_request_attach_character_to_character>(own_character),
    handle<c_client_to_server_request_character_follow_character>(anyone),
    handle<c_client_to_server_request_use_workbench>(workbench),
    relay<c_client_to_server_request_use_wardrobe, c_server_to_client_event_use_wardrobe>(own_character),
    handle<c_client_to_server_request_leave_wardrobe>(own_character, cost_of_dressing),
    handle<c_client_to_server_request_teleport>(anyone),
    handle<c_client_to_server_request_purchase_island>(anyone),
    handle<c_client_to_server_request_purchase_islands_all>(world),
    not_relayed(handle<c_client_to_server_request_get_vehicle_data>(anyone)),
    handle<c_client_to_server_request_edit_vehicle>(workbench, cost_of_moving),
    handle<c_client_to_server_request_teleport_vehicle>(workbench, cost_of_moving),
    log_as("Current Time",
           relay<c_client_to_server_request_set_time_of_day, c_server_to_client_event_set_time_of_day>(world)),
    not_relayed(handle<c_client_to_server_request_update_time_of_day>(anyone)),
    ignore<c_client_to_server_request_set_weather>(),
    handle<c_client_to_server_request_clear_all_vehicles>(world),
    handle<c_client_to_server_request_fast_travel>(anyone, cost_of_moving),
    handle<c_client_to_server_request_debug_spawn_vehicle>(world),
    handle<c_client_to_server_request_debug_spawn_character>(world),
    log_as("Megalodon or Kraken", handle<c_client_to_server_request_debug_spawn_animal>(world)),
    handle<c_client_to_server_request_spawn_creature>(world),
    handle<c_client_to_server_request_spawn_fish>(world),
    not_relayed(handle<c_client_to_server_request_update_tile_state>(anyone)),
    not_relayed(handle<c_client_to_server_request_get_vehicle_state>(anyone)),
    log_as("Fog, Wind or Rain", handle<c_client_to_server_request_set_weather_parameters>(world)),
    relay<c_client_to_server_request_clear_fow, c_server_to_client_event_clear_fow>(world),
    log_as(
        "Override Weather",
        relay<c_client_to_server_request_set_weather_stepping, c_server_to_client_event_set_weather_stepping>(world)),
    relay_to_near<c_client_to_server_request_play_emote_index, c_server_to_client_event_play_emote_index>(anyone),
    not_relayed(handle<c_client_to_server_request_notify_waiting_to_spawn>(anyone)),
    not_relayed(handle<c_client_to_server_request_set_authoritative_transform>(anyone)),
    not_relayed(handle<c_client_to_server_request_set_animation_state>(anyone)),
    log_as("Current Time", handle<c_client_to_server_request_set_time_of_day_percent>(world)),
    log_as(
        "Override Time",
        relay<c_client_to_server_request_set_time_of_day_stepping, c_server_to_client_event_set_time_of_day_stepping>(
            world)),
    not_relayed(handle<c_client_to_server_request_set_sleep>(anyone)),
    not_relayed(handle<c_client_to_server_request_set_net_stats>(anyone)),
    handle<c_client_to_server_request_use_vehicle_inventory>(anyone),
    handle<c_client_to_server_request_respawn_player>(anyone, cost_of_moving),
    handle<c_client_to_server_request_notify_dead>(anyone),
    handle<c_client_to_server_request_recover_character>(anyone),
    handle<c_client_to_server_request_sync_character_health>(own_character),
    log_as("Spawn Tsunami", handle<c_client_to_server_request_spawn_rogue_wave>(world)),
    handle<c_client_to_server_request_cancel_rogue_wave>(world),
    log_as("Spawn Whirlpool", handle<c_client_to_server_request_spawn_whirlpool>(world)),
    log_as("Spawn Tornado", handle<c_client_to_server_request_spawn_tornado>(world)),
    relay<c_client_to_server_request_despawn_tornado, c_server_to_client_event_despawn_tornado>(world),
    log_as("Spawn Meteor", handle<c_client_to_server_request_spawn_meteor>(world)),
    log_as("Spawn Volcanic Eruption", handle<c_client_to_server_request_spawn_volcanic_eruption>(world)),
    relay<c_client_to_server_request_spawn_emp, c_server_to_client_event_spawn_emp>(world),
    handle<c_client_to_server_request_set_master_data>(world),
    handle<c_client_to_server_request_strike_lightning>(world),
    relay<c_client_to_server_request_set_parachute_open, c_server_to_client_event_set_parachute_open>(anyone),
    not_relayed(handle<c_client_to_server_request_set_map_state>(anyone)),
    handle<c_client_to_server_request_begin_research>(anyone),
    handle<c_client_to_server_request_ban_steam_id>(anyone),
    handle<c_client_to_server_request_sync_creative_menu_settings>(anyone, cost_of_log_line),
    log_as("Wind Direction",
           relay<c_client_to_server_request_set_wind_direction, c_server_to_client_event_set_wind_direction>(world)),
    log_as("Override Wind Direction", relay<c_client_to_server_request_set_wind_direction_stepping,
                                            c_server_to_client_event_set_wind_direction_stepping>(world)),
    handle<c_client_to_server_request_set_daylight_hours>(world, cost_of_log_line),
    handle<c_client_to_server_request_sync_item_slot>(own_character),
    handle<c_client_to_server_request_collect_dynamic_item>(own_character),
    handle<c_client_to_server_request_discard_inventory_item>(own_character),
    handle<c_client_to_server_request_set_active_inventory_slot>(own_character),
    handle<c_client_to_server_request_on_use_inventory_equipment>(own_character),
    handle<c_client_to_server_request_play_equipment_sfx>(own_character),
    handle<c_client_to_server_request_use_rope_hook>(anyone),
    handle<c_client_to_server_request_reload_ammo_belt>(own_character),
    handle<c_client_to_server_request_load_coal>(own_character),
    handle<c_client_to_server_request_set_manual_door>(anyone),
    handle<c_client_to_server_request_launch_flare>(anyone),
    handle<c_client_to_server_request_launch_glowstick>(anyone),
    handle<c_client_to_server_request_map_vehicle_pressed>(workbench),
    not_relayed(handle<c_client_to_server_request_damage_player>(anyone)),
    handle<c_client_to_server_request_extinguish_vehicle_body_fire>(anyone),
    handle<c_client_to_server_request_place_bomb>(weapons),
    handle<c_client_to_server_request_detonate_bomb>(weapons),
    handle<c_client_to_server_request_spawn_projectile>(weapons),
    handle<c_client_to_server_request_spawn_grenade>(weapons),
    handle<c_client_to_server_request_spawn_coal>(server_only),
    relay<c_client_to_server_request_clear_radiation, c_server_to_client_event_clear_radiation>(world),
    relay_to_near<c_client_to_server_request_reload_handheld_equipment,
                  c_server_to_client_event_reload_handheld_equipment>(own_character),
    handle<c_client_to_server_request_damage_raycast>(server_only),
    relay<c_client_to_server_request_set_input_buttons, c_server_to_client_event_set_input_buttons>(anyone),
    relay<c_client_to_server_request_set_input_axis, c_server_to_client_event_set_input_axis>(anyone),
    relay<c_client_to_server_request_set_input_move, c_server_to_client_event_set_input_move>(anyone),
    handle<c_client_to_server_request_pet_creature>(anyone),
    not_relayed(handle<c_client_to_server_request_sync_tree_velocity>(anyone)),
    handle<c_client_to_server_request_weld_drill_rods>(anyone),
    handle<c_client_to_server_request_unweld_drill_rods>(anyone),
    handle<c_client_to_server_request_spawn_drill_rod_storage>(server_only),
};

#define CHECK_ROW(request_id, type)                                                                                    \
    static_assert(rows[request_id - 1].id == request_id, "one row per request, in id order");
CLIENT_TO_SERVER_REQUESTS(CHECK_ROW)
#undef CHECK_ROW

bool may_use_workbench(const mm_network_peer& sender, bool is_allowed_by_rules)
{
    return sender.is_loopback || (is_allowed_by_rules && may_ask(sender, workbench));
}

bool has_right(const mm_network_peer& sender, const c_request_row& row, const c_client_to_server_request& request)
{
    if (row.id == network_record_id<c_client_to_server_request_map_vehicle_pressed>)
        return may_use_workbench(sender, get_difficulty_settings().teleport_vehicle);
    if (row.id == network_record_id<c_client_to_server_request_teleport_vehicle>)
    {
        const bool despawns = static_cast<const c_client_to_server_request_teleport_vehicle&>(request).remove;
        return may_use_workbench(sender, get_difficulty_settings().teleport_vehicle &&
                                             (!despawns || get_game_mode_settings().cleanup_vehicle));
    }
    if (row.right == workbench)
        return may_use_workbench(sender, get_game_mode_settings().vehicle_spawning);
    if (!may_ask(sender, row.right))
        return false;
    const bool must_be_own = row.right == own_character && row.get_character_id && !sender.is_loopback;
    return !must_be_own || row.get_character_id(request) == sender.character->id;
}

bool is_in_reach(const c_scene& scene, const mm_network_peer& sender, const c_request_row& row,
                 const c_client_to_server_request& request)
{
    if (sender.is_loopback || !row.find_target)
        return true;
    const std::optional<mm_vec3d> target = row.find_target(scene, request);
    return !target || is_near(sender, *target);
}

// Charges the request to the sender's budget. Returns false if it exceeds the budget.
bool spend(mm_network_api& network, const mm_network_peer& sender, const c_request_row& row, uint32_t wire_size)
{
    if (sender.is_loopback)
        return true;
    const uint32_t tick = network.network_tick;
    c_account_budget& budget = network.get_budget(sender);
    const auto get_shared = [&]() -> c_address_budget& { return network.get_address_budget(sender); };
    const uint32_t cost = row.cost + wire_size / c_account_budget::bytes_per_request;
    const uint32_t relayed_size = row.is_relayed ? wire_size + row.cost : 0; // costly ones cause several events
    if (budget.relayed_bytes.take(tick, relayed_size) &&
        (budget.own_relayed_bytes.take(tick, relayed_size) || get_shared().relayed_bytes.take(tick, relayed_size)) &&
        budget.requests.take(tick, cost) && budget.request_bytes.take(tick, wire_size) &&
        (budget.own_requests.take(tick, cost) || get_shared().requests.take(tick, cost)) &&
        (budget.own_request_bytes.take(tick, wire_size) || get_shared().request_bytes.take(tick, wire_size)))
        return true;
    network.warn_about_peer(sender, "exceeds the request limit; some requests are dropped");
    return false;
}

} // namespace

bool may_ask(const mm_network_peer& sender, e_request_right right)
{
    if (sender.is_loopback)
        return true;
    switch (right)
    {
    case anyone:
        return true;
    case own_character:
        return sender.character != nullptr;
    case workbench:
        return sender.is_authorized || sender.is_admin;
    case world:
        return sender.is_admin || !get_game_mode_settings().host_lock;
    case weapons:
        return are_weapons_allowed();
    case server_only:
        break;
    }
    return false;
}

bool check_workbench_right(mm_network_peer& sender, const char* action)
{
    if (may_ask(sender, workbench))
        return true;
    warn(sender,
         mm_string(action) + " needs the right to use workbenches. To see how you get it, type ?help in the chat.");
    return false;
}

const c_request_row* find_request_row(int32_t id)
{
    return id >= 1 && id <= static_cast<int32_t>(std::size(rows)) ? &rows[id - 1] : nullptr;
}

void log_action(const mm_network_peer& sender, const std::string& action)
{
    log_line("Peer %u (%s, account %s) %s.", sender.peer_id, sender.name.c_str(),
             std::to_string(sender.steam_id).c_str(), action.c_str());
}

void log_use_of_vehicle(const c_session& session, const mm_network_peer& sender, const char* action,
                        uint32_t vehicle_id)
{
    constexpr uint32_t interval_ticks = 37500;
    const c_vehicle_record* const record = session.scene.vehicles->find_record(vehicle_id);
    if (!record || record->spawner_account == sender.steam_id || sender.is_loopback)
        return;
    const std::string line = std::string(action) + " of " + record->describe_for_log(session.network);
    if (session.network.take_text(sender.steam_id, line.c_str(), interval_ticks))
        log_action(sender, line);
}

// All kinds wait, so that they keep their order. Those beyond the limits are handled at once, but nothing is near yet.
static bool must_wait(const mm_network_peer& sender, const c_client_to_server_request& request)
{
    constexpr size_t max_waiting = 512;
    return is_arriving(sender) &&
           request.type_id != network_record_id<c_client_to_server_request_set_authoritative_transform> &&
           static_cast<uint32_t>(request.wire_size) <= c_account_budget::bytes_per_request &&
           sender.waiting_requests.size() < max_waiting;
}

void handle_client_request(const c_session& session, mm_network_peer& sender, c_request_list& requests)
{
    mm_assert(may_use_world());
    for (std::unique_ptr<c_client_to_server_request>& request : requests)
    {
        if (must_wait(sender, *request))
        {
            sender.waiting_requests.push_back(std::move(request));
            continue;
        }
        const c_request_row* const row = find_request_row(request->type_id);
        if (!row || !spend(session.network, sender, *row, static_cast<uint32_t>(request->wire_size)) ||
            !has_right(sender, *row, *request) || !is_in_reach(session.scene, sender, *row, *request))
            continue;
        if (row->menu_entry && !sender.is_loopback)
            log_action(sender, std::string("used \"") + row->menu_entry + '"' +
                                   (row->describe_setting ? ": " + row->describe_setting(*request) : ""));
        row->handle(session, sender, *request);
    }
}

void handle_waiting_requests(const c_session& session, mm_network_peer& sender)
{
    continue_arrival(sender);
    if (is_arriving(sender))
        return;
    c_request_list requests = std::exchange(sender.waiting_requests, {});
    handle_client_request(session, sender, requests);
}

void handle_spawn_vehicle(const c_session& session, mm_network_peer& sender,
                          c_network_message_client_to_server_request_spawn_vehicle message)
{
    constexpr double max_spawn_distance = 250; // from the workbench
    mm_network_api& network = session.network;
    if (!sender.is_loopback && !network.get_budget(sender).objects.take(network.network_tick))
        return network.warn_about_peer(sender, "spawns vehicles too quickly; some are not spawned");
    if (!may_use_workbench(sender, get_game_mode_settings().vehicle_spawning))
        return report_refused_vehicle(sender, message, "no permission to use workbenches");
    const bool names_workbench = !message.edit_grid_id.empty() && message.edit_grid_id != addon_vehicle_grid_id;
    if (!names_workbench && !may_ask(sender, world))
        return report_refused_vehicle(sender, message, "vehicles may only be spawned on workbenches");
    const mm_vec3d& place = message.edit_grid_position;
    const c_workbench workbench = find_workbench(session.scene, place, message.edit_grid_id);
    if (!may_ask(sender, world) && !(workbench && find_workbench_terminal(workbench)))
        return report_refused_vehicle(sender, message, "there is no such workbench");
    if (names_workbench && (!may_use_workbench_at(session.scene, sender, place, workbench) ||
                            !(vec3d_distance(mat4d_get_translation(message.transform), place) < max_spawn_distance)))
        return report_refused_vehicle(sender, message, "that workbench is out of reach");
    session.logic.vehicle_spawner.request(session.platform.file_system, session.network, sender, std::move(message));
}
