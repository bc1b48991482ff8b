// The fluid mixture in a tank, pipe network or compartment.
#pragma once

#include <cstdint>

class mm_archive;
struct c_vehicle_serialize_context;

enum e_fluid_type : uint32_t
{
    fluid_fresh_water,
    fluid_diesel,
    fluid_jet_fuel,
    fluid_air,
    fluid_exhaust,
    fluid_oil,
    fluid_sea_water,
    fluid_steam,
    fluid_slurry,
    fluid_saturated_slurry,
    fluid_type_count
};

constexpr bool is_liquid(uint32_t type)
{
    return type != fluid_air && type != fluid_exhaust && type != fluid_steam;
}

// Volumes are in units of 10 liters.
struct c_vehicle_fluid_contents
{
    float vol_total = 0; // the sum of vol
    float temp = 20;
    float rad = 0;
    float vol[fluid_type_count] = {};

    void update_total()
    {
        vol_total = 0;
        for (const float amount : vol)
            vol_total += amount;
    }

    float get_liquid_volume() const
    {
        float volume = 0;
        for (uint32_t type = 0; type < fluid_type_count; ++type)
            if (is_liquid(type))
                volume += vol[type];
        return volume;
    }

    // Splits some oil into diesel and jet fuel above 300 degrees, and recombines them otherwise. Call once per tick.
    void convert_fuel_by_temperature();

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);

    void remove_gases()
    {
        for (const e_fluid_type gas : {fluid_air, fluid_exhaust, fluid_steam})
            vol[gas] = 0;
        update_total();
    }

    // Empties the volumes but keeps temperature and radiation.
    void clear()
    {
        for (float& amount : vol)
            amount = 0;
        vol_total = 0;
    }
};
