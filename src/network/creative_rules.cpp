#include "network/creative_rules.h"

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

c_creative_menu_settings get_creative_menu_settings()
{
    c_creative_menu_settings settings;
    settings.request_fields() = get_rules();
    return settings;
}

void set_creative_menu_settings(const c_creative_menu_settings& settings)
{
    get_rules() = c_creative_menu_settings(settings).request_fields();
}
