// The "server" functions for tiles, disasters, time, weather, money and the game settings.
#include "scripting/api/server_functions.h"

#include "foundation/clock.h"
#include "foundation/math/values.h"
#include "network/creative_rules.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scripting/api/script_api.h"
#include "scripting/operators/lua_tables.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

// ---- Tiles and routes ----

static constexpr float liters_per_stock_unit = 10;

int server_get_tile(const c_script_call& call)
{
    const c_pseudo_data_tile* const tile = call.operators().get_tile(call.position(1));
    lua_newtable(call.lua);
    if (tile)
    {
        set_optional_text_field(call.lua, "name", tile->name);
        set_lua_field(call.lua, "sea_floor", tile->sea_floor_height);
        set_lua_field(call.lua, "cost", static_cast<double>(tile->purchase_cost));
        set_lua_field(call.lua, "purchased", tile->is_purchased);
    }
    return 1 + call.results(tile != nullptr);
}

int server_get_tile_purchased(const c_script_call& call)
{
    return call.results(call.operators().get_tile_purchased(call.position(1)));
}

int server_get_start_tile(const c_script_call& call)
{
    call.operators().get_start_tile(call.lua);
    return 1;
}

int server_get_tile_transform(const c_script_call& call)
{
    constexpr float default_radius = 50000;
    const float radius = call.count == 3 ? call.number(3) : default_radius;
    return call.result_or(call.operators().get_tile_transform(call.position(1), call.text(2), radius), mm_mat4d());
}

int server_get_ocean_transform(const c_script_call& call)
{
    return call.result_or(call.operators().get_ocean_transform(call.position(1), call.number(2), call.number(3)),
                          mm_mat4d());
}

int server_get_ocean_floor(const c_script_call& call)
{
    return call.results(call.operators().get_ocean_floor(call.position(1)));
}

int server_get_tile_inventory(const c_script_call& call)
{
    const c_tile_inventory& stock = call.operators().get_tile_inventory(call.position(1));
    return call.results(stock.coal, stock.uranium, stock.diesel * liters_per_stock_unit,
                        stock.jet_fuel * liters_per_stock_unit);
}

int server_set_tile_inventory(const c_script_call& call)
{
    const auto pieces = [&](int index) { return static_cast<uint32_t>(max(call.amount(index), 0)); };
    const auto fuel = [&](int index) { return max(call.number(index), 0.0f) / liters_per_stock_unit; };
    if (const std::optional<mm_mat4d> place = call.placement(1))
        call.operators().set_tile_inventory(
            call.network(), mat4d_get_translation(*place),
            {.coal = pieces(2), .uranium = pieces(3), .diesel = fuel(4), .jet_fuel = fuel(5)});
    return 0;
}

static int answer_route(const c_script_call& call, const mm_ring_queue<mm_string>& required,
                        const mm_ring_queue<mm_string>& excluded)
{
    const mm_vec3d from = call.position(1), to = call.position(2);
    lua_newtable(call.lua);
    lua_Integer count = 0;
    for (const mm_vec2& point : call.operators().pathfind(from, to, required, excluded))
    {
        lua_newtable(call.lua);
        set_lua_field(call.lua, "x", point.x);
        set_lua_field(call.lua, "z", point.y);
        lua_rawseti(call.lua, -2, ++count);
    }
    return 1;
}

int server_pathfind(const c_script_call& call)
{
    return answer_route(call, split_tags(call.text(3)), split_tags(call.text(4)));
}

int server_pathfind_ocean(const c_script_call& call)
{
    return answer_route(call, split_tags("ocean_path"), {});
}

// ---- Oil and disasters ----

int server_get_oil_deposits(const c_script_call& call)
{
    call.operators().get_oil_deposits(call.lua);
    return 1;
}

int server_get_oil_spill(const c_script_call& call)
{
    return call.results(call.operators().get_oil_spill(call.position(1)));
}

int server_set_oil_spill(const c_script_call& call)
{
    if (const std::optional<mm_mat4d> place = call.placement(1))
        call.operators().set_oil_spill(call.network(), mat4d_get_translation(*place), call.number(2));
    return 0;
}

int server_spawn_explosion(const c_script_call& call)
{
    if (!get_content_pack_flags().weapons_content_enabled)
        raise_script_error(call.lua, "DLC is not enabled");
    require_argument_count(call.lua, 2);
    if (const std::optional<mm_mat4d> place = call.placement(1))
        call.operators().spawn_explosion(mat4d_get_translation(*place), call.number(2));
    return 0;
}

int server_spawn_tsunami(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    return call.results(place && call.operators().spawn_tsunami(call.network(), *place, call.number(2)));
}

int server_spawn_whirlpool(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    return call.results(place && call.operators().spawn_whirlpool(call.network(), *place, call.number(2)));
}

int server_cancel_rogue_wave(const c_script_call& call)
{
    send_record<c_client_to_server_request_cancel_rogue_wave>(call.network().requests);
    return 0;
}

int server_spawn_tornado(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    if (place)
        call.operators().spawn_tornado(call.network(), *place);
    return call.results(place.has_value());
}

int server_spawn_meteor(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    if (place)
        call.operators().spawn_meteor(call.network(), *place, call.number(2), call.flag(3));
    return call.results(place.has_value());
}

int server_spawn_meteor_shower(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    if (place)
        call.operators().spawn_meteor_shower(call.network(), *place, call.number(2), call.flag(3));
    return call.results(place.has_value());
}

int server_spawn_volcano(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    return call.results(place && call.operators().spawn_volcano(call.network(), *place));
}

int server_get_volcanos(const c_script_call& call)
{
    call.operators().get_volcanos(call.lua);
    return 1;
}

int server_clear_radiation(const c_script_call& call)
{
    call.network().send_to_all<c_server_to_client_event_clear_radiation>();
    return 0;
}

// ---- Time and weather ----

int server_get_time(const c_script_call& call)
{
    call.operators().get_time(call.lua);
    return 1;
}

int server_get_date(const c_script_call& call)
{
    const c_script_operators::date date = call.operators().get_date();
    return call.results(date.day, date.month, date.year);
}

int server_get_date_value(const c_script_call& call)
{
    return call.results(call.operators().get_date().day_value);
}

// Doesn't wrap around as the clock does: a script whose timer compares `now - start` with an interval would wait for
// weeks.
int server_get_time_milliseconds(const c_script_call& call)
{
    static uint64_t time = 0; // scripts run only on the logic thread
    time += get_time_milliseconds() - static_cast<uint32_t>(time);
    return call.results(time);
}

int server_get_weather(const c_script_call& call)
{
    call.operators().get_weather(call.lua, call.position(1));
    return 1;
}

int server_set_weather(const c_script_call& call)
{
    call.operators().set_weather(call.network(), call.number(1), call.number(2), call.number(3));
    return 0;
}

// ---- Money and settings ----

int server_get_currency(const c_script_call& call)
{
    return call.results(call.operators().get_currency());
}

int server_get_research_points(const c_script_call& call)
{
    return call.results(call.operators().get_research_points());
}

int server_set_currency(const c_script_call& call)
{
    c_script_operators& operators = call.operators();
    operators.set_currency(call.amount(1));
    if (call.count == 2)
        operators.set_research_points(call.amount(2));
    call.network().send_to_remote_peers<c_server_to_client_event_set_currency>(operators.get_currency(),
                                                                               operators.get_research_points());
    return 0;
}

// Returns the on/off settings under the names that scripts use.
static auto get_script_switches()
{
    c_game_mode_settings& mode = get_game_mode_settings();
    c_difficulty_settings& difficulty = get_difficulty_settings();
    return std::to_array<std::pair<const char*, bool*>>({{"third_person", &difficulty.third_person},
                                                         {"third_person_vehicle", &difficulty.third_person_vehicle},
                                                         {"vehicle_damage", &difficulty.vehicle_damage},
                                                         {"player_damage", &difficulty.player_damage},
                                                         {"npc_damage", &difficulty.npc_damage},
                                                         {"sharks", &difficulty.sharks},
                                                         {"fast_travel", &difficulty.fast_travel},
                                                         {"teleport_vehicle", &difficulty.teleport_vehicle},
                                                         {"rogue_mode", &difficulty.rogue_mode},
                                                         {"megalodon", &difficulty.megalodon},
                                                         {"lightning", &difficulty.lightning},
                                                         {"map_show_players", &difficulty.map_show_players},
                                                         {"map_show_vehicles", &difficulty.map_show_vehicles},
                                                         {"show_3d_waypoints", &difficulty.show_3d_waypoints},
                                                         {"show_name_plates", &difficulty.show_name_plates},
                                                         {"infinite_money", &mode.infinite_money},
                                                         {"settings_menu", &mode.creative_menu},
                                                         {"unlock_all_islands", &mode.unlock_all_islands},
                                                         {"infinite_batteries", &mode.infinite_batteries},
                                                         {"infinite_fuel", &mode.infinite_fuel},
                                                         {"engine_overheating", &mode.engine_overheating},
                                                         {"ceasefire", &mode.ceasefire},
                                                         {"infinite_ammo", &mode.infinite_ammo},
                                                         {"no_clip", &mode.no_clip},
                                                         {"map_teleport", &mode.dev_goto},
                                                         {"cleanup_vehicle", &mode.cleanup_vehicle},
                                                         {"clear_fow", &mode.clear_fow},
                                                         {"vehicle_spawning", &mode.vehicle_spawning},
                                                         {"photo_mode", &mode.photo_mode},
                                                         {"respawning", &mode.respawning},
                                                         {"settings_menu_lock", &mode.host_lock},
                                                         {"despawn_on_leave", &mode.despawn_on_leave},
                                                         {"unlock_all_components", &mode.unlock_all_components},
                                                         {"override_weather", &mode.override_weather}});
}

int server_get_game_settings(const c_script_call& call)
{
    const c_game_mode_settings& mode = get_game_mode_settings();
    lua_newtable(call.lua);
    for (const auto& [name, value] : get_script_switches())
        set_lua_field(call.lua, name, *value);
    set_lua_field(call.lua, "day_night_length", static_cast<double>(mode.day_night_length));
    set_lua_field(call.lua, "sunrise", mode.sunrise);
    set_lua_field(call.lua, "sunset", mode.sunset);
    return 1;
}

int server_set_game_setting(const c_script_call& call)
{
    mm_network_api& network = call.network();
    const mm_string key = call.text(1);
    const bool is_locked = key == "rogue_mode" && g_is_dedicated_server; // the server would never save again
    const bool kept_players = !get_game_mode_settings().despawn_on_leave;
    bool is_found = key == "starting_currency";
    for (const auto& [name, value] : get_script_switches())
        if (key == name && !is_locked)
        {
            *value = call.flag(2);
            is_found = true;
        }
    if (!is_found)
        call.note_no_effect("scripts can't set \"" + std::string(key.c_str()) + "\".");
    if (kept_players && get_game_mode_settings().despawn_on_leave)
        call.operators().despawn_absent_players();
    if (key == "starting_currency")
        get_difficulty_settings().starting_currency =
            static_cast<uint32_t>(clamped<double>(lua_tonumber(call.lua, 2), 0, INT32_MAX));
    if (key == "unlock_all_islands" && call.flag(2))
        send_record<c_client_to_server_request_purchase_islands_all>(network.requests);

    // Sent at once. A request would come back updates later and overwrite the settings that were changed meanwhile.
    c_server_to_client_event_sync_creative_menu_settings event;
    event.settings = get_creative_menu_settings();
    network.send_to_all<c_server_to_client_event_sync_creative_menu_settings>(event);
    send_unlisted_rules(network);
    return 0;
}

int server_get_tutorial(const c_script_call& call)
{
    return call.results(call.operators().tutorial);
}

int server_set_tutorial(const c_script_call& call)
{
    call.operators().tutorial = call.flag(1);
    return 0;
}

int server_get_video_tutorial(const c_script_call& call)
{
    return call.results(true);
}

int server_is_dev(const c_script_call& call)
{
    return call.results(true);
}

int server_has_weapons_content(const c_script_call& call)
{
    return call.results(get_content_pack_flags().weapons_content_enabled);
}

int server_has_arid_content(const c_script_call& call)
{
    return call.results(is_arid_content_enabled());
}

int server_get_seasonal_event(const c_script_call& call)
{
    return call.results(get_seasonal_flags());
}
