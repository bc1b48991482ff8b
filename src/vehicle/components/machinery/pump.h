// An electric pump, which moves fluid from its first fluid node to its second.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

class c_scene_vehicle_component_pump final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 25; }
    c_scene_vehicle_component_pump* as_pump() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void update(const c_component_tick& context) override;
    bool is_fluid_outlet(const c_vehicle_fluid_slot& slot) const override { return &slot != &fluids[0]; }

    float speed = 1; // 0 to 1

private:
    bool joins_pipes() const override { return fluids.size() == 2; }
};
