#include "editor/vehicle/editor_logic.h"

#include "foundation/math/values.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"

const c_logic_node_definition* c_editor_logic::find(const std::optional<c_editor_node>& node) const
{
    const c_editor_component* const component = node ? document.find(node->cell) : nullptr;
    if (!component || node->index >= component->get_logic_nodes().size())
        return nullptr;
    const c_logic_node_definition& found = component->get_logic_nodes()[node->index];
    return component->to_body_voxel(found.position) == node->cell.voxel ? &found : nullptr;
}

bool c_editor_logic::shows(e_logic_node_type type) const
{
    return bitset32_test({view_mask}, static_cast<uint32_t>(type)) && type != e_logic_node_type::power &&
           type != e_logic_node_type::fluid;
}

namespace
{
// Returns the voxel where a node is shown. For a rocker, that is the half that switches the node on, where the player
// looks for it, even if links store the voxel of the other half.
const mm_vec3i& get_marker_voxel(const c_editor_component& component, uint32_t index)
{
    const std::span<const c_logic_node_definition> nodes = component.get_logic_nodes();
    const auto* const button = const_cast<c_editor_component&>(component).as_button();
    if (button && button->get_button_type() == e_button_type::rocker)
        for (const c_logic_node_definition& node : nodes)
            if (button->is_in_upper_half(voxel_to_position(node.position)) == (index == 0))
                return node.position;
    return nodes[index].position;
}
} // namespace

mm_vec3d c_editor_logic::get_marker_place(const c_editor_component& component, uint32_t index) const
{
    constexpr double distance = 0.06; // from the center
    const std::span<const c_logic_node_definition> nodes = component.get_logic_nodes();
    const mm_vec3i& voxel = get_marker_voxel(component, index);
    uint32_t count = 0, order = 0;
    for (uint32_t i = 0; i < nodes.size(); ++i)
        if (shows(nodes[i].type) && get_marker_voxel(component, i) == voxel)
        {
            ++count;
            order += i < index;
        }
    const mm_vec3d center = editing::to_meters(component.to_body_voxel(voxel));
    const double angle = 2 * pi_f64 * order / std::max(count, 1u);
    return count > 1 ? center + mm_vec3d{std::cos(angle), 0, std::sin(angle)} * distance : center;
}

// Links to a body that no joint connects can be removed, but not added.
bool c_editor_logic::offers_link(const c_editor_node& from, const c_editor_node& to) const
{
    const c_logic_node_definition *const first = find(from), *const second = find(to);
    if (!first || !second || !editing::can_link(*first, *second))
        return false;
    return document.can_connect(*document.find(from.cell), *document.find(to.cell), first->type) ||
           std::ranges::any_of(document.vehicle->logic_node_links,
                               [&](const c_vehicle_logic_node_link& link)
                               {
                                   const auto joins = [&](const c_editor_node& a, const c_editor_node& b)
                                   { return link.voxel_pos_0 == a.cell.voxel && link.voxel_pos_1 == b.cell.voxel; };
                                   return link.type == first->type && (joins(from, to) || joins(to, from));
                               });
}

// The radius in which a node can be picked is twice that of its marker. Where several are in reach, the pointer picks
// the marker that it is on, or else the one that it is closest to.
void c_editor_logic::update_hover(const mm_ray_dir& ray)
{
    hovered.reset();
    const c_logic_node_definition* const start = find(selected);
    std::optional<c_editor_node> unfit; // the node in reach that can't take the dragged link
    std::pair<double, double> best = {c_editor_pick::max_distance, 0}; // from the marker's rim, and from the eye
    std::pair<double, double> best_unfit = best;
    for (const c_editor_component* const component : editing::list_components(*document.vehicle))
        for (uint32_t i = 0; i < component->get_logic_nodes().size(); ++i)
        {
            const c_logic_node_definition& node = component->get_logic_nodes()[i];
            const c_editor_node candidate = {{component->to_body_voxel(node.position), component->body_id}, i};
            if (!shows(node.type))
                continue;
            const float radius = node.mode == e_logic_node_mode::input ? node_size_transfer : node_size_output;
            mm_ray_hit hit;
            const mm_vec3d position = document.get_body_transform(component->body_id) * get_marker_place(*component, i);
            if (!ray_dir_sphere_intersect(ray, {position, radius}, hit) || hit.distance >= c_editor_pick::max_distance)
                continue;
            const mm_vec3d direction = vec3d_init_from_vec3(ray.direction);
            const mm_vec3d closest = ray.origin + direction * vec3d_dot(position - ray.origin, direction);
            const std::pair<double, double> reach = {std::max(vec3d_distance(position, closest) - radius / 2, 0.0),
                                                     hit.distance};
            const bool fits = !start || candidate == *selected || offers_link(*selected, candidate);
            if (reach < (fits ? best : best_unfit))
            {
                (fits ? best : best_unfit) = reach;
                (fits ? hovered : unfit) = candidate;
            }
        }
    if (start && unfit && (!hovered || (hovered == selected && best_unfit < best)))
        refused = {*selected, *unfit};
    else if (start || !refused || hovered != refused->to)
        refused.reset();
}

void c_editor_logic::update_port_hover(const c_vehicle_voxel_hit& hit)
{
    const c_editor_component& component = *hit.component;
    const mm_vec3i voxel = component.to_definition_voxel(hit.voxel);
    const c_vehicle_component_surface* const surface =
        component.find_surface_at(voxel, vector_to_voxel_direction(hit.adjacent - hit.voxel));
    if (!surface || surface->trans_type == 0)
        return;
    const std::span<const c_logic_node_definition> nodes = component.get_logic_nodes();
    for (uint32_t i = 0; i < nodes.size() && !hovered; ++i)
        if ((nodes[i].type == e_logic_node_type::power || nodes[i].type == e_logic_node_type::fluid) &&
            nodes[i].position == voxel && nodes[i].orientation == surface->orientation)
            hovered = {{hit.voxel, component.body_id}, i};
}

void c_editor_logic::press(bool is_series)
{
    if ((is_series && selected) || !hovered || hovered == selected)
        return;
    selected = hovered;
    phase = 0;
}

void c_editor_logic::release(bool is_series)
{
    if (hovered && selected && hovered != selected && offers_link(*selected, *hovered))
        if (link_change change = plan_link(*selected, *hovered); !change.removed.empty() || !change.added.empty())
            document.replace_links(std::move(change.removed), std::move(change.added));
    if (!is_series)
        selected.reset();
}

// Removes the link if it exists. Otherwise adds it, in place of what occupied its input or its exclusive rope hooks.
auto c_editor_logic::plan_link(c_editor_node from, c_editor_node to) const -> link_change
{
    const e_logic_node_type type = find(from)->type;
    const c_scene_vehicle_component_rope_hook* const hook = document.find(from.cell)->as_rope_hook();
    const c_scene_vehicle_component_rope_hook* const other_hook = document.find(to.cell)->as_rope_hook();
    if (hook && other_hook && hook->kinds_conflict(*other_hook))
        return {};
    const bool is_exclusive =
        type == e_logic_node_type::rope && hook && other_hook && hook->either_has_kind(*other_hook);
    const bool is_directed = !editing::is_transfer_type(type);
    if (is_directed && find(from)->mode == e_logic_node_mode::input)
        std::swap(from, to);

    bool existed = false;
    link_change change;
    for (const c_vehicle_logic_node_link& link : document.vehicle->logic_node_links)
    {
        const auto touches = [&](const c_editor_node& node)
        { return link.type == type && (link.voxel_pos_0 == node.cell.voxel || link.voxel_pos_1 == node.cell.voxel); };
        const bool is_same = touches(from) && touches(to);
        existed |= is_same;
        if (is_same || (is_exclusive && (touches(from) || touches(to))) ||
            (is_directed && link.type == type && link.voxel_pos_1 == to.cell.voxel))
            change.removed.push_back(link);
    }
    if (!existed)
        change.added.push_back({.voxel_pos_0 = from.cell.voxel, .voxel_pos_1 = to.cell.voxel, .type = type});
    return change;
}

e_replacement_result replace_microcontroller(c_editor_document& document, c_editor_cell& cell,
                                             c_microprocessor_definition& design)
{
    c_editor_component* const old = document.find(cell);
    if (!old || !old->as_microprocessor())
        return e_replacement_result::no_microcontroller;
    std::unique_ptr<c_editor_component> fresh =
        editing::copy_component(*old, *old->definition, old->voxel_position, old->rotation);
    fresh->as_microprocessor()->set_design(design);
    if (!document.fits_workbench(*fresh))
        return e_replacement_result::does_not_fit;

    std::vector<c_editor_component*> in_the_way = {old};
    for (const c_vehicle_component_voxel& voxel : fresh->get_voxels())
        if (auto* const other = document.vehicle->find_component_at_voxel(fresh->to_body_voxel(voxel.position)))
            in_the_way.push_back(other);
    std::vector<c_vehicle_logic_node_link> links; // not those to a part in the way, whose voxels the new one takes
    for (const c_vehicle_logic_node_link& link : document.vehicle->logic_node_links)
    {
        const c_editor_component* const first = document.vehicle->find_component_at_voxel(link.voxel_pos_0);
        const c_editor_component* const second = document.vehicle->find_component_at_voxel(link.voxel_pos_1);
        if ((first == old || second == old) &&
            (first == second || std::ranges::find(in_the_way, first == old ? second : first) == in_the_way.end()))
            links.push_back(link);
    }
    const mm_mat4 body_transform = old->body->local_transform;
    document.remove_and_record(in_the_way);

    c_editor_component* const added = document.add(std::move(fresh), body_transform);
    if (!added)
        return e_replacement_result::refused;
    for (const c_vehicle_logic_node_link& link : links)
        document.add_link(link);
    document.record_added({added}, /*extends_last*/ true);
    cell = editing::get_cell(*added);
    return e_replacement_result::replaced;
}
