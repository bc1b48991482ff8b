#include "vehicle/framework/slot_binding.h"

#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

void bind_slots_in_node_order(c_scene_vehicle_component_dynamic_base& component)
{
    component.register_slots();

    uint32_t used[static_cast<uint32_t>(e_logic_node_type::rope)][2] = {};
    for (uint32_t i = 0; i < component.get_logic_slot_count(); ++i)
    {
        c_vehicle_logic_slot& slot = *component.get_logic_slot(i);
        uint32_t& count = used[static_cast<uint32_t>(slot.type)][static_cast<uint32_t>(slot.mode)];
        slot.node = component.find_logic_node(count++, slot.mode, slot.type);
    }
    for (uint32_t i = 0; i < component.get_torque_slot_count(); ++i)
        component.get_torque_slot(i)->node =
            component.find_logic_node(i, e_logic_node_mode::input, e_logic_node_type::power);
    for (uint32_t i = 0; i < component.get_electric_slot_count(); ++i)
        component.get_electric_slot(i)->node =
            component.find_logic_node(i, e_logic_node_mode::input, e_logic_node_type::electric);
}
