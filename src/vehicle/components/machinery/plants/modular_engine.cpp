#include "vehicle/components/machinery/plants/modular_engine.h"

#include <ranges>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/definition/component_definition.h"

static constexpr float max_cylinder_temperature = 115;
// Leaves the driver 10 s to slow down. With a radiator, engines at full throttle stay below it in warm air.
static constexpr float hot_cylinder_temperature = 105;
static constexpr float starter_rps = 5, firing_rps = 2;

e_engine_module c_scene_vehicle_component_modular_engine::get_module() const
{
    return static_cast<e_engine_module>(get_settings().engine_module_type);
}

bool c_scene_vehicle_component_modular_engine::is_cylinder() const
{
    const uint32_t module = get_settings().engine_module_type;
    return module == 1 || module == 2 || module == 22 || module == 27;
}

void c_scene_vehicle_component_modular_engine::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.running))
        archive.serialize("temperature", temperature, 20.0f);
}

void c_scene_vehicle_component_modular_engine::bind_sfx_definitions(uint32_t vehicle_id)
{
    if (engine_island && is_cylinder())
        propulsion::bind_sound(*this, engine_island->running_sound, vehicle_id, "engine");
    else if (engine_island && !electrics.empty())
        propulsion::bind_sound(*this, engine_island->starter_sound, vehicle_id, "starter");
}

void c_scene_vehicle_component_modular_engine::update(const c_component_tick&)
{
    if (manifold_island)
        update_manifold_part(*manifold_island);
    if (engine_island)
        update_engine_part(*engine_island);
}

std::vector<mm_string> c_scene_vehicle_component_modular_engine::list_build_faults() const
{
    std::vector<mm_string> faults = c_machinery_component::list_build_faults();
    const bool turns_with_crankshaft = is_cylinder() || !electrics.empty() || !shafts.empty();
    if (turns_with_crankshaft && !engine_island)
        faults.push_back("Crankshaft not connected");
    if (is_cylinder() && manifold_island)
    {
        if (manifold_island->air_intakes.empty())
            faults.push_back("Air Intake not connected");
        if (manifold_island->fuel_intakes.empty())
            faults.push_back("Fuel Intake not connected");
        if (manifold_island->exhausts.empty())
            faults.push_back("Exhaust Outlet not connected");
    }
    if (lacks_coolant())
        faults.push_back(is_cylinder() ? "Coolant Port not connected" : "Coolant not connected");
    if (fluids.empty())
        return faults;
    if (get_module() == e_engine_module::air_intake && !propulsion::may_receive(fluids[0], fluid_air))
        faults.push_back("Air not connected");
    else if (get_module() == e_engine_module::fuel_intake)
        propulsion::add_fuel_fault(faults, fluids[0], fluid_diesel);
    return faults;
}

bool c_scene_vehicle_component_modular_engine::lacks_coolant() const
{
    if (!propulsion::is_damaged_by_heat())
        return false;
    if (is_cylinder())
        return manifold_island && manifold_island->coolant_ports.empty();
    return get_module() == e_engine_module::coolant_port && !fluids.empty() &&
           std::ranges::none_of(fluids, &c_vehicle_fluid_slot::is_connected); // another port may be the way back
}

bool c_scene_vehicle_component_modular_engine::is_overheating() const
{
    return is_cylinder() && propulsion::is_damaged_by_heat() && temperature > hot_cylinder_temperature;
}

bool c_scene_vehicle_component_modular_engine::lacks_supply() const
{
    if (get_module() == e_engine_module::air_intake)
        return !fluids.empty() && propulsion::lacks_fluid(fluids[0], fluid_air);
    return get_module() == e_engine_module::fuel_intake && !get_game_mode_settings().infinite_fuel && !fluids.empty() &&
           propulsion::lacks_fluid(fluids[0], fluid_diesel);
}

// Only the parts on the crankshaft know the whole engine.
void c_scene_vehicle_component_modular_engine::append_start_hint(mm_string& text) const
{
    if (!engine_island || engine_island->rps >= starter_rps || lacks_power() || damage != 0)
        return;
    using module = c_scene_vehicle_component_modular_engine;
    const auto get_throttle = [](const module* intake) { return intake->read_number(0); };
    const auto has_fault = [](const module* intake)
    { return intake->damage != 0 || intake->lacks_supply() || !intake->list_build_faults().empty(); };
    bool can_start = false;
    float throttle = 0;
    for (const c_vehicle_manifold_island* manifold : engine_island->manifolds)
    {
        const auto &air = manifold->air_intakes, &fuel = manifold->fuel_intakes;
        if (air.empty() || fuel.empty() || manifold->exhausts.empty() || std::ranges::any_of(air, has_fault) ||
            std::ranges::any_of(fuel, has_fault))
            continue;
        can_start = true;
        throttle = max(throttle, min(std::ranges::max(air | std::views::transform(get_throttle)),
                                     std::ranges::max(fuel | std::views::transform(get_throttle))));
    }
    if (can_start)
        propulsion::append_start_hint(text, throttle, read_bool(0) || engine_island->rps > firing_rps);
}

mm_string c_scene_vehicle_component_modular_engine::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (lacks_power())
        propulsion::append_charge_hint(text, electrics[0]);
    if (lacks_supply() && get_module() == e_engine_module::air_intake)
        propulsion::append_fault(text, "No air");
    else if (lacks_supply())
        propulsion::append_fuel_fault(text, *this, "No diesel");
    if (is_overheating())
        propulsion::append_heat_fault(text, engine_island && engine_island->rps > starter_rps);
    append_start_hint(text);
    return text;
}

// Of the parts on the crankshaft, which all name what a stopped engine needs, only the starter does. While the starter
// turns an engine that can't fire, the parts that keep it from firing still do.
bool c_scene_vehicle_component_modular_engine::alerts_driver() const
{
    const float rps = engine_island ? engine_island->rps : manifold_island ? manifold_island->rps : 0;
    const bool is_stopped_starter = !electrics.empty() && engine_island && rps <= firing_rps;
    return lacks_supply() || lacks_coolant() || is_stopped_starter || is_overheating() ||
           (rps <= starter_rps && (damage != 0 || !list_build_faults().empty()));
}

float c_scene_vehicle_component_modular_engine::draw_supply(e_fluid_type fluid, float volume_at_full_throttle)
{
    const float throttle = clamped(read_number(0), 0.0f, 1.0f) * get_condition();
    if (fluid == fluid_diesel && get_game_mode_settings().infinite_fuel)
        return throttle;
    if (fluids.empty() || throttle == 0)
        return 0;
    return propulsion::draw_fluid(fluids[0], get_world_position(), throttle * volume_at_full_throttle, fluid) /
           volume_at_full_throttle;
}

void c_scene_vehicle_component_modular_engine::update_manifold_part(c_vehicle_manifold_island& manifold)
{
    // What one cylinder needs for a revolution per second, in a tick.
    constexpr float fuel_per_rps = 0.0000075f, air_per_rps = 12.5f * fuel_per_rps;
    const float speed = static_cast<float>(manifold.cylinder_count) * max(std::abs(manifold.rps), 1.0f);
    temperature = manifold.temperature;
    // Several intakes share the flow.
    if (get_module() == e_engine_module::air_intake)
    {
        const auto count = static_cast<float>(manifold.air_intakes.size());
        manifold.tick_sum_a += draw_supply(fluid_air, speed * air_per_rps / count) / count;
    }
    else if (get_module() == e_engine_module::fuel_intake)
    {
        const auto count = static_cast<float>(manifold.fuel_intakes.size());
        manifold.tick_sum_b += draw_supply(fluid_diesel, speed * fuel_per_rps / count) / count;
    }
    else if (get_module() == e_engine_module::coolant_port)
    {
        const float capacity = 2 * (static_cast<float>(manifold.coolant_ports.size()) + 0.01f * manifold.capacity);
        // A radiator below the engine would drain it if the outlet didn't close between half and a quarter full.
        const float opening = clamped(4 * manifold.coolant.vol_total / capacity - 1, 0.0f, 1.0f);
        exchange_fluid(0, e_port::intake, manifold.coolant, capacity);
        exchange_fluid(1, e_port::outlet, manifold.coolant, capacity, ~0u, opening);
    }
    if (is_cylinder())
        write_number(0, temperature);
}

void c_scene_vehicle_component_modular_engine::update_engine_part(c_vehicle_engine_island& engine)
{
    if (!electrics.empty() && read_bool(0))
        crank(engine);
    if (is_cylinder())
    {
        fire(engine);
        update_overheating(temperature, max_cylinder_temperature);
    }
    for (c_vehicle_torque_slot& shaft : shafts)
    {
        if (!shaft.network)
            continue;
        shaft.mass = engine.get_inertia();
        shaft.demand = engine.rps;
        engine.rps = shaft.flow; // a load slows the engine
    }
    if (!is_cylinder())
        write_number(0, engine.rps);
}

void c_scene_vehicle_component_modular_engine::crank(c_vehicle_engine_island& engine)
{
    constexpr float idle_draw = 0.0005f;
    const float change = max(starter_rps - engine.rps, 0.0f) * 0.4f;
    const float work = engine.get_inertia() * change * (std::abs(engine.rps) + change / 2);
    const float power = draw_working_power(max(work * charge_per_work / machine_efficiency, idle_draw));
    engine.starter_request |= power > 0;
    engine.rps += change * power;
}

// Burns the manifold's mixture, which is as rich as its scarcest part. Torque and heat grow with each cylinder.
void c_scene_vehicle_component_modular_engine::fire(c_vehicle_engine_island& engine)
{
    constexpr float full_torque_rps = 20, max_rps = 30;
    constexpr float torque_per_force = 0.02f, heat_per_rps = 0.02f, cylinders_per_exhaust = 4;
    c_vehicle_manifold_island& manifold = *manifold_island;
    float vented = 0;
    for (const c_scene_vehicle_component_modular_engine* exhaust : manifold.exhausts)
        vented += exhaust->get_condition() * cylinders_per_exhaust / static_cast<float>(manifold.cylinder_count);
    const float mixture =
        min(min(min(manifold.tick_sum_a_previous, manifold.tick_sum_b_previous), vented), 1.0f) * get_condition();
    if (!(engine.rps > firing_rps) || !(mixture > 0))
        return;
    const float breath = clamped((max_rps - engine.rps) / (max_rps - full_torque_rps), 0.0f, 1.0f);
    engine.rps += get_settings().engine_max_force * torque_per_force * mixture * breath / engine.get_inertia();
    manifold.temperature += heat_per_rps * engine.rps * mixture / manifold.capacity;
    ++engine.fire_count;
}
