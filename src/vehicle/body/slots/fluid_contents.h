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

    // Splits some oil into diesel and jet fuel above 300 degrees, and recombines them otherwise. Call once per tick.
    void convert_fuel_by_temperature();

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);

    // Empties the volumes but keeps temperature and radiation.
    void clear()
    {
        for (float& amount : vol)
            amount = 0;
        vol_total = 0;
    }
};
