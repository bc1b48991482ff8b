// One module of a gas turbine. Linked modules pass gas to each other and share one spool speed.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

class c_particle_emitter;
struct c_particle_exhaust_glow;
struct c_particle_light_flash;
struct mm_physics_ghost_object;

// The definition's "jet_engine_component_type".
enum class e_jet_module : uint32_t
{
    intake = 0,
    starter = 1,
    combustion_chamber = 2,
    turbine = 3,
    nozzle = 4,
    duct = 5
};

// All modules that are linked to each other, directly or indirectly.
struct c_jet_engine_group
{
    std::vector<c_scene_vehicle_component_jet_engine*> modules;
    uint32_t spool_count = 0; // modules other than nozzles
    float spool_sum = 0;      // of their rps_prev
    bool is_sum_current = false;
};

struct c_jet_blast_contact
{
    mm_vec3d point;
    mm_physics_scene_object* object = nullptr; // valid until the physics commands are next applied
    float strength = 0;
};

class c_scene_vehicle_component_jet_engine final : public c_scene_vehicle_component_extended_base
{
public:
    static constexpr uint32_t flag_vectoring = 1 << 21;
    // No fuel supply sustains this speed, but an engine with infinite fuel and no damage would accelerate forever.
    static constexpr float max_rps = 2000;

    c_scene_vehicle_component_jet_engine();
    ~c_scene_vehicle_component_jet_engine() override;
    uint32_t get_type() const override { return 34; }
    c_scene_vehicle_component_jet_engine* as_jet_engine() override { return this; }
    e_jet_module get_kind() const;
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void set_damage(uint32_t value) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override { sound.clear(); }
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return get_kind() == e_jet_module::nozzle; }

    void register_emitters(const c_component_tick& context) override;
    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;
    void apply_body_forces(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                           const mm_vec3& center_of_mass) override;
    void collect_contacts(std::vector<c_component_contact>& contacts) const override;
    // Raises the damage of every module of the engine to at least this value.
    void propagate_condition(uint32_t condition);

    bool is_usable() const override { return true; }
    std::vector<required_link> list_required_links() const override;
    std::vector<mm_string> list_build_faults() const override;
    uint32_t get_fluid_sources(const c_vehicle_fluid_slot&) const override { return 0; }
    uint32_t get_fluid_users(const c_vehicle_fluid_slot&) const override { return fluid_users_machines; }
    // Also names what a module lacks: air, fuel, power or a neighbor. The compressor and the combustion chamber of a
    // complete engine name what it needs to start.
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool alerts_driver() const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    c_vehicle_logic_slot_input_bool on_off_input;    // starter or afterburner
    c_vehicle_logic_slot_input_f32 number_inputs[2]; // throttle or thrust reduction, and the vector command
    c_vehicle_logic_slot_output_f32 outputs[3];
    c_vehicle_electric_slot electric_slot;
    c_vehicle_fluid_slot fuel_slot;
    c_vehicle_torque_slot power_slot;

    // Filled by link_jet_engine_modules.
    std::vector<c_scene_vehicle_component_jet_engine*> upstream, downstream;
    std::shared_ptr<c_jet_engine_group> group;

    float rps = 0;
    float rps_prev = 0; // at the end of the last update
    float angle = 0;    // of an intake's fan or a vectoring nozzle, radians
    float previous_angle = 0;
    float air_in = 0, air_out = 0;
    float temp_in = 0, temp_out = 0;
    bool fire = false;
    bool is_enclosed = false; // an intake inside a compartment gets no air
    std::vector<c_jet_blast_contact> blast_contacts;
    c_audio_loop_emitter sound; // an intake and a duct have none

private:
    bool lacks_power() const override // A turbine makes power.
    {
        return get_kind() != e_jet_module::turbine && c_scene_vehicle_component_extended_base::lacks_power();
    }
    mm_string describe_faults() const; // one per line
    void append_start_hint(mm_string& text) const;
    bool is_vectoring() const;
    bool is_hot() const { return temp_out > 0.001f; }
    mm_vec3 get_exhaust_direction() const; // component space
    void mix_with_neighbours();
    void update_intake(const c_component_tick& context);
    void update_starter();
    void update_combustion_chamber();
    void update_turbine();
    void update_nozzle(const c_component_tick& context);
    void update_exhaust_effects(const c_component_tick& context, const mm_vec3d& position, const mm_vec3& axis);
    mm_mat4d get_exhaust_transform() const;
    void create_exhaust(mm_physics_scene& physics, mm_physics_scene_object& body_object);
    void update_sound(float gain);

    mm_physics_ghost_object* exhaust_ghost = nullptr; // while it is hot
    c_physics_user_record exhaust_record;
    mm_shared_ptr<mm_vec3> impulse_memory{new mm_vec3};
    mm_shared_ptr<c_particle_emitter> flame_emitter, smoke_emitter;
    mm_shared_ptr<c_particle_light_flash> light;
    mm_shared_ptr<c_particle_exhaust_glow> afterburner_flame;
    float afterburner_level = 0;
    float afterburner_gain = 0;
};
