// An electric heater, which warms the characters around it.
#pragma once

#include "environment/hazards/emitter_records.h"
#include "foundation/containers/shared_ptr.h"
#include "vehicle/components/crew/crew_component.h"

class c_scene_vehicle_component_heater final : public c_crew_component
{
public:
    uint32_t get_type() const override { return 39; }
    void register_slots() override { set_slots({&switch_input}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override { level = 0; }
    void update(const c_component_tick& context) override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    float level = 0; // 0 to 1
    mm_shared_ptr<c_scene_heat_source> heat_source;

    c_vehicle_logic_slot_input_bool switch_input;
    c_vehicle_electric_slot electric;

private:
    std::vector<required_link> list_required_links() const override;
};
