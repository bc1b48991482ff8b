#include "vehicle/assembly/coupling_matcher.h"

#include "foundation/containers/loose_tree.h"
#include "foundation/math/values.h"
#include "foundation/math/world_side.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/doors/door_dock.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/work_share.h"

namespace
{
using connector = c_scene_vehicle_component_connector;
constexpr mm_vec3d coupling_reach = {10, 10, 10};

bool get_connector_rule(const connector& own, const connector& other, mm_vec3 (&hinge_corners)[2],
                        c_coupling_rule& rule)
{
    using enum e_connector_type;
    static constexpr mm_vec3 square_corners[] = {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {-1, 0, 0}};
    constexpr float range = connector::attraction_range * connector::attraction_range;
    // The loose fits compare the squared distance with the docking distance itself.
    constexpr float loose = connector::docking_distance, tight = loose * loose;

    const e_connector_type type = own.get_connector_type();
    if (other.get_connector_type() != get_partner_type(type))
        return false;
    switch (type)
    {
    case fixed:
        rule = {range, range / 4, tight, 0.2f * tight, square_corners, true};
        return true;
    case ball:
    case hose:
    case electric:
        rule = {own.is_latching() || other.is_latching() ? 0 : range, 0, loose};
        return true;
    case hinge:
        hinge_corners[0] = vec3_cross(own.definition->connector_axis, own.definition->connector_up);
        hinge_corners[1] = -hinge_corners[0];
        rule = {range, range / 4, tight, 0.2f * tight, hinge_corners};
        return true;
    case hardpoint:
    case ordinance:
        rule = {range, range, loose, 0.2f * tight, {square_corners, 2}, true};
        return true;
    default:
        return false;
    }
}

bool is_on_rail(const connector& gripper, const connector& rail)
{
    const auto get_cosine = [&](mm_vec3 c_vehicle_component_definition::*axis)
    {
        return vec3_dot(gripper.get_world_direction(gripper.definition->*axis),
                        rail.get_world_direction(rail.definition->*axis));
    };
    if (!(std::abs(get_cosine(&c_vehicle_component_definition::connector_up)) > 0.99f) ||
        !(get_cosine(&c_vehicle_component_definition::connector_axis) < -0.99f))
        return false;
    const mm_mat4d& transform = rail.body->physics_object->transform;
    const mm_vec3d start = transform * vec3d_init_from_vec3(rail.rail_start);
    const mm_vec3d way = transform * vec3d_init_from_vec3(rail.rail_end) - start;
    const double along = vec3d_dot(way, gripper.pull.point - start) / vec3d_dot(way, way);
    return along > 0 && along < 1 && vec3d_distance_squared(start + way * along, gripper.pull.point) < 0.01;
}
} // namespace

void c_coupling_matcher::match_connectors()
{
    turns.begin_tick();
    std::vector<c_matched_coupling> connectors, grippers, docks, reactor_parts;
    for (connector* part : vehicles.connectors)
        if (const e_connector_type type = part->get_connector_type(); type != e_connector_type::rail)
            (type == e_connector_type::gripper ? grippers : connectors)
                .push_back({part, &part->pull, part->is_attracting});
    mm_vec3 hinge_corners[2];
    match_pairs(collect_free(connectors),
                [&](component& own, component& other, c_coupling_rule& rule)
                {
                    const connector &first = *own.as_connector(), &second = *other.as_connector();
                    if (!get_connector_rule(first, second, hinge_corners, rule))
                        return false;
                    rule.power = (first.electric_slot.get_power_factor() + second.electric_slot.get_power_factor()) / 2;
                    return true;
                });
    match_grippers(collect_free(grippers));

    for (c_scene_vehicle_component_door_dock* dock : vehicles.dock_doors)
        docks.push_back({dock, &dock->pull, dock->is_attract});
    match_pairs(collect_free(docks),
                [](component& own, component& other, c_coupling_rule& rule)
                {
                    rule = {100, 25, 0.0625f, 0.0125f, c_scene_vehicle_component_door_dock::corners};
                    return &own.definition->get_variant(0) == &other.definition->get_variant(0);
                });

    for (c_scene_vehicle_component_nuclear* part : vehicles.nuclear_components)
        reactor_parts.push_back({part, &part->pull, part->enabled});
    match_pairs(collect_free(reactor_parts),
                [](component&, component&, c_coupling_rule& rule)
                {
                    rule = {100, 25, 0.0225f, 0.0045f, c_scene_vehicle_component_nuclear::corners, true};
                    return true;
                });
}

std::vector<c_matched_coupling> c_coupling_matcher::collect_free(const std::vector<c_matched_coupling>& couplings)
{
    std::vector<c_matched_coupling> free_couplings;
    for (const c_matched_coupling& coupling : couplings)
    {
        component& part = *coupling.component;
        if (!part.get_partner() && coupling.is_enabled)
        {
            coupling.pull->point = get_magnet_point(part);
            free_couplings.push_back(coupling);
        }
        else if (part.get_partner() && !coupling.is_enabled && g_is_server)
        {
            vehicles.part_components(physics, part);
            network.send_to_remote_peers<c_server_to_client_event_destroy_connection>(part.body->vehicle->vehicle_id,
                                                                                      part.voxel_position);
        }
    }
    return free_couplings;
}

// Every pair is visited from both sides.
void c_coupling_matcher::match_pairs(const std::vector<c_matched_coupling>& free_couplings,
                                     const rule_function& get_rule)
{
    if (free_couplings.size() < 2)
        return;
    // One body can hold tens of thousands of couplings, which never match each other. So the tree holds one item for
    // each run of couplings in the same body, which contains all of them.
    struct run
    {
        std::span<const c_matched_coupling> couplings;
        mm_vec3d min, max;
    };
    using tree_type = mm_loose_octree<run>;
    tree_type tree({}, world_side, 4);
    for (auto first = free_couplings.begin(); first != free_couplings.end();)
    {
        const c_scene_vehicle_body* const body = first->component->body;
        const auto end =
            std::find_if(first, free_couplings.end(),
                         [&](const c_matched_coupling& coupling) { return coupling.component->body != body; });
        run found = {{first, end}, first->pull->point, first->pull->point};
        for (const c_matched_coupling& coupling : found.couplings)
        {
            found.min = vec3d_min(found.min, coupling.pull->point);
            found.max = vec3d_max(found.max, coupling.pull->point);
        }
        tree.insert(found.min - coupling_reach, found.max + coupling_reach, found);
        first = end;
    }

    mm_ring_queue<tree_type::item*> runs;
    for (const c_matched_coupling& own : free_couplings)
    {
        if (!turns.take(own.component->body->vehicle->get_owner_key(), 1) || own.component->get_partner())
            continue;
        runs.clear();
        tree.query_box(runs, own.pull->point, own.pull->point);
        turns.add_tests(runs.size());
        for (const tree_type::item* near : runs)
        {
            const std::span<const c_matched_coupling> others = near->payload.couplings;
            if (others.front().component->body == own.component->body)
                continue;
            turns.add_tests(others.size());
            for (const c_matched_coupling& other : others)
            {
                const mm_vec3d way = other.pull->point - own.pull->point;
                c_coupling_rule rule;
                if (std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)}) <= coupling_reach.x &&
                    !other.component->get_partner() && get_rule(*own.component, *other.component, rule))
                    match_pair(own, other, rule);
            }
        }
    }
}

static mm_vec3 get_magnet_velocity(const c_matched_coupling& coupling)
{
    return propulsion::velocity_at(*coupling.component->body->physics_object, coupling.pull->point);
}

void c_coupling_matcher::match_pair(const c_matched_coupling& own, const c_matched_coupling& other,
                                    const c_coupling_rule& rule)
{
    const float distance = static_cast<float>(vec3d_distance_squared(own.pull->point, other.pull->point));
    const auto [lighter, heavier] =
        std::minmax(own.component->body->physics_object->mass, other.component->body->physics_object->mass);
    const float strength = (lighter == 0 ? heavier : lighter) * rule.power;
    // The magnets pull in the next tick. Aiming ahead damps the swing of the two around each other.
    constexpr float lead_ticks = 2;
    const mm_vec3d lead =
        vec3d_init_from_vec3((get_magnet_velocity(other) - get_magnet_velocity(own)) * (lead_ticks / ticks_per_second));
    constexpr size_t max_targets = 16; // of one part; among more partners, it doesn't matter which ones pull
    if (distance < rule.attraction_distance && own.pull->center_targets.size() < max_targets &&
        other.pull->center_targets.size() < max_targets)
    {
        own.pull->center_targets.push_back({other.pull->point + lead, strength});
        other.pull->center_targets.push_back({own.pull->point - lead, strength});
    }

    // Corners only pull within 1 m of each other, which they can't be if the magnet points are farther apart than this.
    constexpr float corner_pull_distance = 4;
    bool are_corners_close = true;
    if (distance < min(rule.corner_attraction_distance, corner_pull_distance))
    {
        const auto get_corner = [&](const component& part, const mm_vec3& offset)
        {
            return get_magnet_point(
                part, rule.mirrors_corners ? offset * vec3i_to_vec3(part.definition->get_mirror_signs()) : offset);
        };
        for (const mm_vec3& offset : rule.corners)
        {
            const mm_vec3d corner = get_corner(*own.component, offset);
            own.pull->corner_targets.push_back({get_corner(*other.component, offset) + lead, strength});
            other.pull->corner_targets.push_back({corner - lead, strength});
            are_corners_close &= std::ranges::any_of(
                rule.corners,
                [&](const mm_vec3& other_offset) {
                    return vec3d_distance_squared(corner, get_corner(*other.component, other_offset)) <
                           rule.corner_join_distance;
                });
        }
    }
    if (distance < rule.join_distance && are_corners_close)
        join(*own.component, *other.component);
}

void c_coupling_matcher::match_grippers(const std::vector<c_matched_coupling>& grippers)
{
    if (grippers.empty() || !g_is_server)
        return;
    using tree_type = mm_loose_octree<connector*>;
    tree_type tree({}, world_side, 4);
    for (connector* rail : vehicles.connectors)
        if (rail->rail_root == rail)
        {
            const mm_vec3d start = rail->body->physics_object->transform * vec3d_init_from_vec3(rail->rail_start);
            const mm_vec3d end = rail->body->physics_object->transform * vec3d_init_from_vec3(rail->rail_end);
            const mm_vec3d margin = {voxel_size, voxel_size, voxel_size};
            tree.insert(vec3d_min(start, end) - margin, vec3d_max(start, end) + margin, rail);
        }

    mm_ring_queue<tree_type::item*> rails;
    for (const c_matched_coupling& gripper : grippers)
    {
        if (!turns.take(gripper.component->body->vehicle->get_owner_key(), 1))
            continue;
        rails.clear();
        tree.query_box(rails, gripper.pull->point, gripper.pull->point);
        turns.add_tests(rails.size());
        for (const tree_type::item* rail : rails)
            if (rail->payload->body != gripper.component->body &&
                is_on_rail(*gripper.component->as_connector(), *rail->payload))
                join(*gripper.component, *rail->payload);
    }
}

void c_coupling_matcher::join(component& a, component& b)
{
    if (!g_is_server || !vehicles.part_events.take(a.body->vehicle->vehicle_id) ||
        !vehicles.join_components(physics, a, b))
        return;
    if (a.body->vehicle != b.body->vehicle)
        vehicles.new_couplings.insert(std::minmax({a.body->vehicle->vehicle_id, b.body->vehicle->vehicle_id}));
    physics.set_activate(a.body->physics_object);
    physics.set_activate(b.body->physics_object);
    network.send_to_remote_peers<c_server_to_client_event_create_connection>(
        a.body->vehicle->vehicle_id, a.voxel_position, b.body->vehicle->vehicle_id, b.voxel_position);
}
