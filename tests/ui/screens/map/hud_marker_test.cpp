#include "ui/screens/map/ui_element_hud_marker.h"

#include "ui/widgets/widgets_on_screen.h"

using hud_marker = widgets_on_screen;

TEST_F(hud_marker, label_fades_in_by_time_at_any_frame_rate)
{
    ui.load_atlas(platform.file_system, "graphics/ui/map/atlas_mapicons.xml");
    mm_camera_perspective camera;
    camera.update(platform.aspect_ratio);
    const auto get_opacity_after = [&](uint32_t frames, float seconds)
    {
        auto& marker =
            page->add_child(ui, std::make_unique<c_ui_element_hud_marker>(c_ui_element_hud_marker::waypoint_kind, "a"));
        for (uint32_t i = 0; i < frames; ++i)
            marker.place(ui, {0, 0, 100}, camera, seconds / static_cast<float>(frames));
        int32_t opacity = -1;
        for (const mm_ui_drawing& drawing : draw())
            opacity = drawing.text ? drawing.color.a : opacity;
        page->remove_child(ui, marker);
        return opacity;
    };
    for (const auto& [seconds, expected] : {std::pair{0.1f, 119}, {0.5f, 244}})
    {
        for (const uint32_t frames : {1, 3, 60})
            EXPECT_NEAR(get_opacity_after(frames, seconds), expected, 1) << frames << " frames in " << seconds << " s";
    }
}
