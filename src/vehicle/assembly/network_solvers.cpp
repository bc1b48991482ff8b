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

constexpr uint32_t torque_connection = 1;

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
            if (surface.shape != surface_shape_round_port || surface.trans_type != connection)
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
                    if (surface.shape == surface_shape_round_port)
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

// ---- The tick ----

// Calls the function with each network, in order. Meanwhile the processor loads the next ones and their slots into its
// cache: they are spread over the memory, and waiting for each would take most of a solver's time.
template <class network_list, class function> void visit_networks(const network_list& networks, function visit)
{
    const uint32_t count = networks.size();
    const auto load_network = [&](uint32_t i)
    {
        __builtin_prefetch(networks[i].get());
        __builtin_prefetch(&networks[i]->slots);
    };
    const auto load_slots = [&](uint32_t i)
    {
        for (const auto* slot : networks[i]->slots)
        {
            __builtin_prefetch(&slot->network);
            __builtin_prefetch(reinterpret_cast<const std::byte*>(slot + 1) - 1);
        }
    };
    for (uint32_t i = 0; i < std::min(count, 3u); ++i)
        load_network(i);
    if (count > 0)
        load_slots(0);
    for (uint32_t i = 0; i < count; ++i)
    {
        if (i + 3 < count)
            load_network(i + 3);
        if (i + 2 < count && !networks[i + 2]->slots.empty())
            __builtin_prefetch(&networks[i + 2]->slots.front());
        if (i + 1 < count)
            load_slots(i + 1);
        visit(*networks[i]);
    }
}

// ---- Fluids ----

void place_in_body(c_vehicle_fluid_network& network, const c_scene_vehicle_body& body)
{
    network.body = &body;
    for (const c_vehicle_fluid_slot* slot : network.slots)
        network.centre_in_body +=
            vec3d_init_from_vec3(voxel_to_position(slot->owner->voxel_position, body.centre_of_mass)) /
            static_cast<double>(network.slots.size());
}

// Finds out what each network may receive, also through valves and pumps.
void find_sources(c_fluid_network_list& networks, uint32_t first)
{
    std::vector<c_vehicle_fluid_network*> changed;
    for (uint32_t i = first; i < networks.size(); ++i)
    {
        for (const c_vehicle_fluid_slot* slot : networks[i]->slots)
            networks[i]->sources |= slot->owner->as_dynamic()->get_fluid_sources(*slot);
        changed.push_back(networks[i].get());
    }
    while (!changed.empty())
    {
        const c_vehicle_fluid_network& network = *changed.back();
        changed.pop_back();
        for (const c_vehicle_fluid_slot* slot : network.slots)
        {
            const c_vehicle_fluid_slot* const passage = slot->owner->as_dynamic()->get_passage(*slot);
            if (!passage || !passage->network || (network.sources & ~passage->network->sources) == 0)
                continue;
            passage->network->sources |= network.sources;
            changed.push_back(passage->network);
        }
    }
}

// Finds out what the fluid in each network can reach, also through valves and pumps.
void find_users(c_fluid_network_list& networks, uint32_t first)
{
    std::vector<c_vehicle_fluid_network*> changed;
    for (uint32_t i = first; i < networks.size(); ++i)
    {
        for (const c_vehicle_fluid_slot* slot : networks[i]->slots)
        {
            const bool is_outlet = slot->node && slot->node->mode == e_logic_node_mode::output;
            networks[i]->users |=
                slot->owner->as_dynamic()->get_fluid_users(*slot) & (is_outlet ? fluid_users_stores : ~0u);
        }
        changed.push_back(networks[i].get());
    }
    while (!changed.empty())
    {
        const c_vehicle_fluid_network& network = *changed.back();
        changed.pop_back();
        for (const c_vehicle_fluid_slot* slot : network.slots)
        {
            const c_scene_vehicle_component_dynamic_base& part = *slot->owner->as_dynamic();
            const c_vehicle_fluid_slot* const origin = part.get_passage(*slot);
            if (!origin || !origin->network || part.is_fluid_outlet(*origin) ||
                (network.users & ~origin->network->users) == 0)
                continue;
            origin->network->users |= network.users;
            changed.push_back(origin->network);
        }
    }
}

// Limits the change of a flow: it rises slowly but may drop at once.
float limit_flow(float wanted, float last_flow)
{
    constexpr float step = 0.001f;
    return last_flow > 0 ? min(max(wanted, -step), last_flow + step) : min(max(wanted, last_flow - step), step);
}

// ---- Torque ----

void report_speed(const c_vehicle_torque_network& network)
{
    for (c_vehicle_torque_slot* slot : network.slots)
    {
        slot->flow = network.rps;
        slot->inertia = network.total_mass;
    }
}

// Joins the speeds of linked shafts. Each exchange keeps the momentum that the shafts see through their gears, as a
// collision without a bounce does, so no chain of gears and clutches creates power.
class linked_shafts
{
public:
    void add(c_vehicle_torque_network& network);
    void solve();

private:
    // Shafts that turn together, because no clutch slips between them. The values are those at the first shaft.
    struct gear_train
    {
        double speed = 0;
        double inertia = 0;
        double torque_capacity = 0; // sum of the shafts' masses, times their gear ratios
        double clutched_capacity = 0;
        bool is_jammed = false;
    };
    struct shaft
    {
        c_vehicle_torque_network* network;
        size_t train;
        size_t driver; // the shaft that its link comes from; the first shaft of a train has none
        double ratio;  // its speed divided by that of the train's first shaft
    };

    void follow_links(size_t from);
    void join_speeds(gear_train& train, size_t first);
    void slip(const c_vehicle_torque_slot& clutch);

    std::vector<shaft> shafts;
    std::vector<gear_train> trains;
    std::unordered_map<const c_vehicle_torque_network*, size_t> indices;
    std::vector<const c_vehicle_torque_slot*> clutches; // that slip
};

void linked_shafts::add(c_vehicle_torque_network& network)
{
    if (!indices.emplace(&network, shafts.size()).second)
        return;
    const size_t first = shafts.size();
    shafts.push_back({&network, trains.size(), first, 1});
    trains.emplace_back();
    for (size_t i = first; i < shafts.size(); ++i)
        follow_links(i);
    join_speeds(trains.back(), first);
}

void linked_shafts::follow_links(size_t from)
{
    constexpr float open_factor = 0.001f, slipping_factor = 0.999f;
    for (const c_vehicle_torque_slot* slot : shafts[from].network->slots)
    {
        c_vehicle_torque_network* const other = slot->link ? slot->link->network : nullptr;
        const double ratio = shafts[from].ratio * finite_or_zero(slot->ratio);
        if (!other || !(slot->factor > open_factor) || ratio == 0 || !std::isfinite(ratio))
            continue;
        if (slot->factor < slipping_factor)
        {
            // The shaft on the other side lists the clutch, too.
            if (const auto listed = indices.find(other); listed == indices.end() || listed->second > from)
                clutches.push_back(slot);
            continue;
        }
        const auto [known, is_new] = indices.emplace(other, shafts.size());
        if (is_new)
            shafts.push_back({other, shafts[from].train, from, ratio});
        else if (const double agreement = shafts[known->second].ratio / ratio; agreement < 0.9 || agreement > 1.1)
            trains[shafts[from].train].is_jammed = true;
    }
}

void linked_shafts::join_speeds(gear_train& train, size_t first)
{
    constexpr double loss_of_a_link = 0.05; // of the torque that passes it
    double momentum = 0;
    for (size_t i = first; i < shafts.size(); ++i)
    {
        const auto& [network, index, driver, ratio] = shafts[i];
        train.inertia += network->mass * ratio * ratio;
        train.torque_capacity += network->mass * std::abs(ratio);
        momentum += network->mass * ratio * network->rps;
    }
    train.speed = train.is_jammed ? 0 : momentum / train.inertia;

    std::vector<double> passed(shafts.size() - first);
    double friction = 0;
    for (size_t i = shafts.size(); i-- > first + 1;)
    {
        const auto& [network, index, driver, ratio] = shafts[i];
        passed[i - first] += network->mass * ratio * (ratio * train.speed - network->rps);
        passed[driver - first] += passed[i - first];
        friction += std::abs(passed[i - first]) * loss_of_a_link;
    }
    train.speed -= std::copysign(min(friction / train.inertia, std::abs(train.speed)), train.speed);
}

void linked_shafts::slip(const c_vehicle_torque_slot& clutch)
{
    const shaft& near = shafts[indices.at(clutch.network)];
    const auto found = indices.find(clutch.link->network);
    if (found == indices.end())
        return;
    const shaft& far = shafts[found->second];
    gear_train &a = trains[near.train], &b = trains[far.train];
    const double far_ratio = far.ratio / clutch.ratio; // as seen from the near side
    if (&a == &b)
    {
        if (std::abs(far_ratio / near.ratio - 1) > 0.1)
            a.speed *= 1 - clutch.factor;
        return;
    }
    const double softness = near.ratio * near.ratio / a.inertia + far_ratio * far_ratio / b.inertia;
    const double impulse = clutch.factor * (far_ratio * b.speed - near.ratio * a.speed) / softness;
    a.speed += impulse * near.ratio / a.inertia;
    b.speed -= impulse * far_ratio / b.inertia;
    a.clutched_capacity += clutch.factor * b.torque_capacity * std::abs(near.ratio / far_ratio);
    b.clutched_capacity += clutch.factor * a.torque_capacity * std::abs(far_ratio / near.ratio);
}

void linked_shafts::solve()
{
    for (const c_vehicle_torque_slot* clutch : clutches)
        slip(*clutch);
    for (const auto& [network, index, driver, ratio] : shafts)
    {
        const gear_train& train = trains[index];
        network->rps = finite_or_zero(static_cast<float>(train.speed * ratio));
        network->total_mass =
            finite_or_zero(static_cast<float>((train.torque_capacity + train.clutched_capacity) / std::abs(ratio)));
        report_speed(*network);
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
    const uint32_t first = fluids.size();
    build_networks<c_vehicle_fluid_slot>(body, surface_passes_fluids, fluids);
    for (uint32_t i = first; i < fluids.size(); ++i)
        place_in_body(*fluids[i], body);
    find_sources(fluids, first);
    find_users(fluids, first);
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
    const auto solve = [](c_vehicle_fluid_network& network)
    {
        float out = 0;
        float in = 0;
        network.centre = network.body->physics_object->transform * network.centre_in_body;
        for (c_vehicle_fluid_slot* slot : network.slots)
        {
            slot->demand = finite_or_zero(slot->demand);
            (slot->demand > 0 ? out : in) += std::abs(slot->demand);
        }

        const float held = network.contents.vol_total;
        const float room = max(1 - held, 0.0f);
        const float in_share = in > room ? room / in : 1;
        const float out_share = out > held ? held / out : 1;
        for (c_vehicle_fluid_slot* slot : network.slots)
        {
            const float share = (slot->demand > 0 ? out_share : in_share) * granted_share;
            slot->flow = slot->last_flow = limit_flow(slot->demand * share, slot->last_flow);
            slot->demand = 0;
        }
    };
    visit_networks(networks, solve);
}

void solve_torque_networks(const c_torque_network_list& networks)
{
    bool has_links = false;
    const auto solve = [&](c_vehicle_torque_network& network)
    {
        network.mass = 1;
        for (const c_vehicle_torque_slot* slot : network.slots)
        {
            const float mass = max(finite_or_zero(slot->mass), 0.0f);
            network.rps += mass * finite_or_zero(slot->demand);
            network.mass += mass;
            has_links |= slot->link != nullptr;
        }
        network.rps = finite_or_zero(network.rps / network.mass);
        network.total_mass = network.mass;
        report_speed(network);
    };
    visit_networks(networks, solve);
    if (!has_links)
        return;
    linked_shafts shafts;
    for (const std::unique_ptr<c_vehicle_torque_network>& network : networks)
        shafts.add(*network);
    shafts.solve();
}

void pool_charge(const c_electric_network_list& networks)
{
    const auto pool_group = [](c_vehicle_electric_network& first)
    {
        if (first.pool)
            return;
        first.own_pool = {};
        first.pool = &first.own_pool;
        std::vector<c_vehicle_electric_network*> group = {&first};
        for (size_t i = 0; i < group.size(); ++i)
            for (c_vehicle_electric_slot* slot : group[i]->slots)
            {
                if (const float capacity = pooled_capacity(*slot); capacity > 0)
                {
                    first.own_pool.capacity += capacity;
                    first.own_pool.charge += slot->p_charge * capacity;
                    slot->p_charge -= slot->p_charge * capacity / slot->p_capacity;
                }
                c_vehicle_electric_network* const tied = slot->linked_slot ? slot->linked_slot->network : nullptr;
                if (tied && !tied->pool)
                {
                    tied->pool = &first.own_pool;
                    group.push_back(tied);
                }
            }
        const c_vehicle_electric_network::charge_pool& pool = first.own_pool;
        const float supply = pool.capacity > 0 ? static_cast<float>(pool.charge / pool.capacity) : 0;
        for (const c_vehicle_electric_network* network : group)
            for (c_vehicle_electric_slot* slot : network->slots)
                slot->supply = supply;
    };
    visit_networks(networks, pool_group);
}

void return_charge(const c_electric_network_list& networks)
{
    const auto return_pool = [](c_vehicle_electric_network& network)
    {
        const c_vehicle_electric_network::charge_pool* const pool = std::exchange(network.pool, nullptr);
        for (c_vehicle_electric_slot* slot : network.slots)
        {
            const float capacity = pooled_capacity(*slot);
            if (pool && capacity > 0)
            {
                const double fill = std::isfinite(pool->charge) ? pool->charge / pool->capacity : 0;
                slot->p_charge = clamped(slot->p_charge + fill * capacity / slot->p_capacity, 0.0, 1.0);
            }
        }
    };
    visit_networks(networks, return_pool);
}
