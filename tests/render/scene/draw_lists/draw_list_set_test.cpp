#include "render/scene/draw_lists/character_part_rules.h"
#include "render/scene/draw_lists/world_build.h"

#include <gtest/gtest.h>

TEST(draw_list_set, render_offset_is_the_negated_nearest_kilometer)
{
    c_draw_list_set set;
    set.set_world_origin({499.9, -500, -1500.2});
    EXPECT_EQ(set.render_offset, (mm_vec3d{0, 1000, 2000}));
    set.set_world_origin({500, 1500, 100000});
    EXPECT_EQ(set.render_offset, (mm_vec3d{0, -1000, -100000}));
}

TEST(draw_list_set, records_are_shifted_before_they_lose_precision)
{
    c_draw_list_set set;
    set.set_world_origin({1e7, 1000, 0});
    const c_draw_placement at = {make_translation({1e7 + 0.25, 1005, 0}), make_translation({1e7, 1005, 0}),
                                 make_cube_around({1e7, 1005, 0}, 2)};
    set.add_water_volume({}, at, 3.5f);
    const c_draw_caster& volume = set.water_volumes[0];
    EXPECT_EQ(mat4_get_translation(volume.transform), (mm_vec3{0.25f, 5, 0}));
    EXPECT_EQ(mat4_get_translation(volume.previous_transform), (mm_vec3{0, 5, 0}));
    EXPECT_EQ(volume.bounds, (mm_aabb{{-2, 3, -2}, {2, -996.5, 2}}));

    set.add_clip_item({}, at, {}, {1004, {0, 1, 0}});
    EXPECT_EQ(set.clip_items[0].clip_plane.distance, 4);
    set.add_spot_light(at, {});
    EXPECT_EQ(set.spot_lights[0].position, (mm_vec3{0.25f, 5, 0}));
    set.add_foliage_batch(0, 7, /*still*/ true, {}, at);
    EXPECT_EQ(set.foliage_batches_still[0].level_of_detail, 2u);
}

TEST(draw_list_set, glass_is_sorted_nearest_first)
{
    c_draw_list_set set;
    for (const double x : {3, 1, 2})
        set.add_glass_item({}, {}, {make_translation({x, 0, 0})}, {});
    set.sort_by_distance();
    for (uint32_t i = 0; i < 3; ++i)
        EXPECT_EQ(set.glass_items[i].sort_key, static_cast<float>((i + 1) * (i + 1)));
}

TEST(draw_list_set, mesh_pieces_go_to_the_lists_of_their_materials)
{
    c_resource_mesh mesh;
    for (uint16_t tag = 0; tag < 4; ++tag)
        mesh.submeshes.push_back({.tag = tag});
    c_draw_list_set dark, faded;
    submit_mesh(dark, mesh, {}, {}, {}, {.opacity = 0});
    EXPECT_EQ(dark.opaque_items.size(), 1u);
    EXPECT_EQ(dark.glass_items[0].color_1, glass_color);
    EXPECT_TRUE(dark.additive_items.empty() && dark.lava_items.empty());
    ASSERT_EQ(dark.shadow_casters.size(), 3u);
    EXPECT_TRUE(!dark.shadow_casters[0].rain_only && dark.shadow_casters[1].rain_only &&
                dark.shadow_casters[2].rain_only);

    submit_mesh_dithered(faded, mesh, {}, {}, {}, {.opacity = 1}, 0.5f);
    EXPECT_EQ(faded.dither_items[0].dither_opacity, 0.5f);
    EXPECT_EQ(faded.additive_items.size(), 1u);
    EXPECT_TRUE(faded.opaque_items.empty() && faded.lava_items.empty());
    EXPECT_EQ(faded.shadow_casters.size(), 2u);
}

TEST(draw_list_set, only_flat_pieces_cover_what_is_close_below)
{
    c_resource_mesh mesh; // a runway and a hangar
    mesh.submeshes.push_back({.bounds = {{-140, 2.04, 60}, {140, 2.04, 80}}});
    mesh.submeshes.push_back({.bounds = {{-10, 2, -10}, {10, 8, 10}}});
    c_draw_list_set set;
    submit_mesh(set, mesh, {}, {}, {}, {});
    ASSERT_EQ(set.opaque_items.size(), 2u);
    EXPECT_TRUE(set.opaque_items[0].polygon_offset);
    EXPECT_FALSE(set.opaque_items[1].polygon_offset);
}

TEST(character_part_rules, hood_hides_hair_and_hats_but_not_the_helicopter_helmet)
{
    c_character_visual_data appearance;
    appearance.hat_mesh = {};
    const auto shows = [&](e_character_part part)
    { return std::ranges::count(get_drawn_character_parts(appearance), part) == 1; };
    appearance.clothing_mesh = {};
    EXPECT_TRUE(shows(e_character_part::hair) && shows(e_character_part::hat) && shows(e_character_part::body));
    appearance.clothing_mesh = static_cast<e_clothing_mesh>(5);
    EXPECT_FALSE(shows(e_character_part::hair) || shows(e_character_part::hat) || shows(e_character_part::beard));
    appearance.hat_mesh_override = static_cast<e_hat_mesh>(58);
    EXPECT_TRUE(shows(e_character_part::helicopter_helmet));
}
