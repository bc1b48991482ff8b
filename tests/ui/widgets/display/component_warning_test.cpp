#include "ui/widgets/display/ui_component_warning.h"

#include "render/base/camera.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_text.h"
#include "ui/widgets/widgets_on_screen.h"
#include "vehicle/framework/component_base.h"

namespace
{

struct unplugged_component final : c_scene_vehicle_component_base
{
    uint32_t get_type() const override { return 9; }
    bool has_missing_input() const override { return !complaint.empty(); }
    void update_error_tooltip(mm_string& text) const override { text += complaint; }

    mm_string complaint = "Missing Input";
};

struct component_warning : widgets_on_screen
{
    component_warning()
    {
        camera.field_of_view = 2 * std::atan(0.5f); // at 4 m the screen is 4 m high
        camera.update(platform.aspect_ratio);
    }

    // Runs 20 frames as an editor would.
    void look()
    {
        for (int frame = 0; frame < 20; ++frame)
        {
            warning.update_warning_icon(ui, root, component, position, camera, is_hovered, show, e_ui_side::below,
                                        kept_free);
            warning.update_error_tooltip(ui, component);
            wait(1);
        }
    }
    mm_string get_message()
    {
        const auto texts = find_visible<c_ui_element_text>(root);
        return texts.empty() ? mm_string() : texts[0]->text;
    }

    unplugged_component component;
    mm_camera_perspective camera;
    c_ui_component_warning warning;
    mm_vec3d position = {3, -1, 4};
    std::vector<mm_vec2> kept_free;
    bool is_hovered = false;
    bool show = true;
};

} // namespace

TEST_F(component_warning, follows_its_component_at_any_aspect_ratio)
{
    for (const auto& [aspect, place] : {std::pair{2.0f, mm_vec2{1.5f, -0.5f}}, {0.5f, mm_vec2{3, -1}}})
    {
        camera.update(platform.aspect_ratio = aspect);
        look();
        ASSERT_EQ(find_visible<c_ui_element_icon>(root).size(), 1u);
        const mm_ui_drawing& disc = draw().at(0);
        EXPECT_TRUE(is_at(disc.position + disc.size * 0.5f, place));
    }
    warning.remove(ui);
    EXPECT_TRUE(draw().empty());
}

TEST_F(component_warning, covers_no_point_that_is_kept_free)
{
    position = {0, 0, 4};
    for (const mm_vec2& point : {mm_vec2{0, 0}, {0, 0.1f}, {0.08f, 0.02f}, {-0.1f, 0}})
    {
        kept_free.push_back(point);
        look();
        const mm_ui_drawing& disc = draw().at(0);
        const mm_vec2 center = disc.position + disc.size * 0.5f;
        EXPECT_LT(std::hypot(center.x, center.y), 0.25f);
        for (const mm_vec2& each : kept_free)
            EXPECT_GT(std::hypot(center.x - each.x, center.y - each.y), disc.size.x / 2 + 0.02f);
    }
}

TEST_F(component_warning, shows_error_text_on_hover)
{
    look();
    EXPECT_EQ(get_message(), "");
    is_hovered = true;
    look();
    EXPECT_EQ(get_message(), "Missing Input");
    component.complaint = "Electric not connected\nMissing Input";
    look();
    EXPECT_EQ(get_message(), component.complaint);
    is_hovered = false;
    look();
    EXPECT_EQ(get_message(), "");
}

TEST_F(component_warning, hides_when_disabled_or_behind_the_camera)
{
    const std::function<void()> reasons[] = {[&] { show = false; }, [&] { component.complaint = ""; },
                                             [&] { position.z = -4; }, [&] { position = {}; }};
    for (const auto& reason : reasons)
    {
        show = is_hovered = true;
        position = {0, 0, 4};
        component.complaint = "Missing Input";
        look();
        EXPECT_FALSE(draw().empty());
        reason();
        look();
        EXPECT_TRUE(draw().empty()) << &reason - reasons;
    }
}
