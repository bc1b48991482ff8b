// Batteries, motors, generators, solar cells, circuit breakers and relays.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

// The definition's "electric_type".
enum class e_electric_kind : uint32_t
{
    motor = 0,
    generator = 1,
    battery = 2,
    breaker = 3, // switched by hand
    relay = 4,   // switched by its on/off input
    solar_cell = 5
};

class c_scene_vehicle_component_electric final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 31; }
    c_scene_vehicle_component_electric* as_electric() override { return this; }

    void set_definition(const c_vehicle_component_definition* new_definition) override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void apply_initial_state() override;
    void register_emitters(const c_component_tick& context) override;
    void update(const c_component_tick& context) override;
    int push_lua_data(lua_State* lua) const override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override; // with a battery's charge
    bool alerts_driver() const override { return get_kind() == e_electric_kind::motor; }

    bool accepts_use_at(const mm_vec3& point) const override { return get_kind() == e_electric_kind::breaker; }
    bool begin_use(const mm_vec3& point) const override { return accepts_use_at(point); }
    void use(bool press, const mm_vec3& point, bool release) override;
    void end_use() override { pressed = false; }
    bool is_use_point(const mm_vec3& point) const override { return pressed; }

    e_electric_kind get_kind() const;
    bool is_battery() const { return get_kind() == e_electric_kind::battery && !electrics.empty(); }
    // A battery's fill level, 0 to 1. Other kinds have none and ignore set_charge.
    float get_charge() const { return is_battery() ? static_cast<float>(electrics[0].p_charge) : 0; }
    void set_charge(float charge);

    bool is_closed = false; // a breaker or relay conducts
    bool is_closed_by_default = false;
    bool pressed = false;

private:
    bool needs_shaft(uint32_t index) const override { return index == 0; }
    std::vector<required_link> list_required_links() const override;
    mm_mat4d get_moving_part_pose() const override { return make_spin_about_y(is_closed ? 0.25f : 0); }
    bool uses_power() const override { return get_kind() == e_electric_kind::motor && !electrics.empty(); }
    bool has_weak_supply() const;
    void produce(float charge);
    void drive_shaft();
    void brake_shaft();
};
