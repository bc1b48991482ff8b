#include "vehicle/components/propulsion/doors/door_custom.h"

#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

void c_scene_vehicle_component_door_custom::bind_definition_nodes()
{
    bind_slot(*this, lock_input);
    bind_slot(*this, closed_output);
    opening = nullptr;
}

void c_scene_vehicle_component_door_custom::register_slots()
{
    clear_slot_lists();
    register_logic_slot(lock_input);
    register_logic_slot(closed_output);
}

void c_scene_vehicle_component_door_custom::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_bool_1", lock_input);
    archive.serialize("output_bool_1", closed_output);
}

void c_scene_vehicle_component_door_custom::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

void c_scene_vehicle_component_door_custom::update(const c_component_tick& context)
{
    if (!opening)
        return;
    opening->dock_wanted = lock_input.value;
    closed_output.value = !opening->open;
}
