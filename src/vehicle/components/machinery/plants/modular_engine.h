// The parts that players assemble into a piston engine.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

struct c_vehicle_engine_island;
struct c_vehicle_manifold_island;

// Some values of the definition's "engine_module_type". Parts of any type with an electric node are starters, and
// those with a torque node drive it.
enum class e_engine_module : uint32_t
{
    crankshaft = 0,
    coolant_port = 8,
    air_intake = 9,
    first_exhaust = 10,
    last_exhaust = 12,
    fuel_intake = 28
};

class c_scene_vehicle_component_modular_engine final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 52; }
    c_scene_vehicle_component_modular_engine* as_modular_engine() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void update(const c_component_tick& context) override;
    uint32_t get_fluid_sources(const c_vehicle_fluid_slot&) const override { return 0; }
    // Also names what a part lacks, hot cylinders, and what a stopped engine needs to start.
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool alerts_driver() const override;

    e_engine_module get_module() const;
    bool is_cylinder() const;

    c_vehicle_manifold_island* manifold_island = nullptr;
    c_vehicle_engine_island* engine_island = nullptr;
    float temperature = 20;

private:
    std::vector<mm_string> list_build_faults() const override;
    bool needs_pipe(uint32_t) const override { return false; } // list_build_faults checks what the pipes carry
    bool needs_shaft(uint32_t) const override { return true; }
    bool lacks_supply() const; // An intake with an empty pipe does.
    bool lacks_coolant() const;
    bool is_overheating() const;
    void append_start_hint(mm_string& text) const;
    void update_manifold_part(c_vehicle_manifold_island& manifold);
    void update_engine_part(c_vehicle_engine_island& engine);
    // Draws the fluid for a throttle setting, and returns the throttle that the supply allows.
    float draw_supply(e_fluid_type fluid, float volume_at_full_throttle);
    void crank(c_vehicle_engine_island& engine);
    void fire(c_vehicle_engine_island& engine);
};
