#include "vehicle/body/slots/fluid_contents.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/vehicle_serialize_context.h"

void c_vehicle_fluid_contents::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (!context.has_flag(context.running))
        return;
    archive.serialize("vol_total", vol_total);
    archive.serialize("temp", temp);
    archive.serialize("rad", rad);
    for (uint32_t type = 0; type < fluid_type_count; ++type)
        archive.serialize(("vol_" + mm_string::from_int(static_cast<int32_t>(type), "%d")).c_str(), vol[type]);
    if (archive.is_writing())
        return;
    for (float& amount : vol)
        amount = max(amount, 0.0f);
    update_total();
}

void c_vehicle_fluid_contents::convert_fuel_by_temperature()
{
    constexpr float step = 0.01f;
    const bool is_hot = temp > 300;
    if (is_hot ? vol[fluid_oil] < 2 * step : vol[fluid_diesel] < step || vol[fluid_jet_fuel] < step)
        return;
    const float change = is_hot ? step : -step;
    vol[fluid_oil] -= 2 * change;
    vol[fluid_diesel] += change;
    vol[fluid_jet_fuel] += change;
}
