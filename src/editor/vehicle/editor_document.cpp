#include "editor/vehicle/editor_document.h"

#include "editor/vehicle/loose_bodies.h"
#include "foundation/math/values.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/framework/definition/definition_library.h"

#include <unordered_set>

std::optional<mm_vec3i> c_editor_plane::mirror(const mm_vec3i& voxel) const
{
    if (mode == 0 || voxel[get_axis()] == get_voxel()[get_axis()])
        return {};
    mm_vec3i mirrored = voxel;
    mirrored[get_axis()] = 2 * get_voxel()[get_axis()] - voxel[get_axis()];
    return mirrored;
}

c_editor_document::c_editor_document(c_vehicle_component_definition_library& library, c_vehicle_editor_options& options)
    : library(library), options(options), vehicle(std::make_unique<c_scene_vehicle>(mm_mat4d{}))
{
}

// ---- Queries ----

c_editor_component* c_editor_document::find(const c_editor_cell& cell) const
{
    const c_scene_vehicle_body* const body = vehicle->find_body_by_id(cell.body_id);
    return body ? body->find_component_at_voxel(cell.voxel) : nullptr;
}

c_editor_component* c_editor_document::find_mirrored_component(const c_editor_component& component) const
{
    const std::optional<mm_vec3i> voxel = symmetry.mirror(component.voxel_position);
    return voxel ? vehicle->find_component_at_voxel(*voxel) : nullptr;
}

mm_mat4d c_editor_document::get_body_transform(uint32_t body_id) const
{
    const c_scene_vehicle_body* const body = vehicle->find_body_by_id(body_id);
    return body ? vehicle->transform * mat4d_init_from_mat4(body->local_transform) : vehicle->transform;
}

mm_mat4d c_editor_document::get_transform(const c_editor_component& component) const
{
    return vehicle->transform * mat4d_init_from_mat4(component.body->local_transform * component.get_local_transform());
}

mm_vec3d c_editor_document::to_world(const c_editor_cell& cell) const
{
    return get_body_transform(cell.body_id) * editing::to_meters(cell.voxel);
}

bool c_editor_document::can_connect(const c_editor_component& a, const c_editor_component& b,
                                    e_logic_node_type type) const
{
    const std::vector<uint32_t>& groups = vehicle->body_group_index;
    return type == e_logic_node_type::rope || groups[a.body->get_index()] == groups[b.body->get_index()];
}

bool c_editor_document::is_locked(const c_vehicle_component_definition& definition)
{
    return !definition.get_variant(0).unlocked && !get_game_mode_settings().unlock_all_components &&
           !definition.is_microprocessor() &&
           !(definition.flags & (component_flag_is_second_half | component_flag_not_researched));
}

bool c_editor_document::is_empty() const
{
    return std::ranges::all_of(vehicle->bodies, [](const auto& body) { return body->components.empty(); });
}

// ---- The workbench ----

bool c_editor_document::is_in_workbench(const mm_vec3i& voxel) const
{
    const mm_vec3d offset = get_vehicle_offset();
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (!(std::abs(voxel[axis] + offset[axis] * 4) < (edit_grid.size[axis] * 4 - 2) / 2))
            return false;
    return c_scene_vehicle_body::is_in_grid(voxel);
}

bool c_editor_document::fits_workbench(const c_editor_component& component, const mm_vec3i& shift) const
{
    const c_voxel_box box = editing::get_box(component);
    return is_in_workbench(box.min + shift) && is_in_workbench(box.max + shift);
}

bool c_editor_document::fits_in(c_scene_vehicle& candidate, const mm_vec3& workbench_size)
{
    const mm_aabb bounds = editing::get_bounds(candidate);
    const mm_vec3d size = bounds.max - bounds.min;
    return size.x <= workbench_size.x && size.y <= workbench_size.y && size.z <= workbench_size.z;
}

bool c_editor_document::can_make_room_for(const mm_vec3i& voxel) const
{
    const mm_vec3d position = editing::to_meters(voxel), range = get_half_range() * 2;
    const mm_vec3d size = vec3d_max(bounds.max, position) - vec3d_min(bounds.min, position);
    return !edit_grid.is_static && size.x < range.x && size.y < range.y && size.z < range.z;
}

mm_vec3d c_editor_document::get_half_range() const
{
    constexpr double margin = 1.5 * voxel_size;
    return vec3d_init_from_vec3(edit_grid.size / 2) - mm_vec3d{margin, margin, margin};
}

void c_editor_document::clamp_vehicle_to_grid(const mm_vec3d& offset)
{
    const mm_aabb bounds = editing::get_bounds(*vehicle);
    const mm_vec3d half = get_half_range();
    const mm_vec3d allowed = vec3d_min(vec3d_max(offset, -half - bounds.min), half - bounds.max);
    mat4d_get_translation(vehicle->transform) = edit_grid.get_position() + allowed;
    vehicle->editor_placement_offset = vec3_init_from_vec3d(allowed);
}

void c_editor_document::clamp_plane(c_editor_plane& plane) const
{
    mm_vec3d& position = mat4d_get_translation(plane.transform);
    const mm_vec3d center = -get_vehicle_offset();
    position = vec3d_min(vec3d_max(position, center - get_half_range()), center + get_half_range());
}

// ---- Changes ----

void c_editor_document::replace_vehicle(std::unique_ptr<c_scene_vehicle> replacement)
{
    if (replacement != nullptr)
    {
        if (on_removing)
            for (c_editor_component* const component : editing::list_components(*vehicle))
                on_removing(*component);
        release_resources(*vehicle);
        vehicle = std::move(replacement);
    }
    history.clear();
    changed_chunks = {};
    vehicle->transform = {};
    mat4d_get_translation(vehicle->transform) = edit_grid.get_position();
    if (!vehicle->is_static)
        clamp_vehicle_to_grid(vec3d_init_from_vec3(vehicle->editor_placement_offset));
    recorded_offset = get_vehicle_offset();
    vehicle->is_static = edit_grid.is_static;
    vehicle->for_each_dynamic_component([&](c_scene_vehicle_component_dynamic_base& component) { prepare(component); });
    for (c_editor_component* const component : editing::list_components(*vehicle))
        component->set_damage(0);
    rebuild_meshes(*vehicle);
    commit();
}

// Without this, a new component would be saved with values that it only has while it runs.
void c_editor_document::prepare(c_scene_vehicle_component_dynamic_base& component) const
{
    if (resources)
        component.create_resources(*resources);
    component.reset_slots();
    component.reset();
}

void c_editor_document::remove_locked_components(c_component_count_list& removed)
{
    std::vector<c_editor_component*> locked;
    for (c_editor_component* const component : editing::list_components(*vehicle))
        if (is_locked(*component->definition) && &editing::get_owner(*component) == component)
            locked.push_back(component);
    for (c_editor_component* const component : locked)
    {
        mm_string name = component->definition->get_display_name();
        if (const c_research_node* const technology = library.find_technology_of(component->definition->name))
            name += " (research " + technology->get_name() + ")";
        removed.add(name, 1);
        remove(*component);
    }
    commit();
}

c_editor_component* c_editor_document::add(std::unique_ptr<c_editor_component> component, const mm_mat4& body_transform,
                                           std::unique_ptr<c_editor_component> second, const mm_mat4& second_transform)
{
    c_editor_component* const halves[] = {component.get(), second.get()};
    for (const c_editor_component* const half : halves)
    {
        if (!half)
            continue;
        const c_scene_vehicle_body* const body = vehicle->find_body_by_id(half->body_id);
        if (!(body ? body->has_room_for(*half) : c_scene_vehicle_body(0).has_room_for(*half)))
            return nullptr;
    }
    if (!editing::provide_body(*vehicle, component->body_id, body_transform).add_component(component))
        return nullptr;
    if (second && editing::provide_body(*vehicle, second->body_id, second_transform).add_component(second))
        halves[0]->as_dynamic()->pair_with_secondary(*halves[1]->as_dynamic());
    for (c_editor_component* const half : {halves[0], editing::get_other_half(*halves[0])})
    {
        if (!half)
            continue;
        if (half->as_dynamic())
            prepare(*half->as_dynamic());
        mark_changed(*half);
    }
    return halves[0];
}

void c_editor_document::add_link(const c_vehicle_logic_node_link& link)
{
    const c_logic_node_definition* const from = editing::find_node(*vehicle, link.voxel_pos_0, link.type);
    const c_logic_node_definition* const to = editing::find_node(*vehicle, link.voxel_pos_1, link.type);
    if (!from || !to || !editing::can_link(*from, *to))
        return;
    const bool is_directed = !editing::is_transfer_type(link.type);
    mm_vec3i first = link.voxel_pos_0, second = link.voxel_pos_1;
    if (is_directed && from->mode == e_logic_node_mode::input)
        std::swap(first, second);
    for (const c_vehicle_logic_node_link& other : vehicle->logic_node_links)
        if (other.type == link.type && other.voxel_pos_1 == second && (is_directed || other.voxel_pos_0 == first))
            return;
    vehicle->logic_node_links.push_back({.voxel_pos_0 = first, .voxel_pos_1 = second, .type = link.type});
}

c_component_snapshot c_editor_document::remove(c_editor_component& owner)
{
    c_component_snapshot snapshot(owner);
    c_editor_component* const second = editing::get_other_half(owner);
    if (second)
        snapshot.second_half = std::make_shared<c_component_snapshot>(*second);
    for (c_editor_component* const half : {&owner, second})
    {
        if (!half)
            continue;
        if (on_removing)
            on_removing(*half);
        mark_changed(*half);
    }
    c_vehicle_component_removal removal;
    vehicle->remove_component(resources, &owner, removal);
    snapshot.info.links = std::move(removal.links);
    return snapshot;
}

void c_editor_document::record_added(const std::vector<c_editor_component*>& components, bool extends_last)
{
    edit_history_record record = {edit_history_record::e_kind::added, extends_last};
    for (c_editor_component* const component : components)
        record.items.emplace_back(*component);
    if (!record.items.empty())
        history.push(std::move(record));
    commit();
    join_touched_bodies(components);
}

void c_editor_document::add_and_record(std::vector<c_component_snapshot> items)
{
    const auto is_obstructed = [&](const c_component_snapshot& item)
    {
        const std::unique_ptr<c_editor_component> component = item.info.make_component();
        return std::ranges::any_of(
            component->get_voxels(), [&](const c_vehicle_component_voxel& voxel)
            { return vehicle->find_component_at_voxel(component->to_body_voxel(voxel.position)); });
    };
    std::erase_if(items, [&](const c_component_snapshot& item)
                  { return is_obstructed(item) || (item.second_half && is_obstructed(*item.second_half)); });
    if (items.empty())
        return;
    add_items(items);
    std::vector<c_editor_component*> added;
    for (const c_component_snapshot& item : items)
        if (c_editor_component* const component = find(item.cell))
            added.push_back(component);
    record_added(added);
}

// Parts that bridge two bodies hold them together, as if the player had merged them. Joints and couplings keep theirs
// apart, and only the player knows to which side a part belongs that touches a door or a turret.
void c_editor_document::join_touched_bodies(const std::vector<c_editor_component*>& components)
{
    const auto can_join = [](const c_loose_contact& contact)
    { return !is_moved_by_joint(*contact.part->body) && !is_moved_by_joint(*contact.neighbor->body); };
    for (bool is_joined = true; is_joined;)
    {
        const std::vector<c_loose_contact> contacts = list_loose_contacts(*vehicle, components);
        const auto contact = std::ranges::find_if(contacts, can_join);
        is_joined = contact != contacts.end() &&
                    merge(contact->part->body_id, contact->neighbor->body_id, /*extends_last*/ true);
    }
}

void c_editor_document::remove_and_record(const std::vector<c_editor_component*>& components, bool is_one_step)
{
    std::unordered_set<c_editor_component*> seen;
    std::vector<c_editor_component*> owners;
    for (c_editor_component* const component : components)
        if (c_editor_component* const owner = &editing::get_owner(*component); seen.insert(owner).second)
            owners.push_back(owner);
    edit_history_record record = {edit_history_record::e_kind::removed};
    for (c_editor_component* const owner : owners)
    {
        record.items.push_back(remove(*owner));
        if (!is_one_step)
            history.push({.kind = record.kind, .items = std::exchange(record.items, {})});
    }
    if (!record.items.empty())
        history.push(std::move(record));
    commit();
}

void c_editor_document::record_states(std::vector<c_component_snapshot> before)
{
    edit_history_record record = {.kind = edit_history_record::e_kind::states, .items = std::move(before)};
    for (const c_component_snapshot& item : record.items)
        if (c_editor_component* const component = find(item.cell))
            record.after_items.emplace_back(*component);
    if (!record.items.empty())
        history.push(std::move(record));
    commit();
}

void c_editor_document::record_property(const c_component_snapshot& before, bool extends_last)
{
    const edit_history_record* const last = history.get_last();
    const bool is_continued = extends_last && last && last->kind == edit_history_record::e_kind::states &&
                              last->items.size() == 1 && last->items.front().cell == before.cell;
    record_states({is_continued ? history.step_back()->items.front() : before});
}

void c_editor_document::replace_links(std::vector<c_vehicle_logic_node_link> removed,
                                      std::vector<c_vehicle_logic_node_link> added, bool extends_last)
{
    swap_links(removed, added);
    edit_history_record record = {edit_history_record::e_kind::linked, extends_last};
    record.links = std::move(removed);
    record.after_links = std::move(added);
    history.push(std::move(record));
    commit();
}

void c_editor_document::record_move()
{
    const mm_vec3d offset = get_vehicle_offset();
    if (offset == recorded_offset)
        return;
    history.push({.kind = edit_history_record::e_kind::moved, .offset = recorded_offset, .after_offset = offset});
    recorded_offset = offset;
    commit();
}

bool c_editor_document::merge(uint32_t body_id, uint32_t other_body_id, bool extends_last)
{
    c_scene_vehicle_body* target = vehicle->find_body_by_id(body_id);
    c_scene_vehicle_body* source = vehicle->find_body_by_id(other_body_id);
    if (!target || !source || target == source || !c_scene_vehicle::are_bodies_touching(*target, *source))
        return false;
    if (source->get_index() < target->get_index())
        std::swap(target, source);
    edit_history_record record = {edit_history_record::e_kind::merged, extends_last};
    record.merge.body_id = target->unique_id;
    record.merge.merged_body_id = source->unique_id;
    for (const auto& component : source->components)
        record.merge.merged_positions.push_back(editing::get_cell(*component).voxel);
    if (!vehicle->merge_bodies(*target, *source))
        return false;
    history.push(std::move(record));
    rebuild_meshes(*vehicle);
    commit();
    return true;
}

// ---- Undo and redo ----

void c_editor_document::add_items(const std::vector<c_component_snapshot>& items)
{
    for (const c_component_snapshot& item : items)
    {
        if (is_locked(*item.info.definition))
            continue;
        if (const c_component_snapshot* const second = item.second_half.get())
            add(item.info.make_component(), item.body_transform, second->info.make_component(), second->body_transform);
        else
            add(item.info.make_component(), item.body_transform);
    }
    for (const c_component_snapshot& item : items)
        for (const c_vehicle_logic_node_link& link : item.info.links)
            add_link(link);
}

void c_editor_document::swap_links(const std::vector<c_vehicle_logic_node_link>& removed,
                                   const std::vector<c_vehicle_logic_node_link>& added)
{
    for (const c_vehicle_logic_node_link& link : std::exchange(vehicle->logic_node_links, {}))
    {
        const auto is_same = [&](const c_vehicle_logic_node_link& other) {
            return link.type == other.type && link.voxel_pos_0 == other.voxel_pos_0 &&
                   link.voxel_pos_1 == other.voxel_pos_1;
        };
        if (std::ranges::none_of(removed, is_same))
            vehicle->logic_node_links.push_back(link);
    }
    for (const c_vehicle_logic_node_link& link : added)
        add_link(link);
}

// Takes new snapshots, since pasting changes links without history records.
void c_editor_document::remove_items(std::vector<c_component_snapshot>& items)
{
    for (c_component_snapshot& item : items)
        if (c_editor_component* const component = find(item.cell))
            item = remove(editing::get_owner(*component));
}

void c_editor_document::restore_items(const std::vector<c_component_snapshot>& items)
{
    for (const c_component_snapshot& item : items)
        if (c_editor_component* const component = find(item.cell);
            component && component->definition == item.info.definition)
        {
            if (on_removing) // Its property rows show the old values.
                on_removing(*component);
            editing::copy_design(*item.info.make_component(), *component);
            mark_changed(*component);
        }
}

void c_editor_document::split_bodies(const c_scene_object_construction_info_merge_bodies& record)
{
    c_scene_vehicle_body* const body = vehicle->find_body_by_id(record.body_id);
    if (!body)
        return;
    std::unordered_set<const c_editor_component*> moved;
    for (const mm_vec3i& voxel : record.merged_positions)
        moved.insert(body->find_component_at_voxel(voxel));
    body->voxel_map.clear();
    body->dynamic_components.clear();
    for (std::unique_ptr<c_editor_component>& component : std::exchange(body->components, {}))
    {
        const uint32_t id = moved.contains(component.get()) ? record.merged_body_id : record.body_id;
        editing::provide_body(*vehicle, id, body->local_transform).add_component(component);
    }
}

bool c_editor_document::apply(edit_history_record* record, bool is_undo)
{
    using enum edit_history_record::e_kind;
    if (!record)
        return false;
    if (record->kind == states)
        restore_items(is_undo ? record->items : record->after_items);
    else if (record->kind == linked)
        is_undo ? swap_links(record->after_links, record->links) : swap_links(record->links, record->after_links);
    else if (record->kind == moved)
    {
        clamp_vehicle_to_grid(is_undo ? record->offset : record->after_offset);
        recorded_offset = get_vehicle_offset();
    }
    else if (record->kind == merged)
    {
        c_scene_vehicle_body* const target = vehicle->find_body_by_id(record->merge.body_id);
        c_scene_vehicle_body* const source = vehicle->find_body_by_id(record->merge.merged_body_id);
        if (is_undo)
            split_bodies(record->merge);
        else if (target && source)
            vehicle->merge_bodies(*target, *source);
        rebuild_meshes(*vehicle);
    }
    else if ((record->kind == added) == is_undo)
        remove_items(record->items);
    else
        add_items(record->items);
    commit();
    return record->kind == states || record->kind == linked || record->kind == moved;
}

bool c_editor_document::undo()
{
    bool keeps_components = apply(history.step_back(), /*is_undo*/ true);
    while (history.is_within_step())
        keeps_components &= apply(history.step_back(), /*is_undo*/ true);
    return keeps_components;
}

bool c_editor_document::redo()
{
    bool keeps_components = apply(history.step_forward(), /*is_undo*/ false);
    while (history.is_within_step())
        keeps_components &= apply(history.step_forward(), /*is_undo*/ false);
    return keeps_components;
}

// ---- Derived data ----

void c_editor_document::mark_changed(const c_editor_component& component)
{
    if (resources)
        component.body->queue_component_chunks(component, changed_chunks);
}

void c_editor_document::rebuild_changed_meshes()
{
    if (resources)
        rebuild_queued_chunks(*resources, changed_chunks, *vehicle, options.toggles[show_grid_lines]);
    changed_chunks = {};
}

void c_editor_document::rebuild_meshes(c_scene_vehicle& target) const
{
    if (resources)
        target.rebuild_geometry(*resources, options.toggles[show_grid_lines]);
}

void c_editor_document::release_resources(c_scene_vehicle& target) const
{
    if (resources)
        target.for_each_dynamic_component([&](auto& component) { component.release_resources(*resources); });
}

// Counts from zero, because the counts are saved with the components and may be stale.
void c_editor_document::notify_link_ends()
{
    vehicle->for_each_dynamic_component(
        [](c_scene_vehicle_component_dynamic_base& component)
        {
            for (uint32_t i = 0; i < component.get_logic_slot_count(); ++i)
                component.get_logic_slot(i)->editor_connected = 0;
            for (uint32_t i = 0; i < component.get_electric_slot_count(); ++i)
                component.get_electric_slot(i)->editor_connected = 0;
            for (uint32_t i = 0; i < component.get_rope_slot_count(); ++i)
                component.get_rope_slot(i)->editor_connected = 0;
        });
    for (const c_vehicle_logic_node_link& link : vehicle->logic_node_links)
        for (const mm_vec3i& end : {link.voxel_pos_0, link.voxel_pos_1})
            if (c_editor_component* const component = vehicle->find_component_at_voxel(end))
                component->notify_link_changed(end, link.type, true);
}

void c_editor_document::commit()
{
    ++commit_count;
    vehicle->compute_body_groups();
    vehicle->rebuild_slot_networks();
    notify_link_ends();
    rebuild_changed_meshes();
    price = c_vehicle_bill(*vehicle).get_price();
    bounds = editing::get_bounds(*vehicle);
    mass = 0;
    for (const c_editor_component* const component : editing::list_components(*vehicle))
        mass += component->get_total_mass();
}
