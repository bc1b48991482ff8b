#include "vehicle/assembly/network_solvers.h"

#include "foundation/math/values.h"
#include "physics/physics_scene_object.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

namespace
{
// ---- Finding slots that touch ----

constexpr uint32_t connection_shape = 3; // of the surfaces that slots connect through
constexpr uint32_t torque_connection = 1;
constexpr uint32_t fluid_connection = 2;

// A side of a voxel, in the body.
struct voxel_side
{
    mm_vec3i voxel;
    mm_vec3i direction;

    voxel_side across() const { return {voxel + direction, {-direction.x, -direction.y, -direction.z}}; }
    bool operator<(const voxel_side& other) const
    {
        return std::tie(voxel.x, voxel.y, voxel.z, direction.x, direction.y, direction.z) <
               std::tie(other.voxel.x, other.voxel.y, other.voxel.z, other.direction.x, other.direction.y,
                        other.direction.z);
    }
    bool operator==(const voxel_side&) const = default;
};

voxel_side side_of(const c_scene_vehicle_component_base& component, const c_vehicle_component_surface& surface)
{
    return {component.to_body_voxel(surface.position),
            component.rotation * voxel_direction_to_vector(surface.orientation)};
}

bool is_at(const c_logic_node_definition* node, e_logic_node_type type, const c_vehicle_component_surface& surface)
{
    return node && node->type == type && node->position == surface.position && node->orientation == surface.orientation;
}

c_vehicle_fluid_slot* find_slot(c_scene_vehicle_component_dynamic_base& component,
                                const c_vehicle_component_surface& surface, c_vehicle_fluid_network*)
{
    for (uint32_t i = component.get_fluid_slot_count(); i-- > 0;)
        if (is_at(component.get_fluid_slot(i)->node, e_logic_node_type::fluid, surface))
            return component.get_fluid_slot(i);
    return nullptr;
}

c_vehicle_torque_slot* find_slot(c_scene_vehicle_component_dynamic_base& component,
                                 const c_vehicle_component_surface& surface, c_vehicle_torque_network*)
{
    for (uint32_t i = component.get_torque_slot_count(); i-- > 0;)
        if (is_at(component.get_torque_slot(i)->node, e_logic_node_type::power, surface))
            return component.get_torque_slot(i);
    return nullptr;
}

template <class slot_type, class network_type>
void build_networks(const c_scene_vehicle_body& body, uint32_t connection,
                    mm_ring_queue<std::unique_ptr<network_type>>& networks)
{
    std::map<voxel_side, slot_type*> ports; // those that aren't in a network yet
    std::vector<voxel_side> order;
    for (c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
        for (const c_vehicle_component_surface& surface : component->get_surfaces())
        {
            if (surface.shape != connection_shape || surface.trans_type != connection)
                continue;
            if (slot_type* slot = find_slot(*component, surface, static_cast<network_type*>(nullptr)))
            {
                order.push_back(side_of(*component, surface));
                ports.emplace(order.back(), slot);
            }
        }

    for (const voxel_side& first : order)
    {
        const auto start = ports.find(first);
        if (start == ports.end())
            continue;
        auto network = std::make_unique<network_type>();
        network->add_slot(start->second);
        ports.erase(start);

        std::vector<voxel_side> open = {first};
        std::set<const c_scene_vehicle_component_base*> visited_lines;
        for (size_t i = 0; i < open.size(); ++i)
        {
            const voxel_side facing = open[i].across();
            const c_scene_vehicle_component_base* neighbour = body.find_component_at_voxel(facing.voxel);
            if (neighbour &&
                neighbour->get_type() == uint32_t(e_component_type::c_scene_vehicle_component_transmission_line))
            {
                std::vector<voxel_side> ends;
                for (const c_vehicle_component_surface& surface : neighbour->get_surfaces())
                    if (surface.shape == connection_shape)
                        ends.push_back(side_of(*neighbour, surface));
                const auto entry = std::find(ends.begin(), ends.end(), facing);
                if (entry == ends.end() || !visited_lines.insert(neighbour).second)
                    continue;
                ends.erase(entry);
                open.insert(open.end(), ends.begin(), ends.end());
            }
            else if (const auto port = ports.find(facing); port != ports.end())
            {
                network->add_slot(port->second);
                ports.erase(port);
            }
        }
        if (network->slots.size() > 1)
            networks.push_back(std::move(network));
        else
            network->slots[0]->network = nullptr;
    }
}

// ---- Joining linked slots ----

template <class network_type, class slot_type>
void join(mm_ring_queue<std::unique_ptr<network_type>>& networks, slot_type& a, slot_type& b)
{
    if (!a.network && !b.network)
        networks.push_back(std::make_unique<network_type>())->add_slot(&a);
    if (!a.network || !b.network)
        return (a.network ? a : b).network->add_slot(a.network ? &b : &a);
    if (a.network == b.network)
        return;
    // The older network takes over the other's slots.
    uint32_t i = 0;
    while (networks[i].get() != a.network && networks[i].get() != b.network)
        ++i;
    network_type& kept = *networks[i];
    network_type* const dropped = &kept == a.network ? b.network : a.network;
    for (slot_type* slot : dropped->slots)
        kept.add_slot(slot);
    while (networks[i].get() != dropped)
        ++i;
    networks.remove_at(i);
}

// ---- Fluids ----

mm_vec3d world_position(const c_vehicle_fluid_slot& slot)
{
    const c_scene_vehicle_body& body = *slot.owner->body;
    return body.physics_object->transform *
           vec3d_init_from_vec3(voxel_to_position(slot.owner->voxel_position, body.centre_of_mass));
}

// Limits the change of a flow: it rises slowly but may drop at once.
float limit_flow(float wanted, float last_flow)
{
    constexpr float step = 0.001f;
    return last_flow > 0 ? min(max(wanted, -step), last_flow + step) : min(max(wanted, last_flow - step), step);
}

// ---- Torque ----

// Propagates a network's torque through its links. A loop whose gear ratios disagree brakes all networks on the way.
void drive_linked_networks(c_vehicle_torque_network& origin)
{
    constexpr float passed_by_a_link = 0.95f;
    constexpr float min_factor = 0.001f; // this also bounds the length of a chain
    struct link
    {
        c_vehicle_torque_network* network;
        float factor, ratio;
    };
    std::vector<link> queue;
    const auto follow = [&queue](const c_vehicle_torque_network& network, float factor, float ratio)
    {
        for (const c_vehicle_torque_slot* slot : network.slots)
            if (slot->link)
                queue.push_back({slot->link->network, finite_or_zero(slot->factor * factor * passed_by_a_link),
                                 finite_or_zero(slot->ratio * ratio)});
    };
    follow(origin, 1, 1);
    if (queue.empty())
        return;
    std::unordered_map<c_vehicle_torque_network*, float> visited = {{&origin, 1.0f}}; // with the ratio to the origin
    for (size_t i = 0; i < queue.size(); ++i)
    {
        const link at = queue[i];
        if (!at.network || !(at.factor > min_factor) || at.ratio == 0)
            continue;
        const auto [known, is_new] = visited.emplace(at.network, at.ratio);
        if (!is_new)
        {
            const float agreement = known->second / at.ratio;
            if (agreement >= 0.9f && agreement <= 1.1f)
                continue;
            for (const auto& [network, ratio] : visited)
            {
                network->coupled_torque = 0;
                network->coupled_mass += origin.mass;
            }
            return;
        }
        const float torque = origin.rps * origin.mass * at.factor;
        at.network->coupled_torque += at.ratio > 0 ? torque : -torque;
        at.network->coupled_mass += origin.mass * at.factor / std::abs(at.ratio);
        follow(*at.network, at.factor, at.ratio);
    }
}

// ---- Electricity ----

// Returns the capacity that a battery contributes to its pool.
float pooled_capacity(const c_vehicle_electric_slot& slot)
{
    constexpr float most = 10;
    return slot.stores_charge && slot.p_capacity > 0 ? min(slot.p_capacity, most) : 0;
}
} // namespace

void build_slot_networks(const c_scene_vehicle_body& body, c_fluid_network_list& fluids, c_torque_network_list& shafts)
{
    build_networks<c_vehicle_torque_slot>(body, torque_connection, shafts);
    build_networks<c_vehicle_fluid_slot>(body, fluid_connection, fluids);
}

void join_slots(c_electric_network_list& networks, c_vehicle_electric_slot& a, c_vehicle_electric_slot& b)
{
    join(networks, a, b);
}

void join_slots(c_rope_network_list& networks, c_vehicle_rope_slot& a, c_vehicle_rope_slot& b)
{
    join(networks, a, b);
}

void solve_fluid_networks(const c_fluid_network_list& networks)
{
    constexpr float granted_share = 0.6f;
    for (const std::unique_ptr<c_vehicle_fluid_network>& network : networks)
    {
        float out = 0;
        float in = 0;
        network->centre = {};
        for (c_vehicle_fluid_slot* slot : network->slots)
        {
            slot->demand = finite_or_zero(slot->demand);
            (slot->demand > 0 ? out : in) += std::abs(slot->demand);
            network->centre += world_position(*slot);
        }
        network->centre /= static_cast<float>(network->slots.size());

        const float held = network->contents.vol_total;
        const float room = max(1 - held, 0.0f);
        const float in_share = in > room ? room / in : 1;
        const float out_share = out > held ? held / out : 1;
        for (c_vehicle_fluid_slot* slot : network->slots)
        {
            const float share = (slot->demand > 0 ? out_share : in_share) * granted_share;
            slot->flow = slot->last_flow = limit_flow(slot->demand * share, slot->last_flow);
            slot->demand = 0;
        }
    }
}

void solve_torque_networks(const c_torque_network_list& networks)
{
    for (const std::unique_ptr<c_vehicle_torque_network>& network : networks)
    {
        network->mass = 1;
        for (const c_vehicle_torque_slot* slot : network->slots)
        {
            const float mass = max(finite_or_zero(slot->mass), 0.0f);
            network->rps += mass * finite_or_zero(slot->demand);
            network->mass += mass;
        }
        network->rps = finite_or_zero(network->rps / network->mass);
        drive_linked_networks(*network);
    }
    for (const std::unique_ptr<c_vehicle_torque_network>& network : networks)
    {
        network->total_mass = network->mass + network->coupled_mass;
        network->rps = finite_or_zero((network->mass * network->rps + network->coupled_torque) / network->total_mass);
        network->coupled_torque = network->coupled_mass = 0;
        for (c_vehicle_torque_slot* slot : network->slots)
        {
            slot->flow = network->rps;
            slot->inertia = network->total_mass;
        }
    }
}

void pool_charge(const c_electric_network_list& networks)
{
    for (const std::unique_ptr<c_vehicle_electric_network>& first : networks)
    {
        if (first->pool)
            continue;
        first->own_pool = {};
        first->pool = &first->own_pool;
        std::vector<c_vehicle_electric_network*> group = {first.get()};
        for (size_t i = 0; i < group.size(); ++i)
            for (c_vehicle_electric_slot* slot : group[i]->slots)
            {
                if (const float capacity = pooled_capacity(*slot); capacity > 0)
                {
                    first->own_pool.capacity += capacity;
                    first->own_pool.charge += slot->p_charge * capacity;
                    slot->p_charge -= slot->p_charge * capacity / slot->p_capacity;
                }
                c_vehicle_electric_network* const tied = slot->linked_slot ? slot->linked_slot->network : nullptr;
                if (tied && !tied->pool)
                {
                    tied->pool = &first->own_pool;
                    group.push_back(tied);
                }
            }
        const float supply = first->own_pool.capacity > 0 ? first->own_pool.charge / first->own_pool.capacity : 0;
        for (const c_vehicle_electric_network* network : group)
            for (c_vehicle_electric_slot* slot : network->slots)
                slot->supply = supply;
    }
}

void return_charge(const c_electric_network_list& networks)
{
    for (const std::unique_ptr<c_vehicle_electric_network>& network : networks)
    {
        const c_vehicle_electric_network::charge_pool* const pool = std::exchange(network->pool, nullptr);
        for (c_vehicle_electric_slot* slot : network->slots)
        {
            const float capacity = pooled_capacity(*slot);
            if (pool && capacity > 0)
                slot->p_charge = clamped(slot->p_charge + finite_or_zero(pool->charge) / pool->capacity * capacity /
                                                              slot->p_capacity,
                                         0.0f, 1.0f);
        }
    }
}
