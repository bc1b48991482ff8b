#include "network/creative_rules.h"

#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "serialisation/game_settings.h"

// Returns references to the rules in the order of c_creative_menu_settings::request_fields.
static auto get_rules()
{
    c_game_mode_settings& mode = get_game_mode_settings();
    c_difficulty_settings& difficulty = get_difficulty_settings();
    return std::tie(mode.host_lock, difficulty.vehicle_damage, difficulty.npc_damage, difficulty.player_damage,
                    difficulty.sharks, difficulty.megalodon, difficulty.lightning, difficulty.auto_refuel,
                    mode.infinite_money, mode.infinite_batteries, mode.infinite_fuel, mode.engine_overheating,
                    mode.ceasefire, mode.infinite_ammo, difficulty.map_show_players, difficulty.map_show_vehicles,
                    difficulty.show_3d_waypoints, difficulty.third_person, difficulty.third_person_vehicle,
                    difficulty.show_name_plates, mode.no_clip, mode.dev_goto, difficulty.fast_travel,
                    difficulty.teleport_vehicle, mode.cleanup_vehicle, mode.clear_fow, mode.vehicle_spawning,
                    mode.photo_mode, mode.respawning, mode.override_weather, mode.override_time, mode.override_wind,
                    mode.creative_menu);
}

// Their names in server_config.xml, in the same order.
static constexpr const char* rule_names[] = {"settings_menu_lock",
                                             "vehicle_damage",
                                             "npc_damage",
                                             "player_damage",
                                             "aggressive_animals",
                                             "sea_monsters",
                                             "lightning",
                                             "auto_refuel",
                                             "infinite_resources",
                                             "infinite_batteries",
                                             "infinite_fuel",
                                             "engine_overheating",
                                             "ceasefire",
                                             "infinite_ammo",
                                             "map_show_players",
                                             "map_show_vehicles",
                                             "show_3d_waypoints",
                                             "third_person",
                                             "third_person_vehicle",
                                             "show_name_plates",
                                             "no_clip",
                                             "map_teleport",
                                             "fast_travel",
                                             "teleport_vehicle",
                                             "cleanup_vehicle",
                                             "clear_fow",
                                             "vehicle_spawn",
                                             "photo_mode",
                                             "respawning",
                                             "override_weather",
                                             "override_time",
                                             "override_wind",
                                             "settings_menu"};

std::string describe_rule_changes(const c_creative_menu_settings& settings)
{
    c_creative_menu_settings wanted = settings, current = get_creative_menu_settings();
    std::string changes;
    const auto compare = [&](const char* name, bool value, bool old_value)
    {
        if (value != old_value)
            changes += std::string(changes.empty() ? "" : ", ") + name + (value ? "=\"true\"" : "=\"false\"");
    };
    const auto compare_all = [&]<size_t... index>(std::index_sequence<index...>)
    {
        (compare(rule_names[index], get<index>(wanted.request_fields()), get<index>(current.request_fields())), ...);
    };
    static_assert(std::tuple_size_v<decltype(wanted.request_fields())> == std::size(rule_names));
    compare_all(std::make_index_sequence<std::size(rule_names)>());
    return changes;
}

c_creative_menu_settings get_creative_menu_settings()
{
    c_creative_menu_settings settings;
    settings.request_fields() = get_rules();
    return settings;
}

void set_creative_menu_settings(const c_creative_menu_settings& settings)
{
    c_creative_menu_settings copy = settings;
    // The server also receives its own rules, while vehicles that load on another thread read them.
    if (get_rules() != copy.request_fields())
        get_rules() = copy.request_fields();
}

void queue_unlisted_rules(c_event_list& events)
{
    send_record<c_server_to_client_event_clear_unlisted_rules>(events);
    if (get_game_mode_settings().unlock_all_components)
        send_record<c_server_to_client_event_unlock_all_components>(events);
    if (get_game_mode_settings().unlock_all_islands)
        send_record<c_server_to_client_event_unlock_all_islands>(events);
    if (get_difficulty_settings().rogue_mode)
        send_record<c_server_to_client_event_start_rogue_mode>(events);
}

void send_unlisted_rules(const mm_network_api& network)
{
    for (mm_network_peer* const peer : network.joined_peers)
        if (c_event_list* const events = peer->is_loopback ? nullptr : peer->get_events())
            queue_unlisted_rules(*events);
}
