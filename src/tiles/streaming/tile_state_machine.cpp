// Loading and unloading of one tile.
#include "environment/ocean/scene_ocean.h"
#include "foundation/io/byte_stream.h"
#include "foundation/io/state_file.h"
#include "foundation/math/geometry.h"
#include "foundation/threads/task_thread.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "platform/role.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/tile_tasks.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

mm_string get_tile_file_path(const mm_vec2i& tile)
{
    const mm_string name = mm_string::from_int(tile.x, "tile_%.4d") + mm_string::from_int(tile.y, "_%.4d.bin");
    return "working_server/tiles/" + name.replace_all("-", "n");
}

c_pseudo_data_tile::c_pseudo_data_tile(const mm_vec2i& tile_index, const mm_string& definition_path)
    : index(tile_index), name(definition_path)
{
}

c_pseudo_data_tile::~c_pseudo_data_tile() = default;

c_scene_tile_definition* c_pseudo_data_tile::get_definition() const
{
    return is_simulating() ? &instance->definition : nullptr;
}

static void simulate_tile(c_scene& scene, c_simulating_tile& tile)
{
    if (tile.definition.object_counter > 0)
        tile.definition.update(*scene.physics, std::sqrt(vec2_length_squared(scene.ocean->get_wind())));
}

static bool is_vehicle_above(const c_scene_vehicle& vehicle, const mm_vec2i& tile)
{
    mm_aabb bounds;
    vehicle.get_bounds(bounds);
    bounds = aabb_transform(vehicle.transform, bounds);
    const mm_vec2i low = world_to_tile_index(bounds.min), high = world_to_tile_index(bounds.max);
    return tile.x >= low.x && tile.x <= high.x && tile.y >= low.y && tile.y <= high.y;
}

// Objects and vehicles are unloaded up to a second after the last player has left, and later while the world is being
// saved. Without the ground they would fall until then.
static bool is_anything_live_on(const c_scene& scene, const mm_vec2i& tile)
{
    const auto& objects = scene.dynamics->live_objects;
    const auto& vehicles = scene.local_vehicles->entries;
    return std::any_of(objects.begin(), objects.end(),
                       [&](const c_pseudo_object* object)
                       { return world_to_tile_index(object->get_position()) == tile; }) ||
           std::any_of(vehicles.begin(), vehicles.end(),
                       [&](const std::unique_ptr<c_vehicle_local_container_entry>& entry) {
                           return entry->is_ready() && !entry->vehicle->is_static &&
                                  is_vehicle_above(*entry->vehicle, tile);
                       });
}

bool c_pseudo_data_tile::update(c_scene& scene, bool may_complete)
{
    update_mesh_resources(scene);
    if (state == e_tile_state::stored && is_wanted)
        start_loading(scene);
    else if (state == e_tile_state::simulating && !is_wanted && !is_anything_live_on(scene, index))
        start_saving(scene);

    const bool is_loaded = may_complete && state == e_tile_state::loading && (!load_task || load_task->is_unused());
    const bool is_saved = may_complete && state == e_tile_state::saving && (!save_task || save_task->is_unused());
    if (is_loaded)
        start_simulating(scene);
    else if (is_saved)
        finish_saving(scene);

    if (is_simulating())
        simulate_tile(scene, *instance);
    return is_loaded || is_saved;
}

void c_pseudo_data_tile::start_simulating(c_scene& scene)
{
    const mm_buffer stored_state_file = finish_loading();
    instance->activate(scene, unsaved_state_file.empty() ? stored_state_file : unsaved_state_file);
    state = e_tile_state::simulating;
    scene.wildlife->spawn_birds(*this);
    if (is_purchased)
        instance->apply_purchases(*scene.physics);
    spawn_default_vehicles(scene);
    find_fuel_station_vehicles(scene);
    spawn_sea_animals(scene);
}

void c_pseudo_data_tile::update_client(c_scene& scene, mm_network_api& network)
{
    update_mesh_resources(scene);
    if (state == e_tile_state::stored && is_wanted)
        start_loading(scene);
    if (state == e_tile_state::loading && (!load_task || load_task->is_unused()))
    {
        finish_loading();
        state = e_tile_state::waiting_for_state;
    }

    if (instance && !is_wanted)
        unload(scene);
    if (state == e_tile_state::waiting_for_state && !std::exchange(is_state_requested, true))
        send_record<c_client_to_server_request_update_tile_state>(network.requests, index.x, index.y);
    if (is_simulating())
        simulate_tile(scene, *instance);
}

void c_pseudo_data_tile::apply_server_state(c_scene& scene, const mm_buffer& delta)
{
    mm_assert(state == e_tile_state::waiting_for_state);
    instance->activate(scene, {});
    state = e_tile_state::simulating;
    scene.wildlife->spawn_birds(*this);
    if (delta.empty())
        return;
    mm_buffer server_state;
    apply_buffer_delta(instance->definition.pristine_state, delta.data, delta.size, server_state);
    mm_byte_stream stream(server_state, false);
    instance->definition.serialize_state(*scene.physics, stream);
}

void c_pseudo_data_tile::start_loading(c_scene& scene)
{
    state = e_tile_state::loading;
    if (name.empty()) // open ocean needs no file, so it doesn't queue up behind a save
    {
        instance = std::make_unique<c_simulating_tile>(index, name);
        instance->build_sea_floor(find_islands_near(scene.tiles->islands, index));
        return;
    }
    load_task = std::make_unique<c_tile_load_task>(*scene.files);
    load_task->instance = std::make_unique<c_simulating_tile>(index, name);
    load_task->seasonal_flags = get_seasonal_flags();
    load_task->islands = find_islands_near(scene.tiles->islands, index);
    if (g_is_server && unsaved_state_file.empty())
        load_task->state_file_path = get_tile_file_path(index);
    scene.streaming_thread->push_task(load_task.get());
}

mm_buffer c_pseudo_data_tile::finish_loading()
{
    const std::unique_ptr<c_tile_load_task> task = std::move(load_task);
    if (!task)
        return {};
    instance = std::move(task->instance);
    return std::move(task->state_file);
}

void c_pseudo_data_tile::start_saving(c_scene& scene)
{
    scene.wildlife->forget_perches(*this);
    // The state is taken here, because the task must not read bodies that the physics step is moving.
    unsaved_state_file = instance->write_state_file(*scene.physics);
    state = e_tile_state::saving;
    if (unsaved_state_file.empty())
        return;
    save_task = std::make_unique<c_tile_save_task>(*scene.files, get_tile_file_path(index), unsaved_state_file);
    scene.streaming_thread->push_task(save_task.get());
}

void c_pseudo_data_tile::finish_saving(c_scene& scene)
{
    if (save_task && save_task->succeeded)
        unsaved_state_file.free();
    save_task.reset();
    unload(scene);
}

void c_pseudo_data_tile::unload(c_scene& scene)
{
    scene.wildlife->forget_perches(*this);
    instance->deactivate(scene);
    instance.reset();
    state = e_tile_state::stored;
}

mm_buffer c_pseudo_data_tile::get_unsaved_state_file(mm_physics_scene& physics) const
{
    return is_simulating() ? instance->write_state_file(physics) : unsaved_state_file;
}

void c_pseudo_data_tile::purchase(mm_physics_scene& physics)
{
    is_purchased = true;
    if (!is_simulating())
        return;
    for (c_scene_object_interactable& point : instance->definition.interactables)
    {
        if (point.interact_type == c_scene_object_interactable::purchase && !point.is_purchased)
            point.toggle();
    }
    instance->apply_purchases(physics);
}

void c_pseudo_data_tile::update_mesh_resources(c_scene& scene)
{
    if (is_visible == has_mesh_resources || !scene.resources)
        return;
    has_mesh_resources = is_visible;
    for (static_mesh_record& record : static_meshes)
        record.mesh =
            is_visible ? std::make_shared<c_owned_mesh>(*scene.files, *scene.resources, record.file_name) : nullptr;
}
