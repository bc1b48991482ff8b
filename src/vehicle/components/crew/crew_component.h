// Base class of the controls, displays and sensors.
#pragma once

#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

// Binds the slots in node order, saves their values with the running state, and is updated every tick.
class c_crew_component : public c_scene_vehicle_component_extended_base
{
public:
    void bind_definition_nodes() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override { lists.update.push_back(this); }
    bool is_usable() const override { return true; }

protected:
    // Replaces the slot lists.
    void set_slots(std::initializer_list<c_vehicle_logic_slot*> slots, c_vehicle_electric_slot* electric = nullptr);
    // Draws power for one tick. Returns the supplied fraction times the condition; a broken component draws nothing.
    float draw_working_power(c_vehicle_electric_slot& slot, float wanted) const;
};
