// A monitor: shows a video input on the top of its voxels and reports up to two touches.
#pragma once

#include <optional>

#include "render/base/resources/owned_resource.h"
#include "vehicle/components/crew/crew_component.h"

class c_scene_vehicle_component_monitor final : public c_crew_component
{
public:
    bool has_error() const { return !error_text.empty(); }
    // Recreates the render targets for a value of the monitor quality setting.
    void set_quality(c_resource_manager_deferred& resources, uint32_t setting);

    uint32_t get_type() const override { return 43; }
    c_scene_vehicle_component_monitor* as_monitor() override { return this; }
    void register_slots() override { set_slots({&switch_input, &video_input, &touch_output}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void create_resources(c_resource_manager_deferred& resources) override { set_quality(resources, quality); }
    void release_resources(c_resource_manager_deferred& resources) override;
    void reset() override { end_use(); }
    void update(const c_component_tick& context) override;

    bool accepts_use_at(const mm_vec3& point) const override { return !has_error() && to_screen(point); }
    bool begin_use(const mm_vec3& point) const override { return accepts_use_at(point); }
    void use(bool press, const mm_vec3& point, bool release) override;
    void end_use() override { touches[0] = touches[1] = std::nullopt; }
    bool is_use_point(const mm_vec3& point) const override;

    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    mm_string error_text;
    std::optional<mm_vec2> touches[2]; // from (0, 0) at the top left to (1, 1)
    float brightness = 0;              // 0 while switched off or without power
    mm_vec2i video_size, overlay_size; // pixels of the two targets
    c_owned_resource<c_resource_object_target> video_target, overlay_target;

    c_vehicle_logic_slot_input_bool switch_input;
    c_vehicle_logic_slot_input_video video_input;
    c_vehicle_logic_slot_output_composite touch_output;
    c_vehicle_electric_slot electric;

private:
    std::vector<required_link> list_required_links() const override;
    mm_vec2i get_face_voxels() const;
    // The screen's center and extent in the component's frame.
    mm_vec3 get_screen_center() const;
    mm_vec2 get_screen_size() const;
    // Converts a point in the component's frame to screen coordinates. Empty if it isn't on the screen.
    std::optional<mm_vec2> to_screen(const mm_vec3& point) const;

    uint32_t quality = 0;
};
