#include "vehicle/assembly/vehicle_price.h"

#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/framework/definition/component_definition.h"

c_vehicle_bill::c_vehicle_bill(const c_scene_vehicle& vehicle)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
            if (is_for_sale(*component->definition))
                ++counts[component->definition];
}

bool c_vehicle_bill::is_for_sale(const c_vehicle_component_definition& definition)
{
    return !(definition.flags &
             (component_flag_is_second_half | component_flag_not_researched | component_flag_is_hidden));
}

int64_t c_vehicle_bill::get_price() const
{
    int64_t price = 0;
    for (const auto& [definition, count] : counts)
        price += int64_t{definition->value} * count;
    return price;
}

bool c_vehicle_bill::has_locked_component() const
{
    return std::ranges::any_of(counts, [](const auto& entry)
                               { return !entry.first->unlocked && !entry.first->is_microprocessor(); });
}
