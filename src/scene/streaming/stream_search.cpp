#include "scene/streaming/stream_search.h"

#include <algorithm>
#include <cinttypes>

#include "characters/character.h"
#include "characters/character_actions.h"
#include "foundation/log.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/streaming/stored_characters.h"
#include "scene/streaming/vehicle_streaming.h"
#include "tiles/tile_grid.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{

constexpr float slack = 1.1f; // factor on the squared distance at which something was loaded

constexpr float square(float x)
{
    return x * x;
}

bool overlap(const mm_aabb& a, const mm_aabb& b)
{
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

mm_aabb grow(const mm_aabb& box, double margin)
{
    const mm_vec3d extent = {margin, margin, margin};
    return {box.min - extent, box.max + extent};
}

void include(mm_aabb& bounds, const mm_aabb& box)
{
    bounds = {vec3d_min(bounds.min, box.min), vec3d_max(bounds.max, box.max)};
}

mm_aabb get_zone(int32_t tile_x, int32_t tile_z)
{
    constexpr double tile_size = 1000;
    const mm_vec3d centre = {tile_x * tile_size, 0, tile_z * tile_size};
    return grow({centre, centre}, c_stream_search::far_radius);
}

// A player's character stays loaded while the player is connected.
bool is_player_character(const c_pseudo_object& object)
{
    return object.type == e_dynamic_object_type::character && object.char_type == e_char_type::player;
}

bool can_be_loaded(const c_vehicle_record& record)
{
    return !record.entry && !record.remove_requested && !record.is_unreadable;
}

c_stream_batch& add_batch(c_stream_batch_list& batches)
{
    return *batches.push_back(std::make_unique<c_stream_batch>());
}

void remove_empty(c_stream_batch_list& batches)
{
    for (uint32_t i = batches.size(); i-- > 0;)
    {
        if (batches[i]->size() == 0)
            batches.remove_at(i);
    }
}

} // namespace

void c_stream_batch::add_object(const c_pseudo_object& object)
{
    objects.push_back(object.id);
    include(bounds, grow(object.get_world_bounds(), margin));
}

void c_stream_batch::add_vehicle_record(const c_vehicle_record& record, const c_scene_ropes& ropes)
{
    vehicles.push_back(record.id);
    include(bounds, grow(record.get_world_bounds(), margin));
    if (mm_aabb rope_bounds; ropes.get_vehicle_rope_bounds(rope_bounds, record.id))
        include(bounds, grow(rope_bounds, margin));
}

void merge_stream_batches(c_stream_batch_list& batches)
{
    for (uint32_t i = 0; i < batches.size(); ++i)
    {
        c_stream_batch& batch = *batches[i];
        for (uint32_t j = i + 1; j < batches.size(); ++j)
        {
            if (!overlap(batch.bounds, batches[j]->bounds))
                continue;
            const std::unique_ptr<c_stream_batch> merged = batches.take_at(j);
            for (const uint32_t id : merged->objects)
                batch.objects.push_back(id);
            for (const uint32_t id : merged->vehicles)
                batch.vehicles.push_back(id);
            include(batch.bounds, merged->bounds);
            j = i; // the batch grew, so compare it with the others again
        }
    }
}

c_stream_search::c_stream_search(c_scene& world, mm_file_system& file_system, const mm_network_api& network)
    : scene(world), files(file_system), network(network)
{
    for (const auto& peer : network.peers)
    {
        if (peer->peer_id == 0)
            continue;
        zones.push_back(get_zone(peer->tile_x, peer->tile_z));
        if (peer->character)
            loaders.push_back({peer->sync_position, load_radius});
    }
    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
    {
        if (object->state != e_pseudo_object_state::dormant)
            count_live_object(*object);
        else
            follow_vehicle(scene, *object);
    }
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (record->stays_loaded()) // also one that isn't loaded yet, so that its cargo loads with it
        {
            const mm_vec2i tile = world_to_tile_index(record->get_position());
            zones.push_back(get_zone(tile.x, tile.y));
        }
        if (record->entry)
            loaded_bodies[record->spawner_account] += record->spawned_body_count;
        if (!record->entry || record->entry->state != e_vehicle_entry_state::ready)
            continue;
        if (!record->stays_loaded())
            loaded_vehicles.push_back(record.get());
        else
            loaders.push_back({record->get_position(), load_radius});
    }
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (record->entry && record->entry->state == e_vehicle_entry_state::ready && record->is_spread_out())
            keep_cargo(*record);
    }
}

// The parts of a spread-out vehicle may all drift or sail away while a player is near one of them. What is on the
// others has to stay loaded, or it would be left behind.
void c_stream_search::keep_cargo(c_vehicle_record& record)
{
    constexpr float reach = 600; // meters; more than get_remote_places leaves between a body and the nearest place
    if (!record.stays_loaded() && slack * get_nearest_loader_distance_sq(record) >= square(far_radius))
        return;
    loaded_vehicles.remove_value(&record);
    for (const mm_vec3d& place : record.get_remote_places())
    {
        const mm_vec2i tile = world_to_tile_index(place);
        loaders.push_back({place, reach});
        zones.push_back(get_zone(tile.x, tile.y));
    }
}

double c_stream_search::loader::get_distance_sq(const mm_vec3d& place) const
{
    return vec3d_distance_squared(position, place) * square(load_radius / reach);
}

float c_stream_search::get_nearest_loader_distance_sq(const mm_vec3d& position) const
{
    double nearest = FLT_MAX;
    for (const loader& from : loaders)
        nearest = std::min(nearest, from.get_distance_sq(position));
    return static_cast<float>(nearest);
}

float c_stream_search::get_nearest_loader_distance_sq(const c_vehicle_record& record) const
{
    if (!record.is_spread_out())
        return get_nearest_loader_distance_sq(record.get_position());
    const mm_aabb bounds = record.get_world_bounds();
    double nearest = FLT_MAX;
    for (const loader& from : loaders)
        nearest = std::min(nearest, from.get_distance_sq(vec3d_min(vec3d_max(from.position, bounds.min), bounds.max)));
    return static_cast<float>(nearest);
}

bool c_stream_search::is_left_behind(float distance_sq, float load_distance_sq)
{
    return (distance_sq > square(keep_radius) && distance_sq > slack * load_distance_sq) ||
           distance_sq > square(far_radius);
}

static uint64_t get_cell_key(const mm_vec3d& position)
{
    constexpr uint64_t axis_mask = 0x1FFFFF;
    const auto get_axis = [](double value)
    { return static_cast<uint64_t>(static_cast<int64_t>(std::floor(value))) & axis_mask; };
    return get_axis(position.x) << 42 | get_axis(position.y) << 21 | get_axis(position.z);
}

void c_stream_search::count_live_object(const c_pseudo_object& object)
{
    ++live_object_count;
    if (has_player_left(object))
        live_departed.push_back(&object);
    ++objects_by_cell[get_cell_key(object.get_position())];
}

// Returns whether the character carries something or an animal holds it. While one of the two isn't loaded, the other
// may go anywhere, and would be snatched back afterwards.
static bool has_carrying_link(const c_pseudo_object& character)
{
    return character.attach_state.carrying_object.is_attached || character.attach_state.animal.is_attached;
}

// Returns whether the character of a player who has left is a short visitor's, or stands on land as one of many. Such
// characters are stored, so that nobody fills the starting island or somebody's boat with those of new accounts, which
// cost nothing. An injured visitor can be helped, and so only counts as one of many.
bool c_stream_search::is_in_the_way(const c_pseudo_object& departed) const
{
    constexpr double vicinity = 50; // meters
    const bool is_injured = departed.pseudo_health <= 0 || departed.is_incapacitated();
    const bool is_visitor =
        departed.time_alive < short_visit_ticks && !network.settings.is_authorized(departed.char_steam_id);
    const c_scene_object_character* const body = departed.get_character();
    if (departed.attach_state != c_character_attach_state() || (body && body->follow.follower))
        return false;
    if (is_visitor && !is_injured)
        return true;
    const c_vehicle_record* const vehicle =
        scene.vehicles->find_record(body ? body->get_support().vehicle_id : departed.left_vehicle_id);
    const bool is_on_land = (!vehicle || vehicle->is_static) && (!body || body->is_grounded);
    if (!is_visitor && (is_injured || !is_on_land))
        return false;
    const auto is_near = [&](const c_pseudo_object* other)
    { return other != &departed && vec3d_distance(other->get_position(), departed.get_position()) < vicinity; };
    return std::ranges::count_if(live_departed, is_near) >= max_departed_nearby;
}

bool c_stream_search::take_object_allowance(const c_pseudo_object& object)
{
    if (has_player_left(object) && !has_carrying_link(object) &&
        (live_departed.size() >= max_live_departed || is_in_the_way(object)))
        return false;
    if (is_player_character(object))
        return count_live_object(object), true;
    if (live_object_count >= max_live_objects ||
        objects_by_cell[get_cell_key(object.get_position())] >= max_live_objects_per_cubic_meter)
    {
        const mm_vec3d& position = object.get_position();
        log_once("Too many objects lie near x %.0f km, z %.0f km; some of them don't appear.", position.x / 1000,
                 position.z / 1000);
        return false;
    }
    count_live_object(object);
    return true;
}

void c_stream_search::load(c_pseudo_object& object, c_stream_batch& batch)
{
    if (!take_object_allowance(object))
        return; // later searches try again
    object.state = e_pseudo_object_state::activating;
    object.stored_vehicle_id = 0;
    object.claim_distance = get_nearest_loader_distance_sq(object.get_position());
    scene.dynamics->unregister_object(object);
    batch.add_object(object);
}

bool c_stream_search::take_body_allowance(const c_vehicle_record& record)
{
    uint32_t& loaded = loaded_bodies[record.spawner_account];
    if (loaded + record.spawned_body_count > c_vehicle_record_list::max_bodies_per_account &&
        record.spawner_account != 0 && !network.settings.is_admin(record.spawner_account))
    {
        log_once("Vehicle %u stays unloaded while other vehicles of account %" PRIu64 " have too many bodies.",
                 record.id, record.spawner_account);
        return false;
    }
    loaded += record.spawned_body_count;
    return true;
}

void c_stream_search::load(c_vehicle_record& record, c_stream_batch& batch)
{
    if (!take_body_allowance(record))
        return; // later searches try again
    record.sync_distance = get_nearest_loader_distance_sq(record);
    if (start_vehicle_load(scene, files, record)) // on failure the next search retries
        batch.add_vehicle_record(record, *scene.ropes);
}

void c_stream_search::unload(c_pseudo_object& object, c_stream_batch& batch)
{
    if (has_player_left(object))
        remember_vehicle(scene, object);
    scene.dynamics->live_objects.remove_value(&object);
    object.state = e_pseudo_object_state::deactivating;
    batch.add_object(object);
}

void c_stream_search::unload(c_vehicle_record& record, c_stream_batch& batch)
{
    loaded_vehicles.remove_value(&record);
    batch.add_vehicle_record(record, *scene.ropes);
}

void c_stream_search::find_stream_candidates()
{
    find_loads();
    // A running save would overwrite the files written by an unload with its older versions.
    if (!scene.local_vehicles->is_being_saved)
        find_unloads();
}

void c_stream_search::find_loads()
{
    for (const loader& from : loaders)
    {
        const mm_aabb area = grow({from.position, from.position}, from.reach);
        mm_ring_queue<c_pseudo_object*> found;
        scene.dynamics->query_box(found, area.min, area.max);
        for (c_pseudo_object* const object : found)
        {
            if (vec3d_distance_squared(object->get_position(), from.position) < square(from.reach))
                load(*object, add_batch(loads));
        }
    }
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (can_be_loaded(*record) &&
            (record->stays_loaded() || get_nearest_loader_distance_sq(*record) < square(load_radius)))
            load(*record, add_batch(loads));
    }
    remove_empty(loads);
}

void c_stream_search::find_unloads()
{
    for (c_pseudo_object* const object : mm_ring_queue(scene.dynamics->live_objects))
    {
        if (!is_player_character(*object) &&
            is_left_behind(get_nearest_loader_distance_sq(object->get_position()), object->claim_distance))
            unload(*object, add_batch(unloads));
    }
    for (c_vehicle_record* const record : mm_ring_queue(loaded_vehicles))
    {
        if (is_left_behind(get_nearest_loader_distance_sq(*record), record->sync_distance))
            unload(*record, add_batch(unloads));
    }
}

void c_stream_search::grow_stream_batches()
{
    for (const std::unique_ptr<c_stream_batch>& batch : loads)
    {
        for (uint32_t size = 0; std::exchange(size, batch->size()) != batch->size();)
            load_touching(*batch);
    }
    for (const std::unique_ptr<c_stream_batch>& batch : unloads)
    {
        for (uint32_t size = 0; std::exchange(size, batch->size()) != batch->size();)
            unload_touching(*batch);
        keep_what_is_near(*batch);
    }
    remove_empty(unloads);
}

void c_stream_search::unload_departed()
{
    if (scene.local_vehicles->is_being_saved)
        return;
    // Those on vehicles would miss them when their players return, so they come last.
    for (const bool is_on_vehicle : {false, true})
    {
        for (c_pseudo_object* const object : mm_ring_queue(scene.dynamics->live_objects))
        {
            const c_scene_object_character* const character = object->get_character();
            if (!character || !has_player_left(*object) || character->is_held() || has_carrying_link(*object) ||
                (character->get_support().vehicle_id != 0) != is_on_vehicle ||
                (live_departed.size() <= max_live_departed && !is_in_the_way(*object)))
                continue;
            unload(*object, add_batch(unloads));
            std::erase(live_departed, object);
        }
    }
}

void c_stream_search::load_touching(c_stream_batch& batch)
{
    const auto is_in_zone = [&](const mm_aabb& box)
    { return std::any_of(zones.begin(), zones.end(), [&](const mm_aabb& zone) { return overlap(box, zone); }); };

    mm_ring_queue<c_pseudo_object*> found;
    scene.dynamics->query_box(found, batch.bounds.min, batch.bounds.max);
    for (c_pseudo_object* const object : found)
    {
        const mm_aabb box = object->get_world_bounds();
        if (overlap(box, batch.bounds) && is_in_zone(box))
            load(*object, batch);
    }
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (can_be_loaded(*record) && overlap(record->get_world_bounds(), batch.bounds) &&
            is_in_zone({record->get_position(), record->get_position()}))
            load(*record, batch);
    }
}

void c_stream_search::unload_touching(c_stream_batch& batch)
{
    for (c_pseudo_object* const object : mm_ring_queue(scene.dynamics->live_objects))
    {
        if (!is_player_character(*object) && overlap(object->get_world_bounds(), batch.bounds))
            unload(*object, batch);
    }
    for (c_vehicle_record* const record : mm_ring_queue(loaded_vehicles))
    {
        if (overlap(record->get_world_bounds(), batch.bounds))
            unload(*record, batch);
    }
}

// Removes members that are still near a loader from the batch, and raises their unload distance.
void c_stream_search::keep_what_is_near(c_stream_batch& batch)
{
    const mm_aabb reach = grow(batch.bounds, load_radius);
    if (std::none_of(loaders.begin(), loaders.end(),
                     [&](const loader& from) {
                         return overlap({from.position, from.position}, reach);
                     }))
        return;
    const auto stays = [&](float distance_sq, float& load_distance_sq)
    {
        load_distance_sq = std::min(square(far_radius), slack * distance_sq);
        return load_distance_sq < square(far_radius);
    };
    for (const uint32_t id : mm_ring_queue(batch.objects))
    {
        c_pseudo_object& object = *scene.dynamics->find_object(id);
        if (!stays(get_nearest_loader_distance_sq(object.get_position()), object.claim_distance))
            continue;
        object.state = e_pseudo_object_state::live;
        scene.dynamics->live_objects.push_back(&object);
        batch.objects.remove_value(id);
    }
    for (const uint32_t id : mm_ring_queue(batch.vehicles))
    {
        c_vehicle_record& record = *scene.vehicles->find_record(id);
        if (!stays(get_nearest_loader_distance_sq(record), record.sync_distance))
            continue;
        loaded_vehicles.push_back(&record);
        batch.vehicles.remove_value(id);
    }
}
