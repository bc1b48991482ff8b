// Gearboxes, clutches, speed meters and hand cranks.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

// The definition's "torque_component_type".
enum class e_torque_kind : uint32_t
{
    gearbox = 0,
    clutch = 1,
    meter = 2,
    crank = 3
};

// Turns of the input for turns of the output. Files of earlier versions can hold 3 to 5, which are read as 1:3.
enum class e_gearbox_ratio : uint32_t
{
    ratio_1_1 = 0,
    ratio_1_2 = 1,
    ratio_1_3 = 2,
    ratio_2_1 = 6,
    ratio_3_1 = 7,
    ratio_2_3 = 8,
    ratio_3_2 = 9,
    reverse_1_1 = 10,
    reverse_3_1 = 11
};

class c_scene_vehicle_component_torque final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 33; }
    c_scene_vehicle_component_torque* as_torque() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void update(const c_component_tick& context) override;

    bool accepts_use_at(const mm_vec3& point) const override { return get_kind() == e_torque_kind::crank; }
    bool begin_use(const mm_vec3& point) const override { return accepts_use_at(point); }
    void use(bool press, const mm_vec3& point, bool release) override { pressed = press && accepts_use_at(point); }
    void end_use() override { pressed = false; }
    bool is_use_point(const mm_vec3& point) const override { return pressed; }

    e_torque_kind get_kind() const;

    e_gearbox_ratio gear_ratio_1 = {};
    e_gearbox_ratio gear_ratio_2 = {}; // while the on/off input is on
    bool pressed = false;

private:
    std::vector<mm_string> list_build_faults() const override;
    bool needs_shaft(uint32_t) const override { return get_kind() != e_torque_kind::meter; }
    bool works_without_inputs() const override { return get_kind() != e_torque_kind::clutch; }
    bool is_backward() const; // whether the engine or motor is at a gearbox's output
    mm_mat4d get_moving_part_pose() const override { return make_spin_about_y(turns); }

    float turns = 0; // the shaft's angle, for drawing
};
