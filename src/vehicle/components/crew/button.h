// Buttons, levers and keypads.
#pragma once

#include "vehicle/components/crew/crew_component.h"

// The definition's button_type. Any other value is a push button.
enum class e_button_type : uint32_t
{
    push = 1,
    lever = 2,
    toggle = 3,
    rocker = 4,
    keypad = 5,
    keypad_double = 6
};

class c_scene_vehicle_component_button final : public c_crew_component
{
public:
    e_button_type get_button_type() const;
    bool is_keypad() const;
    // Stores a keypad's first or second value. Does nothing on other buttons, and stores nothing for another index.
    void set_value(uint32_t index, float value);
    // Returns the position, from 0 to 1, to which a press at this point moves a lever.
    float get_lever_position(const mm_vec3& point) const;
    // Returns whether a press at this point is on the half of a rocker that switches its first output on.
    bool is_in_upper_half(const mm_vec3& point) const;

    uint32_t get_type() const override { return 8; }
    c_scene_vehicle_component_button* as_button() override { return this; }
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void apply_initial_state() override;
    void reset() override;
    void update(const c_component_tick& context) override;

    bool accepts_use_at(const mm_vec3& point) const override { return true; }
    bool begin_use(const mm_vec3& point) const override { return true; }
    void use(bool press, const mm_vec3& point, bool release) override;
    void end_use() override;
    bool is_use_point(const mm_vec3& point) const override { return button_is_on; }
    bool is_pick_mesh_tested() const override { return get_button_type() != e_button_type::rocker; }

    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    int push_lua_data(lua_State* lua) const override;
    bool has_dynamic_render() const override { return !is_keypad(); }
    bool is_deferred_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    bool is_pressed = false; // held down now
    bool button_is_on = false;
    bool is_upper_half = false;  // the half of a rocker that is held
    bool input_from_node = true; // while false, a toggle's prompt is grayed out
    bool default_on = false;
    bool is_changed = false; // a keypad value was set since the last tick
    mm_string labels[2];
    float values[2] = {}; // of a keypad; the first is also a lever's position, from 0 to 1

    c_vehicle_logic_slot_output_bool state_outputs[2]; // the second is a rocker's lower half
    c_vehicle_logic_slot_output_f32 value_outputs[2];

private:
    void write_outputs();
    // Returns the lowest and highest y of a lever's handle, in unmirrored definition space.
    mm_vec2 get_lever_travel() const;
};
