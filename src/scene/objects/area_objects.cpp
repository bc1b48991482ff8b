#include "scene/objects/area_objects.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "scene/objects/scene_object_container.h"

static mm_aabb make_centered_box(const mm_vec3& size, const mm_vec3& center = {})
{
    return {vec3d_init_from_vec3(center - size / 2), vec3d_init_from_vec3(center + size / 2)};
}

static void take_purchase_lock(c_scene_object& object, const c_scene_object_container& objects)
{
    if (object.purchase_interactable_id.empty())
        return;
    c_scene_object* const named = objects.find_object_by_id(object.purchase_interactable_id);
    if (const c_scene_object_interactable* const point = named ? named->as_interactable() : nullptr)
        object.is_enabled = point->is_purchased;
}

// ---- Edit grid ----

void c_scene_object_edit_grid::update_bounds()
{
    static constexpr mm_vec3 presets[] = {{7.5f, 7.5f, 15}, {22.5f, 20.5f, 57.25f}, {16.5f, 6, 18.5f},
                                          {36.5f, 10, 35},  {0.75f, 0.25f, 1.75f},  {36.5f, 20.5f, 36.5f},
                                          {5, 6, 25}};
    if (grid_size >= small_boat && grid_size <= train)
        size = presets[grid_size - small_boat];
    bounds = aabb_transform(transform, make_centered_box(size));
}

void c_scene_object_edit_grid::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    c_scene_object::set_position(physics, position);
    update_bounds();
}

void c_scene_object_edit_grid::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    c_scene_object::set_rotation(physics, rotation);
    update_bounds();
}

void c_scene_object_edit_grid::set_size(const mm_vec3& new_size)
{
    size = vec3_init_from_vec3d(vec3d_round_to_step(vec3d_init_from_vec3(new_size), 0.25));
    update_bounds();
}

void c_scene_object_edit_grid::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("size", size);
    archive.serialize("grid_size", grid_size);
    archive.serialize("is_static", is_static);
    archive.serialize("default_vehicle", default_vehicle);
    archive.serialize("spawned_static_vehicle_id", spawned_static_vehicle_id);
    archive.serialize("is_invisible_vehicle", is_invisible_vehicle);
    update_bounds();
}

// ---- Interactable ----

void c_scene_object_interactable::toggle()
{
    if (target_object)
        target_object->toggle();
}

void c_scene_object_interactable::use_alternate()
{
    if (target_object)
        target_object->use_alternate();
}

void c_scene_object_interactable::set_size(const mm_vec3& new_size)
{
    size = new_size;
    bounds = make_centered_box(size);
}

void c_scene_object_interactable::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("size", size);
    archive.serialize("target_object_id", target_object_id);
    archive.serialize("label", label);
    archive.serialize("use_case", use_case);
    archive.serialize("interact_type", interact_type);
    archive.serialize("is_purchased", is_purchased);
    archive.serialize("is_ignore_purchased", is_ignore_purchased);
    set_size(size);
}

void c_scene_object_interactable::link_parent(const c_scene_object_link_context& context)
{
    c_scene_object::link_parent(context);
    target_object = find_input_target(context.objects, target_object_id);
    update_purchase_lock(context.objects);
}

void c_scene_object_interactable::update_purchase_lock(const c_scene_object_container& objects)
{
    if (purchase_interactable_id.empty() && interact_type == purchase)
        is_enabled = !is_purchased;
    else if (interact_type == purchase && is_purchased)
        is_enabled = false;
    else
        take_purchase_lock(*this, objects);
}

void c_scene_object_interactable::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(is_purchased, is_enabled);
}

void c_scene_object_interactable::unlink(const c_scene_object& removed)
{
    c_scene_object::unlink(removed);
    if (target_object == &removed)
        target_object = nullptr;
}

void c_scene_object_interactable::append_input_targets(std::vector<const c_scene_object*>& result) const
{
    result.push_back(target_object);
}

void c_scene_object_interactable::pick(const mm_vec3d& origin, const mm_vec3d& direction,
                                       mm_ring_queue<c_interactable_hit>& hits)
{
    mm_ray_hit hit;
    if (ray_hit_oriented_box({transform, bounds}, {origin, origin + direction * 10000}, hit))
        hits.push_back({this, hit.distance});
}

// ---- Zone ----

c_scene_object_tile_zone::c_scene_object_tile_zone() = default;
c_scene_object_tile_zone::~c_scene_object_tile_zone() = default;

void c_scene_object_tile_zone::update_zone()
{
    inner_bounds = make_centered_box(size);
    outer_bounds = make_centered_box(size * outer_scale, outer_offset);
    inverse_transform = mat4d_inverse(transform);
}

void c_scene_object_tile_zone::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    c_scene_object::set_position(physics, position);
    update_zone();
}

void c_scene_object_tile_zone::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    c_scene_object::set_rotation(physics, rotation);
    update_zone();
}

void c_scene_object_tile_zone::set_size(const mm_vec3& new_size)
{
    size = new_size;
    update_zone();
}

void c_scene_object_tile_zone::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("size", size);
    archive.serialize("outer_scale", outer_scale);
    archive.serialize("outer_offset", outer_offset);
    archive.serialize("zone_type", zone_type);
    archive.serialize("audio_reverb_gain", audio_reverb_gain);
    archive.serialize("audio_reverb_amount", audio_reverb_amount);
    update_zone();
}

void c_scene_object_tile_zone::link_parent(const c_scene_object_link_context& context)
{
    c_scene_object::link_parent(context);
    update_purchase_lock(context.objects);
}

void c_scene_object_tile_zone::update_purchase_lock(const c_scene_object_container& objects)
{
    take_purchase_lock(*this, objects);
}

void c_scene_object_tile_zone::register_heat_source(c_scene_emitter_registry& emitters)
{
    if (zone_type != heater || heat_source)
        return;
    heat_source = emitters.add_heat_source();
    heat_source->is_box = true;
    heat_source->transform = transform;
    heat_source->inverse_transform = inverse_transform;
    heat_source->size = size;
    heat_source->level = 1;
}
