// Dials, indicator lamps and buzzers.
#pragma once

#include "audio/audio_logic_emitter.h"
#include "foundation/io/float_text.h"
#include "vehicle/components/crew/light.h"

// Values of the definition's indicator_type. The others are lamps and gauges.
enum e_indicator_type : uint32_t
{
    indicator_buzzer = 3,
    indicator_warning_light = 10
};

class c_scene_vehicle_component_indicator final : public c_light_source_component
{
public:
    bool is_dial() const { return value_inputs[0].node != nullptr; }
    bool is_lamp() const;
    bool is_buzzer() const;

    uint32_t get_type() const override { return 21; }
    c_scene_vehicle_component_indicator* as_indicator() override { return this; }
    void register_slots() override { set_slots({&switch_input, &value_inputs[0], &value_inputs[1]}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void bind_sounds(c_sound_bank& sounds) override;
    void reset() override;
    void update(const c_component_tick& context) override;
    bool can_rename() const override { return true; }
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    void build_property_panel(c_property_rows& rows) override;
    int push_lua_data(lua_State* lua) const override;
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_world_transform, const c_component_render_options& options) override;

    float value = 0; // a dial's first input; 1 or 0 for the others
    float value2 = 0;
    c_float_text scale_min = 0, scale_max = 1;
    mm_string sound_type = "warning1";
    c_audio_logic_emitter sound;
    float preview_volume = 1, preview_pitch = 1; // of the sound that the vehicle editor plays

    c_vehicle_logic_slot_input_f32 value_inputs[2];

private:
    std::vector<required_link> list_required_links() const override;
    mm_string get_sound_file() const; // empty for an unknown sound type
};
