// Base class of the fluid, electric, steam, weapon and other machinery components.
#pragma once

#include <vector>

#include "environment/hazards/emitter_records.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"
#include "logic/links/vehicle_logic_slot.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

struct c_component_settings;

// The charge, in kJ, that is worth one unit of work on a shaft (inertia x speed x speed).
inline constexpr float charge_per_work = 0.01f;
inline constexpr float machine_efficiency = 0.9f; // of motors, starters and generators

// Has one slot for each on/off, number, fluid, torque and electric node of its definition, and one for each coupling.
// The slots are saved with the running state, and the component is updated every tick.
class c_machinery_component : public c_scene_vehicle_component_extended_base
{
public:
    void set_definition(const c_vehicle_component_definition* new_definition) override;
    void bind_definition_nodes() override;
    void register_slots() override;
    void register_coupling_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override { lists.update.push_back(this); }
    bool is_usable() const override { return true; }
    uint32_t get_fluid_sources(const c_vehicle_fluid_slot& slot) const override { return joins_pipes() ? 0 : ~0u; }
    uint32_t get_fluid_users(const c_vehicle_fluid_slot&) const override
    {
        return joins_pipes() ? fluid_users_none : fluid_users_machines;
    }
    const c_vehicle_fluid_slot* get_passage(const c_vehicle_fluid_slot& slot) const override
    {
        return joins_pipes() ? &fluids[&slot == &fluids[0]] : nullptr;
    }

    // Draws the definition's mesh 0, if it has one, at get_moving_part_pose.
    bool has_dynamic_render() const override;
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    const c_component_settings& get_settings() const;
    uint32_t get_voxel_count() const;
    // Returns the world direction of the local +y axis, which a mirror along y reverses.
    mm_vec3 get_world_up() const;

    std::vector<c_vehicle_logic_slot_input_bool> bool_inputs;
    std::vector<c_vehicle_logic_slot_input_f32> number_inputs;
    std::vector<c_vehicle_logic_slot_output_bool> bool_outputs;
    std::vector<c_vehicle_logic_slot_output_f32> number_outputs;
    std::vector<c_vehicle_fluid_slot> fluids;
    std::vector<c_vehicle_torque_slot> shafts;
    std::vector<c_vehicle_electric_slot> electrics;
    std::vector<c_vehicle_coupling_slot> couplings;

protected:
    std::vector<required_link> list_required_links() const override;
    std::vector<mm_string>
    list_build_faults() const override; // names the nodes of needs_pipe and needs_shaft without one
    // Returns whether the part does nothing without a pipe at this fluid node.
    virtual bool needs_pipe(uint32_t index) const { return joins_pipes(); }
    // Returns whether the part does nothing without a shaft at this torque node.
    virtual bool needs_shaft(uint32_t) const { return false; }
    // Returns whether the part only lets fluid through, between its two fluid nodes.
    virtual bool joins_pipes() const { return false; }
    // Returns whether the part does its work while no on/off or number input is linked.
    virtual bool works_without_inputs() const { return false; }
    virtual mm_mat4d get_moving_part_pose() const { return {}; } // in component space
    virtual bool uses_power() const { return !electrics.empty(); }
    bool lacks_power() const override { return uses_power() && electrics[0].lacks_power(); }

    // These return `absent`, or do nothing, if the definition has no such node.
    bool read_bool(uint32_t index, bool absent = false) const;
    float read_number(uint32_t index, float absent = 0) const;
    void write_bool(uint32_t index, bool value);
    void write_number(uint32_t index, float value);

    // Serializes a filled fraction, which is 1 if it is missing and 0 if it isn't a number.
    static void serialize_fill(mm_archive& archive, const char* name, float& fraction);
    // Serializes whether a player holds the part, for clients that load the vehicle meanwhile. A server that loads it
    // releases the part, because nobody else would.
    static void serialize_press(mm_archive& archive, bool& is_pressed);

    // Draws charge for one tick and returns the fraction supplied, times get_condition. A component without an
    // electric node needs no power.
    float draw_working_power(float wanted);

    // Damages the component while it is hotter than the limit, once at first and then every five seconds. Returns
    // whether this tick did.
    bool update_overheating(float temperature, float limit);

    // Draws fluid from a slot into a store of the given capacity, or presses it from there into the slot. Returns the
    // volume that entered the store.
    enum class e_port
    {
        intake,
        outlet
    };
    float exchange_fluid(uint32_t index, e_port port, c_vehicle_fluid_contents& store, float capacity,
                         uint32_t kind_mask = ~0u, float opening = 1, uint32_t escaping_kinds = 0);

    // Keep a heat source while the temperature is above 50 degrees, and a radiation source while the strength is above
    // 0.
    void publish_heat(const c_component_tick& context, mm_shared_ptr<c_scene_heat_source>& source,
                      float temperature) const;
    void publish_radiation(const c_component_tick& context, mm_shared_ptr<c_scene_radiation_source>& source,
                           float strength) const;

private:
    uint32_t overheated_ticks = 0;
};

// Returns a rotation about the local y axis by a number of turns.
mm_mat4d make_spin_about_y(float turns);
