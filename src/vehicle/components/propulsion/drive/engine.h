// The combustion engine: it turns fuel and air into shaft speed, exhaust and heat.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "foundation/math/blend_value.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

class c_scene_vehicle_component_engine final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 5; }
    c_scene_vehicle_component_engine* as_engine() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void set_damage(uint32_t value) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;

    void register_emitters(const c_component_tick& context) override;
    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    bool is_usable() const override { return true; }
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    std::vector<required_link> list_required_links() const override;
    std::vector<mm_string> list_build_faults() const override;
    uint32_t get_fluid_sources(const c_vehicle_fluid_slot&) const override { return 0; }
    uint32_t get_fluid_users(const c_vehicle_fluid_slot&) const override { return fluid_users_machines; }
    // Also names what keeps the engine from running, or else what it needs to start.
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool alerts_driver() const override; // An engine that the starter turns doesn't, unless it lacks something.
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_vehicle_logic_slot_input_f32 throttle_input;
    c_vehicle_logic_slot_input_bool on_off_input;
    c_vehicle_logic_slot_output_f32 rps_output, temperature_output;
    c_vehicle_torque_slot power_slot;
    c_vehicle_fluid_slot fuel_intake, air_intake, exhausts[2], coolant_inlet, coolant_outlet;
    c_vehicle_electric_slot electric_slot;

    float max_force_scale = 1;
    float rps_limit = 20;

    float throttle = 0; // after the governor and the fuel, air and exhaust limits
    float rps = 0;
    float phase = 0; // crank angle for drawing, radians
    uint32_t startup = 0;
    bool is_on = false;
    bool is_starting = false;
    float temperature = 20;
    c_vehicle_fluid_contents coolant;
    bool fire = false; // the burst of flames has been emitted

    c_audio_loop_emitter engine_sound, starter_sound;

private:
    bool is_running() const;
    bool lacks_supply(const c_vehicle_fluid_slot& intake, e_fluid_type type) const;
    bool needs_coolant() const; // at the speed that its limiter allows
    bool lacks_coolant_pipes() const;
    bool is_overheating() const;
    bool lacks_power() const override // for the starter
    {
        return !is_running() && c_scene_vehicle_component_extended_base::lacks_power();
    }
    float get_max_force() const;
    bool is_misfiring() const;
    void burn_fuel(const mm_vec3d& position);
    void update_temperature(const c_component_tick& context, const mm_vec3d& position);
    void update_overheating(const c_component_tick& context, const mm_vec3d& position);
    void update_sounds(const c_component_tick& context, const mm_vec3d& position);

    c_math_blend_value<float> ambient{16, 20, 0, 2};
    uint32_t overheat_counter = 0;
    bool is_boiling = false;       // the coolant has requested a fire and hasn't cooled down since
    bool is_newly_damaged = false; // a fire request is due
    float sound_pitch = 0;
};
