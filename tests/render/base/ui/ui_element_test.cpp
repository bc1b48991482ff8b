#include "render/base/ui/ui_element.h"

#include "platform/platform.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/text_geometry.h"
#include "render/base/ui/ui_draw_context.h"

struct interface_tree
{
    mm_platform platform;
    mm_resource_manager resources;
    mm_ui_draw_context ui = {platform, resources};
    mm_ui_element_composite root = {{}, {4, 2}, e_ui_anchor::centre};
};

struct solid_element final : mm_ui_element_composite
{
    using mm_ui_element_composite::mm_ui_element_composite;
    mm_ui_element* find_element_at(mm_vec2 point) override
    {
        return point.x >= 0 && point.y >= 0 && point.x < size.x && point.y < size.y ? this : nullptr;
    }
};

TEST(ui_element, is_placed_at_its_anchor)
{
    interface_tree tree;
    const struct
    {
        e_ui_anchor anchor;
        mm_vec2 position, expected;
    } cases[] = {{e_ui_anchor::top_left, {0, 0}, {0, 1}},          {e_ui_anchor::top_right, {-0.25f, 0}, {2.75f, 1}},
                 {e_ui_anchor::centre, {0, 0}, {1.5f, 0.5f}},      {e_ui_anchor::right, {0, 0.25f}, {3, 0.75f}},
                 {e_ui_anchor::bottom_left, {0.5f, 0}, {0.5f, 0}}, {e_ui_anchor::bottom, {0, 0}, {1.5f, 0}}};
    for (const auto& [anchor, position, expected] : cases)
    {
        auto& middle =
            tree.root.add_child(tree.ui, std::make_unique<mm_ui_element_composite>(position, mm_vec2{1, 1}, anchor));
        const auto& inner = middle.add_child(
            tree.ui, std::make_unique<mm_ui_element_composite>(mm_vec2{0.25f, 0}, mm_vec2{}, e_ui_anchor::bottom_left));
        EXPECT_EQ(middle.get_absolute_position(), expected);
        EXPECT_EQ(inner.get_absolute_position(), expected + mm_vec2(0.25f, 0));
    }
}

TEST(ui_element, gives_the_pointer_to_the_topmost_visible_child)
{
    interface_tree tree;
    const auto add = [&]
    {
        return &tree.root.add_child(
            tree.ui, std::make_unique<solid_element>(mm_vec2{1, 0}, mm_vec2{1, 1}, e_ui_anchor::bottom_left));
    };
    mm_ui_element *const a = add(), *const b = add(), *const c = add();
    EXPECT_EQ(tree.root.find_element_at({1.5f, 0.5f}), c);
    EXPECT_EQ(tree.root.find_element_at({0.5f, 0.5f}), nullptr);
    c->is_visible = false;
    EXPECT_EQ(tree.root.find_element_at({1.5f, 0.5f}), b);

    tree.ui.hover_element = tree.ui.focus_element = a;
    tree.ui.is_text_entry_active = true;
    tree.root.remove_child(tree.ui, *a);
    EXPECT_FALSE(tree.ui.is_text_entry_active);
    EXPECT_EQ(tree.ui.hover_element, nullptr);
    EXPECT_EQ(tree.ui.focus_element, nullptr);
    ASSERT_EQ(tree.root.get_children().size(), 2u);
    EXPECT_EQ(tree.root.get_children()[0].get(), c); // The topmost child moved into the gap.
}

TEST(text_geometry, places_characters_around_the_centre_of_the_box)
{
    mm_bitmap_font font;
    font.line_height = 8;
    for (const uint32_t code : {uint32_t(' '), uint32_t('a')})
        font.glyphs.push_back({.code = code, .width = 8, .height = 8, .x_advance = 8});
    mm_text_geometry text;
    text.font = &font;
    text.scale = 0.125f;
    text.box = {10, 6};
    // The bottom left corners of the first glyph of the first and the last line.
    const struct
    {
        e_ui_anchor alignment;
        mm_vec2 first, last;
    } cases[] = {{e_ui_anchor::top_left, {-5, 2}, {-5, 1}},
                 {e_ui_anchor::centre, {-1, 0}, {-0.5f, -1}},
                 {e_ui_anchor::bottom_right, {3, -2}, {4, -3}}};
    for (const auto& [alignment, first, last] : cases)
    {
        text.alignment = alignment;
        auto data = text.build_vertices("aa\na");
        ASSERT_EQ(data.vertex_count, 12u);
        ASSERT_EQ(data.index_count, 18u);
        EXPECT_EQ(data.get_vertices()[0].position, mm_vec3(first.x, first.y, 0));
        EXPECT_EQ(data.get_vertices()[8].position, mm_vec3(last.x, last.y, 0));
        EXPECT_EQ(data.get_indices()[17], 9);
    }
    EXPECT_EQ(text.total_height, 2);
    EXPECT_EQ(text.widest_line, 2);

    // The glyph count is limited by 16-bit indices.
    EXPECT_EQ(text.build_vertices(mm_string(std::string(20000, 'a'))).vertex_count, 65536u);

    mm_resource_manager resources;
    text.set_text(resources, "a");
    ASSERT_NE(text.geometry, nullptr);
    EXPECT_EQ(text.geometry->indices.pending_count, 6u);
    text.set_text(resources, "xyz");
    EXPECT_EQ(text.geometry, nullptr);
}
