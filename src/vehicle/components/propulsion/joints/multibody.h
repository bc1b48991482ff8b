// One half of a hinge or slider between two bodies of a vehicle: pivots, pistons, suspension and the pumpjack.
//
// The primary half owns the joint and its motor. Fluid and torque pass across it.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "foundation/containers/shared_ptr.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

struct c_vehicle_door_opening;
struct mm_physics_constraint;

// Each step doubles the force and halves the speed.
enum class e_gear_ratio : uint32_t
{
    ratio_1_1,
    ratio_1_2,
    ratio_1_4,
    ratio_1_8,
    ratio_1_16,
    ratio_1_32
};

float get_gear_factor(e_gear_ratio ratio); // 1 to 32
std::vector<c_property_option> list_gear_ratios();

class c_scene_vehicle_component_multibody : public c_scene_vehicle_component_extended_base
{
public:
    // Bits of the definition's flags.
    static constexpr uint32_t flag_motor = 0x100;      // driven by the number input
    static constexpr uint32_t flag_velocity = 0x200;   // that input is a speed, not a position
    static constexpr uint32_t flag_push_pull = 0x1000; // a slider driven by two on/off inputs
    static constexpr uint32_t flag_pumpjack = 0x4000;
    static constexpr uint32_t flag_spring = 0x10000;
    static constexpr uint32_t flag_one_sided = 0x20000; // the hinge's range starts at 0
    uint32_t get_type() const override { return 7; }
    c_scene_vehicle_component_multibody* as_multibody() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void register_coupling_slots() override;
    void link_secondary_torque() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_constraint(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                           mm_physics_scene_object& secondary_object, const mm_vec3& center_of_mass,
                           const mm_vec3& secondary_center_of_mass) override;
    void destroy_constraint(mm_physics_scene& physics) override;

    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    bool is_hinge() const;
    bool is_slider() const;
    c_scene_vehicle_component_multibody* get_secondary() const; // null except on a paired primary

    bool can_rename() const override;
    bool has_dynamic_render() const override { return is_slider(); }
    bool is_usable() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    std::vector<required_link> list_required_links() const override;
    std::vector<mm_string> list_build_faults() const override;
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_vehicle_logic_slot_input_f32 number_input;
    c_vehicle_logic_slot_input_bool on_off_inputs[2]; // brake or pull, and push
    c_vehicle_logic_slot_output_f32 number_output;
    c_vehicle_fluid_slot fluid_slot;
    c_vehicle_electric_slot electric_slot;
    c_vehicle_torque_slot torque_slot;
    c_vehicle_coupling_slot pumpjack_coupling;

    float input_velocity = 1;
    float max_force_scalar = 1;
    e_gear_ratio gear_ratio = e_gear_ratio::ratio_1_4;

    mm_physics_constraint* joint = nullptr;    // on a client, only a pumpjack has one
    c_vehicle_door_opening* opening = nullptr; // turret rings only
    bool reversed = false;
    float axis_value = 0;        // the number input, smoothed by the power factor
    float previous_position = 0; // radians or meters
    float total_travel = 0;      // the unwrapped position
    float held_position = 0;     // where a motor for speed or a switched one has stopped

    // Pumpjack. The coupled well head fills the reservoir.
    c_vehicle_fluid_contents reservoir;
    float stroke_position = 0;
    float previous_stroke_position = 0;

    c_audio_loop_emitter sound;

protected:
    static constexpr float min_speed = 0.1f;
    static constexpr float max_speed = 5;

private:
    // What a motor update asks of the rest of the tick.
    struct motor_result
    {
        bool wakes = false;
        bool has_target = false; // sleeping bodies wake when `target` changes
        float target = 0;
        bool is_moving = false;
        float volume = 0;
        float pitch = 0;
    };

    bool has_flag(uint32_t flag) const;
    float get_range() const;
    float get_strength() const;
    float get_direction() const { return reversed ? -1 : 1; }
    void pump_oil();
    motor_result update_slider(mm_physics_scene& physics);
    void drive_piston(mm_physics_scene& physics, float step, motor_result& result);
    motor_result update_hinge(mm_physics_scene& physics);
    float get_holding_speed();
    void drive_pivot(mm_physics_scene& physics, float step, motor_result& result);

    bool was_braking = false;
    mm_shared_ptr<float> activation_memories[2] = {mm_shared_ptr<float>(new float(0)),
                                                   mm_shared_ptr<float>(new float(0))};
};
