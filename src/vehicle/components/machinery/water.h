// Tanks, ports, valves, filters, radiators and hand pumps.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

struct c_particle_water_trail;
struct c_vehicle_compartment;

// The definition's "water_component_type".
enum class e_water_kind : uint32_t
{
    port = 0,
    port_end = 1,
    valve = 2,
    cannon = 3,           // throws water
    compartment_tank = 7, // makes its compartment a tank
    tank = 8,
    radiator = 9,
    solid_filler = 19, // makes its compartment solid
    large_tank = 20,
    hand_valve = 21,
    hand_pump = 22
};

class c_scene_vehicle_component_water final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 24; }
    c_scene_vehicle_component_water* as_water() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void add_to_hull(c_vehicle_hull& hull) const override;
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    void update(const c_component_tick& context) override;
    void refund_contents(c_component_refund& refund) override;
    int push_lua_data(lua_State* lua) const override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override; // with a tank's contents
    uint32_t get_fluid_sources(const c_vehicle_fluid_slot& slot) const override;
    uint32_t get_fluid_users(const c_vehicle_fluid_slot& slot) const override;
    bool is_fluid_outlet(const c_vehicle_fluid_slot& slot) const override
    {
        return get_kind() == e_water_kind::hand_pump && &slot != &fluids[0];
    }

    bool accepts_use_at(const mm_vec3& point) const override { return is_worked_by_hand(); }
    bool begin_use(const mm_vec3& point) const override { return is_worked_by_hand(); }
    void use(bool press, const mm_vec3& point, bool release) override;
    void end_use() override { pressed = false; }
    bool is_use_point(const mm_vec3& point) const override { return pressed; }

    e_water_kind get_kind() const;
    bool is_tank() const { return get_kind() == e_water_kind::tank || get_kind() == e_water_kind::large_tank; }
    bool is_worked_by_hand() const
    {
        return get_kind() == e_water_kind::hand_valve || get_kind() == e_water_kind::hand_pump;
    }
    float get_capacity() const; // of `contents`, in units of 10 liters
    // Returns whether the part is a tank, or makes its compartment one.
    bool has_tank() const { return is_tank() || (get_kind() == e_water_kind::compartment_tank && compartment); }
    // Replaces the tank's contents with one fluid. Does nothing without a tank, and for unknown fluids.
    void set_level(float amount, uint32_t fluid);

    // Returns the index of the compartment that the part joins to its pipe, or no_compartment.
    uint32_t find_compartment(const c_vehicle_hull& hull) const;
    // Returns how much of `fluid_type` the editor's fill level asks for, limited to the free space.
    float get_requested_fill() const;
    // Adds `fluid_type` to the tank or, for a compartment tank, to its compartment.
    void add_fill(float amount);

    c_vehicle_fluid_contents contents;
    uint32_t fluid_type = fluid_fresh_water; // chosen in the editor
    float fill_fraction = 1;
    bool fill_at_spawn = true;
    float ambient_temperature = 20;
    uint32_t compartment_index = UINT32_MAX;
    c_vehicle_compartment* compartment = nullptr;
    uint32_t fluid_mask = ~0u; // a bit for each fluid that can pass
    bool pressed = false;
    bool is_open = false;      // a hand valve's position
    float pumped_flow = 0;     // of liquids through a hand pump, in liters per second
    uint32_t pumped_fluid = 0; // the one of which it moves the most

private:
    mm_mat4d get_moving_part_pose() const override { return make_spin_about_y(is_open ? 0.25f : 0); }
    std::vector<mm_string> list_build_faults() const override;
    bool needs_pipe(uint32_t index) const override;
    bool joins_pipes() const override;
    bool is_linked_to_compartment() const;
    bool opens_onto_pipe() const;
    mm_string describe_pipes() const;
    // Lets fluid flow between the pipes and a store of the given capacity, whose pressure at the part is in meters of
    // water. Returns the volume that entered the store.
    float exchange_freely(uint32_t index, c_vehicle_fluid_contents& store, float capacity, float pressure,
                          uint32_t kind_mask);
    float get_compartment_pressure(uint32_t index) const;
    void update_store(const c_component_tick& context, c_vehicle_fluid_contents& store, float capacity);
    void update_port(const c_component_tick& context);
    void exchange_with_surroundings(uint32_t index, const c_component_tick& context);
    void update_valve();
    void update_cannon(const c_component_tick& context);

    mm_shared_ptr<c_scene_radiation_source> radiation;
    mm_shared_ptr<c_particle_water_trail> jet; // of a cannon, while it throws water
};
