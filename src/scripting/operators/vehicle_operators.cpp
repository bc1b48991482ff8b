#include "scripting/operators/script_operators.h"

#include "characters/character.h"
#include "environment/expiring_records.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/log.h"
#include "foundation/math/geometry.h"
#include "foundation/math/rigid_transform.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "scene/contacts/contact_log.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "scene/streaming/lost_vehicles.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/vehicle_room.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawner.h"
#include "scripting/host/script_host.h"
#include "scripting/operators/lua_tables.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

static c_scene_vehicle* get_loaded_vehicle(const c_vehicle_record* record)
{
    return record && record->entry && record->entry->is_ready() ? record->entry->vehicle.get() : nullptr;
}

// Returns the first body, unless the vehicle is about to be reloaded and its record has already left it behind.
static const c_scene_vehicle_body* get_tracked_body(const c_vehicle_record& record)
{
    const c_scene_vehicle* const vehicle = get_loaded_vehicle(&record);
    if (!vehicle || record.entry->remove_requested || !vehicle->bodies[0]->physics_object)
        return nullptr;
    return vehicle->bodies[0].get();
}

c_vehicle_record* c_script_operators::find_vehicle(uint32_t id) const
{
    return scene.vehicles->find_record(id);
}

// ---- Spawning and despawning ----

c_vehicle_record* c_script_operators::spawn_vehicle(mm_file_system& files, const mm_string& path,
                                                    const mm_mat4d& transform, mm_file_root store)
{
    c_vehicle_record* const record = load_vehicle_file(scene, files, path, transform, store);
    if (record)
        scene.scripts->queue_vehicle_spawn_notification(record->id, c_playlist_script_host::no_peer,
                                                        record->get_position());
    else
        log_once("A script can't spawn the vehicle \"%s\": the file doesn't exist.", path.c_str());
    return record;
}

static const c_addon_component* find_addon_vehicle_component(const c_addon& addon, uint32_t component_id)
{
    for (const c_addon_location& location : addon.locations)
        for (const c_addon_component& component : location.components)
            if (component.component_type == e_addon_component_type::vehicle && component.id == component_id)
                return &component;
    return nullptr;
}

c_vehicle_record* c_script_operators::spawn_addon_vehicle(mm_file_system& files, uint32_t addon_index,
                                                          uint32_t component_id, const mm_mat4d& transform)
{
    const c_addon* const addon = scene.missions_global->get_addon(addon_index);
    const c_addon_component* const component = addon ? find_addon_vehicle_component(*addon, component_id) : nullptr;
    if (!component)
        return nullptr;
    c_vehicle_record* const record =
        c_addon_spawner(scene, files, *addon, addon_index).add_vehicle(*component, transform);
    if (record)
        scene.scripts->queue_vehicle_spawn_notification(record->id, c_playlist_script_host::no_peer,
                                                        record->get_position());
    return record;
}

// Only vehicles that players have bought are reported, and only to absent owners. Addons notify the others themselves:
// many remove a vehicle at its owner's request.
void c_script_operators::report_removal(mm_network_api& network, std::vector<const c_vehicle_record*> removed)
{
    std::erase_if(removed, [](const c_vehicle_record* record)
                  { return record->spawner_account == 0 || record->remove_requested || record->is_discard; });
    notify_owners(*scene.vehicles, network, {.cause = "An addon removed", .is_for_absent_only = true}, removed);
    for (const c_vehicle_record* const record : removed)
        removed_vehicles.add(*record);
}

void c_script_operators::log_removed_vehicles(const mm_network_api& network)
{
    for (const std::string& vehicles : removed_vehicles.take_texts(network))
        log_line("An addon removed %s.", vehicles.c_str());
}

void c_script_operators::despawn_vehicle(mm_network_api& network, uint32_t id, bool is_instant)
{
    c_vehicle_record* const record = find_vehicle(id);
    if (!record)
    {
        const bool is_gone = id != 0 && id <= scene.vehicles->vehicle_counter; // so the scripts already know
        if (is_instant && !is_gone)
            scene.scripts->call_on_vehicle_despawn(id, c_playlist_script_host::no_peer);
        return;
    }
    report_removal(network, {record});
    record->is_discard |= !is_instant;
    if (is_instant || !record->entry)
        ::despawn_vehicle(scene, *record, c_playlist_script_host::no_peer);
}

void c_script_operators::clean_vehicles(mm_network_api& network)
{
    std::vector<c_vehicle_record*> removed; // collected first, because the callbacks may spawn vehicles
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
        if (record->player_created)
            removed.push_back(record.get());
    report_removal(network, {removed.begin(), removed.end()});
    for (c_vehicle_record* const record : removed)
        ::despawn_vehicle(scene, *record, c_playlist_script_host::no_peer);
}

// ---- Moving. A loaded vehicle moves by being unloaded, and loaded again at its record's transform ----

void c_script_operators::detach_all_from_vehicle(mm_network_api& network, uint32_t id)
{
    if (const c_scene_vehicle* const vehicle = get_loaded_vehicle(find_vehicle(id)))
        for (const auto& [body_index, seat] : vehicle->registries.seats)
        {
            vacate_seat(scene, network, *seat);
            if (seat->character)
                unseat_character(scene, *seat->character);
        }
    for (uint32_t i = 0; i < scene.dynamics->live_objects.size(); ++i) // the callbacks may add objects
    {
        c_scene_object_character* const character = scene.dynamics->live_objects[i]->get_character();
        if (character && character->ladder.on_vehicle.is_attached && character->ladder.on_vehicle.vehicle_id == id)
            leave_ladder(scene, *character, {});
    }
    detach_all_from({c_detach_target::vehicle, id}, e_removal::relocation, *scene.dynamics, *scene.physics);
    scene.ropes->release_vehicle_ropes_for_move(*scene.physics, id);
}

bool c_script_operators::set_vehicle_pos(mm_network_api& network, uint32_t id, const mm_mat4d& transform, bool is_safe)
{
    c_vehicle_record* const record = find_vehicle(id);
    if (!record)
        return false;
    if (const c_scene_vehicle* const vehicle = get_loaded_vehicle(record); vehicle && !vehicle->is_incomplete)
        vehicle->get_bounds(record->bounds); // the next synchronization may come too late
    mm_mat4d target = transform;
    mm_vec3d& position = mat4d_get_translation(target);
    if (is_safe && position != record->get_position())
        target = find_vehicle_room(scene, *record, target).value_or(record->transform);
    if (position == record->get_position())
        return false;

    scene.scripts->queue_vehicle_teleport_notification(id, c_playlist_script_host::no_peer, record->get_position());
    if (const c_scene_vehicle_body* const body = get_tracked_body(*record))
        position += record->get_position() - mat4d_get_translation(body->physics_object->transform);
    const mm_mat4d source = std::exchange(record->transform, target);
    record->starts_at_rest = true;
    record->is_restored |= is_safe;
    if (record->entry)
        record->entry->remove_requested = true;
    detach_all_from_vehicle(network, id);
    move_fires_with_vehicle(id, source, target, *scene.dynamics, *scene.physics);
    return true;
}

void c_script_operators::reset_vehicle_state(mm_network_api& network, mm_file_system& files, uint32_t id)
{
    c_vehicle_record* const record = find_vehicle(id);
    if (!record)
        return;
    scene.scripts->queue_vehicle_teleport_notification(id, c_playlist_script_host::no_peer, record->get_position());
    // A record follows the center of mass, but a first spawn places the origin of the voxel grid.
    if (const c_scene_vehicle_body* const body = get_tracked_body(*record))
        mat4d_get_translation(record->transform) = record->transform * vec3d_init_from_vec3(-body->centre_of_mass);
    record->is_reset = true;
    start_as_new(scene, files, *record);
    detach_all_from_vehicle(network, id);
}

// ---- Queries ----

std::optional<mm_mat4d> c_script_operators::get_vehicle_pos(uint32_t id, const mm_vec3i* voxel) const
{
    const c_vehicle_record* const record = find_vehicle(id);
    if (!record)
        return std::nullopt;
    const c_scene_vehicle* const vehicle = voxel ? get_loaded_vehicle(record) : nullptr;
    const c_scene_vehicle_body* const body = vehicle ? vehicle->find_body_at_voxel(*voxel) : nullptr;
    if (!body)
        return record->transform;
    mm_mat4d transform = body->physics_object ? body->physics_object->transform : vehicle->transform;
    mat4d_get_translation(transform) =
        transform * vec3d_init_from_vec3(voxel_to_position(*voxel) - body->centre_of_mass);
    return transform;
}

bool c_script_operators::is_location_clear(const mm_mat4d& transform, const mm_vec3& size) const
{
    const mm_vec3d half = vec3d_init_from_vec3(size / 2);
    return is_clear_of_vehicles(scene, {transform, {-half, half}});
}

mm_string c_script_operators::get_vehicle_name(const c_vehicle_record& record)
{
    std::string_view name = record.source_path;
    name.remove_prefix(name.rfind('/') + 1);
    return name.substr(0, name.rfind('.'));
}

bool c_script_operators::get_vehicle_simulating(const c_vehicle_record& record)
{
    return get_loaded_vehicle(&record) != nullptr;
}

bool c_script_operators::get_vehicle_data(lua_State* lua, uint32_t id) const
{
    const c_vehicle_record* const record = find_vehicle(id);
    if (!record)
        return false;
    const c_scene_vehicle* const vehicle = get_loaded_vehicle(record);
    lua_newtable(lua);
    set_lua_field(lua, "filename", get_vehicle_name(*record));
    set_lua_field(lua, "simulating", vehicle != nullptr);
    set_lua_field(lua, "transform", record->transform);
    if (vehicle)
    {
        double voxel_count = 0;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
            voxel_count += body->voxel_map.count();
        set_lua_field(lua, "voxels", voxel_count);
        push_vehicle_components(lua, id);
        lua_setfield(lua, -2, "components");
    }
    lua_newtable(lua);
    lua_Integer occupant_count = 0;
    for (uint32_t i = 0; vehicle && i < vehicle->registries.seats.size(); ++i)
    {
        const c_scene_vehicle_component_seat& seat = *vehicle->registries.seats[i].component;
        if (!seat.has_occupant())
            continue;
        lua_pushinteger(lua, seat.character ? seat.character->record->id : seat.creature_link);
        lua_rawseti(lua, -2, ++occupant_count);
    }
    lua_setfield(lua, -2, "characters");
    set_lua_field(lua, "mass", vehicle ? vehicle->total_mass : 0.0f);
    set_tag_fields(lua, record->addon_tags);
    set_lua_field(lua, "editable", record->is_editable);
    set_lua_field(lua, "invulnerable", record->is_invulnerable);
    set_lua_field(lua, "static", record->is_static);
    return true;
}

uint32_t c_script_operators::get_vehicle_fire_count(uint32_t id) const
{
    uint32_t count = 0;
    if (const c_scene_vehicle* const vehicle = get_loaded_vehicle(find_vehicle(id)))
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
            count += body->fire.count_cells();
    return count;
}

// ---- Changes ----

void c_script_operators::set_vehicle_transponder(uint32_t id, bool is_active)
{
    c_vehicle_record* const record = find_vehicle(id);
    if (!record)
        return;
    remove_ended(record->active_transponders,
                 [](const c_active_transponder& stored) { return stored.body_id == c_active_transponder::no_body; });
    remove_ended(scene.env_data->transponders,
                 [&](const mm_shared_ptr<c_scene_transponder>& beacon)
                 {
                     return static_cast<uint32_t>(beacon->vehicle_global_id) == id &&
                            static_cast<uint32_t>(beacon->body_id) == c_active_transponder::no_body;
                 });
    if (!is_active)
        return;
    record->active_transponders.push_back({id, c_active_transponder::no_body, {}, true, record->get_position()});
    scene.register_vehicle_transponders(*record);
}

void c_script_operators::set_vehicle_tooltip(uint32_t id, const mm_string& text)
{
    c_vehicle_record* const record = find_vehicle(id);
    if (!record)
        return;
    record->custom_tooltip = text;
    if (record->entry)
        record->entry->custom_tooltip = text;
}

bool c_script_operators::add_damage(uint32_t id, float amount, float radius, const mm_vec3i& voxel)
{
    const c_scene_vehicle* const vehicle = get_loaded_vehicle(find_vehicle(id));
    if (!vehicle)
        return true;
    const c_scene_vehicle_body* const body = vehicle->find_body_at_voxel(voxel);
    if (!body)
        return false;
    scene.contacts->add_vehicle_damage({.vehicle_id = id,
                                        .body_index = body->get_index(),
                                        .radius = radius,
                                        .amount = amount,
                                        .position = voxel_to_position(voxel) - body->centre_of_mass});
    return true;
}
