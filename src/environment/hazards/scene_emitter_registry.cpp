#include "environment/hazards/scene_emitter_registry.h"

#include "audio/audio_loop_emitter.h"
#include "audio/sfx_definition.h"
#include "environment/expiring_records.h"
#include "environment/ocean/water_query.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "vehicle/body/hull/vehicle_hull.h"

// ---- The tick ----

// Removes the entries whose only remaining owner is the registry.
template <class record> static void release_unowned(mm_ring_queue<mm_shared_ptr<record>>& list)
{
    remove_ended(list, [](const mm_shared_ptr<record>& entry) { return entry.owner_count() <= 1; });
}

static const c_vehicle_compartment* find_compartment(const mm_vec3d& position,
                                                     const mm_ring_queue<const c_vehicle_hull*>& hulls)
{
    c_water_at_point water;
    return find_compartment_water(position, hulls, water) ? water.hull->compartments[water.compartment].get() : nullptr;
}

void c_scene_emitter_registry::update_radar_returns()
{
    static constexpr uint32_t chaff_flash = 29; // Particle definition index.

    remove_ended(radar_returns,
                 [&](c_scene_radar_return& chaff)
                 {
                     const mm_vec3d position = chaff.position + vec3d_init_from_vec3(random_vec3(5));
                     if (particles)
                         particles->emit_once(chaff_flash, {.position = position}, 1);
                     return (chaff.strength -= 1) <= 0;
                 });
}

mm_ring_queue<uint32_t> c_scene_emitter_registry::update(const c_scene_ocean& ocean,
                                                         const mm_ring_queue<const c_vehicle_hull*>& hulls)
{
    static constexpr uint32_t water_check_interval = 61;
    static constexpr uint32_t max_noise_age = 64;

    for (c_search_turns& turns : search_turns)
        turns.begin_tick();
    counting_sensors.clear();
    release_unowned(logic_part_entries);
    release_unowned(heat_sources);
    release_unowned(fire_sources);
    const bool checks_water = water_check_countdown == 0;
    water_check_countdown = (checks_water ? water_check_interval : water_check_countdown) - 1;
    if (!fire_sources.empty())
        update_fires(fire_sources, *particles, ocean, hulls, checks_water);
    update_radar_returns();

    for (uint32_t i = 0; i < fallout_spots.size();)
    {
        if ((fallout_spots[i].rad *= 0.9999f) < 0.001f)
            fallout_spots.remove(i);
        else
            ++i;
    }
    release_unowned(radiation_sources);
    // Thousands of fuel rods among a thousand bodies are checked in turns.
    constexpr uint32_t max_tests = 50'000; // per tick, which take about 2 ms
    const uint64_t tests = uint64_t{radiation_sources.size()} * hulls.size();
    const auto turns = static_cast<uint32_t>(min<uint64_t>(1 + tests / max_tests, water_check_interval));
    for (uint32_t i = water_check_countdown % turns; i < radiation_sources.size(); i += turns)
        radiation_sources[i]->owner = find_compartment(radiation_sources[i]->position, hulls);

    release_unowned(volcanic_sources);
    release_unowned(audio_captures);
    release_unowned(audio_sources);
    release_unowned(object_points);
    release_unowned(steam_entries);
    if (!g_is_server) // the server keeps those of unloaded vehicles, see keep_vehicle_transponders
        release_unowned(transponders);
    while (!influence_spheres.empty() && tick - influence_spheres.front().start > max_noise_age)
        influence_spheres.pop_front();
    ++tick;

    mm_ring_queue<uint32_t> removed_rods;
    remove_ended(drill_rods,
                 [&](const mm_shared_ptr<c_env_drill_rod>& rod)
                 {
                     if (rod && rod->removed)
                         removed_rods.push_back(rod->pseudo_id);
                     return !rod || rod->removed;
                 });
    return removed_rods;
}

// ---- Saving ----

void c_scene_fallout_spot::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize("radius", radius);
    archive.serialize("rad", rad);
}

template <class record, class reach_function>
static void serialize_field(mm_archive& archive, const char* container_name, const char* item_name,
                            c_hazard_field<record>& field, reach_function get_reach)
{
    if (!archive.is_writing())
        field.clear();
    archive.serialize_items(container_name, item_name, field.size(),
                            [&](uint32_t i)
                            {
                                if (archive.is_writing())
                                {
                                    field[i].serialize(archive);
                                    return;
                                }
                                record read;
                                read.serialize(archive);
                                field.add(read, get_reach(read));
                            });
}

void c_scene_emitter_registry::serialize_env_data(mm_archive& archive)
{
    if (!archive.is_writing())
    {
        meteors.clear();
        drill_rods.clear();
    }
    archive.serialize_list("meteors", "m", meteors);
    serialize_field(archive, "fallout_data", "f", fallout_spots,
                    [](const c_scene_fallout_spot&) { return c_scene_fallout_spot::reach; });
    serialize_field(archive, "oil_data", "o", oil_deposits,
                    [](const c_scene_oil_deposit& oil) { return max(oil.radius, 0.0f); });
    archive.serialize_items("drill_rod_data", "d", drill_rods.size(),
                            [&](uint32_t i)
                            {
                                if (!archive.is_writing())
                                    drill_rods.emplace_back(new c_env_drill_rod);
                                drill_rods[i]->serialize(archive);
                            });
}

// ---- Searching ----

bool c_scene_emitter_registry::may_sample_heat(uint64_t owner_key, e_emitter_search search)
{
    const uint32_t flares = particles ? particles->flare_effects.size() : 0;
    return get_turns(search).take(owner_key, heat_sources.size() + fire_sources.size() + flares);
}

bool c_scene_emitter_registry::may_sample_radiation(uint64_t owner_key, e_emitter_search search)
{
    return get_turns(search).take(owner_key, radiation_sources.size());
}

// ---- Adding ----

template <class record> static mm_shared_ptr<record> add_shared(mm_ring_queue<mm_shared_ptr<record>>& list)
{
    return list.emplace_back(new record);
}

mm_shared_ptr<c_scene_fire_source> c_scene_emitter_registry::create_fire_effect(float size)
{
    const mm_shared_ptr<c_scene_fire_source> fire = fire_sources.emplace_back(new c_scene_fire_source(*particles));
    fire->size = size;
    return fire;
}

mm_shared_ptr<c_scene_heat_source> c_scene_emitter_registry::add_heat_source()
{
    return add_shared(heat_sources);
}

mm_shared_ptr<player_sensor_entry> c_scene_emitter_registry::add_logic_part_entry()
{
    return add_shared(logic_part_entries);
}

mm_shared_ptr<c_scene_audio_capture> c_scene_emitter_registry::add_audio_capture()
{
    return add_shared(audio_captures);
}

mm_shared_ptr<c_scene_audio_source> c_scene_emitter_registry::add_audio_source()
{
    return add_shared(audio_sources);
}

mm_shared_ptr<c_scene_object_point> c_scene_emitter_registry::add_object_point(const mm_vec3d& position,
                                                                               c_pseudo_object* object)
{
    mm_shared_ptr<c_scene_object_point> point = add_shared(object_points);
    point->position = position;
    point->object = object;
    return point;
}

mm_shared_ptr<c_scene_steam_entry>
c_scene_emitter_registry::add_steam_entry(const mm_mat4d& transform, const mm_aabb& box, uint32_t accepted_types)
{
    mm_shared_ptr<c_scene_steam_entry> entry = add_shared(steam_entries);
    entry->transform = transform;
    entry->box = box;
    entry->accepted_types = accepted_types;
    return entry;
}

mm_shared_ptr<c_scene_radiation_source> c_scene_emitter_registry::add_point_entry(const mm_vec3d& position,
                                                                                  float strength)
{
    mm_shared_ptr<c_scene_radiation_source> source = add_shared(radiation_sources);
    source->position = position;
    source->strength = strength;
    return source;
}

c_scene_influence_sphere& c_scene_emitter_registry::add_influence_sphere(float radius, const mm_vec3d& centre)
{
    influence_spheres.push_back({centre, radius, radius * radius, tick});
    return influence_spheres.back();
}

void c_scene_emitter_registry::add_audible_emitter(const c_audio_loop_emitter& sound)
{
    if (!is_audible_list_closed && sound.definition && sound.state != c_audio_loop_emitter::e_state::idle)
        add_influence_sphere(sound.gain * sound.definition->sfx_range_outer, sound.position);
}

mm_shared_ptr<c_scene_transponder> c_scene_emitter_registry::get_transponder(int32_t vehicle_id, int32_t body_id,
                                                                             const mm_vec3i& voxel)
{
    for (const mm_shared_ptr<c_scene_transponder>& transponder : transponders)
    {
        if (!transponder || transponder->vehicle_global_id != vehicle_id)
            continue;
        // A beacon without a body was saved for the whole vehicle; the first component that requests one adopts it.
        if (transponder->body_id == -1)
        {
            transponder->body_id = body_id;
            transponder->voxel_position = voxel;
        }
        if (transponder->body_id == body_id && transponder->voxel_position == voxel)
            return transponder;
    }
    mm_shared_ptr<c_scene_transponder> added = add_shared(transponders);
    added->vehicle_global_id = vehicle_id;
    added->body_id = body_id;
    added->voxel_position = voxel;
    return added;
}

mm_shared_ptr<c_scene_transponder> c_scene_emitter_registry::get_character_transponder(int32_t id)
{
    for (const mm_shared_ptr<c_scene_transponder>& transponder : transponders)
    {
        if (transponder && transponder->vehicle_global_id == 0 && transponder->body_id == id)
            return transponder;
    }
    mm_shared_ptr<c_scene_transponder> added = add_shared(transponders);
    added->body_id = id;
    return added;
}

float c_scene_emitter_registry::sample_max_intensity(const mm_vec3d& point) const
{
    float strongest = 0;
    for (const mm_shared_ptr<c_scene_volcanic_source>& source : volcanic_sources)
    {
        if (source)
            strongest =
                max(source->intensity * source->radius / static_cast<float>(vec3d_distance(point, source->position)),
                    strongest);
    }
    return min(strongest, 1.0f);
}

// ---- Player sensors ----

void c_scene_emitter_registry::reset_sensor_counts()
{
    const uint32_t characters = std::exchange(counted_characters, 0);
    counting_sensors.clear();
    for (const mm_shared_ptr<player_sensor_entry>& sensor : logic_part_entries)
    {
        if (!get_turns(e_emitter_search::players).take(sensor->owner_key, characters))
            continue;
        sensor->count = 0;
        counting_sensors.push_back(sensor);
    }
}

void c_scene_emitter_registry::count_character(uint32_t kind, const mm_vec3d& position, uint32_t vehicle_id,
                                               uint32_t body_id, uint32_t compartment_index)
{
    ++counted_characters;
    for (const mm_shared_ptr<player_sensor_entry>& sensor : counting_sensors)
    {
        const bool is_wanted = kind < 32 && sensor->mask >> kind & 1;
        const bool shares_location =
            sensor->vehicle_id == vehicle_id &&
            (vehicle_id == 0 || (sensor->body_id == body_id && sensor->compartment_index == compartment_index));
        const mm_vec3d offset = position - sensor->position;
        const bool is_inside = vec3d_dot(offset, offset) < sensor->radius * sensor->radius &&
                               (sensor->is_sphere || vec3d_dot(offset, sensor->axis) > 0);
        sensor->count += is_wanted && shares_location && is_inside;
    }
}
