// Propellers, fans and rotors: they turn shaft speed into thrust.
//
// A definition with a blade mesh is a rotor with individual blades, which can strike things, break off and fold.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

struct mm_physics_constraint;
struct mm_physics_ghost_object;
struct mm_physics_scene_object_compound_shape;
struct c_component_drawing;

struct c_blade_contact
{
    mm_vec3d point;
    uint32_t blade = 0;
    mm_physics_scene_object* object = nullptr; // valid until the physics commands are next applied
    mm_vec3 velocity;                          // of the rotor at the point
};

class c_scene_vehicle_component_force_emitter final : public c_scene_vehicle_component_extended_base
{
public:
    // Bits of the definition's flags.
    static constexpr uint32_t flag_water = 2;        // pushes under water instead of in the air
    static constexpr uint32_t flag_single_input = 4; // the first input is the collective, and there is no cyclic
    static constexpr uint32_t flag_no_rotor_body = 0x80000;
    static constexpr uint32_t flag_reaction_torque = 0x40000000;
    uint32_t get_type() const override { return 2; }
    c_scene_vehicle_component_force_emitter* as_force_emitter() override { return this; }
    void set_definition(const c_vehicle_component_definition* new_definition) override;
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;

    void register_emitters(const c_component_tick& context) override;
    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;

    // ---- Rotor body and blades ----

    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override;
    mm_physics_scene_object* get_own_physics_object() const override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    void apply_body_forces(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                           const mm_vec3& center_of_mass) override;
    void collect_contacts(std::vector<c_component_contact>& contacts) const override;
    bool has_vehicle_link() const override { return true; }
    float* get_vehicle_link_value() override;
    float* get_vehicle_link_state() override { return &rotor_gravity; }
    float get_moving_mass() const override;

    bool has_blades() const;
    bool has_rotor_body() const;
    bool is_blade_active(uint32_t blade) const { return blade < blade_count && active_rotors >> blade & 1; }
    uint32_t count_active_blades() const;
    bool break_blade_at(mm_physics_scene& physics, const mm_vec3& local_hit, mm_mat4d& out_rotor_transform) override;
    bool lacks_blade() const override;
    bool repair_blade_step() override;
    void build_rotor(mm_physics_scene& physics);

    // ---- Interaction and presentation ----

    bool accepts_use_at(const mm_vec3& point) const override { return has_blades(); }
    bool begin_use(const mm_vec3& point) const override { return has_blades(); }
    void use(bool press, const mm_vec3& point, bool release) override;
    bool can_rename() const override { return has_blades(); }
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool alerts_driver() const override { return true; }
    std::vector<required_link> list_required_links() const override;
    bool is_usable() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void render_extra(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform) const override;
    void build_static_geometry(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                               bool use_outlined, const c_component_colors& colors) const override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    c_vehicle_logic_slot_input_f32 x_input, y_input, collective_input;
    c_vehicle_torque_slot torque_slot, pass_through_slot;

    uint32_t blade_count = 4;  // 2 to 8
    int32_t blade_pitch = 0;   // 1 positive, 0 neutral
    float blade_length = 0.5f; // 0 to 1, for 80% to 120% of the definition's length

    float prop_vel = 0;            // shaft speed
    float render_rotation_vel = 0; // shaft speed before the last torque exchange
    float prop_rot = 0;            // drawn angle, radians
    float previous_prop_rot = 0;
    mm_vec2 input_value; // cyclic, -1 to 1
    float collective = 0;
    float inflow_speed = 0; // of the air or water into the disc, m/s
    bool folded = false;
    bool mirrored = false;    // along the thrust axis
    bool is_enclosed = false; // by a compartment, so it can't push
    uint32_t dry_ticks = 0;   // since a boat's propeller was last in the water

    uint32_t active_rotors = 0xFFFFFFFF; // a bit for each blade that is present
    uint32_t rotor_repair_ticks = 0;
    bool rotor_rebuild_requested = false;
    float rotor_mass = 0;
    float rotor_gravity = 0;
    mm_vec3 rotor_centroid; // the rotor body's origin, relative to the hub
    mm_physics_scene_object_compound_shape* rotor_body = nullptr;
    mm_physics_constraint* rotor_hinge = nullptr; // server only
    std::vector<mm_physics_ghost_object*> blade_ghosts;
    std::vector<c_blade_contact> blade_contacts;

    c_audio_loop_emitter air_sound, water_sounds[3];

private:
    bool has_flag(uint32_t flag) const;
    float get_max_force() const;
    float get_hinge_speed() const;  // to which the hinge drives the rotor body, radians per second
    float get_blade_length() const; // meters
    mm_vec3 get_blade_center(uint32_t blade) const;
    void apply_thrust(const c_component_tick& context, float impulse, float raw_thrust) const;
    void update_sounds(const c_component_tick& context, const mm_vec3d& position);
    void destroy_rotor(mm_physics_scene& physics);
    void place_rotor(mm_physics_scene& physics, float hinge_angle) const;
    void render_at_angle(const c_component_drawing& drawing, float angle, float previous_angle) const;

    c_physics_user_record blade_ghost_record, rotor_body_record;
    float previous_hinge_angle = 0;
    mm_shared_ptr<mm_vec3> impulse_memory{new mm_vec3};
};
