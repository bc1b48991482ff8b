#include "scripting/addons/addon_spawner.h"

#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "platform/settings/content_packs.h"
#include "scene/scene.h"
#include "scene/streaming/first_spawn_fill.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "wildlife/creatures/creature_definition.h"
#include "wildlife/sea_animals/animal_type.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <algorithm>
#include <unordered_map>

namespace
{

constexpr mm_vec3d arctic_middle = {0, 0, 114000};
constexpr float island_search_radius = 50000;
constexpr float track_search_radius = 150000;
constexpr double max_spawn_number = 1e6; // of places and sizes: far beyond the world, and harmless to all that takes it

mm_mat4d get_spawn_transform(const c_addon_component& component, const mm_mat4d& transform, bool use_spawn_transform)
{
    mm_mat4d result = use_spawn_transform ? transform * mat4d_init_from_mat4(component.spawn_transform) : transform;
    const mm_vec3& offset = component.spawn_local_offset;
    mat4d_get_translation(result) = result * mm_vec3d{offset.x, offset.y, offset.z};
    return result;
}

bool is_spawnable(const mm_mat4d& transform, const mm_aabb& bounds)
{
    const auto is_near = [](const mm_vec3d& v) { return vec3d_length(v) <= max_spawn_number; }; // not if it's no number
    return is_near(bounds.min) && is_near(bounds.max) &&
           std::all_of(std::begin(transform.columns), std::end(transform.columns),
                       [&](const mm_vec4d& column) { return is_near(column.xyz) && std::isfinite(column.w); });
}

c_pseudo_object& spawn_addon_character(c_pseudo_object_table& objects, const c_addon_component& component,
                                       const mm_mat4d& transform)
{
    constexpr uint32_t outfit_slot = c_character_inventory::slot_count - 1;
    c_pseudo_object& character = objects.spawn_character(
        transform, component.character_type == addon_character_survivor ? e_char_type::npc : e_char_type::inactive_npc,
        component.character_outfit_category, static_cast<uint32_t>(mm_rand()), {});
    const auto outfit = static_cast<c_item_data::e_item>(component.character_special_outfit);
    if (get_item_definition(outfit).category == e_item_category::outfit)
    {
        c_item_data item = make_full_item(outfit);
        const float hue = random_range_f32(0, 1);
        item.color = color8_from_hsv(hue, random_range_f32(0, 1), 1);
        character.set_inventory_item(outfit_slot, item);
    }
    return character;
}

// Returns null for an unknown type.
c_pseudo_object* spawn_addon_animal(c_pseudo_object_table& objects, int32_t animal_type, const mm_mat4d& transform)
{
    const auto spawn = [&](float scale, e_animal_descriptor_type kind)
    { return objects.spawn_animal(scale, transform, static_cast<int32_t>(kind)); };
    constexpr float megalodon_scale = 11;
    switch (animal_type)
    {
    case addon_animal_shark:
        return spawn(1, e_animal_descriptor_type::shark);
    case addon_animal_whale:
        return spawn(1, e_animal_descriptor_type::whale);
    case addon_animal_megalodon:
        return spawn(megalodon_scale, e_animal_descriptor_type::shark);
    case addon_animal_kraken:
        return spawn(1, e_animal_descriptor_type::kraken);
    default:
        return nullptr;
    }
}

// A playlist gives the ground that it stands on, its record the middle of its body.
c_pseudo_object* spawn_addon_creature(c_pseudo_object_table& objects, int32_t creature_type, mm_mat4d transform)
{
    constexpr float clearance = 0.06f; // meters
    const c_creature_definition* const definition = get_creature_definition(creature_type);
    if (!definition)
        return nullptr;
    transform.columns[3].xyz.y += (definition->capsule_radius + definition->leg_height) * definition->scale + clearance;
    return objects.spawn_creature(1, transform, creature_type);
}

c_pseudo_object& spawn_addon_flare(c_pseudo_object_table& objects, const c_addon_component& component,
                                   const mm_mat4d& transform)
{
    c_pseudo_object& flare = *objects.spawn_object(transform, e_dynamic_object_type::flare);
    flare.flare_state = component.is_flare_lit ? 2 : 1;
    flare.flare_color = color8_from_hsv(clamped(component.flare_hue, 0.0f, 1.0f), 1, 1);
    return flare;
}

c_pseudo_object& spawn_addon_fire(c_pseudo_object_table& objects, const c_addon_component& component,
                                  const mm_mat4d& transform)
{
    c_pseudo_object& fire = *objects.spawn_object(transform, e_dynamic_object_type::fire);
    fire.fire_size = component.zone_radius;
    fire.is_fire_lit = component.is_fire_lit;
    fire.is_explosion = component.is_explosion;
    fire.explosion_magnitude = component.explosion_magnitude;
    fire.parent_relative_transform = component.vehicle_parent_transform;
    return fire;
}

// Null for a kind that there isn't.
c_pseudo_object* spawn_addon_object(c_pseudo_object_table& objects, const c_addon_component& component,
                                    const mm_mat4d& transform)
{
    switch (component.component_type)
    {
    case e_addon_component_type::character:
        return &spawn_addon_character(objects, component, transform);
    case e_addon_component_type::flare:
        return &spawn_addon_flare(objects, component, transform);
    case e_addon_component_type::fire:
        return &spawn_addon_fire(objects, component, transform);
    case e_addon_component_type::loot:
    {
        c_pseudo_object* const loot = objects.spawn_object(transform, e_dynamic_object_type::loot);
        loot->loot_type = component.loot_type;
        return loot;
    }
    case e_addon_component_type::animal:
        return spawn_addon_animal(objects, component.animal_type, transform);
    case e_addon_component_type::creature:
        return spawn_addon_creature(objects, component.creature_type, transform);
    default:
        return objects.spawn_object(transform, static_cast<e_dynamic_object_type>(component.dynamic_object_type));
    }
}

} // namespace

// ---- Where ----

std::optional<mm_vec2i> c_addon_spawner::find_tile(const c_addon_location& location, const c_addon_ocean_range& range,
                                                   const mm_ring_queue<mm_vec2i>& excluded) const
{
    const std::string_view name = location.tile;
    if (name.empty())
        return scene.tiles->find_ocean_tile_in_range(0, range.temperate, {}, excluded);
    if (name == "arctic_ocean")
        return scene.tiles->find_ocean_tile_in_range(0, range.arctic, arctic_middle, excluded);
    if (name.find("arid") != name.npos && !is_arid_content_enabled())
        return std::nullopt;
    if (std::ranges::find(scene.tiles->tiles, location.tile, &c_pseudo_data_tile::name) == scene.tiles->tiles.end())
        log_once("The addon \"%s\" can't place its location \"%s\": the world has no tile \"%s\".",
                 addon.folder_path.c_str(), location.name.c_str(), location.tile.c_str());
    return scene.tiles->find_nearest_tile_by_name(
        name.find("track") != name.npos ? track_search_radius : island_search_radius,
        is_unique_tile_name(name) ? arctic_middle : mm_vec3d(), location.tile, excluded);
}

void c_addon_spawner::spawn_environments()
{
    mm_ring_queue<mm_vec2i> taken_tiles;
    size_t component_count = 0;
    for (const c_addon_location& location : addon.locations)
    {
        const uint32_t wanted =
            location.env_mod_spawn_num != 0 ? location.env_mod_spawn_num : scene.tiles->tiles.size();
        for (uint32_t placed = 0; location.is_env_mod && placed < wanted; ++placed)
        {
            const std::optional<mm_vec2i> tile = find_tile(location, environment_range, taken_tiles);
            if (!tile)
                break;
            if ((component_count += location.components.size()) > max_environment_components)
            {
                log_line("The addon \"%s\" has too many components. The rest is left out.", addon.folder_path.c_str());
                return;
            }
            taken_tiles.push_back(*tile);
            spawn_location(location, get_tile_transform(*tile));
            add_path_nodes(location, get_tile_transform(*tile));
        }
    }
}

// A link to what is no node of this location is left out.
void c_addon_spawner::add_path_nodes(const c_addon_location& location, const mm_mat4d& transform)
{
    mm_ring_queue<c_tile_streaming_manager::addon_node>& nodes = scene.tiles->addon_nodes;
    const uint32_t first = nodes.size();
    std::unordered_map<uint32_t, uint32_t> index_by_id;
    for (const c_addon_component& component : location.components)
    {
        const mm_mat4d place = get_spawn_transform(component, transform, true);
        if (component.component_type != e_addon_component_type::graph_node || !is_spawnable(place, {}))
            continue;
        index_by_id.emplace(component.id, nodes.size());
        const mm_vec3d& position = mat4d_get_translation(place);
        nodes.push_back(
            {{static_cast<float>(position.x), static_cast<float>(position.z)}, component.graph_links, component.tags});
    }
    for (uint32_t i = first; i < nodes.size(); ++i)
    {
        for (const uint32_t id : mm_ring_queue<uint32_t>(std::move(nodes[i].links)))
        {
            if (const auto linked = index_by_id.find(id); linked != index_by_id.end())
                nodes[i].links.push_back(linked->second);
        }
    }
}

// ---- What ----

std::vector<c_addon_spawned_component> c_addon_spawner::spawn_location(const c_addon_location& location,
                                                                       const mm_mat4d& transform)
{
    std::vector<c_spawned> all;
    std::unordered_map<uint32_t, uint32_t> vehicle_by_component;
    for (const c_addon_component& component : location.components)
    {
        std::optional<c_spawned> spawned = spawn_addon_location_components(component, transform, true);
        if (!spawned)
            continue;
        if (component.component_type == e_addon_component_type::vehicle && component.id != 0)
            vehicle_by_component.emplace(component.id, spawned->record.global_vehicle_id);
        all.push_back(std::move(*spawned));
    }

    std::vector<c_addon_spawned_component> records;
    for (c_spawned& spawned : all)
    {
        const auto parent = vehicle_by_component.find(spawned.component->vehicle_parent_id);
        if (parent != vehicle_by_component.end())
            attach_to_vehicle(spawned, parent->second);
        records.push_back(std::move(spawned.record));
    }
    return records;
}

std::optional<c_addon_spawned_component> c_addon_spawner::spawn_component(const c_addon_component& component,
                                                                          const mm_mat4d& transform,
                                                                          bool use_spawn_transform,
                                                                          uint32_t parent_vehicle_id)
{
    std::optional<c_spawned> spawned = spawn_addon_location_components(component, transform, use_spawn_transform);
    if (!spawned)
        return std::nullopt;
    if (scene.vehicles->find_record(parent_vehicle_id))
        attach_to_vehicle(*spawned, parent_vehicle_id);
    return std::move(spawned->record);
}

// Zones stay when the rest of a location is mined, emptied or despawned. An addon that spawns the location again gets
// the zone that is already there.
static c_addon_spawned_component& find_or_add_zone(c_scene& scene, const c_addon_spawned_component& added)
{
    const auto is_same = [&](const std::unique_ptr<c_addon_spawned_component>& zone)
    {
        return zone->vehicle_parent_id == 0 && zone->component_type == added.component_type &&
               zone->transform == added.transform && zone->display_name == added.display_name &&
               zone->tags_full == added.tags_full && zone->zone_type == added.zone_type &&
               zone->zone_radius == added.zone_radius && zone->zone_box == added.zone_box;
    };
    constexpr uint32_t max_searched = 1000; // a location may have tens of thousands of zones
    const auto end = scene.cargo.begin() + min(scene.cargo.size(), max_searched);
    const auto known = std::find_if(scene.cargo.begin(), end, is_same);
    if (known == end)
        return *scene.cargo.push_back(std::make_unique<c_addon_spawned_component>(added));
    **known = added;
    return **known;
}

std::optional<c_addon_spawner::c_spawned>
c_addon_spawner::spawn_addon_location_components(const c_addon_component& component, const mm_mat4d& transform,
                                                 bool use_spawn_transform)
{
    using enum e_addon_component_type;
    mm_mat4d place = get_spawn_transform(component, transform, use_spawn_transform);
    if (!is_spawnable(place, component.spawn_bounds))
        return std::nullopt;
    if (component.is_sea_floor_object)
        mat4d_get_translation(place).y += scene.tiles->compute_sea_floor_height(mat4d_get_translation(place));
    c_spawned spawned = {make_spawned_component(component, place), &component};
    const e_addon_component_type type = component.component_type;
    const bool has_object = type == object || type == character || type == flare || type == fire || type == loot ||
                            type == animal || type == creature;
    if ((type == vehicle && !spawn_vehicle(spawned.record, component)) ||
        (has_object && !spawn_object(spawned.record, component)))
        return std::nullopt;
    if (is_addon_zone(type))
        spawned.zone = &find_or_add_zone(scene, spawned.record);
    notify_component_spawned(spawned.record);
    return spawned;
}

// Its file is the one in the addon's folder, whatever the playlist says.
c_vehicle_record* c_addon_spawner::load_vehicle(const c_addon_component& component, const mm_mat4d& place)
{
    mm_file_root store = addon.file_store;
    mm_string path =
        addon.folder_path + "/" + mm_string::from_int(static_cast<int32_t>(component.id), "vehicle_%u.xml");
    if (!confine_addon_path(store, path))
        return nullptr;
    c_vehicle_record* const added = load_vehicle_file(scene, files, path, place, store);
    if (!added)
    {
        log_line("The addon's vehicle \"%s\" doesn't exist.", path.c_str());
        return nullptr;
    }
    c_vehicle_record& vehicle = *added;
    vehicle.player_created = false;
    vehicle.bounds = component.spawn_bounds;
    vehicle.is_editable = component.vehicle_is_editable;
    vehicle.is_invulnerable = component.vehicle_is_invulnerable;
    vehicle.on_map = component.vehicle_is_show_on_map;
    vehicle.is_static = component.vehicle_is_static;
    vehicle.is_no_sleep = component.vehicle_is_no_sleep;
    vehicle.edit_grid_id = addon_vehicle_grid_id;
    vehicle.addon_tags = component.tags;
    vehicle.addon_display_name = component.display_name;
    if (component.vehicle_is_transponder_active)
        vehicle.active_transponders.push_back(
            {vehicle.id, c_active_transponder::no_body, {}, true, vehicle.get_position()});
    scene.register_vehicle_transponders(vehicle);
    return &vehicle;
}

c_vehicle_record* c_addon_spawner::add_vehicle(const c_addon_component& component, const mm_mat4d& transform)
{
    const mm_mat4d place = get_spawn_transform(component, transform, /*use_spawn_transform*/ false);
    return is_spawnable(place, component.spawn_bounds) ? load_vehicle(component, place) : nullptr;
}

bool c_addon_spawner::spawn_vehicle(c_addon_spawned_component& spawned, const c_addon_component& component)
{
    c_vehicle_record* const vehicle = load_vehicle(component, spawned.transform);
    if (!vehicle)
        return false;
    vehicle->is_mission = true;
    vehicle->parent_mission_path = addon.get_full_path();
    vehicle->parent_mission_component_id = component.id;
    spawned.global_vehicle_id = vehicle->id;
    return true;
}

bool c_addon_spawner::spawn_object(c_addon_spawned_component& spawned, const c_addon_component& component)
{
    using enum e_addon_component_type;
    c_pseudo_object* const made = spawn_addon_object(*scene.dynamics, component, spawned.transform);
    if (!made)
        return false;
    made->bounds = component.spawn_bounds;
    if (component.component_type != flare && component.component_type != fire && component.component_type != loot)
        made->network_name = component.display_name;
    made->is_mission = true;
    made->parent_mission_path = addon.get_full_path();
    made->parent_mission_component_id = component.id;
    spawned.dynamic_object_id = made->id;
    return true;
}

void c_addon_spawner::notify_component_spawned(const c_addon_spawned_component& spawned)
{
    if (spawned.component_type == e_addon_component_type::vehicle)
        scene.scripts->call_on_vehicle_spawn(spawned.global_vehicle_id, c_playlist_script_host::no_peer,
                                             spawned.spawn_position_world, 0);
    scene.scripts->call_on_spawn_addon_component(spawned.get_spawned_id(), spawned.display_name,
                                                 get_addon_component_type_name(spawned.component_type), addon_index);
}

// Only zones, fires and buttons ride on vehicles.
void c_addon_spawner::attach_to_vehicle(c_spawned& spawned, uint32_t vehicle_id)
{
    const e_addon_component_type type = spawned.record.component_type;
    if (!spawned.zone && type != e_addon_component_type::fire && type != e_addon_component_type::button)
        return;
    spawned.record.vehicle_parent_id = vehicle_id;
    if (spawned.zone)
        spawned.zone->vehicle_parent_id = vehicle_id;
    if (c_pseudo_object* const fire = scene.dynamics->find_object(spawned.record.dynamic_object_id))
        fire->fire_vehicle_parent_id = vehicle_id;
}
