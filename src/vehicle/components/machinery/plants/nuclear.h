// Reactor parts: fuel assemblies, fuel rods and control rods.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"
#include "vehicle/components/propulsion/couplings/magnetic_pull.h"

struct c_vehicle_compartment;
struct mm_physics_constraint;

// The definition's "nuclear_component_type".
enum class e_reactor_kind : uint32_t
{
    assembly = 0,
    fuel_rod = 1,
    control_rod = 2
};

// Parts on different bodies attract each other and lock together, unless their on/off input releases them.
class c_scene_vehicle_component_nuclear final : public c_machinery_component
{
public:
    // The corners that must line up with the partner's, in voxels from the magnet point.
    static constexpr mm_vec3 corners[] = {{0, 0, 1}, {1, 0, 0}, {0, 0, -1}, {-1, 0, 0}};

    uint32_t get_type() const override { return 54; }
    c_scene_vehicle_component_nuclear* as_nuclear() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    void update(const c_component_tick& context) override;
    void refund_contents(c_component_refund& refund) override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override; // names what is missing
    bool alerts_driver() const override { return is_fuel_rod(); }

    c_scene_vehicle_component_dynamic_base* get_partner() const override { return partner; }
    void join_partner(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& other) override;
    void part_from_partner(mm_physics_scene& physics) override;

    bool is_fuel_rod() const { return get_kind() == e_reactor_kind::fuel_rod; }
    e_reactor_kind get_kind() const;

    float fuel_level = 0; // 0 to 1
    float temperature = 20;
    uint32_t compartment_index = UINT32_MAX; // on the +y side
    c_vehicle_compartment* compartment = nullptr;
    c_scene_vehicle_component_nuclear* partner = nullptr;
    bool enabled = true; // attracts and stays joined
    c_magnetic_pull pull;

private:
    bool works_without_inputs() const override { return true; }
    void heat_water(const c_component_tick& context);
    void slow_neighbours();

    float inserted_rods = 0;                     // control rods beside it in this tick
    mm_physics_constraint* constraint = nullptr; // held by one of the two partners, on the server
    mm_shared_ptr<c_scene_heat_source> heat;
    mm_shared_ptr<c_scene_radiation_source> radiation;
};
