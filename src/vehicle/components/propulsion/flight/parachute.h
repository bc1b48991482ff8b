// A drag parachute. Once armed, it opens at speed, and it can only be used once.
#pragma once

#include "audio/audio_toggle_sound.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

class c_scene_vehicle_component_parachute final : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 35; }
    c_scene_vehicle_component_parachute* as_parachute() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void bind_sounds(c_sound_bank& sounds) override;
    void bind_sfx_definitions(uint32_t vehicle_id) override { sound.is_enabled = true; }
    void register_update_lists(c_component_update_lists& lists) override;
    void update(const c_component_tick& context) override;

    bool is_usable() const override { return true; }
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    std::vector<required_link> list_required_links() const override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_vehicle_logic_slot_input_bool input;
    float scale = 0.5f;

    bool is_used = false;
    bool is_open = false;
    float parachute_factor = 0;      // how far the canopy is open, 0 to 1
    uint32_t stall_tick_counter = 0; // consecutive slow ticks while open
    mm_vec3d trail_position;         // drifts with the wind, 10 m behind
    mm_vec3 resistance_dir;          // toward the trail position
    c_audio_toggle_sound sound;

private:
    void update_armed(const c_component_tick& context, const mm_vec3d& position);
};
