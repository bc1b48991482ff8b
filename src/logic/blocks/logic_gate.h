// Logic blocks and sensors. One class serves all kinds (logic_gate_list.h); each kind uses only some of the fields.
#pragma once

#include "environment/hazards/emitter_records.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/io/float_text.h"
#include "foundation/math/blend_value.h"
#include "logic/blocks/logic_gate_list.h"
#include "logic/microprocessor/expression.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/part_time_cycle.h"

struct mm_physics_constraint;
struct mm_physics_scene_object_sphere;

// Bits of a laser distance sensor's definition flags.
inline constexpr uint32_t component_flag_aimed_laser = 0x40000;      // a composite input pivots the beam
inline constexpr uint32_t component_flag_emitting_laser = 0x8000000; // switchable, visible, and leaves a laser point

enum class e_function_type : uint32_t
{
    sine,
    cosine,
    tangent,
    inverse_sine,
    inverse_cosine,
    inverse_tangent
};

enum class e_linear_speed_sensor_mode : uint32_t
{
    absolute,
    directional,
    horizontal,
    vertical
};

enum class e_player_sensor_type : uint32_t
{
    all,
    players,
    non_players
};

enum class e_player_sensor_mode : uint32_t
{
    sphere,
    hemisphere
};

class c_scene_vehicle_component_logic_gate final : public c_scene_vehicle_component_extended_base
{
public:
    static constexpr uint32_t no_rail_node = UINT32_MAX;
    static constexpr float default_sensor_radius = 5, default_resistance = 100;

    // Returns a direction of the unmirrored definition in world space.
    mm_vec3 get_world_axis(const mm_vec3& axis) const;
    // Returns the frame whose y axis is the laser beam, relative to the component.
    mm_mat4d get_laser_frame() const;
    bool is_laser_emitting() const;
    // Returns whether its outputs only depend on its inputs, unlike those of a sensor.
    bool computes_from_inputs() const;

    uint32_t get_type() const override { return 16; }
    c_scene_vehicle_component_logic_gate* as_logic_gate() override { return this; }
    void set_definition(const c_vehicle_component_definition* new_definition) override;
    void register_slots() override;
    void bind_definition_nodes() override; // also sets the outputs from the latched inputs
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;

    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override
    {
        return gate_type == e_logic_gate_type::logic_gate_pressure_sensor;
    }
    float get_moving_mass() const override { return gate_type == e_logic_gate_type::logic_gate_pressure_sensor; }
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override { ticks_alive = 0; }
    void register_update_lists(c_component_update_lists& lists) override;
    void register_emitters(const c_component_tick& context) override;
    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override; // the laser point sensor

    // Presentation (logic_gate_presentation.cpp).
    bool can_rename() const override; // whether it has a property panel
    void build_property_panel(c_property_rows& rows) override;
    bool is_usable() const override { return true; }
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void build_static_geometry(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                               bool use_outlined, const c_component_colors& colors) const override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;
    bool has_bounds() const override { return is_laser_emitting(); }
    mm_aabb get_bounds() const override;

    e_logic_gate_type gate_type = e_logic_gate_type::logic_gate_and; // also for an unknown type

    // ---- Running state. The _val fields hold the inputs as last consumed, and the stored results ----

    bool input_bool_1_val = false;
    bool input_bool_2_val = false; // a PID controller's has-previous-error flag; a laser's hit flag
    bool output_bool_val = false;
    float input_float_1_val = 0, input_float_2_val = 0, input_float_3_val = 0;
    float output_float_val = 0;
    uint32_t ticks_alive = 0;        // saturates at ten minutes
    uint32_t timer = 0, timer_2 = 0; // ticks
    c_part_time_cycle damage_cycle;
    bool has_rested = false;        // damage has cleared the outputs
    int8_t direction = 1;           // of the triangle wave
    float pid_controller_error = 0; // the integral
    float pid_controller_prev_error = 0;

    // ---- Slots ----

    c_vehicle_logic_slot_input_bool input_bool_1, input_bool_2;
    c_vehicle_logic_slot_input_f32 input_float_1, input_float_2, input_float_3;
    c_vehicle_logic_slot_output_bool output_bool, output_bool_2;
    c_vehicle_logic_slot_output_f32 output_float_1, output_float_2, output_float_3, output_float_4;
    c_vehicle_logic_slot_input_composite input_composite;
    c_vehicle_logic_slot_output_composite output_composite;
    c_vehicle_logic_slot_input_audio input_audio;
    c_vehicle_logic_slot_output_audio output_audio;
    c_vehicle_torque_slot power_input_1, power_input_2, output_torque;
    c_vehicle_electric_slot input_electric;

    // ---- Settings ----

    c_float_text property_output_float_val; // the constant, or a memory's reset value
    float sensitivity = 0.2f;               // share of the lever's range per second
    c_float_text min_lever_value = -1, max_lever_value = 1, starting_lever_value;
    // Seconds: a blinker's off and on time, a delay's time, or a capacitor's charge and discharge time.
    float timer_scalar_1 = 0.183f, timer_scalar_2 = 0.183f;
    c_float_text min_threshold, max_threshold;
    c_float_text pid_controller_ki = 1, pid_controller_kp = 1, pid_controller_kd = 1;
    c_float_text pid_controller_max_error; // limits the integral term if positive
    e_linear_speed_sensor_mode lss_mode = e_linear_speed_sensor_mode::absolute;
    e_function_type func_type = e_function_type::sine;
    c_float_text exp = 2;
    mm_string property_text; // a function block's formula
    bool is_infrared = false;
    bool is_inverted = false; // a microphone is active while its input is off; a thermometer shows Fahrenheit
    float sensor_radius = default_sensor_radius;
    e_player_sensor_type sensor_type = e_player_sensor_type::all;
    e_player_sensor_mode sensor_mode = e_player_sensor_mode::hemisphere;
    float radar_fov = 0.1f; // a smaller value lengthens the range
    float radar_rotation = 0;
    c_float_text impact_sensor_threshold = 1; // m/s
    c_float_text pressure_sensor_resistance = default_resistance;

    // ---- State of single kinds ----

    c_expression expression_program;
    bool expression_valid = false;     // it compiled
    bool expression_evaluated = false; // its first evaluation succeeded

    c_math_blend_value<float> temperature_blend{16, 20};
    mm_vec3 previous_point_velocity;
    bool event_pulse = false; // a radar has seen the vehicle
    bool active = false;      // the active physics sensor pings

    bool has_searched_rail_node = false;
    bool rail_node_state = false;
    uint32_t rail_node = no_rail_node; // index in the track graph

    mm_shared_ptr<c_scene_audio_capture> audio_capture;
    mm_shared_ptr<c_scene_audio_source> audio_source;
    mm_shared_ptr<player_sensor_entry> sensor_entry;
    mm_shared_ptr<c_scene_transponder> transponder_entry;
    float locator_accumulator = 0, locator_signal = 0;

    const c_vehicle_compartment* compartment = nullptr; // null outside
    uint32_t compartment_vehicle_id = 0, compartment_body_id = 0, compartment_index = 0;

    mm_vec3d sensor_position, sensor_position_previous; // where a laser last hit
    mm_vec2 pivot;                                      // a laser's aim, -1 to 1

    mm_physics_scene_object_sphere* pressure_sphere = nullptr;
    mm_physics_constraint* pressure_slider = nullptr;
    c_physics_user_record pressure_contact;

private:
    bool needs_input(const c_vehicle_slot_base* input) const;
    std::vector<required_link> list_required_links() const override;
    std::vector<mm_string> list_build_faults() const override;
    void serialize_settings(mm_archive& archive);
    void serialize_state(mm_archive& archive);
    void set_initial_outputs();
    void render_compass_needle(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                               const mm_mat4d& previous_transform) const;
    void render_laser(c_draw_item_collector& collector, const mm_mat4d& world_transform) const;
};
