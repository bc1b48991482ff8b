#include "vehicle/components/machinery/pump.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/definition/component_definition.h"

void c_scene_vehicle_component_pump::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("speed", speed, 1.0f);
    clamp(speed, 0.0f, 1.0f);
}

void c_scene_vehicle_component_pump::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    rows.add_slider(get_localized_text(e_text::speed), "%.0f%%", 0, 100, 1, &speed, 0.01f);
}

void c_scene_vehicle_component_pump::update(const c_component_tick&)
{
    constexpr float draw_per_pressure = 0.00002f;
    if (fluids.size() < 2)
        return;
    const float pressure = get_settings().pump_pressure * speed;
    const float head = read_bool(0) ? pressure * draw_working_power(pressure * draw_per_pressure) : 0;
    const mm_vec3d position = get_world_position();
    c_vehicle_fluid_contents moved;
    // An idle pump floods no hold, but an engine draws its cooling water through it.
    const bool lets_sea_in = head > 0 || (fluids[1].network && fluids[1].network->users == fluid_users_machines);
    const uint32_t passing_fluids = lets_sea_in ? ~0u : ~(1u << fluid_sea_water);
    fluids[0].exchange_with_slot(fluids[1], position, position, head, 1, true, passing_fluids, moved);
    write_number(0, moved.vol_total * 10 * ticks_per_second); // liters per second
}
