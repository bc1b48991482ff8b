#include "scene/objects/scene_object.h"

#include "foundation/io/archive.h"
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "scene/objects/scene_object_container.h"
#include "serialisation/game_settings.h"
#include "tiles/tile_grid.h"

#include <unordered_set>

void c_scene_object::apply_world_transform(mm_physics_scene& physics, const mm_mat4d& target)
{
    // set_rotation takes single precision, so a finer comparison would move a resting body in every tick.
    const mm_mat3 rotation = mat4d_get_rotation(target);
    if (target.columns[3].xyz == get_position() && rotation == mat4d_get_rotation(transform))
        return;
    set_position(physics, target.columns[3].xyz);
    set_rotation(physics, rotation);
}

void c_scene_object::update_child_transforms(mm_physics_scene& physics)
{
    for (c_scene_object* child : children)
    {
        child->apply_world_transform(physics, transform * child->relative_transform);
        child->update_child_transforms(physics);
    }
}

void c_scene_object::update_root_transform(mm_physics_scene& physics)
{
    if (!parent)
        update_child_transforms(physics);
}

void c_scene_object::serialize(mm_archive& archive)
{
    archive.serialize("id", id);
    archive.serialize("parent_id", parent_id);
    archive.serialize("purchase_interactable_id", purchase_interactable_id);
    archive.serialize("seasonal_flags", seasonal_flags);
    archive.serialize("is_decoration", is_decoration);

    mm_mat4d local = transform;
    local.columns[3].xyz -= tile_index_to_world(tile_coordinate);
    archive.serialize("transform", local);
    if (archive.is_writing())
        return;
    transform = local;
    transform.columns[3].xyz = limit_position(get_position());
}

void c_scene_object::move_to_tile(mm_physics_scene& physics, const mm_vec2i& tile)
{
    tile_coordinate += tile;
    set_position(physics, get_position() + tile_index_to_world(tile));
    initial_transform = transform;
}

void c_scene_object::link_parent(const c_scene_object_link_context& context)
{
    c_scene_object* const found = parent_id.empty() ? nullptr : context.objects.find_object_by_id(parent_id);
    if (!found)
        return;
    for (const c_scene_object* ancestor = found; ancestor; ancestor = ancestor->parent)
    {
        if (ancestor != this)
            continue;
        log_once("Tile object \"%s\": parent \"%s\" forms a cycle and is ignored.", id.c_str(), parent_id.c_str());
        return;
    }
    parent = found;
    parent->children.push_back(this);
    relative_transform = mat4d_inverse(parent->transform) * transform;

    // A parent with a singular transform has no inverse.
    for (uint32_t i = 0; i < 16; ++i)
    {
        if (!std::isfinite(relative_transform[i]))
            relative_transform = {};
    }
}

void c_scene_object::unlink(const c_scene_object& removed)
{
    if (parent == &removed)
        parent = nullptr;
    children.remove_value(const_cast<c_scene_object*>(&removed));
}

c_scene_object* c_scene_object::find_input_target(const c_scene_object_container& objects,
                                                  const mm_string& target_id) const
{
    c_scene_object* const target = target_id.empty() ? nullptr : objects.find_object_by_id(target_id);
    std::vector<const c_scene_object*> pending = {target};
    std::unordered_set<const c_scene_object*> visited;
    while (!pending.empty())
    {
        const c_scene_object* const object = pending.back();
        pending.pop_back();
        if (object == this)
        {
            log_once("Tile object \"%s\": target \"%s\" forms a cycle and is ignored.", id.c_str(), target_id.c_str());
            return nullptr;
        }
        if (object && visited.insert(object).second)
            object->append_input_targets(pending);
    }
    return target;
}

// The stored form has no scale and less precision, so a transform whose bytes are unchanged is kept as it is.
static void serialize_changed_transform(mm_byte_stream& stream, mm_mat4d& transform)
{
    constexpr uint32_t stored_size = 40;
    mm_mat4d copy = transform;
    if (stream.writing)
        return serialize_transform(stream, copy);

    mm_buffer current;
    current.resize(stored_size);
    mm_byte_stream writer(current, true);
    serialize_transform(writer, copy);
    const bool is_changed = stream.bytes_left >= stored_size && std::memcmp(stream.cursor, current.data, stored_size);
    serialize_transform(stream, copy);
    if (is_changed)
        transform = copy;
}

void c_scene_object::serialize_placement(mm_byte_stream& stream)
{
    serialize_changed_transform(stream, transform);
    serialize_changed_transform(stream, relative_transform);
}
