// A ladder piece. Pieces in a line form one c_scene_ladder_segment; see c_scene_vehicle_body::build_ladders.
#pragma once

#include "scene/ladder_list.h"
#include "vehicle/framework/component_base.h"

class c_scene_vehicle_component_ladder final : public c_scene_vehicle_component_dynamic_base
{
public:
    uint32_t get_type() const override { return 19; }
    c_scene_vehicle_component_ladder* as_ladder() override { return this; }
    bool accepts_use_at(const mm_vec3& point) const override { return static_cast<bool>(segment); }
    bool has_occupant() const override;
    void on_vehicle_released(const c_vehicle_build_services& services) override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;

    mm_shared_ptr<c_scene_ladder_segment> segment; // null for a lone piece
    bool is_first_piece = false;                   // acts for the whole run
};
