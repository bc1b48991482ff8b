#include "game/map/map_hover.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "game/events/game_to_logic_handlers.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/map_data.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
constexpr float hover_radius_squared = 0.04f * 0.04f; // In screen units.

float get_pointer_distance_squared(const c_event_game_to_logic_map_hover& request, const mm_vec3d& position)
{
    const mm_vec4d clip = request.view * mm_vec4d{position, 1};
    const mm_vec2 projected = {static_cast<float>(clip.xyz.x / clip.w), static_cast<float>(clip.xyz.y / clip.w)};
    return vec2_length_squared(projected - request.cursor);
}

// Finds what is nearest to the pointer, and near enough.
class c_pointer_search
{
public:
    explicit c_pointer_search(const c_event_game_to_logic_map_hover& request) : request(request) {}
    // Returns whether the position is nearer than all that were found before.
    bool find(const mm_vec3d& position)
    {
        const float distance = get_pointer_distance_squared(request, position);
        const bool is_nearer = distance < nearest;
        if (is_nearer)
            nearest = distance;
        return is_nearer;
    }

private:
    const c_event_game_to_logic_map_hover& request;
    float nearest = hover_radius_squared;
};

c_map_hover_data make_hover(e_map_hover_kind kind, const mm_vec3d& position, const mm_string& title = {},
                            const mm_string& text = {})
{
    return {.kind = kind, .position = position, .title = title, .text = text};
}

c_map_hover_data find_tile_point_under_pointer(c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    c_map_hover_data found;
    c_pointer_search search(request);
    for (const c_map_data::map_tile& tile : scene.map_data->map_tiles)
    {
        const c_map_island& island = tile.island;
        if (!scene.tiles->revealed_tiles.contains({island.tile_x, island.tile_y}))
            continue;
        for (const mm_vec3d& point : island.is_purchased ? island.fast_travel_points : island.purchase_points)
        {
            if (!search.find(point))
                continue;
            found = make_hover(island.is_purchased ? map_hover_fast_travel : map_hover_for_sale, point);
            found.value = island.is_purchased ? 0 : island.purchase_cost;
            const c_tile_inventory& stock = scene.tiles->get_tile_inventory({island.tile_x, island.tile_y});
            found.values[2] = static_cast<int32_t>(stock.coal);
            found.values[3] = static_cast<int32_t>(stock.uranium);
            found.values[4] = static_cast<int32_t>(std::fmin(std::fmax(stock.diesel, 0.0f), 1e9f));
            found.values[5] = static_cast<int32_t>(std::fmin(std::fmax(stock.jet_fuel, 0.0f), 1e9f));
        }
    }
    return found;
}

mm_string describe_fuel_station(const c_map_fuel_station& station)
{
    const int32_t type = station.fluid_type;
    const e_text fluid = type == fluid_diesel     ? e_text::diesel
                         : type == fluid_jet_fuel ? e_text::jet_fuel
                         : type == fluid_oil      ? e_text::crude_oil
                                                  : e_text::invalid_fluid_type;
    const float price = get_game_mode_settings().infinite_fuel ? 0 : station.price;
    return "<1>" + get_localized_text(station.is_sell ? e_text::sell : e_text::buy) + " <0>" +
           get_localized_text(fluid) + "\n$" + mm_string::from_float(price, "%.2f") + "<1>/" +
           get_localized_text(e_text::liter);
}

// A drill rod that stands on the ground above the deposit is deep enough.
mm_string describe_depth(const c_scene& scene, const c_scene_oil_deposit& deposit)
{
    constexpr double height_of_well_head = 2; // above the sea
    const double top =
        max(deposit.pos.y + deposit.radius, static_cast<double>(scene.tiles->compute_sea_floor_height(deposit.pos)));
    const double rods = std::ceil((height_of_well_head - top) / movable_type_size(e_movable_type::drill_rod).z);
    return mm_string::from_float(static_cast<float>(-top), "%.0f m deep in the middle\n") +
           mm_string::from_float(static_cast<float>(rods), "%.0f drill rods reach it");
}
} // namespace

bool is_player_on_map(const c_pseudo_object& object)
{
    return object.type == e_dynamic_object_type::character && object.char_type == e_char_type::player &&
           object.char_render_mode == c_pseudo_object::shown_normally;
}

mm_vec3d get_map_object_position(const c_scene& scene, const c_map_object& object)
{
    if (object.position_type == c_map_object::follows_vehicle)
    {
        mm_mat4d transform;
        if (scene.local_vehicles->get_vehicle_transform(object.vehicle_id, transform))
            return mat4d_get_translation(transform);
        for (const c_map_data::map_vehicle& vehicle : scene.map_data->map_vehicles)
            if (vehicle.vehicle_id == object.vehicle_id)
                return mat4d_get_translation(vehicle.transform);
        if (const c_vehicle_record* const record = scene.vehicles->find_record(object.vehicle_id))
            return record->get_position();
    }
    else if (object.position_type == c_map_object::follows_object)
    {
        if (const c_pseudo_object* const followed = scene.dynamics->find_object(object.object_id))
            return followed->get_position();
    }
    return object.position;
}

static c_map_hover_data find_object_under_pointer(const c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    c_map_hover_data found;
    c_pointer_search search(request);
    for (const c_map_object& object : scene.map_data->map_objects)
    {
        constexpr int32_t last_mission_type = 8; // The types above it mark flags, houses and vehicles.
        const mm_vec3d position = get_map_object_position(scene, object);
        if (!search.find(position))
            continue;
        found = make_hover(map_hover_object, position, object.label, object.hover_label);
        found.value_2 = static_cast<int32_t>(object.map_object_id);
        found.flag_1 = object.marker_type >= 0 && object.marker_type <= last_mission_type;
    }
    return found;
}

static c_map_hover_data find_vehicle_under_pointer(const c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    c_map_hover_data found;
    c_pointer_search search(request);
    for (const c_map_data::map_vehicle& vehicle : scene.map_data->map_vehicles)
    {
        const mm_vec3d& position = mat4d_get_translation(vehicle.transform);
        if ((vehicle.map_kind != 1 && vehicle.map_kind != 2) || !search.find(position))
            continue;
        found = make_hover(map_hover_vehicle, position,
                           vehicle.creator.empty() ? mm_string("Vehicle")
                                                   : get_localized_text_arg(e_text::vehicle_made_by, vehicle.creator),
                           vehicle.name);
        found.flag_1 = vehicle.map_kind == 2;
        found.flag_2 = vehicle.is_editable;
        found.value_2 = static_cast<int32_t>(vehicle.vehicle_id);
    }
    return found;
}

static c_map_hover_data find_label_under_pointer(const c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    c_map_hover_data found;
    c_pointer_search search(request);
    for (const c_map_data::map_tile& tile : scene.map_data->map_tiles)
        for (const c_map_label& label : tile.island.labels)
            if (scene.tiles->revealed_tiles.contains(world_to_tile_index(label.position)) &&
                search.find(label.position))
                found = make_hover(map_hover_label, label.position, label.text);
    for (const c_map_addon_zone& zone : scene.map_data->map_addon_zones)
        if (search.find(zone.position)) // The map shows these also where nobody has been.
            found = make_hover(map_hover_label, zone.position, zone.name);
    return found;
}

static c_map_hover_data find_player_under_pointer(const c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    c_map_hover_data found;
    c_pointer_search search(request);
    if (scene.local_player && search.find(scene.local_player->get_position()))
        return make_hover(map_hover_local_player, scene.local_player->get_position());
    for (const auto& object : scene.dynamics->objects)
    {
        if (!is_player_on_map(*object) || !search.find(object->get_position()))
            continue;
        found = make_hover(map_hover_player, object->get_position(), object->network_name);
        found.values[0] = static_cast<int32_t>(object->char_steam_id);
        found.values[1] = static_cast<int32_t>(object->char_steam_id >> 32);
    }
    return found;
}

static std::vector<c_map_covered_vehicle> find_covered_vehicles(const c_scene& scene,
                                                                const c_event_game_to_logic_map_hover& request,
                                                                const c_map_hover_data& shown)
{
    constexpr size_t max_vehicles = 5;
    std::vector<std::pair<float, const c_map_data::map_vehicle*>> found;
    for (const c_map_data::map_vehicle& vehicle : scene.map_data->map_vehicles)
    {
        const float distance = get_pointer_distance_squared(request, mat4d_get_translation(vehicle.transform));
        const bool is_shown =
            shown.kind == map_hover_vehicle && vehicle.vehicle_id == static_cast<uint32_t>(shown.value_2);
        if (vehicle.map_kind == 1 && vehicle.is_editable && !is_shown && distance < hover_radius_squared)
            found.emplace_back(distance, &vehicle);
    }
    std::ranges::stable_sort(found, {}, &std::pair<float, const c_map_data::map_vehicle*>::first);
    found.resize(std::min(found.size(), max_vehicles));
    std::vector<c_map_covered_vehicle> covered;
    for (const auto& [distance, vehicle] : found)
        covered.push_back({vehicle->vehicle_id, vehicle->name});
    return covered;
}

// Returns a line for each player whose icon the vehicle's covers, as those of its crew do.
static mm_string name_covered_players(const c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    constexpr int max_names = 5;
    mm_string names;
    int count = 0;
    for (const auto& object : scene.dynamics->objects)
        if (is_player_on_map(*object) && object.get() != scene.local_player &&
            get_pointer_distance_squared(request, object->get_position()) < hover_radius_squared &&
            ++count <= max_names)
            names += object->network_name + "\n";
    return names;
}

static c_map_hover_data find_top_icon(c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    const auto is_hit = [&](const mm_vec3d& position)
    { return get_pointer_distance_squared(request, position) < hover_radius_squared; };
    const c_map_data& map = *scene.map_data;
    const auto& revealed = scene.tiles->revealed_tiles;

    const bool is_on_waypoint = request.has_waypoint && is_hit(request.waypoint);
    if (request.is_edge_marker) // whatever else is at the marked place isn't in view
    {
        const c_map_hover_data object = find_object_under_pointer(scene, request);
        return object.kind == map_hover_nothing && is_on_waypoint ? make_hover(map_hover_waypoint, request.waypoint)
                                                                  : object;
    }
    if (c_map_hover_data point = find_tile_point_under_pointer(scene, request); point.kind != map_hover_nothing)
        return point;

    if (get_difficulty_settings().map_show_vehicles)
        if (c_map_hover_data vehicle = find_vehicle_under_pointer(scene, request); vehicle.kind != map_hover_nothing)
            return vehicle;
    if (c_map_hover_data label = find_label_under_pointer(scene, request); label.kind != map_hover_nothing)
        return label;
    if (c_map_hover_data object = find_object_under_pointer(scene, request); object.kind != map_hover_nothing)
        return object;
    if (get_difficulty_settings().map_show_players)
        if (c_map_hover_data player = find_player_under_pointer(scene, request); player.kind != map_hover_nothing)
            return player;
    if (is_on_waypoint)
        return make_hover(map_hover_waypoint, request.waypoint);

    for (const c_map_data::map_tile& tile : map.map_tiles)
        for (const c_map_fuel_station& station : tile.island.fuel_stations)
            if (is_hit(station.position) && revealed.contains({tile.island.tile_x, tile.island.tile_y}))
                return make_hover(map_hover_fuel, station.position, {}, describe_fuel_station(station));
    for (uint32_t i = 0; i < scene.env_data->oil_deposits.size(); ++i)
    {
        const c_scene_oil_deposit& deposit = scene.env_data->oil_deposits[i];
        if (deposit.oil > 0 && is_hit(deposit.pos) && revealed.contains(world_to_tile_index(deposit.pos)))
            return make_hover(map_hover_label, deposit.pos, get_localized_text(e_text::crude_oil),
                              describe_depth(scene, deposit));
    }
    return {};
}

c_map_hover_data resolve_map_hover(c_scene& scene, const c_event_game_to_logic_map_hover& request)
{
    c_map_hover_data found = find_top_icon(scene, request);
    if (request.is_edge_marker || found.kind == map_hover_nothing)
        return found;
    if (found.kind == map_hover_vehicle && get_difficulty_settings().map_show_players)
        found.title = name_covered_players(scene, request) + found.title;
    if (get_difficulty_settings().map_show_vehicles)
        found.covered_vehicles = find_covered_vehicles(scene, request, found);
    if (const c_map_hover_data object = find_object_under_pointer(scene, request);
        object.flag_1 && found.kind != map_hover_object)
        found.covered_mission = static_cast<uint32_t>(object.value_2);
    return found;
}

void apply_event(const c_session& session, const c_event_game_to_logic_map_hover& event)
{
    post_event(session.logic_to_game,
               c_event_logic_to_game_map_update_hover_data{resolve_map_hover(session.scene, event)});
}
