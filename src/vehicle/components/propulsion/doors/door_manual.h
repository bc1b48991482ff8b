// Doors that players open by hand. Their input is a lock.
#pragma once

#include "vehicle/components/propulsion/doors/door.h"

class c_scene_vehicle_component_door_manual_base : public c_scene_vehicle_component_door
{
public:
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void update(const c_component_tick& context) override;

    // A lock only keeps a closed door from being opened.
    bool can_set_open(bool open) const { return !open || is_open || !is_on; }
    void set_open(mm_physics_scene& physics, bool open);

    bool has_missing_input() const override { return false; }
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool accepts_use_at(const mm_vec3& point) const override { return true; }

    bool is_open = false;
};

class c_scene_vehicle_component_door_manual final : public c_scene_vehicle_component_door_manual_base
{
public:
    uint32_t get_type() const override { return 50; }
    c_scene_vehicle_component_door_manual* as_door_manual() override { return this; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

private:
    bool is_hinged() const override { return true; }
};

class c_scene_vehicle_component_door_manual_sliding final : public c_scene_vehicle_component_door_manual_base
{
public:
    uint32_t get_type() const override { return 51; }
    c_scene_vehicle_component_door_manual_sliding* as_door_manual_sliding() override { return this; }
};

// Returns the component as a manual door of the given kind, or null.
c_scene_vehicle_component_door_manual_base* find_manual_door(c_scene_vehicle_component_base* part, bool is_sliding);
