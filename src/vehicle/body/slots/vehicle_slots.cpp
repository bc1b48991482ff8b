#include "vehicle/body/slots/vehicle_slots.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/game_settings.h"

#include <algorithm>

namespace
{
template <class network_type, class slot_type> void add_member(network_type& network, slot_type* slot)
{
    if (std::find(network.slots.begin(), network.slots.end(), slot) != network.slots.end())
        return;
    network.slots.push_back(slot);
    slot->network = &network;
}

// ---- Fluids ----

// Returns the pressure for a fill level: 0 when half full, falling steeply to -998 when empty, rising to 998 when full.
float fill_pressure(float fill)
{
    constexpr float least = 0.001f;
    return fill <= 0.5f ? 2 - 1 / max(fill, least) : 1 / max(1 - fill, least) - 2;
}

// Returns a flow rate from -0.5 to 0.5, positive towards the second pressure.
float rate_between(float pressure, float other_pressure)
{
    const auto to_unit = [](float p) { return p > 0 ? 1 - 1 / (p + 2) : -1 / (p - 2); };
    return clamped(to_unit(pressure) - to_unit(other_pressure), -1.0f, 1.0f) * 0.5f;
}

// Moves the fluid kinds in `kind_mask` out of `amount` of the mixture, and stores what was moved in `moved`.
void move_fluid(c_vehicle_fluid_contents& from, c_vehicle_fluid_contents& to, float amount, uint32_t kind_mask,
                c_vehicle_fluid_contents& moved)
{
    const float share = amount / from.vol_total;
    moved.temp = from.temp;
    moved.rad = from.rad;
    for (uint32_t type = 0; type < fluid_type_count; ++type)
    {
        if (!(kind_mask >> type & 1))
            continue;
        moved.vol[type] = from.vol[type] * share;
        from.vol[type] = max(from.vol[type] - moved.vol[type], 0.0f);
        to.vol[type] = max(to.vol[type] + moved.vol[type], 0.0f);
    }
    from.update_total();
    to.update_total();
    moved.update_total();
}

// Mixes temperature and radiation. Returns false if there is too little fluid.
bool mix_temperature(c_vehicle_fluid_contents& contents, const c_vehicle_fluid_contents& moved)
{
    const float sum = contents.vol_total + moved.vol_total; // the moved volume counts twice
    if (!(sum > 0.001f))
        return false;
    contents.temp = (moved.vol_total * moved.temp + contents.vol_total * contents.temp) / sum;
    contents.rad = (moved.vol_total * moved.rad + contents.vol_total * contents.rad) / sum;
    return true;
}

void negate(c_vehicle_fluid_contents& moved)
{
    for (float& amount : moved.vol)
        amount = -amount;
    moved.vol_total = -moved.vol_total;
}
} // namespace

void c_vehicle_fluid_network::add_slot(c_vehicle_fluid_slot* slot)
{
    add_member(*this, slot);
}

float c_vehicle_fluid_slot::get_pressure_at(const mm_vec3d& position) const
{
    if (!network)
        return 0;
    const c_vehicle_fluid_contents& contents = network->contents;
    const float liquid = contents.get_liquid_volume();
    const float depth = static_cast<float>(network->centre.y - position.y);
    return fill_pressure(contents.vol_total) + (contents.vol_total > 0 ? depth * (liquid / contents.vol_total) : 0);
}

void c_vehicle_fluid_slot::exchange_with_reservoir(const mm_vec3d& position, const reservoir_flow& limits,
                                                   c_vehicle_fluid_contents& reservoir,
                                                   c_vehicle_fluid_contents& moved_contents)
{
    if (!network)
        return;
    float rate = rate_between(get_pressure_at(position) - limits.ambient_pressure, limits.reservoir_pressure);
    if (limits.intake_only && rate < 0)
        rate = 0;
    else if (limits.outlet_only)
        rate = min(rate, 0.0f);
    demand = rate * clamped(limits.opening, 0.0f, 1.0f);

    const float granted = std::exchange(flow, 0.0f);
    c_vehicle_fluid_contents& contents = network->contents;
    const bool may_drain = limits.intake_only || !limits.outlet_only;
    const bool may_fill = limits.outlet_only || !limits.intake_only;
    if (granted > 0 && may_drain && contents.vol_total > 0)
    {
        const float amount = min(min(granted, contents.vol_total), max(limits.max_drain, 0.0f));
        move_fluid(contents, reservoir, amount, limits.kind_mask | limits.escaping_kinds, moved_contents);
        for (uint32_t type = 0; type < fluid_type_count; ++type)
            if (limits.escaping_kinds >> type & 1)
                reservoir.vol[type] -= std::exchange(moved_contents.vol[type], 0.0f);
        reservoir.update_total();
        moved_contents.update_total();
        mix_temperature(reservoir, moved_contents);
    }
    else if (granted < 0 && may_fill && reservoir.vol_total > 0)
    {
        const float amount = min(min(-granted, reservoir.vol_total), 1.0f);
        move_fluid(reservoir, contents, amount, limits.kind_mask, moved_contents);
        mix_temperature(contents, moved_contents);
        negate(moved_contents);
    }
    moved = moved_contents.vol_total;
}

float c_vehicle_fluid_slot::drain_through_nozzle(const mm_vec3d& position, reservoir_flow limits)
{
    constexpr uint32_t water = 1 << fluid_fresh_water | 1 << fluid_sea_water;
    constexpr uint32_t gases = 1 << fluid_air | 1 << fluid_exhaust | 1 << fluid_steam;
    limits.intake_only = true;
    limits.kind_mask &= water;
    limits.escaping_kinds = gases;
    c_vehicle_fluid_contents outside, drained;
    exchange_with_reservoir(position, limits, outside, drained);
    return drained.vol_total;
}

void c_vehicle_fluid_slot::exchange_with_slot(c_vehicle_fluid_slot& other, const mm_vec3d& position,
                                              const mm_vec3d& other_position, float head, float opening, bool one_way,
                                              uint32_t kind_mask, c_vehicle_fluid_contents& moved_contents)
{
    if (network && other.network && network != other.network)
    {
        float rate =
            rate_between(get_pressure_at(position) + head / 2, other.get_pressure_at(other_position) - head / 2);
        if (one_way)
            rate = max(rate, 0.0f);
        demand = rate * clamped(opening, 0.0f, 1.0f);
        other.demand = -demand;

        // Both networks must grant the flow; the smaller grant applies.
        const float given = std::exchange(flow, 0.0f);
        const float taken = -std::exchange(other.flow, 0.0f);
        const bool is_forward = given > 0 && taken > 0;
        const bool is_backward = given < 0 && taken < 0 && !one_way;
        c_vehicle_fluid_contents& from = (is_backward ? other : *this).network->contents;
        c_vehicle_fluid_contents& to = (is_backward ? *this : other).network->contents;
        if ((is_forward || is_backward) && from.vol_total > 0)
        {
            const float amount = min(min(std::abs(given), std::abs(taken)), from.vol_total);
            move_fluid(from, to, amount, kind_mask, moved_contents);
            if (!mix_temperature(to, moved_contents))
            {
                to.temp = moved_contents.temp;
                to.rad = moved_contents.rad;
            }
            if (is_backward)
                negate(moved_contents);
        }
    }
    moved = moved_contents.vol_total;
    other.moved = -moved;
}

void c_vehicle_fluid_slot::serialize(mm_archive& archive)
{
    archive.serialize("editor_connected", editor_connected);
    archive.serialize("demand", demand);
    archive.serialize("flow", flow);
}

// ---- Torque ----

void c_vehicle_torque_network::add_slot(c_vehicle_torque_slot* slot)
{
    add_member(*this, slot);
}

void c_vehicle_torque_slot::serialize(mm_archive& archive)
{
    archive.serialize("editor_connected", editor_connected);
    archive.serialize("mass", mass);
    archive.serialize("demand", demand);
    archive.serialize("flow", flow);
    archive.serialize("factor", factor, 1);
    archive.serialize("ratio", ratio, 1);
}

// ---- Electricity ----

void c_vehicle_electric_network::add_slot(c_vehicle_electric_slot* slot)
{
    add_member(*this, slot);
}

float c_vehicle_electric_slot::get_power_factor(bool ignore_supply) const
{
    constexpr float emp_that_switches_off = 300;
    if (ignore_supply || get_game_mode_settings().infinite_batteries)
        return 1;
    return max((emp_that_switches_off - static_cast<float>(emp)) / emp_that_switches_off, 0.0f) * supply;
}

float c_vehicle_electric_slot::draw_power(float wanted, bool ignore_supply)
{
    if (get_game_mode_settings().infinite_batteries)
        return 1;
    if (!network || !network->pool || !(wanted > 0))
        return 0;
    double& charge = network->pool->charge;
    const double taken = min(charge, static_cast<double>(wanted * get_power_factor(ignore_supply)));
    charge -= taken;
    return static_cast<float>(taken / wanted);
}

void c_vehicle_electric_slot::serialize(mm_archive& archive)
{
    archive.serialize("editor_connected", editor_connected);
    archive.serialize("emp", emp);
    float charge = static_cast<float>(p_charge);
    archive.serialize("p_charge", charge);
    archive.serialize("p_capacity", p_capacity);
    if (!archive.is_writing())
        p_charge = clamped(charge, 0.0f, 1.0f);
}

// ---- Ropes and links ----

void c_vehicle_rope_network::add_slot(c_vehicle_rope_slot* slot)
{
    add_member(*this, slot);
}

void c_vehicle_logic_node_link::serialize(mm_archive& archive)
{
    archive.serialize("voxel_pos_0", voxel_pos_0);
    archive.serialize("voxel_pos_1", voxel_pos_1);
    archive.serialize("type", type);
}

void c_vehicle_rope_slot::serialize(mm_archive& archive)
{
    archive.serialize("editor_connected", editor_connected);
}
