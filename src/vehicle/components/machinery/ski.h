// A ski or float: a frictionless sphere fixed to the body.
#pragma once

#include "physics/physics_user_record.h"
#include "vehicle/components/machinery/machinery_component.h"

struct mm_physics_constraint;
struct mm_physics_scene_object_sphere;

class c_scene_vehicle_component_ski final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 40; }

    void register_update_lists(c_component_update_lists& lists) override {}
    bool is_usable() const override { return false; }
    bool has_vehicle_link() const override { return true; }
    float* get_vehicle_link_value() override;
    float* get_vehicle_link_state() override { return &sphere_gravity; }
    float get_moving_mass() const override { return 10; }
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return 1; }
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;

    mm_physics_scene_object_sphere* sphere = nullptr; // on the server only

private:
    mm_mat4d get_moving_part_pose() const override;
    mm_vec3 get_sphere_offset() const; // in component space

    float sphere_mass = 0;
    float sphere_gravity = 10;
    mm_physics_constraint* joint = nullptr;
    c_physics_user_record owner_record;
};
