// A pad that grips whatever lies just beyond its face.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "vehicle/framework/component_base.h"

class c_particle_emitter;

class c_scene_vehicle_component_friction_block final : public c_scene_vehicle_component_extended_base
{
public:
    c_scene_vehicle_component_friction_block();
    ~c_scene_vehicle_component_friction_block() override;
    uint32_t get_type() const override { return 55; }
    void register_slots() override { clear_slot_lists(); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;

    float grip_factor = 1;

private:
    const mm_physics_scene_object* anchor_object = nullptr; // only compared; it may be gone
    mm_vec3d anchor_local;                                  // in that object's space
    mm_shared_ptr<mm_vec3> impulse_memory{new mm_vec3};
    mm_shared_ptr<c_particle_emitter> smoke_emitter;
};
