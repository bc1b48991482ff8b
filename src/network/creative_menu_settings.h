// The rules of the session that players may change from the creative menu.
#pragma once

#include <tuple>

struct c_creative_menu_settings
{
    bool host_lock = false; // only admins may change these
    bool vehicle_damage = false;
    bool npc_damage = false;
    bool player_damage = false;
    bool sharks = false;
    bool megalodon = false;
    bool lightning = false;
    bool auto_refuel = false;
    bool infinite_money = false;
    bool infinite_batteries = false;
    bool infinite_fuel = false;
    bool engine_overheating = false;
    bool ceasefire = false;
    bool infinite_ammo = false;
    bool map_show_players = false;
    bool map_show_vehicles = false;
    bool show_3d_waypoints = false;
    bool third_person = false;
    bool third_person_vehicle = false;
    bool show_name_plates = false;
    bool no_clip = false;
    bool dev_goto = false;
    bool fast_travel = false;
    bool teleport_vehicle = false;
    bool cleanup_vehicle = false;
    bool clear_fow = false;
    bool vehicle_spawning = false;
    bool photo_mode = false;
    bool respawning = false;
    bool override_weather = false;
    bool override_time = false;
    bool override_wind = false;
    bool creative_menu = false;

    auto fields_before_name_plates()
    {
        return std::tie(host_lock, vehicle_damage, npc_damage, player_damage, sharks, megalodon, lightning, auto_refuel,
                        infinite_money, infinite_batteries, infinite_fuel, engine_overheating, ceasefire, infinite_ammo,
                        map_show_players, map_show_vehicles, show_3d_waypoints, third_person, third_person_vehicle);
    }
    auto fields_after_name_plates() { return std::tie(no_clip, dev_goto, fast_travel, teleport_vehicle); }
    auto last_fields()
    {
        return std::tie(cleanup_vehicle, clear_fow, vehicle_spawning, photo_mode, respawning, override_weather,
                        override_time, override_wind, creative_menu);
    }

    // Returns the fields in request order. In the event, show_name_plates comes four fields later.
    auto request_fields()
    {
        return std::tuple_cat(fields_before_name_plates(), std::tie(show_name_plates), fields_after_name_plates(),
                              last_fields());
    }
    auto event_fields()
    {
        return std::tuple_cat(fields_before_name_plates(), fields_after_name_plates(), std::tie(show_name_plates),
                              last_fields());
    }

    bool operator==(const c_creative_menu_settings&) const = default;
};
