#include "vehicle/components/crew/crew_component.h"

#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/slot_binding.h"

void c_crew_component::bind_definition_nodes()
{
    bind_slots_in_node_order(*this);
}

void c_crew_component::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    // Only bound slots are saved, and a component that is read together with its design isn't bound yet.
    if (!archive.is_writing() && context.has_flag(context.design))
        bind_definition_nodes();
    for (uint32_t i = 0; i < logic_slots.size(); ++i)
        if (logic_slots[i]->node)
            archive.serialize(mm_string::from_int(static_cast<int32_t>(i), "slot%u").c_str(), *logic_slots[i]);
    for (c_vehicle_electric_slot* slot : electric_slots)
        archive.serialize("electric", *slot);
}

void c_crew_component::set_slots(std::initializer_list<c_vehicle_logic_slot*> slots, c_vehicle_electric_slot* electric)
{
    clear_slot_lists();
    for (c_vehicle_logic_slot* slot : slots)
        register_logic_slot(*slot);
    if (electric)
        register_electric_slot(*electric, false);
}

float c_crew_component::draw_working_power(c_vehicle_electric_slot& slot, float wanted) const
{
    const float condition = get_condition();
    return condition > 0 ? slot.draw_power(wanted) * condition : 0;
}
