#include "editor/vehicle/selection_grid.h"

#include <map>
#include <set>

namespace
{
// Adds copies of components to a vehicle, each in a body like its source's, and pairs the joints among them.
template <class function>
void add_copies(c_scene_vehicle& target, const std::vector<c_editor_component*>& sources, function make_copy)
{
    std::map<const c_editor_component*, c_editor_component*> copies;
    for (c_editor_component* const source : sources)
    {
        std::unique_ptr<c_editor_component> copy = make_copy(*source);
        c_editor_component* const added = copy.get();
        if (!editing::provide_body(target, source->body_id, source->body->local_transform).add_component(copy) ||
            !editing::get_other_half(*source))
            continue;
        copies[source] = added;
        if (const auto other = copies.find(editing::get_other_half(*source)); other != copies.end())
        {
            const bool is_first = &editing::get_owner(*source) == source;
            (is_first ? added : other->second)
                ->as_dynamic()
                ->pair_with_secondary(*(is_first ? other->second : added)->as_dynamic());
        }
    }
}

// Leaves out the second halves of joints.
std::vector<c_editor_component*> list_owners(const c_scene_vehicle& vehicle)
{
    std::vector<c_editor_component*> owners = editing::list_components(vehicle);
    std::erase_if(owners, [](c_editor_component* component) { return &editing::get_owner(*component) != component; });
    return owners;
}

bool is_moving_half(const c_editor_component& component)
{
    return component.definition->flags & component_flag_is_second_half;
}

// Returns the body that a pasted one becomes part of: one that it touches, and best the one that it was taken from.
// Returns null if it touches none. The moving half of a joint only joins one of the `freed` bodies, and connectors that
// face each other keep their bodies apart, so that they can couple.
c_scene_vehicle_body* find_body_to_join(const c_scene_vehicle& vehicle, const c_scene_vehicle_body& pasted,
                                        const std::set<uint32_t>& freed)
{
    const bool is_moving =
        std::ranges::any_of(pasted.components, [](const std::unique_ptr<c_editor_component>& component)
                            { return is_moving_half(*component); });
    const auto is_coupled = [&](const c_scene_vehicle_body& body)
    {
        return std::ranges::any_of(pasted.components, [&](const std::unique_ptr<c_editor_component>& component)
                                   { return c_scene_vehicle::faces_partner(*component, body); });
    };
    c_scene_vehicle_body* found = nullptr;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        if ((!found || body->unique_id == pasted.unique_id) && (!is_moving || freed.contains(body->unique_id)) &&
            c_scene_vehicle::are_bodies_touching(*body, pasted) && !is_coupled(*body))
            found = body.get();
    return found;
}
} // namespace

c_selection_grid::c_selection_grid(c_editor_document& document)
    : content(std::make_unique<c_scene_vehicle>(mm_mat4d{})), document(document)
{
}

void c_selection_grid::set_content(std::unique_ptr<c_scene_vehicle> replacement)
{
    document.release_resources(*content);
    content = std::move(replacement);
    document.rebuild_meshes(*content);
}

void c_selection_grid::set_cells(const c_voxel_box& new_cells)
{
    cells = new_cells;
    box = {mat4d_inverse_transform_point(transform, editing::to_meters(cells.min)),
           mat4d_inverse_transform_point(transform, editing::to_meters(cells.max + mm_vec3i{1, 1, 1}))};
}

void c_selection_grid::update_cells()
{
    if (has_content)
        return;
    box = {vec3d_min(box.min, box.max), vec3d_max(box.min, box.max)};
    const c_voxel_box wanted = {position_to_voxel(transform * box.min),
                                position_to_voxel(transform * box.max) - mm_vec3i{1, 1, 1}};
    if (std::exchange(cells, wanted) != wanted)
        copy_box(/*cuts*/ false);
}

c_voxel_box c_selection_grid::get_box_around(c_editor_component& component, bool keeps_box) const
{
    c_voxel_box bounds = keeps_box ? cells : editing::get_box(component);
    for (const c_editor_component* const half : {&component, editing::get_other_half(component)})
        if (half)
            bounds = {c_voxel_box::between(bounds.min, editing::get_box(*half).min).min,
                      c_voxel_box::between(bounds.max, editing::get_box(*half).max).max};
    return bounds;
}

void c_selection_grid::fit_to(c_editor_component& component, bool keeps_box)
{
    const c_voxel_box bounds = get_box_around(component, keeps_box);
    transform = {};
    set_cells(bounds);
    copy_box(/*cuts*/ false);
}

bool c_selection_grid::is_inside(c_editor_component* component) const
{
    if (!component)
        return false;
    for (const c_editor_component* const half : {component, editing::get_other_half(*component)})
        if (half && !(cells.contains(editing::get_box(*half).min) && cells.contains(editing::get_box(*half).max)))
            return false;
    return true;
}

// The pivot is a voxel's center, or a corner if all sizes are even, so that quarter turns map voxels onto voxels.
void c_selection_grid::reset_pose()
{
    external_links.clear();
    open_face_markers.clear();
    rotation = {};
    flip_signs = {1, 1, 1};
    content_transform = {};
    double_pivot = cells.min + cells.max;
    if (!(double_pivot.x & double_pivot.y & double_pivot.z & 1))
        double_pivot = {double_pivot.x & ~1, double_pivot.y & ~1, double_pivot.z & ~1};
}

void c_selection_grid::copy_box(bool cuts)
{
    reset_pose();
    is_cut = cuts;
    const c_scene_vehicle& vehicle = *document.vehicle;
    std::vector<c_editor_component*> inside = editing::list_components(vehicle);
    std::erase_if(inside, [&](c_editor_component* component) { return !is_inside(component); });
    auto copy = std::make_unique<c_scene_vehicle>(mm_mat4d{});
    add_copies(*copy, inside,
               [](c_editor_component& source)
               { return editing::copy_component(source, *source.definition, source.voxel_position, source.rotation); });
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
    {
        const bool has_first = is_inside(vehicle.find_component_at_voxel(link.voxel_pos_0));
        const bool has_second = is_inside(vehicle.find_component_at_voxel(link.voxel_pos_1));
        const mm_vec3i& outside = has_first ? link.voxel_pos_1 : link.voxel_pos_0;
        if (has_first && has_second)
            copy->logic_node_links.push_back(link);
        else if (const auto* const node = editing::find_node(vehicle, outside, link.type);
                 node && cuts && has_first != has_second)
            external_links.push_back({outside, has_first ? link.voxel_pos_0 : link.voxel_pos_1, link.type, node->mode,
                                      has_first, vehicle.find_component_at_voxel(outside)->definition});
    }
    set_content(std::move(copy));
    cut_record = 0;
    cut_parts.clear();
    if (cuts)
        document.remove_and_record(inside);
    if (cuts && !inside.empty())
    {
        const edit_history_record& record = *document.history.get_last();
        cut_record = record.id;
        std::map<c_editor_cell, const c_component_snapshot*> removed;
        for (const c_component_snapshot& item : record.items)
            removed[item.cell] = &item;
        for (c_editor_component* const part : list_owners(*content))
            cut_parts.push_back({*removed.at(editing::get_cell(*part))});
    }
    cut_commit = document.commit_count;
}

void c_selection_grid::take(bool cuts)
{
    if (has_content)
        return;
    copy_box(cuts);
    has_content = true;
    is_resizing = false;
    update_open_face_markers();
}

void c_selection_grid::take_loaded(std::unique_ptr<c_scene_vehicle> loaded)
{
    mm_aabb bounds;
    loaded->get_voxel_bounds(bounds);
    transform = {};
    set_cells({position_to_voxel(bounds.min * voxel_size), position_to_voxel(bounds.max * voxel_size)});
    reset_pose();
    is_cut = false;
    cut_parts.clear();
    set_content(std::move(loaded));
    has_content = true;
    is_resizing = false;
    update_open_face_markers();
}

void c_selection_grid::transform_content(const mm_mat3i& matrix, std::optional<uint32_t> mirror_axis)
{
    const auto map = [&](const mm_vec3i& voxel)
    { return (double_pivot + matrix * (voxel + voxel - double_pivot)) / 2; };
    auto moved = std::make_unique<c_scene_vehicle>(mm_mat4d{});
    add_copies(*moved, editing::list_components(*content),
               [&](c_editor_component& source)
               {
                   const mm_vec3i voxel = map(source.voxel_position);
                   if (!mirror_axis)
                       return editing::copy_component(source, *source.definition, voxel, matrix * source.rotation);
                   return editing::copy_component(
                       source, editing::get_mirror_variant(*source.definition, source.rotation, *mirror_axis), voxel,
                       source.rotation);
               });
    for (const c_vehicle_logic_node_link& link : content->logic_node_links)
        moved->logic_node_links.push_back(
            {.voxel_pos_0 = map(link.voxel_pos_0), .voxel_pos_1 = map(link.voxel_pos_1), .type = link.type});
    for (external_link& link : external_links)
        link.inside = map(link.inside);
    set_cells(c_voxel_box::between(map(cells.min), map(cells.max)));
    set_content(std::move(moved));
    update_open_face_markers();
}

void c_selection_grid::rotate(const mm_mat3i& quarter_turn)
{
    transform_content(quarter_turn, {});
    rotation = quarter_turn * rotation;
}

void c_selection_grid::flip(uint32_t axis)
{
    mm_mat3i mirror;
    mirror.columns[axis][axis] = -1;
    transform_content(mirror, axis);
    for (uint32_t i = 0; i < 3; ++i)
        if (rotation.columns[i][axis] != 0)
            flip_signs[i] = -flip_signs[i];
}

bool c_selection_grid::is_left_out(c_editor_component& part) const
{
    const mm_vec3i offset = get_offset();
    const c_editor_component* const other = editing::get_other_half(part);
    return !document.fits_workbench(part, offset) || (other && !document.fits_workbench(*other, offset)) ||
           document.is_locked(*editing::get_owner(part).definition);
}

void c_selection_grid::paste()
{
    if (!has_content)
        return;
    c_scene_vehicle& vehicle = *document.vehicle;
    const mm_vec3i offset = get_offset();
    std::vector<c_editor_component*> owners, in_the_way;
    for (c_editor_component* const source : editing::list_components(*content))
    {
        if (is_left_out(*source))
            continue;
        if (&editing::get_owner(*source) == source)
            owners.push_back(source);
        for (const c_vehicle_component_voxel& voxel : source->get_voxels())
            if (auto* const found = vehicle.find_component_at_voxel(source->to_body_voxel(voxel.position) + offset))
                in_the_way.push_back(found);
    }
    if (owners.empty())
        return;
    std::set<uint32_t> freed; // the bodies that lose the moving half of a joint, which was cut or is replaced
    const auto add_freed = [&](c_editor_component* component)
    {
        for (const c_editor_component* const half : {component, editing::get_other_half(*component)})
            if (half && is_moving_half(*half))
                freed.insert(half->body_id);
    };
    std::ranges::for_each(in_the_way, add_freed);
    if (is_cut)
        std::ranges::for_each(owners, add_freed);
    document.remove_and_record(in_the_way);

    const auto move_copy = [&](c_editor_component& source)
    { return editing::copy_component(source, *source.definition, source.voxel_position + offset, source.rotation); };
    std::vector<c_editor_component*> sources;
    for (c_editor_component* const source : owners)
        for (c_editor_component* const half : {source, editing::get_other_half(*source)})
            if (half)
                sources.push_back(half);
    c_scene_vehicle moved(mm_mat4d{});
    add_copies(moved, sources, move_copy);
    std::map<uint32_t, uint32_t> body_ids;
    for (const auto& body : moved.bodies)
    {
        const c_scene_vehicle_body* const joined = find_body_to_join(vehicle, *body, freed);
        body_ids[body->unique_id] = joined ? joined->unique_id : ++vehicle.next_body_id;
    }
    for (c_editor_component* const source : owners) // A joint within one body couldn't move.
        if (const c_editor_component* const second = editing::get_other_half(*source);
            second && body_ids[source->body_id] == body_ids[second->body_id])
            body_ids[second->body_id] = ++vehicle.next_body_id;
    const auto copy = [&](c_editor_component& source)
    {
        auto result = move_copy(source);
        result->body_id = body_ids[source.body_id];
        return result;
    };
    std::vector<c_editor_component*> placed;
    std::set<const c_editor_component*> placed_halves, pasted_sources;
    for (c_editor_component* const source : owners)
    {
        c_editor_component* const second = editing::get_other_half(*source);
        if (c_editor_component* const added = document.add(copy(*source), {}, second ? copy(*second) : nullptr))
        {
            placed.push_back(added);
            pasted_sources.insert(source);
            placed_halves.insert({added, editing::get_other_half(*added)});
        }
    }
    // A link's end may be in another part now: one that was pasted over it, or one that is where a part was left out.
    const auto is_placed = [&](const mm_vec3i& voxel)
    {
        const c_editor_component* const part = vehicle.find_component_at_voxel(voxel);
        return part && placed_halves.contains(part);
    };
    for (const c_vehicle_logic_node_link& link : content->logic_node_links)
        if (const mm_vec3i from = link.voxel_pos_0 + offset, to = link.voxel_pos_1 + offset;
            is_placed(from) && is_placed(to))
            document.add_link({.voxel_pos_0 = from, .voxel_pos_1 = to, .type = link.type});
    std::vector<c_vehicle_logic_node_link> replaced, joined;
    for (const external_link& link : std::exchange(external_links, {}))
    {
        const mm_vec3i inside = link.inside + offset;
        if (!is_placed(inside))
        {
            external_links.push_back(link); // for a part that is pasted later
            continue;
        }
        const c_logic_node_definition* const node = editing::find_node(vehicle, link.outside, link.type);
        const bool is_directed = !editing::is_transfer_type(link.type);
        if (!node || !editing::find_node(vehicle, inside, link.type) || is_placed(link.outside) ||
            vehicle.find_component_at_voxel(link.outside)->definition != link.outside_part ||
            (is_directed && node->mode != link.outside_mode))
            continue;
        for (const c_vehicle_logic_node_link& other : vehicle.logic_node_links)
            if (is_directed && other.type == link.type && other.voxel_pos_1 == link.outside) // linked since
                replaced.push_back(other);
        joined.push_back({.voxel_pos_0 = link.is_inside_first ? inside : link.outside,
                          .voxel_pos_1 = link.is_inside_first ? link.outside : inside,
                          .type = link.type});
    }
    if (!replaced.empty())
        document.replace_links(replaced, {}, /*extends_last*/ !in_the_way.empty());
    for (const c_vehicle_logic_node_link& link : joined)
        document.add_link(link);
    const uint32_t record = document.history.get_next_id();
    document.record_added(placed, /*extends_last*/ !in_the_way.empty() || !replaced.empty());
    const std::vector<c_editor_component*> parts = list_owners(*content);
    for (size_t i = 0; i < cut_parts.size(); ++i)
        if (pasted_sources.contains(parts[i]) && !document.history.is_in_effect(cut_parts[i].paste_record))
            cut_parts[i].paste_record = record;
    update_open_face_markers();
}

void c_selection_grid::clear()
{
    transform = content_transform * transform;
    has_content = false;
    update_cells();
    copy_box(/*cuts*/ false);
}

void c_selection_grid::return_cut()
{
    if (!std::exchange(is_cut, false) || !document.history.is_in_effect(cut_record))
        return;
    if (cut_commit == document.commit_count)
    {
        document.undo();
        return;
    }
    std::vector<c_component_snapshot> missing;
    for (const cut_part& part : cut_parts)
        if (!document.history.is_in_effect(part.paste_record))
            missing.push_back(part.removed);
    document.add_and_record(missing);
}

void c_selection_grid::drop()
{
    return_cut();
    reset();
    clear();
}

void c_selection_grid::reset()
{
    if (!has_content)
    {
        const mm_aabb bounds = editing::get_bounds(*document.vehicle);
        const mm_vec3i center = position_to_voxel((bounds.min + bounds.max) / 2);
        mat4d_get_translation(transform) = editing::to_meters(center);
        set_cells({center, center});
        return copy_box(/*cuts*/ false);
    }
    content_transform = {};
    rotate(editing::transposed(rotation));
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (flip_signs[axis] < 0)
            flip(axis);
}

void c_selection_grid::update_open_face_markers()
{
    const mm_vec3i offset = get_offset();
    std::set<c_editor_cell> marked;
    std::set<const c_editor_component*> replaced;
    const auto mark = [&](const c_editor_component& component, const mm_vec3i& shift)
    {
        for (const c_vehicle_component_voxel& voxel : component.get_voxels())
            marked.insert({component.to_body_voxel(voxel.position) + shift});
    };
    leaves_parts_out = false;
    for (c_editor_component* const source : editing::list_components(*content))
    {
        if (is_left_out(*source))
        {
            mark(*source, offset);
            leaves_parts_out = true;
            continue;
        }
        for (const c_vehicle_component_voxel& voxel : source->get_voxels())
            if (const auto* const found =
                    document.vehicle->find_component_at_voxel(source->to_body_voxel(voxel.position) + offset);
                found && replaced.insert(found).second)
                mark(*found, {});
    }
    replaces_parts = !replaced.empty();
    open_face_markers.clear();
    for (const c_editor_cell& cell : marked)
        for (uint32_t side = 0; side < 6; ++side)
            if (!marked.contains({cell.voxel + voxel_direction_to_vector(side)}))
                open_face_markers.push_back({cell.voxel, voxel_direction_to_vector(side)});
}
