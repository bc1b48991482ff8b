#include "vehicle/components/machinery/plants/modular_engine.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/definition/component_definition.h"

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
    constexpr float air_per_tick = 0.002f, fuel_per_tick = 0.0002f;
    temperature = manifold.temperature;
    if (get_module() == e_engine_module::air_intake)
        manifold.tick_sum_a += draw_supply(fluid_air, air_per_tick);
    else if (get_module() == e_engine_module::fuel_intake)
        manifold.tick_sum_b += draw_supply(fluid_diesel, fuel_per_tick);
    else if (get_module() == e_engine_module::coolant_port)
    {
        const float capacity = 2 * (static_cast<float>(manifold.coolant_ports.size()) + 0.01f * manifold.capacity);
        for (uint32_t i = 0; i < fluids.size(); ++i)
            exchange_fluid(i, e_port::both_ways, manifold.coolant, capacity);
    }
    if (is_cylinder())
        write_number(0, temperature);
}

void c_scene_vehicle_component_modular_engine::update_engine_part(c_vehicle_engine_island& engine)
{
    constexpr float starter_rps = 3, starter_draw = 0.0005f, firing_rps = 2;
    if (!electrics.empty() && read_bool(0))
    {
        const float power = draw_working_power(starter_draw);
        engine.starter_request |= power > 0;
        engine.rps += max(starter_rps - engine.rps, 0.0f) * 0.1f * power;
    }
    if (is_cylinder() && engine.rps > firing_rps)
    {
        const float mixture =
            min(manifold_island->tick_sum_a_previous, manifold_island->tick_sum_b_previous) * get_condition();
        if (mixture > 0)
        {
            engine.rps += mixture / static_cast<float>(engine.cylinder_count) * 0.2f;
            manifold_island->temperature += 0.01f;
            ++engine.fire_count;
        }
    }
    for (c_vehicle_torque_slot& shaft : shafts)
    {
        shaft.mass = engine.force_sum / 100;
        shaft.demand = engine.rps;
    }
    if (!is_cylinder())
        write_number(0, engine.rps);
}
