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

TEST_F(hud_marker, label_is_readable_or_absent_and_stays_while_the_bow_rises)
{
    ui.load_atlas(platform.file_system, "graphics/ui/map/atlas_mapicons.xml");
    auto& marker = page->add_child(ui, std::make_unique<c_ui_element_hud_marker>(0, "a"));
    mm_camera_perspective camera;
    const auto get_opacity_after = [&](float pitch, float bearing, uint32_t frames)
    {
        mat4d_set_rotation_x(camera.transform, pitch);
        camera.update(platform.aspect_ratio);
        for (uint32_t i = 0; i < frames; ++i)
            marker.place(ui, {1000 * std::sin(bearing), 0, 1000 * std::cos(bearing)}, camera, 1.0f / 60);
        int32_t opacity = 0;
        for (const mm_ui_drawing& drawing : draw())
            opacity = drawing.text ? drawing.color.a : opacity;
        return opacity;
    };
    for (const float pitch : {-0.25f, -0.1f, 0.0f, 0.1f, 0.15f, 0.25f})
    {
        EXPECT_GT(get_opacity_after(pitch, 0, 120), 240) << pitch;
        uint32_t absent = 0;
        for (float bearing = 0; bearing < 0.5f; bearing += 0.01f)
        {
            const int32_t opacity = get_opacity_after(pitch, bearing, 120);
            absent += opacity == 0;
            EXPECT_TRUE(opacity == 0 || opacity > 200) << opacity << " at " << pitch << ", " << bearing;
        }
        EXPECT_GT(absent, 10u) << pitch;
    }
    EXPECT_EQ(get_opacity_after(1, 0, 120), 0) << "the horizon is out of sight";
    get_opacity_after(0, 0, 120);
    for (int i = 0; i < 60; ++i)
    {
        const int32_t opacity = get_opacity_after(0, 1, 1);
        EXPECT_TRUE(opacity == 0 || opacity > 100) << opacity << " while it fades";
    }
}
