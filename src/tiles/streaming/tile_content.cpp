// A tile's summary, and what the tile adds to the world when it is placed and when it starts simulating.
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "network/events/component_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/objects/scenery_objects.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/track_graph.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "wildlife/sea_animals/animal_type.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

const c_pseudo_data_tile::marker_record* c_pseudo_data_tile::find_marker(uint32_t kind) const
{
    const auto found = std::find_if(markers.begin(), markers.end(), [&](const auto& at) { return at.kind == kind; });
    return found == markers.end() ? nullptr : &*found;
}

static std::optional<uint32_t> get_marker_record_kind(uint32_t marker_type)
{
    switch (marker_type)
    {
    case c_scene_object_tile_marker::fast_travel:
        return c_pseudo_data_tile::marker_record::fast_travel;
    case c_scene_object_tile_marker::loot:
        return c_pseudo_data_tile::marker_record::loot;
    case c_scene_object_tile_marker::npc:
        return c_pseudo_data_tile::marker_record::npc;
    case 10:
        return 7;
    default:
        return marker_type <= 4 ? std::optional(marker_type) : std::nullopt;
    }
}

void c_pseudo_data_tile::set_summary(const c_scene_tile_definition& definition)
{
    const mm_mat4d to_world = get_tile_transform(index);
    static_cast<c_tile_data&>(*this) = definition;
    for (const c_scene_object_tile_marker& marker : definition.tile_markers)
    {
        const mm_mat4d placement = to_world * marker.transform;
        if (const std::optional<uint32_t> kind = get_marker_record_kind(marker.marker_type))
            markers.push_back({placement, *kind, marker.loot_type, marker.string_data, marker.is_in_ocean});
        else if (marker.marker_type == c_scene_object_tile_marker::map_label)
            map_labels.push_back({placement.columns[3].xyz, marker.string_data, marker.icon});
        else if (marker.marker_type == c_scene_object_tile_marker::fuel_purchase)
            fuel_stations.push_back({placement.columns[3].xyz, marker.fluid_type, marker.fluid_is_sell});
    }
    for (const c_scene_object_edit_grid& area : definition.edit_areas)
    {
        for (const c_scene_object_interactable& bench : definition.interactables)
        {
            if (bench.interact_type != c_scene_object_interactable::workbench || bench.target_object_id != area.id)
                continue;
            workbenches.push_back({to_world * area.transform, to_world * bench.transform, bench.size, area.id});
            break;
        }
    }
}

void c_pseudo_data_tile::add_definition_static_meshes(const c_scene_tile_definition& definition)
{
    for (const c_scene_object_static_mesh& mesh : definition.static_meshes)
    {
        if (mesh.is_in_season(get_seasonal_flags()))
            static_meshes.push_back({mesh.file_name, mesh.transform, mesh.is_volcanic_additive, mesh.additive_factor});
    }
}

static void add_tile_railway(c_scene_track_graph& graph, const c_scene_tile_definition& definition,
                             const mm_vec2i& tile)
{
    std::unordered_map<const c_scene_object_train_track*, uint32_t> nodes;
    for (const c_scene_object_train_track& track : definition.train_tracks)
        nodes[&track] = graph.add_node(tile_index_to_world(tile) + track.get_position());
    for (const c_scene_object_train_track& track : definition.train_tracks)
    {
        for (const train_track_link& link : track.links)
            graph.add_edge(nodes[&track], nodes[link.target]);
    }
}

void c_pseudo_data_tile::set_definition(c_scene& scene, const c_scene_tile_definition& definition, bool is_new_world)
{
    constexpr int32_t item_type_without_prop = 60;
    const mm_mat4d to_world = get_tile_transform(index);
    set_summary(definition);

    if (is_new_world)
    {
        for (const c_scene_object_dynamic_marker& marker : definition.dynamic_markers)
        {
            if (marker.item_type != item_type_without_prop)
                scene.dynamics->spawn_object(to_world * marker.transform, e_dynamic_object_type{marker.item_type});
        }
    }
    for (const c_scene_object_mineral_rock& rock : definition.mineral_rocks)
        scene.mineral_manager->rocks.push_back({to_world * rock.transform, rock.ore_type});
    for (const c_scene_object_volcano_marker& marker : definition.volcano_markers)
        scene.volcano_manager->add_from_marker(index, marker);

    add_tile_railway(*scene.track_graph, definition, index);
}

// Returns the id of the vehicle that already stands on the area, or 0. Surplus copies are removed.
static uint32_t claim_default_vehicle(c_vehicle_record_list& vehicles, const c_scene_object_edit_grid& area)
{
    const mm_vec3 corner = vec3_init_from_vec3d(area.get_position()) + area.size / 2;
    uint32_t claimed_id = 0;
    bool is_first = true;
    for (const std::unique_ptr<c_vehicle_record>& record : vehicles.records)
    {
        if (record->remove_requested)
            continue;
        const mm_vec3d offset = record->edit_grid_position - tile_index_to_world(area.tile_coordinate);
        if (!(std::abs(offset.x) < tile_side / 2 && std::abs(offset.z) < tile_side / 2))
            continue;
        const bool has_area_id = record->edit_grid_id == area.id;
        if (!has_area_id && vec3_init_from_vec3d(record->get_position()) != corner)
            continue;
        if (!std::exchange(is_first, false) && record->is_static)
        {
            log_line("Removed %s, a surplus copy of a part of an island.", record->get_log_name().c_str());
            record->request_removal();
        }
        if (has_area_id && claimed_id == 0)
            claimed_id = record->id;
    }
    return claimed_id;
}

void c_pseudo_data_tile::spawn_default_vehicles(c_scene& scene)
{
    for (c_scene_object_edit_grid& area : instance->definition.edit_areas)
    {
        if (!area.is_static || area.spawned_static_vehicle_id != 0 || area.default_vehicle.empty())
            continue;
        area.spawned_static_vehicle_id = claim_default_vehicle(*scene.vehicles, area);
        if (area.spawned_static_vehicle_id != 0)
            continue;

        const mm_string path = "data/debris/" + area.default_vehicle + ".xml";
        c_vehicle_record* const added = load_vehicle_file(scene, *scene.files, path, area.transform, mm_file_root::rom);
        if (!added)
        {
            log_line("The vehicle file \"%s\" of an edit area doesn't exist.", path.c_str());
            continue;
        }
        c_vehicle_record& record = *added;
        record.edit_grid_id = area.id;
        record.edit_grid_position = area.get_position();
        record.on_map = record.player_created = record.is_editable = record.is_invulnerable = false;
        record.is_static = true;
        record.is_render_vehicle = !area.is_invisible_vehicle;
        area.spawned_static_vehicle_id = record.id;
    }
}

// Returns the first line of the station's tooltip. With infinite fuel, it neither takes nor pays money.
static mm_string describe_price(const c_pseudo_data_tile::fuel_station_record& station)
{
    const float price = station.is_sign_free ? 0 : 1 / station.price_factor;
    const e_text fluid = station.fluid_type == fluid_diesel     ? e_text::diesel
                         : station.fluid_type == fluid_jet_fuel ? e_text::jet_fuel
                                                                : e_text::crude_oil;
    return get_localized_text(station.is_sell ? e_text::sell : e_text::buy) + " " + get_localized_text(fluid) + ": $" +
           mm_string::from_float(price, "%.2f") + "/" + get_localized_text(e_text::liter);
}

// Returns the tooltip of the station in its present state.
static mm_string describe_station(const c_pseudo_data_tile::fuel_station_record& station)
{
    if (station.is_leaking)
        return describe_price(station) + "\n<3>Leaks. Repair it with a welding torch, also along its foot";
    if (station.is_unpaid)
        return describe_price(station) + "\nThere isn't enough money";
    return describe_price(station) + mm_string(station.advice) +
           (station.has_hose ? "the hose that lies nearby" : "a hose from an equipment locker") +
           "\nUphill, add a pump";
}

// Returns whether the tooltip is the station's, in whatever state it was. Earlier versions gave other advice below the
// price.
static bool is_own_sign(c_pseudo_data_tile::fuel_station_record station, const mm_string& tooltip)
{
    for (const bool is_free : {false, true})
    {
        station.is_sign_free = is_free;
        if (tooltip.view().starts_with((describe_price(station) + "\n").view()))
            return true;
    }
    return false;
}

void c_pseudo_data_tile::find_fuel_station_vehicles(c_scene& scene)
{
    constexpr double max_distance = 100;
    for (fuel_station_record& station : fuel_stations)
    {
        if (const c_vehicle_record* const known = scene.vehicles->find_record(station.vehicle_id);
            known && !known->remove_requested)
            continue;
        station.vehicle_id = 0;
        double best = max_distance;
        for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
        {
            const mm_vec3d offset = record->get_position() - station.position;
            const double distance = std::hypot(offset.x, offset.z);
            if (!record->is_static || record->remove_requested || !(distance < best))
                continue;
            best = distance;
            station.vehicle_id = record->id;
        }
        station.is_sign_free = get_game_mode_settings().infinite_fuel;
        c_vehicle_record* const found = scene.vehicles->find_record(station.vehicle_id);
        if (found && (found->custom_tooltip.empty() || is_own_sign(station, found->custom_tooltip)))
            found->custom_tooltip = describe_station(station);
    }
}

static bool has_hose_nearby(const c_scene& scene, const mm_vec3d& position)
{
    constexpr double max_distance = 5; // meters
    return std::ranges::any_of(scene.dynamics->live_objects,
                               [&](const c_pseudo_object* object)
                               {
                                   return object->type == e_dynamic_object_type::item &&
                                          object->item.item == c_item_data::inventory_equipment_hose &&
                                          !object->is_marked_for_removal() &&
                                          vec3d_distance(object->get_position(), position) < max_distance;
                               });
}

// Corrects the tooltip after something that it states has changed, unless an addon has replaced it.
static void update_sign(const c_scene& scene, mm_network_api& network, c_pseudo_data_tile::fuel_station_record& station,
                        bool is_leaking, bool is_unpaid)
{
    constexpr uint32_t ticks_per_search = 60;
    const bool is_free = get_game_mode_settings().infinite_fuel;
    const bool has_hose =
        scene.logic_step_count % ticks_per_search == 0 ? has_hose_nearby(scene, station.position) : station.has_hose;
    if (station.is_sign_free == is_free && station.is_leaking == is_leaking && station.has_hose == has_hose &&
        station.is_unpaid == is_unpaid)
        return;
    station.is_sign_free = is_free;
    station.is_leaking = is_leaking;
    station.has_hose = has_hose;
    station.is_unpaid = is_unpaid;
    const c_vehicle_record* const vehicle = scene.vehicles->find_record(station.vehicle_id);
    if (vehicle && is_own_sign(station, vehicle->custom_tooltip))
        network.send_to_all<c_server_to_client_event_set_vehicle_tooltip>(station.vehicle_id,
                                                                          describe_station(station));
}

static bool has_hole(const c_scene_vehicle_body& body, uint32_t compartment)
{
    const auto is_side = [&](const c_vehicle_body_breach_side& side)
    { return side.key == static_cast<int32_t>(compartment); };
    return std::ranges::any_of(body.breaches.get(), [&](const c_vehicle_body_breach& breach)
                               { return std::ranges::any_of(breach.sides, is_side); });
}

namespace
{
// The largest compartment of a fuel station's vehicle, with which the station trades.
struct station_tank
{
    station_tank(const c_scene& scene, const c_pseudo_data_tile::fuel_station_record& owner) : station(owner)
    {
        vehicle = scene.local_vehicles->find_vehicle(owner.vehicle_id);
        for (uint32_t body = 0; vehicle && body < vehicle->bodies.size(); ++body)
        {
            const auto& compartments = vehicle->bodies[body]->simulation.compartments;
            for (uint32_t i = 0; i < compartments.size(); ++i)
            {
                if (!store || compartments[i]->capacity > store->capacity)
                    std::tie(store, body_index, index) = std::tuple(compartments[i].get(), body, i);
            }
        }
    }

    // What flows into a leaking tank ends in the sea, and the players would pay for it.
    bool is_leaking() const { return !station.is_sell && has_hole(*vehicle->bodies[body_index], index); }
    bool trades(uint32_t fluid) const { return store && station.fluid_type == fluid; }
    void change(mm_network_api& network, float amount, int32_t price, uint32_t fluid) const
    {
        network.send_to_all<c_server_to_client_event_purchase_fuel_from_vehicle>(
            station.vehicle_id, static_cast<int32_t>(body_index), static_cast<int32_t>(index), amount, price,
            static_cast<int32_t>(fluid), station.position);
    }

    const c_pseudo_data_tile::fuel_station_record& station;
    const c_scene_vehicle* vehicle = nullptr;
    c_vehicle_compartment* store = nullptr; // null while the vehicle isn't loaded
    uint32_t body_index = 0, index = 0;
};
} // namespace

// Removes what the station doesn't trade. Otherwise, sea water that somebody pumps in would fill the tank, or be sold
// as fuel. What another station of the tile trades goes there. Otherwise, the players would pay without end for what a
// hose carries from one station to another.
static void remove_foreign_fluids(const station_tank& tank, const std::vector<station_tank>& tanks,
                                  mm_network_api& network)
{
    constexpr float max_foreign_volume = 0.1f; // of each fluid; less isn't worth an event
    for (uint32_t type = 0; type < fluid_type_count; ++type)
    {
        const float volume = tank.store->contents.vol[type];
        if (tank.trades(type) || volume <= max_foreign_volume)
            continue;
        const auto trader = std::ranges::find_if(tanks, [&](const station_tank& other) { return other.trades(type); });
        const bool is_traded = trader != tanks.end() && !trader->is_leaking();
        if (is_traded)
            trader->change(network, clamped(trader->store->capacity - trader->store->contents.vol_total, 0.0f, volume),
                           /*price*/ 0, type);
        if (is_traded || !tank.is_leaking()) // the sea may come in through the hole in each tick
            tank.change(network, -volume, /*price*/ 0, type);
    }
}

void c_pseudo_data_tile::update_fuel_stations(const c_scene& scene, mm_network_api& network)
{
    const c_game_mode_settings& rules = get_game_mode_settings();
    int32_t money = rules.infinite_fuel || rules.infinite_money ? INT32_MAX : scene.game_data->currency;
    std::vector<station_tank> tanks;
    for (const fuel_station_record& station : fuel_stations)
        tanks.emplace_back(scene, station);
    for (uint32_t i = 0; i < fuel_stations.size(); ++i)
    {
        fuel_station_record& station = fuel_stations[i];
        const station_tank& tank = tanks[i];
        const bool was_leaking = station.is_leaking;
        const bool is_leaking = tank.store ? tank.is_leaking() : was_leaking;
        update_sign(scene, network, station, is_leaking, !station.is_sell && money <= 0);
        if (!tank.store || station.fluid_type >= fluid_type_count)
            continue;
        const bool was_loaded = std::exchange(tank.store->keeps_fuels_apart, true);
        remove_foreign_fluids(tank, tanks, network);

        const float volume = tank.store->contents.vol[station.fluid_type];
        const float amount = 0.1f * station.price_factor;
        if (station.is_sell)
        {
            if (volume > amount)
                tank.change(network, -amount, rules.infinite_fuel ? 0 : -1, station.fluid_type);
            continue;
        }

        // The players pay at once for what has flowed out. What leaks, or is missing when the vehicle loads, costs them
        // nothing. A new station, or one that was empty, starts full and then fills its own pipes, for which nobody
        // should pay.
        constexpr float least = 0.95f;
        const bool is_refilled = volume + amount < least * tank.store->capacity && (!was_loaded || was_leaking);
        const float full = is_refilled ? 1 : least;
        const bool was_selling = was_loaded && !tank.store->is_outlet_closed;
        const auto missing = static_cast<int32_t>(max(full * tank.store->capacity - volume, 0.0f) / amount);
        const int32_t units = is_leaking ? 0 : was_selling ? min(missing, max(money, 0)) : missing;
        const int32_t price = was_selling && !rules.infinite_fuel ? units : 0;
        if (units > 0)
            tank.change(network, static_cast<float>(units) * amount, price, station.fluid_type);
        money -= price;
        tank.store->is_outlet_closed = is_leaking || money <= 0;
    }
}

void c_pseudo_data_tile::spawn_sea_animals(c_scene& scene)
{
    using enum e_animal_descriptor_type;
    constexpr int32_t first_whale_row = 65;
    const mm_vec3d center = tile_index_to_world(index);
    const auto one_in = [](int32_t chances) { return mm_rand() % chances == 0; };
    const auto spawn = [&](e_animal_descriptor_type kind, double height, float scale)
    {
        mm_mat4d placement;
        placement.columns[3].xyz = center + mm_vec3d{random_range_f32(-500, 500), height, random_range_f32(-500, 500)};
        if (const c_pseudo_object* const animal =
                scene.dynamics->spawn_animal(scale, placement, static_cast<int32_t>(kind)))
            instance->sea_animals.push_back(animal->id);
    };
    const auto spawn_group = [&](e_animal_descriptor_type kind, double height)
    {
        for (int32_t left = mm_rand() % 4 + 1; left > 0; --left)
            spawn(kind, height, random_range_f32(0.5f, 2));
    };

    const c_difficulty_settings& settings = get_difficulty_settings();
    const bool is_open_water = !instance->definition.is_island;
    if (settings.sharks && is_open_water && one_in(150))
        spawn_group(shark, -10);
    if (is_open_water && index.y >= first_whale_row && one_in(8))
        spawn_group(whale, -50);
    if (settings.megalodon && is_open_water && one_in(1000))
        spawn(shark, -50, 11);
    if (settings.megalodon && one_in(200) && instance->get_sea_floor_height(center.x, center.z) < -150)
        spawn(kraken, -100, 1);
}
