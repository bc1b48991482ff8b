// Solid rocket boosters: a nozzle and the fuel sections coupled to it.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

struct c_vehicle_rocket_fuel;
struct mm_physics_ghost_object;

class c_scene_vehicle_component_solid_rocket final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 47; }
    c_scene_vehicle_component_solid_rocket* as_solid_rocket() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return is_nozzle(); }
    void build_property_panel(c_property_rows& rows) override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool alerts_driver() const override { return is_nozzle() && is_burnt_out(); }
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return is_nozzle(); }
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;
    void collect_contacts(std::vector<c_component_contact>& contacts) const override;

    bool is_nozzle() const;
    uint64_t get_fuel_capacity() const; // this part's share, in ticks of burn

    c_vehicle_rocket_fuel* rocket_fuel = nullptr;
    bool has_started_fuel = false; // the fuel record was created for this nozzle
    float fuel_factor = 1;         // up to 1; a lower factor burns shorter and harder
    bool is_ignited = false;
    bool is_burning = false;

private:
    bool is_burnt_out() const;
    mm_vec3d get_exhaust_center() const;

    mm_physics_ghost_object* exhaust_ghost = nullptr; // while it burns
};
