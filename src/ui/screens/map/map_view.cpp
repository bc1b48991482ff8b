#include "ui/screens/map/map_view.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "game/map/map_hover.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/map_data.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/screens/screen_parts.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <ranges>

mm_mat4d c_map_camera::get_view_projection() const
{
    const double x_scale = 2.0 / (height * aspect), z_scale = 2.0 / height;
    mm_mat4d matrix;
    matrix.columns[0].xyz = {x_scale, 0, 0};
    matrix.columns[1].xyz = {};
    matrix.columns[2].xyz = {0, z_scale, 0};
    matrix.columns[3].xyz = {-centre.x * x_scale, -centre.z * z_scale, 0};
    return matrix;
}

static float get_map_heading(const mm_mat4d& transform)
{
    return static_cast<float>(std::atan2(transform.columns[2].xyz.x, transform.columns[2].xyz.z));
}

const char* get_map_object_sprite(int32_t marker_type)
{
    constexpr const char* sprites[] = {"cargo_dropoff", "survivoricon",  "crateicon",  "waypoint",    "missionmarker",
                                       "fireicon",      "missionmarker", "iceicon",    "mysteryicon", "flag1",
                                       "flag2",         "house",         "car",        "plane2",      "tank",
                                       "helicopter",    "ship2",         "small_boat", "attack",      "defence"};
    return static_cast<uint32_t>(marker_type) < std::size(sprites) ? sprites[marker_type] : "questionmark";
}

void collect_map_markers(const c_scene& scene, c_map_view_settings& view)
{
    using enum c_map_marker::e_style;
    const c_map_data& map = *scene.map_data;
    const c_difficulty_settings& rules = get_difficulty_settings();
    view.markers.clear();
    view.zones.clear();
    view.lines.clear();

    for (const c_map_line& line : map.map_lines)
        view.lines.push_back({line.start, line.end, line.color, line.width});
    // Of vehicles, players or objects at the same place, the pointer finds the first. So that one is drawn on top.
    for (const c_map_data::map_vehicle& vehicle : std::views::reverse(map.map_vehicles))
    {
        const bool is_mission_vehicle = vehicle.map_kind == 2;
        if (rules.map_show_vehicles)
            view.markers.push_back({mat4d_get_translation(vehicle.transform), "vehicle",
                                    is_mission_vehicle ? ui_color::error : ui_color::light, heading, 0.8f,
                                    get_map_heading(vehicle.transform)});
    }
    for (const auto& object : std::views::reverse(scene.dynamics->objects))
    {
        if (rules.map_show_players && object.get() != scene.local_player && is_player_on_map(*object))
            view.markers.push_back({object->get_position(), "network", ui_color::light, heading, 0.7f,
                                    get_map_heading(object->transform)});
    }
    for (const c_map_object& object : std::views::reverse(map.map_objects))
    {
        const mm_vec3d position = get_map_object_position(scene, object);
        view.zones.push_back({position, object.color, object.radius});
        view.markers.push_back({position, get_map_object_sprite(object.marker_type), object.color, pulsing, 0.9f});
    }
    for (const c_map_addon_zone& zone : std::views::reverse(map.map_addon_zones))
        view.markers.push_back({zone.position, zone.map_type == 0 ? "cargo_dropoff" : "cargo_pickup", ui_color::black});
    for (uint32_t i = 0; i < scene.env_data->oil_deposits.size(); ++i)
    {
        const c_scene_oil_deposit& deposit = scene.env_data->oil_deposits[i];
        if (deposit.oil <= 0 || !scene.tiles->revealed_tiles.contains(world_to_tile_index(deposit.pos)))
            continue;
        view.zones.push_back({deposit.pos, ui_color::black, deposit.radius});
        view.markers.push_back({deposit.pos, "iconrig", ui_color::black, plain, 0.8f});
    }
    for (const c_map_data::map_tile& tile : map.map_tiles)
    {
        const c_map_island& island = tile.island;
        if (!scene.tiles->revealed_tiles.contains({island.tile_x, island.tile_y}))
            continue;
        for (const c_map_fuel_station& station : island.fuel_stations)
            view.markers.push_back(
                {station.position, "iconfuel", station.is_sell ? affordable_color : ui_color::black, plain, 0.8f});
        for (const mm_vec3d& point : island.is_purchased ? island.fast_travel_points : island.purchase_points)
            view.markers.push_back(island.is_purchased ? c_map_marker{point, "home", ui_color::light, disc}
                                                       : c_map_marker{point, "home_purchase", ui_color::dark});
    }
}
