// A paintable block whose +y face is a canvas of 9 x 9 pixels.
#pragma once

#include <array>

#include "vehicle/components/machinery/machinery_component.h"

class c_scene_vehicle_component_sign final : public c_machinery_component
{
public:
    static constexpr uint32_t side = 9;
    static constexpr uint32_t flag_no_additive_paint = 0x400000;
    // Pixel (u, v) is at u + 9 v, with u along the local x axis and v along the local z axis.
    using pixel_grid = std::array<mm_color8, side * side>;

    c_scene_vehicle_component_sign();
    uint32_t get_type() const override { return 28; }
    c_scene_vehicle_component_sign* as_sign() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override {}
    const mm_color8* get_sign_pixels() const override { return pixel_colors.data(); }
    bool has_dynamic_render() const override { return can_paint_additive(); }
    bool is_deferred_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    bool can_paint_additive() const;

    pixel_grid pixel_colors;
    pixel_grid pixel_colors_additive; // glows; all zero where nothing is painted
};
