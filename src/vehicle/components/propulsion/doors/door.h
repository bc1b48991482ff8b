// The powered sliding door, which is also the base class of the other doors with a leaf.
//
// The leaf is a rigid body on a motorized joint. The door tells the hull through its opening whether water can pass.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

struct c_vehicle_door_opening;
struct mm_physics_constraint;
struct mm_physics_scene_object_box;

class c_scene_vehicle_component_door : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 13; }
    c_scene_vehicle_component_door* as_door() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override { is_on = false; }
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return 1; }
    float get_moving_mass() const override { return 10; }
    mm_physics_scene_object* get_own_physics_object() const override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    void update(const c_component_tick& context) override;

    bool is_blocking_at(const mm_ray& ray) const override { return true; }
    bool is_usable() const override { return true; }
    std::vector<required_link> list_required_links() const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_vehicle_logic_slot_input_bool open_input; // locks a manual door
    c_vehicle_electric_slot electric_slot;

    bool is_on = false;                        // the input as last applied
    c_vehicle_door_opening* opening = nullptr; // set by the body
    mm_physics_scene_object_box* leaf = nullptr;
    mm_physics_constraint* joint = nullptr; // a slider or a hinge
    c_audio_loop_emitter sound;

protected:
    virtual bool is_hinged() const { return false; }
    // Stores the input, and wakes the leaf if it has changed.
    void latch_input(mm_physics_scene& physics, bool value);
    // Runs the motor and updates the opening. A closing leaf waits for people in its way. Returns whether it moves
    // between its end positions.
    bool drive_leaf(mm_physics_scene& physics, bool open, float power_factor);
    // Drives the leaf with electric power, and plays the motor sound.
    void update_powered(const c_component_tick& context, bool open);
    void serialize_leaf(mm_archive& archive, const c_vehicle_serialize_context& context);
    void draw_docking_axes(mm_immediate_drawing& drawing, const mm_camera& camera,
                           const mm_mat4d& world_transform) const;

private:
    mm_mat4d get_closed_pose() const; // of the leaf, in component space

    bool is_person_in_way(mm_physics_scene& physics, float remaining_travel) const;

    bool has_power = false;
    bool was_blocked = false; // by a person
    c_physics_user_record leaf_record;
    mm_mat4d rendered_leaf_transform; // of the last frame
};
