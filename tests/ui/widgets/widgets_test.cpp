#include "ui/widgets/display/ui_element_text.h"

#include "platform/platform.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui_draw_context.h"

struct widget_tree
{
    widget_tree()
    {
        auto font = std::make_shared<mm_bitmap_font>();
        font->line_height = 8;
        font->glyphs.push_back({.code = 'a', .width = 8, .height = 8, .x_advance = 8});
        ui.primary_font = font;
    }

    mm_platform platform;
    mm_resource_manager resources;
    mm_ui_draw_context ui = {platform, resources};
};

struct listening_widget final : c_ui_element_composite_ext
{
    using c_ui_element_composite_ext::c_ui_element_composite_ext;
    void on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, c_ui_element_composite_ext& hovered,
                        uint32_t flag) override
    {
        reported_child = &child;
        reported_hovered = &hovered;
    }
    void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount) override
    {
        dragged += amount;
    }
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override { return key == 7; }

    c_ui_element_composite_ext* reported_child = nullptr;
    c_ui_element_composite_ext* reported_hovered = nullptr;
    int32_t dragged = 0;
};

template <class between> static void expect_notifications_through(bool is_from_inner)
{
    widget_tree tree;
    listening_widget list({}, {1, 1}, e_ui_anchor::centre);
    auto& middle = list.add_child(tree.ui, std::make_unique<between>(mm_vec2(), mm_vec2(), e_ui_anchor::centre));
    auto& button = middle.add_child(
        tree.ui, std::make_unique<c_ui_element_composite_ext>(mm_vec2(), mm_vec2(), e_ui_anchor::centre));
    button.on_hover_begin(tree.ui);
    EXPECT_EQ(list.reported_child, is_from_inner ? &button : &middle);
    EXPECT_EQ(list.reported_hovered, &button);
    button.on_pointer_move(tree.ui, {}, {}, 0);
    button.on_pointer_move(tree.ui, {}, {}, -2);
    EXPECT_EQ(list.dragged, -2);
    EXPECT_TRUE(button.handle_key(tree.ui, 7, 1));
    EXPECT_FALSE(button.handle_key(tree.ui, 8, 1));
}

TEST(widgets, notify_their_listener_through_panels_and_groups)
{
    expect_notifications_through<c_ui_element_composite_ext>(false);
    expect_notifications_through<c_ui_element_group>(true);
}

TEST(widgets, texts_take_the_height_of_their_lines)
{
    widget_tree tree;
    mm_ui_element_composite root({}, {4, 4}, e_ui_anchor::centre);
    const c_ui_text_look look = {.scale = 0.125f, .fits_height = true};
    auto& text = root.add_child(
        tree.ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{2, 1}, e_ui_anchor::top_left, "a\na\na", look));
    EXPECT_EQ(text.size, mm_vec2(2, 3));
    text.text = "a";
    text.update_layout(tree.ui);
    EXPECT_EQ(text.size, mm_vec2(2, 1));

    text.set_visible(tree.ui, 0);
    root.render(tree.ui, {-2, -2});
    ASSERT_EQ(tree.ui.drawings.size(), 1u); // Still drawn, but transparent.
    EXPECT_EQ(tree.ui.drawings[0].position, mm_vec2(-2, 1));
    EXPECT_EQ(tree.ui.drawings[0].color.a, 0);

    text.look.scale *= 2;
    text.update_layout(tree.ui);
    EXPECT_EQ(text.size, mm_vec2(2, 2));
    root.release(tree.ui);
}

TEST(widgets, texts_hide_only_style_tags)
{
    widget_tree tree;
    const auto font = std::make_shared<mm_bitmap_font>();
    for (const char character : std::string_view("3<>a"))
        font->glyphs.push_back({.code = static_cast<uint32_t>(character), .width = 1, .height = 1, .x_advance = 1});
    tree.ui.primary_font = font;
    const std::pair<const char*, float> cases[] = {{"a<3a", 4},     {"a<", 2},     {"a<<a", 3},
                                                   {"a<<3>", 4},    {"<3>a", 1},   {"a<3<3>a", 4},
                                                   {"<a>a</a>", 7}, {"<<<3>a", 2}, {"a<a\na", 3}};
    for (const auto& [shown, width] : cases)
    {
        c_ui_element_text text({}, {100, 1}, e_ui_anchor::top_left, shown, {});
        text.init(tree.ui);
        EXPECT_EQ(text.get_text_width(), width) << shown;
        text.release(tree.ui);
    }
}
