#include "vehicle/components/machinery/electric.h"

#include <lua.hpp>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "scene/world_clock.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/slots/network_search.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

#include <vector>

static constexpr float max_pooled_capacity = 10; // of a battery, see pool_charge

e_electric_kind c_scene_vehicle_component_electric::get_kind() const
{
    return static_cast<e_electric_kind>(get_settings().electric_type);
}

void c_scene_vehicle_component_electric::set_definition(const c_vehicle_component_definition* new_definition)
{
    c_machinery_component::set_definition(new_definition);
    if (!is_battery())
        return;
    electrics[0].stores_charge = true;
    electrics[0].p_capacity = get_settings().electric_charge_capacity;
    electrics[0].p_charge = 1;
}

void c_scene_vehicle_component_electric::set_charge(float charge)
{
    if (is_battery())
        electrics[0].p_charge = clamped(charge, 0.0f, 1.0f);
}

void c_scene_vehicle_component_electric::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("is_closed_by_default", is_closed_by_default);
    if (context.has_flag(context.running))
        archive.serialize("is_closed", is_closed);
    if (is_battery()) // the capacity in a file is not trusted
        electrics[0].p_capacity = get_settings().electric_charge_capacity;
}

void c_scene_vehicle_component_electric::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    if (get_kind() == e_electric_kind::breaker)
        rows.add_checkbox("Closed By Default", &is_closed_by_default);
}

auto c_scene_vehicle_component_electric::list_required_links() const -> std::vector<required_link>
{
    return is_battery() ? std::vector<required_link>() : c_machinery_component::list_required_links();
}

void c_scene_vehicle_component_electric::register_update_lists(c_component_update_lists& lists)
{
    using enum e_electric_kind;
    const e_electric_kind kind = get_kind();
    (kind == battery || kind == breaker || kind == relay ? lists.emitters : lists.update).push_back(this);
}

void c_scene_vehicle_component_electric::apply_initial_state()
{
    set_charge(1);
    is_closed = is_closed_by_default;
}

void c_scene_vehicle_component_electric::use(bool press, const mm_vec3& point, bool)
{
    if (!accepts_use_at(point))
        return;
    if (press && !pressed)
        is_closed = !is_closed;
    pressed = press;
}

// Returns the part of a battery's charge that is in a pool. A coupled vehicle that ticks earlier has already pooled it.
static float get_pooled_charge(const c_vehicle_electric_slot& battery)
{
    const c_vehicle_electric_network::charge_pool* const pool = battery.network ? battery.network->pool : nullptr;
    return pool && pool->capacity > 0
               ? static_cast<float>(pool->charge / pool->capacity) * min(max_pooled_capacity / battery.p_capacity, 1.0f)
               : 0;
}

// Runs before the vehicle pools its charge, so a switch acts in the same tick.
void c_scene_vehicle_component_electric::register_emitters(const c_component_tick&)
{
    if (is_battery())
    {
        // A coupled vehicle that ticks earlier may have pooled the charge already.
        const bool is_pooled = electrics[0].network && electrics[0].network->pool;
        if (!is_pooled)
            electrics[0].stores_charge = get_condition() > 0;
        return write_number(0, min(get_charge() + get_pooled_charge(electrics[0]), 1.0f));
    }
    if (get_kind() == e_electric_kind::relay)
        is_closed = read_bool(0);
    if (electrics.size() < 2)
        return;
    const bool conducts = is_closed && get_condition() > 0;
    electrics[0].linked_slot = conducts ? &electrics[1] : nullptr;
    electrics[1].linked_slot = conducts ? &electrics[0] : nullptr;
}

// A motor pays for all the work that it can do, and a generator's charge is less than the work that it takes, so no
// ring of them gains charge.
constexpr float rated_rps = 20;

void c_scene_vehicle_component_electric::update(const c_component_tick& context)
{
    using enum e_electric_kind;
    if (get_kind() == solar_cell)
    {
        const float sun = -std::cos(2 * pi * context.clock.get_day_fraction()); // 1 at noon
        return produce(get_settings().electric_magnitude * max(sun, 0.0f) * get_condition());
    }
    if (shafts.empty())
        return;
    shafts[0].mass = max(get_settings().engine_max_force, 1.0f);
    if (get_kind() == motor)
        drive_shaft();
    else if (get_kind() == generator)
        brake_shaft();
}

// Accelerates the shaft towards the speed that the throttle asks for. Without a throttle it turns freely.
void c_scene_vehicle_component_electric::drive_shaft()
{
    c_vehicle_torque_slot& shaft = shafts[0];
    const float throttle = clamped(read_number(0), -1.0f, 1.0f);
    const float max_torque = get_settings().electric_magnitude * machine_efficiency / (charge_per_work * rated_rps);
    const float missing = throttle == 0 ? 0 : rated_rps * throttle - shaft.flow;
    const float change = clamped(missing, -max_torque / shaft.mass, max_torque / shaft.mass);
    const float work = std::abs(change) * shaft.mass * (std::abs(shaft.flow) + std::abs(change) / 2);
    shaft.demand = shaft.flow + change * draw_working_power(work * charge_per_work / machine_efficiency);
}

// Takes a constant torque from the shaft up to the rated speed, and a constant power above it.
void c_scene_vehicle_component_electric::brake_shaft()
{
    constexpr float max_slowdown = 0.1f;
    c_vehicle_torque_slot& shaft = shafts[0];
    const float speed = std::abs(shaft.flow);
    const float wanted = get_settings().electric_magnitude * get_condition() /
                         (charge_per_work * machine_efficiency * max(speed, rated_rps));
    const float torque = min(wanted, max_slowdown * shaft.mass * speed);
    shaft.demand = shaft.flow - std::copysign(torque / shaft.mass, shaft.flow);
    produce(torque * speed * charge_per_work * machine_efficiency);
}

void c_scene_vehicle_component_electric::produce(float charge)
{
    write_number(0, charge * ticks_per_second);
    if (!electrics.empty() && electrics[0].network && electrics[0].network->pool)
        electrics[0].network->pool->charge += finite_or_zero(charge);
}

// Returns whether the shaft turns a rotor or a propeller that works in the air.
static bool drives_aircraft(const c_vehicle_torque_slot& shaft)
{
    const auto get_far_side = [](const c_vehicle_torque_slot& side) { return side.link; };
    const auto is_air_screw = [](const c_vehicle_torque_slot& member)
    {
        const auto* const rotor = member.owner ? member.owner->as_force_emitter() : nullptr;
        return rotor && !(rotor->definition->flags & rotor->flag_water);
    };
    return reaches_slot(shaft, get_far_side, is_air_screw);
}

// Returns whether the supply is so weak that a vehicle that the motor drives has become slow, or soon comes down.
bool c_scene_vehicle_component_electric::has_weak_supply() const
{
    constexpr float slow = 0.3f, comes_down = 0.6f;
    const float power = electrics[0].get_power_factor();
    return power < slow || (power < comes_down && !shafts.empty() && drives_aircraft(shafts[0]));
}

mm_string c_scene_vehicle_component_electric::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (get_kind() == e_electric_kind::motor && uses_power() && has_weak_supply())
    {
        if (!lacks_power())
            propulsion::append_fault(text, "Low power");
        if (!propulsion::is_linked_to_battery(electrics[0]))
            propulsion::append_fault(text, "No battery connected");
        propulsion::append_charge_hint(text, electrics[0]);
    }
    if (!is_battery() || number_outputs.empty() || detail > 1) // Above that, the values of its nodes show it.
        return text;
    return text + mm_string::from_float(number_outputs[0].value * 100, "\n%.0f%%");
}

int c_scene_vehicle_component_electric::push_lua_data(lua_State* lua) const
{
    const int table = c_machinery_component::push_lua_data(lua);
    if (!is_battery())
        return table;
    const float capacity = electrics[0].p_capacity;
    const float scale = capacity > max_pooled_capacity ? (capacity - max_pooled_capacity) / capacity : 1;
    lua_pushnumber(lua, clamped(get_charge() / scale, 0.0f, 1.0f));
    lua_setfield(lua, table, "charge");
    return table;
}
