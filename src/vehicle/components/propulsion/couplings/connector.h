// A connector, which couples two bodies and passes signals, fluid, torque or electric power between them.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "vehicle/components/propulsion/couplings/magnetic_pull.h"

struct mm_physics_constraint;
struct mm_physics_constraint_ball_socket;

// The definition's "connector_type".
enum class e_connector_type : uint32_t
{
    fixed = 0,
    ball = 1,
    hinge = 2,
    hose = 3,
    electric = 4,
    gripper = 5, // slides along a rail
    rail = 6,
    hardpoint = 7, // pairs with ordinance
    ordinance = 8
};

// Returns the type that a connector of this type couples with.
constexpr e_connector_type get_partner_type(e_connector_type type)
{
    using enum e_connector_type;
    return type == hardpoint   ? ordinance
           : type == ordinance ? hardpoint
           : type == gripper   ? rail
           : type == rail      ? gripper
                               : type;
}

// Returns true if connectors with these definitions couple with each other.
bool can_connect(const c_vehicle_component_definition& a, const c_vehicle_component_definition& b);
// Returns the direction, in its body, in which a connector couples.
mm_vec3i get_connecting_side(const c_scene_vehicle_component_base& connector);

enum class e_ordinance_type : uint32_t
{
    unset,
    utility,
    fuel,
    unguided_bomb,
    laser_guided_bomb,
    gps_guided_bomb,
    rocket,
    rocket_pod,
    laser_guided_missile,
    gps_guided_missile,
    radar_guided_missile,
    torpedo,
    cannon
};

class c_scene_vehicle_component_connector final : public c_scene_vehicle_component_handle
{
public:
    // A definition flag: the connector always couples, without a pull, and its input releases it.
    static constexpr uint32_t flag_latching = 0x100000;
    static constexpr float attraction_range = 10; // meters
    static constexpr float docking_distance = 0.25f;
    uint32_t get_type() const override { return 17; }
    c_scene_vehicle_component_connector* as_connector() override { return this; }
    e_connector_type get_connector_type() const;
    bool is_latching() const;
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;

    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    // Pairs this connector with another one, or a gripper with a rail. The server also creates the joint.
    void connect(mm_physics_scene& physics, c_scene_vehicle_component_connector& other);
    // On a rail, this releases all grippers.
    void disconnect(mm_physics_scene& physics);
    c_scene_vehicle_component_dynamic_base* get_partner() const override { return partner; }
    void join_partner(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& other) override;
    void part_from_partner(mm_physics_scene& physics) override;

    bool can_rename() const override { return get_connector_type() == e_connector_type::ordinance; }
    bool is_deferred_render() const override { return true; }
    bool is_usable() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    std::vector<required_link> list_required_links() const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    c_vehicle_logic_slot_input_bool attract_input;
    c_vehicle_logic_slot_input_bool second_input; // sent to the partner; also launches ordinance or locks a gripper
    c_vehicle_logic_slot_output_bool connected_output; // for ordinance: launched
    c_vehicle_logic_slot_output_bool received_bool;
    c_vehicle_logic_slot_input_f32 number_input;
    c_vehicle_logic_slot_output_f32 received_number;
    c_vehicle_logic_slot_input_composite composite_input;
    c_vehicle_logic_slot_output_composite composite_output;
    c_vehicle_logic_slot_input_video video_input;
    c_vehicle_logic_slot_output_video video_output;
    c_vehicle_torque_slot torque_slot;
    c_vehicle_fluid_slot fluid_slot;
    c_vehicle_electric_slot electric_slot;

    e_ordinance_type ordinance_type = e_ordinance_type::unset;

    c_scene_vehicle_component_connector* partner = nullptr; // for a gripper, the rail's root
    bool is_initiator = false; // connect was called on this side, which runs the fluid exchange
    bool is_attracting = false;
    bool is_launch = false;
    uint32_t release_timer = 0; // ticks
    c_magnetic_pull pull;

    // Server only. Both partners point to the joint; a slider belongs to its gripper alone.
    mm_physics_constraint* joint = nullptr;
    mm_physics_constraint_ball_socket* ball_joint = nullptr;

    // Grippers.
    bool is_locked = false;
    float slider_target_pos = 0;

    // Rails. build_connector_rails sets the root on every segment and the geometry on the root.
    c_scene_vehicle_component_connector* rail_root = nullptr;
    float slide_min = 0, slide_max = 0; // meters
    mm_vec3 rail_start, rail_end;       // in the body's physics object
    std::vector<c_scene_vehicle_component_connector*> grippers;

    c_audio_loop_emitter sound;

private:
    bool lacks_power() const override { return !is_latching() && c_scene_vehicle_component_handle::lacks_power(); }
    bool passes_torque() const;
    bool passes_electricity() const;
    void update_attracting();
    void update_gripper(mm_physics_scene& physics);
    void create_joint(mm_physics_scene& physics);
    void destroy_joint(mm_physics_scene& physics);
    void clear_link();
};
