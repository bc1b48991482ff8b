#include "scene/objects/marker_objects.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/ladder_list.h"

#include <unordered_map>

// ---- Tile marker ----

void c_scene_object_tile_marker::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("marker_type", marker_type);
    archive.serialize("is_in_ocean", is_in_ocean);
    archive.serialize("string_data", string_data);
    archive.serialize("icon", icon);
    if (marker_type == loot)
        archive.serialize("loot_type", loot_type);
    if (marker_type == fuel_purchase)
    {
        archive.serialize("fluid_type", fluid_type, 1);
        archive.serialize("fluid_is_sell", fluid_is_sell);
    }
}

// ---- Ladder ----

c_scene_object_ladder::c_scene_object_ladder() = default;
c_scene_object_ladder::~c_scene_object_ladder() = default;

mm_aabb c_scene_object_ladder::get_local_box() const
{
    return {{-0.375, 0, -0.125}, {0.375, height, 0.125}};
}

void c_scene_object_ladder::create_physics(mm_physics_scene& physics, c_scene_ladder_list& ladders)
{
    constexpr double climber_distance = 0.5;
    const float half_height = clamped(height / 2, 0.0f, 500.0f);
    box = physics.create_box(get_position(), {0.375f, half_height, 0.125f}, 0, 0, 0, /*driven*/ false,
                             /*keep_awake*/ false);
    post_transform(physics);

    mm_mat3 orientation;
    mat3_set_rotation_x(orientation, pi / 2);
    segment = ladders.add(*box, {0, -half_height, climber_distance}, {0, half_height, climber_distance}, orientation);
}

void c_scene_object_ladder::destroy_physics(mm_physics_scene& physics, c_scene_ladder_list& ladders)
{
    ladders.remove(segment);
    if (box)
        physics.destroy_box(std::exchange(box, nullptr));
}

void c_scene_object_ladder::post_transform(mm_physics_scene& physics)
{
    if (!box)
        return;
    mm_mat4d center = make_rigid_transform(transform);
    center.columns[3].xyz += center.columns[1].xyz * box->half_extents.y;
    physics.set_transform(box, center);
}

void c_scene_object_ladder::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    c_scene_object::set_position(physics, position);
    post_transform(physics);
}

void c_scene_object_ladder::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    c_scene_object::set_rotation(physics, rotation);
    post_transform(physics);
}

void c_scene_object_ladder::set_height(float new_height)
{
    height = clamped(new_height, 1.0f, 100.0f);
    if (segment)
        segment->reach = height;
}

void c_scene_object_ladder::raycast_box(mm_ring_queue<c_ladder_hit>& hits, const mm_ray_dir& ray)
{
    const mm_vec3d end = ray.origin + vec3d_init_from_vec3(ray.direction) * 10000;
    if (mm_ray_hit hit; ray_hit_oriented_box({transform, get_local_box()}, {ray.origin, end}, hit))
        hits.push_back({this, hit});
}

void c_scene_object_ladder::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("height", height);
}

// ---- Perch ----

void c_scene_object_perch::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("type", type);
}

// ---- Dynamic marker ----

void c_scene_object_dynamic_marker::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("item_type", item_type);
}

// ---- Fire ----

c_scene_object_fire::c_scene_object_fire() = default;
c_scene_object_fire::~c_scene_object_fire() = default;

void c_scene_object_fire::create_source(c_scene_emitter_registry& emitters)
{
    source = emitters.create_fire_effect(size);
}

void c_scene_object_fire::update_root_transform(mm_physics_scene& physics)
{
    c_scene_object::update_root_transform(physics);
    if (!source)
        return;
    // Only the effect of water flows back. The source's own decay would put out every small decorative flame.
    magnitude = clamped(magnitude - std::exchange(source->lost_to_water, 0), 0.0f, 1.0f);
    source->position = get_position();
    source->size = size;
    source->magnitude = magnitude;
    source->is_lit = magnitude > 0;
}

void c_scene_object_fire::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("magnitude", magnitude);
    archive.serialize("size", size);
}

void c_scene_object_fire::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(magnitude);
    magnitude = finite_or_zero(magnitude);
}

// ---- Train track ----

void train_track_link::serialize(mm_archive& archive)
{
    archive.serialize("id", id);
}

void c_scene_object_train_track::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize_list("links", "link", links);
}

void c_scene_object_train_track::unlink(const c_scene_object& removed)
{
    c_scene_object::unlink(removed);
    for (uint32_t i = links.size(); i-- > 0;)
    {
        if (links[i].target == &removed)
            links.remove_at(i);
    }
}

void resolve_train_tracks(const c_typed_object_list<c_scene_object_train_track>& tracks)
{
    std::unordered_map<mm_string, c_scene_object_train_track*> by_id;
    for (c_scene_object_train_track& track : tracks)
        by_id[track.id] = &track;

    for (c_scene_object_train_track& track : tracks)
    {
        if (by_id[track.id] != &track)
        {
            int32_t number = mm_rand() % 59000 + 1000;
            do
                track.id = mm_string::from_int(number++, "duplicate_%d");
            while (!by_id.emplace(track.id, &track).second);
        }
    }
    for (c_scene_object_train_track& track : tracks)
    {
        for (uint32_t i = track.links.size(); i-- > 0;)
        {
            if (const auto found = by_id.find(track.links[i].id); found != by_id.end())
                track.links[i].target = found->second;
            else
                track.links.remove_at(i);
        }
    }
}

// ---- Volcano marker ----

void c_scene_object_volcano_marker::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("radius", radius);
    archive.serialize("height", height);
    archive.serialize("heightmap_filename", heightmap_filename);
    archive.serialize("heightmap_size", heightmap_size);
    archive.serialize("eruption_radius", eruption_radius);
    archive.serialize("particle_effect", particle_effect);
    archive.serialize("particle_offset", particle_offset);
    archive.serialize("particle_radius", particle_radius);
}

// ---- Mineral rock ----

void c_scene_object_mineral_rock::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("ore_type", ore_type);
}
