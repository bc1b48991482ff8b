// A seat: holds a character or a creature and turns its controls into logic outputs.
//
// The occupant's own code seats it: it sets `character`, or `creature` and `creature_link`, and creates
// seat_constraint. To leave, it destroys that constraint and calls vacate.
#pragma once

#include <optional>

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/components/crew/crew_component.h"
#include "vehicle/components/crew/seat_controls.h"

class c_scene_object_character;
class c_scene_object_creature;
enum class e_hat_mesh : int32_t;
struct c_scene_audio_capture;
struct c_scene_audio_source;
struct mm_physics_constraint;
struct mm_physics_scene_object_box;

class c_scene_vehicle_component_seat final : public c_crew_component, public c_seat_controls
{
public:
    enum class e_ai_type : uint32_t
    {
        none = 0,
        ship = 1,
        helicopter = 2,
        plane = 3,
        gunner = 4,
        designator = 5
    };
    // Values of the definition's seat_pose.
    static constexpr uint32_t pose_lying = 3;
    static constexpr uint32_t pose_harness = 4; // leaves the hands free for handles
    // control_labels holds the axes, then the hotkeys, then the trigger.
    static constexpr uint32_t first_hotkey_label = axis_count;
    static constexpr uint32_t trigger_label = first_hotkey_label + hotkey_count;

    c_scene_vehicle_component_seat();
    ~c_scene_vehicle_component_seat() override;

    // ---- Occupant ----

    void vacate();
    // Clears what an AI pilot has set, but not what a script has.
    void release_ai_inputs();
    bool has_occupant() const override { return character || creature; }

    uint32_t get_pose() const;
    bool takes_creatures() const;
    bool has_controls() const { return axis_outputs[0].node || hotkey_outputs[0].node; }
    bool has_linked_controls() const;
    bool has_linked_steering() const; // an axis or the composite

    // Returns the occupant's frame (right, up, front) in the space of the body's physics object.
    mm_mat4d get_seat_frame() const;
    // Return positions in the world. A definition without a camera leaves the eyes to the occupant's body.
    std::optional<mm_vec3d> get_camera_position() const;
    mm_vec3d get_exit_position() const;
    // Returns how far from their body the occupant is drawn, in the world's axes.
    mm_vec3d get_render_offset() const;

    // Return a control's label after its key binding, or after its name with `use_names`. Without a label, the control
    // gets the name of the input that it drives. Empty without either.
    mm_string get_axis_hint(uint32_t axis, bool use_names) const;
    mm_string get_hotkey_hint(uint32_t hotkey, bool use_names) const;
    mm_string get_trigger_hint(bool use_names) const;
    // Returns how to keep a labeled axis where it is, which an incremental one does by itself.
    mm_string get_trim_hint(bool use_names) const;

    // ---- Framework ----

    uint32_t get_type() const override { return 1; }
    c_scene_vehicle_component_seat* as_seat() override { return this; }
    void register_slots() override;
    void bind_definition_nodes() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return get_pose() == pose_harness; }
    float get_moving_mass() const override { return get_pose() == pose_harness ? 1 : 0; }
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void apply_initial_state() override { reset(); }
    void reset() override;
    void update(const c_component_tick& context) override;

    bool is_pick_mesh_tested() const override { return false; }
    bool accepts_use_at(const mm_vec3& point) const override { return true; }
    bool is_blocking_at(const mm_ray& ray) const override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    int push_lua_data(lua_State* lua) const override;
    bool has_dynamic_render() const override { return get_pose() == pose_harness; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_scene_object_character* character = nullptr;
    c_scene_object_creature* creature = nullptr;
    mm_physics_constraint* seat_constraint = nullptr; // owned by the occupant
    uint32_t creature_link = 0;                       // the creature's object id
    int32_t creature_user = -1;                       // reset when the creature leaves

    uint32_t vehicle_id = 0;
    e_ai_type ai_type = e_ai_type::none;
    bool has_ai_inputs = false; // the AI pilot in the seat has set its inputs
    // What a gunner or designator aims: the vehicle's first weapon or camera with this seat's name.
    c_scene_vehicle_component_weapon* linked_weapon = nullptr;
    c_scene_vehicle_component_camera* linked_camera = nullptr;

    mm_string control_labels[trigger_label + 1];
    e_hat_mesh outfit_style = {}; // the hat that the occupant wears

    // A definition's on/off outputs are its hotkeys, then the trigger, then "occupied".
    c_vehicle_logic_slot_output_f32 axis_outputs[axis_count];
    c_vehicle_logic_slot_output_bool hotkey_outputs[hotkey_count];
    c_vehicle_logic_slot_output_bool trigger_output, occupied_output;
    c_vehicle_logic_slot_output_composite composite_output;
    c_vehicle_logic_slot_output_audio audio_output;
    c_vehicle_logic_slot_input_audio audio_input;
    mm_shared_ptr<c_scene_audio_capture> audio_capture;
    mm_shared_ptr<c_scene_audio_source> audio_source;

private:
    mm_string get_label(uint32_t control) const; // `control` is an index of control_labels
    uint16_t get_occupant_peer_id() const;
    void serialize_inputs(mm_archive& archive);
    void write_outputs();
    void update_voice(c_scene_emitter_registry& emitters);

    bool has_player_inputs = false; // they are cleared when the player leaves; those of scripts stay

    // A harness hangs outside the seat's voxels, so pick rays need an object of its own to hit.
    mm_physics_scene_object_box* harness_box = nullptr;
    mm_physics_constraint* harness_joint = nullptr;
    c_physics_user_record harness_owner;
};
