// The objects that move, switch and sound the other objects of a tile. All durations are in ticks.
#pragma once

#include "audio/audio_logic_emitter.h"
#include "scene/objects/scene_object.h"

class c_sound_bank;

// Moves an object between the poses of two other objects: doors, hatches and lifts.
class c_scene_object_logic_two_pos final : public c_scene_object
{
public:
    enum e_behavior : uint32_t
    {
        play_once = 0,
        play_oscillate = 1
    };

    c_scene_object_logic_two_pos* as_logic_two_pos() override { return this; }
    void toggle() override;
    bool is_on() const override; // true while moving
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void move_to_tile(mm_physics_scene& physics, const mm_vec2i& tile) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;
    void unlink(const c_scene_object& removed) override;

    void resolve_targets(const c_scene_object_container& objects, mm_physics_scene& physics);
    void apply_position(mm_physics_scene& physics);

    mm_string target_a, target_b, target_movable, target_triggered;
    c_scene_object* moved_object = nullptr;
    c_scene_object* triggered_object = nullptr; // on while this object moves
    mm_vec3d position_a, position_b;
    mm_quat rotation_a, rotation_b;
    uint32_t pos_index = 0; // the pose to move to: 0 for A, 1 for B
    float pos_factor = 0;   // from 0 at A to 1 at B
    uint32_t anim_duration = 100;
    uint32_t anim_delay = 0;      // before moving to B
    uint32_t anim_delay_back = 0; // before moving to A
    uint32_t behavior = play_once;
    bool is_oscillating = false;
    uint32_t delay_counter = 0;

private:
    void start_move();
};

// Switches a light, with an optional flicker and flashing cycle.
class c_scene_object_logic_light final : public c_scene_object
{
public:
    c_scene_object_logic_light* as_logic_light() override { return this; }
    void toggle() override;
    void set_state(int32_t state) override;
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;
    void unlink(const c_scene_object& removed) override;

    void resolve_targets(const c_scene_object_container& objects);
    void apply_to_target(bool is_lit);

    mm_string target;
    c_scene_object* target_light = nullptr;
    bool is_switched_on = true;
    bool is_flashing = false;
    uint32_t flicker_duration = 0;
    uint32_t flash_on_duration = 30;
    uint32_t flash_off_duration = 30;
    uint32_t flash_timer = 0;
    uint32_t flicker_counter = 0;
};

// Spins an object about the world axes.
class c_scene_object_logic_rotation final : public c_scene_object
{
public:
    c_scene_object_logic_rotation* as_logic_rotation() override { return this; }
    void toggle() override { is_switched_on = !is_switched_on; }
    void set_state(int32_t state) override { is_switched_on = state & 0xff; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;
    void unlink(const c_scene_object& removed) override;

    void resolve_targets(const c_scene_object_container& objects);

    mm_string target;
    c_scene_object* target_object = nullptr;
    mm_vec3 angles;         // radians
    mm_vec3 delta_rotation; // radians per tick
    float wind_factor = 0;  // the wind speed in meters per tick; set before each update
    mm_mat3 initial_rotation;
    bool is_switched_on = false;
    bool is_use_wind_speed = false;
};

// A switch with a delay and a cooldown that drives several targets.
class c_scene_object_logic_multi_switch final : public c_scene_object
{
public:
    static constexpr uint32_t target_count = 8;

    c_scene_object_logic_multi_switch* as_logic_multi_switch() override { return this; }
    void toggle() override;
    void use_alternate() override;
    void set_state(int32_t state) override;
    bool is_on() const override;
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;
    void unlink(const c_scene_object& removed) override;

    void resolve_targets(const c_scene_object_container& objects);

    mm_string target_ids[target_count];
    c_scene_object* targets[target_count] = {};
    int32_t on_delay_counter = 0;
    uint32_t trigger_on_delay = 0;
    int32_t cooldown_counter = 0;
    uint32_t cooldown_time = 0;
    bool is_pending = false;

private:
    bool is_idle() const { return on_delay_counter <= 0 && cooldown_counter <= 0; }
    void append_input_targets(std::vector<const c_scene_object*>& result) const override;
};

// Plays a sound for a fixed time.
class c_scene_object_logic_audio final : public c_scene_object
{
public:
    c_scene_object_logic_audio* as_logic_audio() override { return this; }
    void toggle() override;
    void set_state(int32_t) override { toggle(); }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;

    void bind_sounds(c_sound_bank& sounds);

    float range_inner = 0;
    float range_outer = 0;
    float audio_gain = 0;
    uint32_t play_duration = 0;
    uint32_t play_timer = 0;
    mm_string start_filename, loop_filename, end_filename;
    bool audio_underwater_affected = false;
    c_audio_logic_emitter emitter;
};
