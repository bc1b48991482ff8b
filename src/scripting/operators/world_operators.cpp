#include "scripting/operators/script_operators.h"

#include "environment/hazards/hazards.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/values.h"
#include "network/events/interface_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "scripting/host/script_host.h"
#include "scripting/operators/lua_tables.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"

uint32_t c_script_operators::get_map_id()
{
    return ++scene.script_ui_id_counter;
}

void c_script_operators::execute_command(const mm_string& text)
{
    scene.scripts->call_on_custom_command(text, c_playlist_script_host::no_peer, /*is_admin*/ true, /*is_auth*/ true);
}

void c_script_operators::http_get(const c_lua_script& sender, uint32_t port, const mm_string& request)
{
    scene.scripts->queue_http_request(sender, port, request);
}

// ---- Money ----

int32_t c_script_operators::get_currency() const
{
    return scene.game_data->currency;
}

int32_t c_script_operators::get_research_points() const
{
    return scene.game_data->research_points;
}

void c_script_operators::set_currency(int32_t amount)
{
    scene.game_data->currency = amount;
}

void c_script_operators::set_research_points(int32_t points)
{
    scene.game_data->research_points = points;
}

// ---- Tiles ----

const c_pseudo_data_tile* c_script_operators::get_tile(const mm_vec3d& position) const
{
    return scene.tiles->find_tile_at(position);
}

bool c_script_operators::get_tile_purchased(const mm_vec3d& position) const
{
    const c_pseudo_data_tile* const tile = get_tile(position);
    return tile && tile->is_purchasable && tile->is_purchased;
}

void c_script_operators::get_start_tile(lua_State* lua) const
{
    constexpr mm_vec3d default_position = {0, 8, 0};
    constexpr float search_radius = 200000;
    const std::optional<mm_vec2i> index =
        scene.tiles->find_nearest_tile_by_name(search_radius, default_position, get_game_mode_settings().base_island);
    const c_pseudo_data_tile* const tile = index ? scene.tiles->find_tile_at_index(*index) : nullptr;
    const auto* const marker = tile ? tile->find_marker(c_pseudo_data_tile::marker_record::fast_travel) : nullptr;
    lua_newtable(lua);
    set_lua_field(lua, "name", tile ? tile->name : c_game_mode_settings().base_island);
    set_position_fields(lua, marker ? marker->get_position() : default_position);
}

std::optional<mm_mat4d> c_script_operators::get_ocean_transform(const mm_vec3d& position, float minimum,
                                                                float maximum) const
{
    const std::optional<mm_vec2i> tile = scene.tiles->find_ocean_tile_in_range(minimum, maximum, position);
    return tile ? std::optional(::get_tile_transform(*tile)) : std::nullopt;
}

std::optional<mm_mat4d> c_script_operators::get_tile_transform(const mm_vec3d& position, const mm_string& name,
                                                               float radius) const
{
    const std::optional<mm_vec2i> tile = scene.tiles->find_nearest_tile_by_name(radius, position, name);
    return tile ? std::optional(::get_tile_transform(*tile)) : std::nullopt;
}

float c_script_operators::get_ocean_floor(const mm_vec3d& position) const
{
    return scene.tiles->compute_sea_floor_height(position);
}

const c_tile_inventory& c_script_operators::get_tile_inventory(const mm_vec3d& position) const
{
    return scene.tiles->get_tile_inventory(world_to_tile_index(position));
}

void c_script_operators::set_tile_inventory(mm_network_api& network, const mm_vec3d& position, c_tile_inventory stock)
{
    stock.tile = world_to_tile_index(position);
    scene.tiles->get_tile_inventory(stock.tile) = stock;
    network.send_to_remote_peers<c_server_to_client_event_update_workbench_inventory>(
        stock.tile.x, stock.tile.y, stock.coal, stock.uranium, stock.diesel, stock.jet_fuel);
}

mm_ring_queue<mm_vec2> c_script_operators::pathfind(const mm_vec3d& from, const mm_vec3d& to,
                                                    const mm_ring_queue<mm_string>& required,
                                                    const mm_ring_queue<mm_string>& excluded) const
{
    mm_ring_queue<mm_vec2> route;
    // Scripts also get a route that stops short of the goal.
    static_cast<void>(scene.tiles->find_ocean_path(vec3_get_xz(vec3_init_from_vec3d(from)),
                                                   vec3_get_xz(vec3_init_from_vec3d(to)), route, required, excluded));
    return route;
}

// ---- Oil ----

float c_script_operators::get_oil_spill(const mm_vec3d& position) const
{
    return scene.oil_spill->get_oil_amount(position);
}

void c_script_operators::set_oil_spill(mm_network_api& network, const mm_vec3d& position, float amount)
{
    scene.oil_spill->set_oil(position, amount);
    // The whole grid takes half a megabyte, so players who have it only get the change.
    mm_buffer change;
    change.resize(sizeof(position) + sizeof(amount));
    mm_byte_stream stream(change, true);
    mm_vec3d place = position;
    stream.serialize(place, amount);
    network.send_to_remote_peers<c_server_to_client_event_load_oil_spill_states>(change);
}

void c_script_operators::get_oil_deposits(lua_State* lua) const
{
    push_oil_deposits(lua, *scene.env_data);
}

// ---- Time and weather ----

c_script_operators::date c_script_operators::get_date() const
{
    constexpr int32_t first_day = 741960; // 1 June 2032
    const c_world_clock& clock = *scene.clock;
    return {days_from_civil(clock.year, clock.month + 1, clock.day + 1) - first_day, clock.day, clock.month,
            clock.year};
}

void c_script_operators::get_time(lua_State* lua) const
{
    const c_world_clock& clock = *scene.clock;
    const int32_t hour_length = max(clock.day_length / 24, 1);
    const float fraction = clock.get_day_fraction();
    lua_newtable(lua);
    set_lua_field(lua, "hour", static_cast<double>(clock.time / hour_length));
    set_lua_field(lua, "minute", static_cast<double>(clock.time % hour_length * 60 / hour_length));
    set_lua_field(lua, "percent", fraction);
    set_lua_field(lua, "daylight_factor", std::sin(fraction * 2 * pi - pi / 2) * 0.5f + 0.5f);
}

void c_script_operators::get_weather(lua_State* lua, const mm_vec3d& position) const
{
    const c_weather_sample sample = scene.weather->sample(position);
    lua_newtable(lua);
    set_lua_field(lua, "fog", sample.fog);
    set_lua_field(lua, "rain", sample.rain);
    set_lua_field(lua, "snow", scene.weather->get_snow_factor(position));
    set_lua_field(lua, "wind", sample.wind);
    set_lua_field(lua, "temp", sample.temp);
}

void c_script_operators::set_weather(mm_network_api& network, float fog, float rain, float wind)
{
    scene.weather->set_weather(fog, rain, wind, network);
}
