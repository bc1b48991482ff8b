// An equipment locker, which holds one item.
#pragma once

#include "serialisation/characters/item_data.h"
#include "vehicle/components/crew/crew_component.h"

enum class e_item_category : int32_t;

class c_scene_vehicle_component_inventory final : public c_crew_component
{
public:
    e_item_category get_item_class() const; // the class of items that fit
    // Returns whether it holds something else than what it is stocked with.
    bool has_foreign_item() const;

    uint32_t get_type() const override { return 32; }
    c_scene_vehicle_component_inventory* as_inventory() override { return this; }
    void register_slots() override { set_slots({}, &electric); }
    void register_update_lists(c_component_update_lists& lists) override {}
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void apply_initial_state() override;
    void refund_contents(c_component_refund& refund) override;
    bool accepts_use_at(const mm_vec3& point) const override { return true; }
    bool is_usable() const override { return false; }
    bool has_dynamic_render() const override { return true; }
    bool is_deferred_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_item_data item_data;
    c_vehicle_electric_slot electric; // draws nothing
};
