// The contents and temperatures that machinery starts with when its vehicle spawns.
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/values.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/machinery/plants/modular_engine.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/drive/engine.h"

// Tops the store up with one unit of fresh water per voxel.
static void fill_with_fresh_water(c_vehicle_fluid_contents& contents, uint32_t voxel_count, float fill = 1)
{
    contents.vol[fluid_fresh_water] = static_cast<float>(voxel_count) * fill;
    contents.update_total();
}

void c_scene_vehicle_body::apply_spawn_fill()
{
    // Fuel comes from a stock. Players pump their oil from a well.
    const bool has_free_oil = !vehicle->charges_on_spawn || get_game_mode_settings().infinite_money;
    const auto is_free = [&](uint32_t fluid)
    { return fluid != fluid_diesel && fluid != fluid_jet_fuel && (fluid != fluid_oil || has_free_oil); };
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        if (c_scene_vehicle_component_water* const part = component->as_water();
            part && std::exchange(part->fill_at_spawn, false))
        {
            if (part->get_kind() == e_water_kind::radiator)
                fill_with_fresh_water(part->contents, part->get_voxel_count());
            else if (is_free(part->fluid_type))
                part->add_fill(part->get_requested_fill());
        }
        c_scene_vehicle_component_steam* const steam = component->as_steam();
        if (!steam || steam->get_kind() > e_steam_kind::condenser || !std::exchange(steam->fill_at_spawn, false))
            continue;
        if (steam->get_kind() == e_steam_kind::boiler)
            steam->water = steam->water_target =
                static_cast<float>(steam->get_voxel_count()) * 0.1f * steam->fill_fraction;
        fill_with_fresh_water(steam->contents, steam->get_voxel_count(),
                              steam->get_kind() == e_steam_kind::boiler ? steam->fill_fraction : 1);
    }
}

// Returns the air temperature, blending into that of the sea over the first 24 m of depth.
static float get_spawn_temperature(const mm_vec3d& position, const c_scene_ocean& ocean, const c_scene_weather& weather)
{
    const float surface = ocean.get_surface_height(position + mm_vec3d{0, 0.25, 0});
    const c_weather_sample climate = weather.sample_climate(position.x, position.z);
    const auto height = static_cast<float>(position.y);
    const float warm_sea = 8 - 5 * climate.rain, cold = 1 - climate.temp;
    const float sea =
        warm_sea + cold * (1 - 4 * climate.rain - warm_sea) + 3 * (cold - 0.5f) * min(0.0f, height) / -1000;
    const float depth_share = clamped((height + 11.75f - surface - 12) / -24, 0.0f, 1.0f);
    return lerp(weather.get_air_temperature(position, true), sea, depth_share);
}

void c_scene_vehicle_body::set_ambient_temperatures(const c_scene_ocean& ocean, const c_scene_weather& weather,
                                                    const mm_mat4d& vehicle_transform)
{
    const mm_vec3d position = vehicle_transform * vec3d_init_from_vec3(mat4_get_translation(local_transform));
    const float temperature = get_spawn_temperature(position, ocean, weather);
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        c_vehicle_compartment* compartment = nullptr;
        if (c_scene_vehicle_component_water* const water = component->as_water())
        {
            water->contents.temp = water->ambient_temperature = temperature;
            compartment = water->compartment;
        }
        else if (c_scene_vehicle_component_steam* const steam = component->as_steam())
            steam->contents.temp = steam->temperature = steam->ambient_temperature = temperature;
        else if (c_scene_vehicle_component_nuclear* const reactor = component->as_nuclear())
            compartment = reactor->compartment;
        else if (c_scene_vehicle_component_engine* const engine = component->as_engine())
            engine->temperature = temperature;
        else if (c_scene_vehicle_component_modular_engine* const module = component->as_modular_engine())
            module->temperature = temperature;
        if (compartment)
            compartment->contents.temp = temperature;
    }
}
