// The rope hook: the point of a vehicle to which a rope, hose or cable is fastened.
//
// Two hooks that c_scene_ropes has joined pass logic values, fluid and electric power to each other. A winch also
// controls the rope's length.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

class c_scene_vehicle_component_rope_hook final : public c_scene_vehicle_component_extended_base
{
public:
    static constexpr uint32_t winch_kind = 3;
    static constexpr float min_speed = 0.1f, max_speed = 10;

    uint32_t get_type() const override { return 48; }
    c_scene_vehicle_component_rope_hook* as_rope_hook() override { return this; }

    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void set_damage(uint32_t value) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;
    // Ends the link with the partner, on both sides, and clears what it transmitted.
    void reset() override;
    void part_from_partner(mm_physics_scene& physics) override { reset(); }

    bool can_rename() const override { return is_winch(); }
    void build_property_panel(c_property_rows& rows) override;
    bool accepts_use_at(const mm_vec3& point) const override { return true; }
    bool is_usable() const override { return true; }

    // Returns the rope type that the hook accepts (an e_rope_type), or winch_kind if it accepts all.
    uint32_t get_kind() const;
    bool is_winch() const { return get_kind() == winch_kind; }
    bool accepts(uint32_t rope_type) const { return is_winch() || get_kind() == rope_type; }
    // The editor uses these when the player links two rope nodes.
    bool kinds_conflict(const c_scene_vehicle_component_rope_hook& other) const;
    bool either_has_kind(const c_scene_vehicle_component_rope_hook& other) const;

    // ---- For c_scene_ropes ----

    // Links two hooks, ending their earlier links. This one runs the fluid exchange.
    void link_to(c_scene_vehicle_component_rope_hook& other);
    mm_vec3 get_attach_point() const; // in the space of the body's physics object
    float get_cable_length() const;   // meters that this end can pay out
    void set_rope_length(float length) { length_output.value = length; }
    float get_rope_length() const { return length_output.value; }
    void update_winch_sound(bool running);
    void play_snap_sound();

    c_scene_vehicle_component_rope_hook* partner = nullptr;
    bool is_fluid_driver = false;
    bool is_snapped = false; // set by damage; the next rope update parts the rope
    bool is_running = false; // the winch is changing the rope's length
    bool winch_down_command = false;
    bool winch_up_command = false;
    float speed = 1;
    float length_step = 0.0002f; // meters per tick at speed 1
    mm_vec3d world_position;
    c_vehicle_fluid_slot fluid_slot; // a handheld hose draws from it

private:
    std::vector<required_link> list_required_links() const override;
    float get_power_factor() const;
    void clear_link();

    c_vehicle_rope_slot rope_slot;
    c_vehicle_sail_slot sail_slot;
    c_vehicle_electric_slot electric_slot;
    c_vehicle_logic_slot_input_composite composite_input;
    c_vehicle_logic_slot_output_composite composite_output;
    c_vehicle_logic_slot_input_bool bool_input;
    c_vehicle_logic_slot_output_bool bool_output;
    c_vehicle_logic_slot_input_video video_input;
    c_vehicle_logic_slot_output_video video_output;
    c_vehicle_logic_slot_input_audio audio_input;
    c_vehicle_logic_slot_output_audio audio_output;
    c_vehicle_logic_slot_input_bool winch_down_input;
    c_vehicle_logic_slot_input_bool winch_up_input;
    c_vehicle_logic_slot_output_f32 length_output;
    c_audio_loop_emitter winch_sound;
    c_audio_loop_emitter snap_sound;
};
