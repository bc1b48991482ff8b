#include "editor/vehicle/loose_bodies.h"

#include <ranges>
#include <set>

namespace
{
uint32_t get_body_group(const c_scene_vehicle& vehicle, const c_editor_component& component)
{
    return vehicle.body_group_index[component.body->get_index()];
}

template <class function>
void for_each_neighbor(const c_scene_vehicle& vehicle, const c_editor_component& component, function visit)
{
    for (const c_vehicle_component_surface& surface : component.get_surfaces())
    {
        const mm_vec3i facing = component.rotation * voxel_direction_to_vector(surface.orientation);
        const mm_vec3i beyond = component.to_body_voxel(surface.position) + facing;
        c_editor_component* const neighbor = vehicle.find_component_at_voxel(beyond);
        if (neighbor && neighbor->body != component.body &&
            can_surfaces_join(&surface,
                              neighbor->find_surface_at(neighbor->to_definition_voxel(beyond),
                                                        vector_to_voxel_direction(editing::scaled(facing, -1)))))
            visit(*neighbor);
    }
}

using group_pair = std::pair<uint32_t, uint32_t>; // the lower index comes first

// Returns the groups of bodies that connectors, magnets, dock doors or ropes hold together. These are separate on
// purpose.
std::set<group_pair> list_coupled_groups(const c_scene_vehicle& vehicle)
{
    std::set<group_pair> coupled;
    const auto couple = [&](uint32_t group, uint32_t other)
    {
        if (group != other)
            coupled.insert(std::minmax(group, other));
    };
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            const uint32_t group = get_body_group(vehicle, component);
            if (component.as_connector())
            {
                for (uint32_t i = 0; i < vehicle.bodies.size(); ++i)
                    if (vehicle.body_group_index[i] != group &&
                        c_scene_vehicle::faces_partner(component, *vehicle.bodies[i]))
                        couple(group, vehicle.body_group_index[i]);
            }
            else if (component.as_magall() || component.as_door_dock())
                for_each_neighbor(vehicle, component,
                                  [&](const c_editor_component& neighbor)
                                  { couple(group, get_body_group(vehicle, neighbor)); });
        });
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
    {
        if (link.type != e_logic_node_type::rope)
            continue;
        const c_editor_component* const ends[] = {vehicle.find_component_at_voxel(link.voxel_pos_0),
                                                  vehicle.find_component_at_voxel(link.voxel_pos_1)};
        if (ends[0] && ends[1])
            couple(get_body_group(vehicle, *ends[0]), get_body_group(vehicle, *ends[1]));
    }
    return coupled;
}

// Returns whether the part lets its piece couple with others, or makes it a vehicle of its own.
bool is_used_apart(c_scene_vehicle_component_dynamic_base& part)
{
    const auto is_rope_node = [](const c_logic_node_definition& node) { return node.type == e_logic_node_type::rope; };
    return part.as_connector() || part.as_magall() || part.as_door_dock() || part.as_seat() || part.as_rx() ||
           part.as_solid_rocket() || std::ranges::any_of(part.get_logic_nodes(), is_rope_node);
}

std::vector<uint32_t> count_group_parts(const c_scene_vehicle& vehicle)
{
    std::vector<uint32_t> counts(vehicle.body_group_count);
    for (uint32_t i = 0; i < vehicle.bodies.size(); ++i)
        counts[vehicle.body_group_index[i]] += vehicle.bodies[i]->components.size();
    return counts;
}
} // namespace

bool is_moved_by_joint(const c_scene_vehicle_body& body)
{
    return std::ranges::any_of(body.dynamic_components, [](const c_scene_vehicle_component_dynamic_base* component)
                               { return component->definition->flags & component_flag_is_second_half; });
}

std::vector<c_loose_contact> list_loose_contacts(const c_scene_vehicle& vehicle,
                                                 std::span<c_editor_component* const> parts)
{
    std::vector<c_loose_contact> contacts;
    if (vehicle.body_group_count < 2)
        return contacts;
    std::set<std::pair<const c_scene_vehicle_body*, const c_scene_vehicle_body*>> seen;
    std::optional<std::set<group_pair>> coupled;
    for (c_editor_component* const part : parts)
        for_each_neighbor(vehicle, *part,
                          [&](c_editor_component& neighbor)
                          {
                              const group_pair groups =
                                  std::minmax({get_body_group(vehicle, *part), get_body_group(vehicle, neighbor)});
                              if (groups.first == groups.second || !seen.emplace(part->body, neighbor.body).second)
                                  return;
                              if (!coupled)
                                  coupled = list_coupled_groups(vehicle);
                              if (!coupled->contains(groups))
                                  contacts.push_back({part, &neighbor});
                          });
    return contacts;
}

// One of two groups that touch isn't the largest, so that one's many parts need no look.
std::optional<c_loose_contact> find_loose_contact(const c_scene_vehicle& vehicle)
{
    if (vehicle.body_group_count < 2)
        return {};
    const std::vector<uint32_t> sizes = count_group_parts(vehicle);
    const auto largest = static_cast<uint32_t>(std::ranges::max_element(sizes) - sizes.begin());
    std::vector<c_editor_component*> parts = editing::list_components(vehicle);
    std::erase_if(parts, [&](const c_editor_component* part) { return get_body_group(vehicle, *part) == largest; });
    const std::vector<c_loose_contact> contacts = list_loose_contacts(vehicle, parts);
    return contacts.empty() ? std::nullopt : std::optional(contacts.front());
}

c_editor_component* find_loose_linked_part(const c_scene_vehicle& vehicle)
{
    if (vehicle.body_group_count < 2)
        return nullptr;
    const std::vector<uint32_t> sizes = count_group_parts(vehicle);
    std::optional<std::set<uint32_t>> coupled;
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
    {
        c_editor_component* const first = vehicle.find_component_at_voxel(link.voxel_pos_0);
        c_editor_component* const second = vehicle.find_component_at_voxel(link.voxel_pos_1);
        if (link.type == e_logic_node_type::rope || !first || !second)
            continue;
        const uint32_t group = get_body_group(vehicle, *first), other = get_body_group(vehicle, *second);
        if (group == other)
            continue;
        if (!coupled)
        {
            coupled.emplace();
            for (const group_pair& pair : list_coupled_groups(vehicle))
                coupled->insert({pair.first, pair.second});
        }
        const std::pair rank = {coupled->contains(group), sizes[group]};
        const std::pair other_rank = {coupled->contains(other), sizes[other]};
        if (!rank.first || !other_rank.first)
            return rank < other_rank ? first : second;
    }
    return nullptr;
}

std::optional<c_loose_piece> find_loose_piece(const c_scene_vehicle& vehicle)
{
    if (vehicle.body_group_count < 2)
        return {};
    std::vector<bool> is_separate_on_purpose(vehicle.body_group_count);
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& part)
        {
            if (is_used_apart(part))
                is_separate_on_purpose[get_body_group(vehicle, part)] = true;
        });
    for (const group_pair& pair : list_coupled_groups(vehicle))
        is_separate_on_purpose[pair.first] = is_separate_on_purpose[pair.second] = true;
    const std::vector<uint32_t> sizes = count_group_parts(vehicle);
    const auto largest = static_cast<uint32_t>(std::ranges::max_element(sizes) - sizes.begin());

    std::optional<c_loose_piece> piece;
    for (c_editor_component* const part : editing::list_components(vehicle))
    {
        const uint32_t group = get_body_group(vehicle, *part);
        if (group == largest || is_separate_on_purpose[group] ||
            part->definition->flags & component_flag_is_second_half)
            continue;
        if (!piece)
            piece = {part, 0, true};
        if (group != get_body_group(vehicle, *piece->part))
            continue;
        ++piece->part_count;
        piece->is_uniform &= part->definition == piece->part->definition;
        if (part->as_dynamic() && !piece->part->as_dynamic())
            piece->part = part;
    }
    return piece;
}
