#include "environment/hazards/scene_emitter_registry.h"

#include "foundation/archive.h"
#include "foundation/values.h"

// ---- The tick ----

// Lets go of what only the registry holds on to.
template <class record> static void release_unowned(mm_ring_queue<mm_shared_ptr<record>>& list)
{
    for (uint32_t i = 0; i < list.size();)
    {
        if (list[i].owner_count() <= 1)
            list.remove_at(i);
        else
            ++i;
    }
}

mm_ring_queue<uint32_t> c_scene_emitter_registry::update()
{
    release_unowned(logic_part_entries);
    release_unowned(heat_sources);
    release_unowned(fire_sources);
    release_unowned(radiation_sources);
    release_unowned(volcanic_sources);
    release_unowned(audio_captures);
    release_unowned(audio_sources);
    release_unowned(object_points);
    release_unowned(steam_entries);

    for (uint32_t i = 0; i < radar_returns.size();)
    {
        if ((radar_returns[i].strength -= 1) <= 0)
            radar_returns.remove_at(i);
        else
            ++i;
    }

    for (uint32_t i = 0; i < fallout_spots.size();)
    {
        if ((fallout_spots[i].rad *= 0.9999f) < 0.001f)
            fallout_spots.remove(i);
        else
            ++i;
    }

    static constexpr uint32_t longest_noise = 64;
    for (uint32_t i = 0; i < influence_spheres.size();)
    {
        if (influence_spheres[i].age > longest_noise)
            influence_spheres.remove_at(i);
        else
            ++influence_spheres[i++].age;
    }

    mm_ring_queue<uint32_t> removed_rods;
    for (uint32_t i = 0; i < drill_rods.size();)
    {
        if (!drill_rods[i] || drill_rods[i]->removed)
        {
            if (drill_rods[i])
                removed_rods.push_back(drill_rods[i]->pseudo_id);
            drill_rods.remove_at(i);
        }
        else
            ++i;
    }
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
    serialize_field(archive, "oil_data", "o", oil_deposits, [](const c_env_oil& oil) { return max(oil.radius, 0.0f); });
    archive.serialize_items("drill_rod_data", "d", drill_rods.size(),
                            [&](uint32_t i)
                            {
                                if (!archive.is_writing())
                                    drill_rods.emplace_back(new c_env_drill_rod);
                                drill_rods[i]->serialize(archive);
                            });
}

// ---- Adding ----

template <class record> static mm_shared_ptr<record> add_shared(mm_ring_queue<mm_shared_ptr<record>>& list)
{
    return list.emplace_back(new record);
}

mm_shared_ptr<c_scene_heat_source> c_scene_emitter_registry::add_heat_source()
{
    return add_shared(heat_sources);
}

mm_shared_ptr<c_scene_logic_part_entry> c_scene_emitter_registry::add_logic_part_entry()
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
    return influence_spheres.push_back({centre, radius, radius * radius});
}

mm_shared_ptr<c_scene_transponder> c_scene_emitter_registry::get_transponder(int32_t vehicle_id, int32_t body_id,
                                                                             const mm_vec3i& voxel)
{
    for (const mm_shared_ptr<c_scene_transponder>& transponder : transponders)
    {
        if (!transponder || transponder->vehicle_global_id != vehicle_id)
            continue;
        // One without a body belongs to the vehicle as a whole: the first part that asks takes it.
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
