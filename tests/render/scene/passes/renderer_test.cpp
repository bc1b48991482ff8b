#include "render/scene/renderer.h"

#include <algorithm>
#include <numbers>
#include <set>

#include "characters/anim_mesh_data.h"
#include "environment/particles/particle_draw_data.h"
#include "environment/sky/scene_sky.h"
#include "platform/application_data.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_texture.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/passes/view_cameras.h"
#include "support/off_screen.h"

namespace
{

struct renderer_parts
{
    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    mm_resource_manager resources;
    c_renderer renderer;
};

mm_mat4 place(const mm_vec3& position, const mm_vec3& scale = {1, 1, 1})
{
    mm_mat4 transform;
    mat4_set_scale(transform, scale.x, scale.y, scale.z);
    mat4_get_translation(transform) = position;
    return transform;
}

// A renderer with a 640 x 360 view, a box from -1 to 1, the light volumes' meshes and a daylight sky.
struct drawn_frame : renderer_parts
{
    static constexpr c_persistent_data_graphics::data plain = {.shadow_resolution = e_graphics_quality::medium,
                                                               .ssao_quality = e_graphics_quality::disabled,
                                                               .antialiasing_mode = e_antialiasing_mode::none};

    explicit drawn_frame(const c_persistent_data_graphics::data& graphics = plain)
    {
        application_data.settings.input_flags = input_flag_vehicle_foam;
        renderer.initialise(platform, application_data, resources, graphics);
        box = make_mesh<mm_vf_pos_clr_normal>(6,
                                              [](int face, mm_vec2 corner)
                                              {
                                                  mm_vec3 normal, position;
                                                  const uint32_t axis = static_cast<uint32_t>(face / 2);
                                                  position[axis] = normal[axis] = face & 1 ? 1.0f : -1.0f;
                                                  position[(axis + 1) % 3] = corner.x * -normal[axis];
                                                  position[(axis + 2) % 3] = corner.y;
                                                  return mm_vf_pos_clr_normal{position, {255, 125, 0, 255}, normal};
                                              });
        meshes.sky_sphere = make_mesh<mm_vf_pos_clr_normal>(
            128,
            [](int quad, mm_vec2 corner)
            {
                constexpr float step = std::numbers::pi_v<float> / 8;
                const float around = (static_cast<float>(quad % 16) + corner.x / 2) * step,
                            up = (static_cast<float>(quad / 16) - 3.5f + corner.y / 2) * step;
                return mm_vf_pos_clr_normal{
                    {std::sin(around) * std::cos(up), std::sin(up), std::cos(around) * std::cos(up)}};
            });
        struct patch_vertex
        {
            mm_vec3 position;
            mm_vec2 uv;
            mm_vec3 normal;
        };
        sea = make_mesh<patch_vertex>(1,
                                      [](int, mm_vec2 corner) {
                                          return patch_vertex{{corner.x * 100, 0, corner.y * 100}, {}, {0, 1, 0}};
                                      });
        meshes.spot_cone = meshes.light_quad = meshes.foliage[0][0] = box;

        set.output = screen.target;
        set.flags = render_flag_world_view;
        set.sun_orientation = mat3_from_euler(0.9f, 0.9f, 0);
        set.sky_color_horizon = {0.35f, 0.45f, 0.55f};
        set.sky_color_zenith = {0.08f, 0.18f, 0.45f};
        set.light_color = set.glint_color = {1, 0.95f, 0.85f};
        set.glint_direction = -set.sun_orientation.columns[2];
        set.ambient_color_low = {12, 14, 16, 255};
        set.ambient_color_high = {6, 10, 20, 255};
        set.underwater_color = {0.005f, 0.03f, 0.05f};
        set.fog_density = 0;
    }

    template <class format, class function> c_geometry_handle make_mesh(uint32_t quad_count, function get_vertex)
    {
        constexpr mm_vec2 corners[] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
        mm_geometry_data<format> data(4 * quad_count, 6 * quad_count);
        for (uint32_t i = 0; i < 4 * quad_count; ++i)
            data.get_vertices()[i] = get_vertex(static_cast<int>(i / 4), corners[i % 4]);
        data.fill_quad_indices(quad_count);
        c_geometry_handle handle;
        deferred.create_geometry(handle);
        deferred.update_object_geometry(handle, data);
        return handle;
    }

    template <class record>
    record& add_box(mm_ring_queue<record>& list, const mm_vec3& center, const mm_vec3& half = {1, 1, 1})
    {
        record& added = list.emplace_back();
        added.geometry = box;
        added.transform = place(center, half);
        if constexpr (requires { added.previous_transform; })
            added.previous_transform = added.transform;
        if constexpr (requires { added.bounds; })
            added.bounds = {vec3d_init_from_vec3(center - half), vec3d_init_from_vec3(center + half)};
        return added;
    }

    void add_sea()
    {
        add_box(set.ocean_patches, {}).geometry = sea;
        set.ocean_patches.back().bounds = {{-100, -1, -100}, {100, 1, 100}};
    }

    void look(const mm_vec3d& position, double pitch)
    {
        mat4d_set_rotation_x(camera.transform, pitch);
        mat4d_get_translation(camera.transform) = position;
    }

    test_image capture()
    {
        deferred.flush(resources);
        resources.create_pending(platform.file_system);
        while (resources.process_pending(platform.file_system))
            continue;
        renderer.cull_draw_list_set(platform, set, camera);
        return screen.capture(
            [&] { renderer.render_frame(platform, set, meshes, renderer.main_targets, camera, camera, camera); });
    }

    off_screen screen = {platform, resources, 640, 360};
    c_resource_manager_deferred deferred;
    c_frame_meshes meshes;
    c_geometry_handle box, sea;
    c_draw_list_set set;
    mm_camera_perspective camera;
};

int get_difference(mm_color8 a, mm_color8 b)
{
    return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

} // namespace

TEST(renderer, initialises_without_a_context)
{
    for (const auto& [flags, bloom_count] : {std::pair{0u, 0u}, {0x60u, 5u}})
    {
        renderer_parts parts;
        parts.application_data.hardware.gpu = flags ? "Some VEGA 8" : "";
        parts.renderer.initialise(parts.platform, parts.application_data, parts.resources, {.flags = flags});
        EXPECT_EQ(parts.renderer.is_amd_gpu, flags != 0);
        EXPECT_EQ(parts.renderer.main_targets.bloom_levels.size(), bloom_count);
        EXPECT_TRUE(parts.renderer.secondary_targets.bloom_levels.empty());
        EXPECT_EQ(parts.renderer.secondary_targets.foam_depth_target != nullptr, flags != 0);
        EXPECT_EQ(parts.renderer.secondary_targets.light_volume_target->width, 288u);
        EXPECT_EQ(parts.resources.targets.size(), c_renderer::max_spot_lights + (flags ? 42u : 30u));
        parts.resources.targets.for_each(
            [](mm_resource& target)
            { EXPECT_EQ(static_cast<const mm_resource_target_base&>(target).gl_framebuffer, 0u); });
    }
}

TEST(renderer, culls_against_each_side_and_gathers_the_heat_box)
{
    mm_platform platform;
    c_draw_list_set set;
    set.render_offset = {-1000, 0, 0};
    mm_camera_perspective camera;
    mat4d_get_translation(camera.transform) = {1000, 0, 0};
    const std::pair<mm_vec3d, bool> cases[] = {{{0, 0, 10}, true},   {{6.5, 0, 10}, true},  {{8, 0, 10}, false},
                                               {{-8, 0, 10}, false}, {{0, 8, 10}, false},   {{0, -8, 10}, false},
                                               {{0, 0, -2}, false},  {{0, 0, 20200}, false}};
    for (const auto& [center, visible] : cases)
        set.opaque_items.emplace_back().bounds = {center - mm_vec3d{1, 1, 1}, center + mm_vec3d{1, 1, 1}};
    set.heat_sources.push_back({{-1, -2, -1}, true, 5});
    set.heat_sources.push_back({{0, 0, -50}, true, 5});
    c_renderer().cull_draw_list_set(platform, set, camera);
    for (uint32_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(set.opaque_items[i].visible, cases[i].second) << i;
    EXPECT_EQ(set.cull_visible, 3u);
    EXPECT_EQ(set.heat_box, (mm_aabb{{-1, -2, -1}, {-1, -2, -1}}));
}

// A vehicle with thousands of lights must not take the other players' computers seconds for each frame.
TEST(renderer, draws_only_the_nearest_of_many_lights)
{
    const mm_platform platform;
    c_draw_list_set set;
    set.render_offset = {-1000, 0, 0};
    mm_camera_perspective camera;
    mat4d_get_translation(camera.transform) = {1000, 0, 0};
    constexpr uint32_t count = 3000;
    for (uint32_t i = 0; i < count; ++i)
    {
        const float distance = 5.0f + static_cast<float>(i * 7 % count);
        set.omni_lights.push_back({.position = {0, 0, distance}, .radius = 10});
        c_draw_spot_light& spot = set.spot_lights.emplace_back();
        spot.position = {0, 0, distance};
        spot.bounds = {{-1, -1, distance - 1.0}, {1, 1, distance + 1.0}};
        spot.range = 10;
    }
    set.omni_lights.push_back({.position = {0, 0, 4000}, .radius = 4000}); // a lighthouse
    set.omni_lights.push_back({.position = {0, 0, -50}, .radius = 10});    // behind the camera

    c_renderer().cull_draw_list_set(platform, set, camera);
    std::set<uint32_t> shadow_maps;
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint32_t rank = i * 7 % count;
        EXPECT_EQ(set.omni_lights[i].visible, rank + 1 < c_renderer::max_omni_lights) << rank;
        EXPECT_EQ(set.spot_lights[i].visible, rank < c_renderer::max_spot_lights) << rank;
        if (set.spot_lights[i].visible)
            shadow_maps.insert(set.spot_lights[i].shadow_map);
    }
    EXPECT_TRUE(set.omni_lights[count].visible);
    EXPECT_FALSE(set.omni_lights[count + 1].visible);
    EXPECT_EQ(shadow_maps.size(), c_renderer::max_spot_lights);
    EXPECT_LT(*shadow_maps.rbegin(), c_renderer::max_spot_lights);
}

// In fog, 64 searchlights hid everything around in white.
TEST(renderer, many_lamps_together_light_the_air_like_three)
{
    const mm_platform platform;
    const auto measure = [&](int count, float interval, bool has_opposite_directions)
    {
        c_draw_list_set set;
        for (int i = 0; i < count; ++i)
        {
            const mm_vec3 position = {0, 0, 5 + interval * static_cast<float>(i)};
            set.omni_lights.push_back({.position = position, .color = {1, 1, 1}, .radius = 10});
            c_draw_spot_light& spot = set.spot_lights.emplace_back();
            spot.position = position;
            spot.bounds = {vec3d_init_from_vec3(position), vec3d_init_from_vec3(position)};
            spot.range = 10;
            spot.direction = {i % 2 && has_opposite_directions ? -1.0f : 1.0f, 0, 0};
            spot.color = {4, 4, 4};
        }
        c_renderer().cull_draw_list_set(platform, set, {});
        mm_vec2 sum; // of the point lights and the spot lights
        for (int i = 0; i < count; ++i)
            sum += {set.omni_lights[i].air_share, set.spot_lights[i].air_share};
        return sum;
    };
    EXPECT_EQ(measure(3, 0, false), (mm_vec2{3, 3}));
    const mm_vec2 heap = measure(30, 0, false), pair_of_heaps = measure(30, 0, true), row = measure(30, 5, false);
    EXPECT_NEAR(heap.x, 3, 0.01);
    EXPECT_NEAR(heap.y, 3, 0.01);
    EXPECT_NEAR(pair_of_heaps.y, 6, 0.01);
    EXPECT_EQ(row, (mm_vec2{30, 30}));
}

TEST(renderer_slow, box_covers_its_pixels_anywhere_in_the_world)
{
    drawn_frame frame;
    frame.renderer.debug_gbuffer_channel = 2;
    frame.set.interpolation = 0.5f;
    frame.add_box(frame.set.opaque_items, {2, 0, 10}).previous_transform = place({0, 0, 10});
    const test_image image = frame.capture();
    EXPECT_TRUE(image.matches(
        [](int32_t column, int32_t row)
        {
            const uint8_t value = column >= 320 && column <= 392 && row >= 143 && row <= 216 ? 255 : 0;
            return mm_color8{value, value, value, 255};
        }));
    frame.look({100000, 0, -200000}, 0);
    frame.set.render_offset = {-100000, 0, 200000};
    EXPECT_TRUE(frame.capture() == image);
}

TEST(renderer_slow, exclusion_volume_keeps_the_sea_out_of_a_hull)
{
    drawn_frame frame;
    c_draw_list_set& set = frame.set;
    frame.look({0, 5, 0}, std::numbers::pi / 2);
    frame.add_box(set.opaque_items, {0, -1.1f, 0}, {2.2f, 0.1f, 2.2f});
    for (const float side : {-2.1f, 2.1f})
    {
        frame.add_box(set.opaque_items, {side, 0, 0}, {0.1f, 1, 2.2f});
        frame.add_box(set.opaque_items, {0, 0, side}, {2.2f, 1, 0.1f});
    }
    const test_image dry = frame.capture();
    frame.add_sea();
    EXPECT_GT(get_difference(frame.capture().at(320, 180), dry.at(320, 180)), 5);

    frame.add_box(set.water_exclusion_volumes, {}, {2, 1, 2});
    const test_image afloat = frame.capture();
    // The rim is 165 pixels from the center, the sea level 132, a level of -0.5 m 120 and the floor 110.
    EXPECT_TRUE(afloat.matches(
        [&](int32_t column, int32_t row)
        { return (std::abs(column - 320) < 163 && std::abs(row - 180) < 163 ? dry : afloat).at(column, row); },
        1));
    EXPECT_GT(get_difference(afloat.at(20, 180), dry.at(20, 180)), 5);

    frame.add_box(set.water_volumes, {}, {2, 1, 2}).bounds.max.y = -0.5;
    const test_image flooded = frame.capture();
    EXPECT_GT(get_difference(flooded.at(320, 180), afloat.at(320, 180)), 2);
    EXPECT_TRUE(flooded.matches(
        [&](int32_t column, int32_t row)
        { return (std::abs(column - 320) < 122 && std::abs(row - 180) < 122 ? flooded : afloat).at(column, row); },
        1));

    // Over a dark floor, which hardly shows the water's tint, the surface does.
    set.opaque_items[0].color_1 = {10, 10, 10, 255};
    set.opaque_items[0].is_force_color = true;
    set.water_volumes[0].bounds.max.y = -1;
    const test_image dark = frame.capture();
    set.water_volumes[0].bounds.max.y = -0.8;
    EXPECT_GT(get_difference(frame.capture().at(320, 180), dark.at(320, 180)), 40);
}

TEST(renderer_slow, sea_reflects_a_wall_without_stray_pixels)
{
    c_persistent_data_graphics::data graphics = drawn_frame::plain;
    const auto draw = [&](uint32_t flags)
    {
        graphics.flags = flags;
        drawn_frame frame(graphics);
        frame.look({0, 3, 0}, 0.1);
        frame.add_sea();
        frame.add_box(frame.set.opaque_items, {0, 2, 20}, {4, 2, 0.5f});
        return frame.capture();
    };
    const test_image mirror = draw(graphics_flag_ocean_reflections), plain = draw(0);
    mirror.save("frame_ocean_reflection");
    const auto is_reflection = [&](int32_t column, int32_t row)
    { return get_difference(mirror.at(column, row), plain.at(column, row)) > 3; };
    int32_t reflected = 0, stray = 0;
    for (int32_t row = 1; row < 359; ++row)
        for (int32_t column = 1; column < 639; ++column)
        {
            const int32_t neighbors = is_reflection(column - 1, row) + is_reflection(column + 1, row) +
                                      is_reflection(column, row - 1) + is_reflection(column, row + 1);
            reflected += is_reflection(column, row);
            stray += is_reflection(column, row) ? neighbors <= 1 : neighbors >= 3;
        }
    EXPECT_GT(reflected, 3000);
    EXPECT_LT(stray, reflected / 200);
}

TEST(renderer_slow, stars_show_only_in_a_dark_sky)
{
    drawn_frame frame;
    const c_geometry_handle star = frame.make_mesh<c_scene_sky::star_vertex>(
        1,
        [](int, mm_vec2 corner) {
            return c_scene_sky::star_vertex{{corner.x, corner.y + 4, 20}, {0, 255, 0, 255}};
        });
    const auto get_change = [&]
    {
        frame.set.star_items.clear();
        const test_image empty = frame.capture();
        frame.set.add_stars(star, {}, 0.25f);
        const test_image starry = frame.capture();
        int change = 0;
        for (int32_t i = 0; i < starry.width * starry.height; ++i)
            change = std::max(change, get_difference(starry.pixels[i], empty.pixels[i]));
        return change;
    };
    EXPECT_EQ(get_change(), 0);
    frame.set.sky_color_horizon = frame.set.sky_color_zenith = {0.001f, 0.01f, 0.02f};
    EXPECT_GT(get_change(), 30);
}

TEST(renderer_slow, every_program_builds_and_every_pass_draws_without_errors)
{
    for (const e_antialiasing_mode mode : {e_antialiasing_mode::fxaa, e_antialiasing_mode::taa})
    {
        drawn_frame frame({.flags = mode == e_antialiasing_mode::taa ? 0x78u : 0u,
                           .shadow_resolution = e_graphics_quality::medium,
                           .antialiasing_mode = mode});
        c_draw_list_set& set = frame.set;
        frame.look({0, 6, -4}, 0.3);
        frame.add_sea();
        frame.add_box(set.opaque_items, {0, -1, 12}, {8, 1.5f, 5}).color_1 = {190, 180, 140, 255};
        frame.add_box(set.opaque_items, {-4, 2, 12}, {1, 1.5f, 1}).color_1 = {200, 50, 40, 255};
        frame.add_box(set.shadow_casters, {-4, 2, 12}, {1, 1.5f, 1});
        frame.add_box(set.opaque_items, {0, -1.5f, 5}, {3, 0.5f, 2});
        frame.add_box(set.glass_items, {0, 1.5f, 10}).color_1 = {0, 0, 0, 127};
        frame.add_box(set.dither_items, {6, 1.5f, 14}).dither_opacity = 0.5f;
        frame.add_box(set.clip_items, {2, 1.5f, 15}).clip_plane = {-1.5, {0, -1, 0}};
        frame.add_box(set.lava_items, {40, 0, 60});
        frame.add_box(set.additive_items, {-6, 1, 8}, {0.2f, 0.2f, 0.2f});
        frame.add_box(set.smoke_items, {10, 14, 60}, {6, 1, 3});
        frame.add_box(set.sky_items, {0, 6, -4});
        frame.add_box(set.fish_items, {-5, -0.5f, 5}, {0.2f, 0.2f, 0.5f});
        frame.add_box(set.fish_items_glow, {5, -0.5f, 5}, {0.2f, 0.2f, 0.5f});
        c_draw_foliage_batch& trees = frame.add_box(set.foliage_batches, {-12, 1, 22});
        mm_mat4 instances[] = {place({}), place({-4, 0, 0})};
        frame.deferred.create_instance_buffer(trees.instance_count = 2, trees.instance_buffer);
        frame.deferred.update_instance_buffer_subdata(trees.instance_buffer, {instances, uint32_t{sizeof(instances)}});
        set.omni_lights.push_back({.position = {4, 1.5f, 9},
                                   .previous_position = {4, 1.5f, 9},
                                   .color = {0, 3, 0},
                                   .radius = 3,
                                   .fog_density = 0.01f,
                                   .render_halo = true,
                                   .has_flare = true});
        set.tube_lights.push_back({{-7, 1, 14}, {-7, 1, 16}, place({-7, 1, 15}), true, 2, 2, {0, 0, 3}});
        set.spot_lights.push_back({.transform = place({0, 3, 12}),
                                   .previous_transform = place({0, 3, 12}),
                                   .bounds = {{-1, 2, 11}, {1, 4, 13}},
                                   .range = 5,
                                   .cone_angle = 1,
                                   .direction = {0, 0, 1},
                                   .has_volume = true});
        set.shockwaves.push_back({{14, 3, 25}, {14, 3, 25}, 3, 1});

        const test_image image = frame.capture();
        image.save(mode == e_antialiasing_mode::taa ? "frame_all_effects" : "frame_plain");
        for (const c_scene_material& material : frame.renderer.materials)
            EXPECT_NE(material.program->gl_program, 0u) << material.program->path.c_str();
        set.shadow_casters.clear();
        set.omni_lights.clear();
        if (mode == e_antialiasing_mode::fxaa)
        {
            const test_image unshadowed = frame.capture();
            int darker = 0, greener = 0;
            for (size_t i = 0; i < image.pixels.size(); ++i)
            {
                darker += image.pixels[i].r + 30 < unshadowed.pixels[i].r;
                greener += image.pixels[i].g > unshadowed.pixels[i].g + 10;
            }
            EXPECT_GT(darker, 100);
            EXPECT_GT(greener, 100);
        }

        frame.renderer.debug_stop_stage = 1;
        EXPECT_EQ(frame.capture().count({255, 255, 255, 255}), 640 * 360);
        EXPECT_EQ(frame.renderer.pass_timings.size(), 20u);
    }
}

TEST(renderer_slow, night_scene_shows_a_spot_light_its_shadow_and_particles)
{
    drawn_frame frame;
    c_draw_list_set& set = frame.set;
    set.sky_color_horizon = set.sky_color_zenith = set.light_color = {0.004f, 0.006f, 0.012f};
    set.ambient_color_low = set.ambient_color_high = {0, 0, 0, 255};
    set.fog_density = 0.003f;
    frame.look({0, 4, 0}, 0.3);
    frame.add_box(set.opaque_items, {0, -1, 12}, {12, 1, 8});
    const test_image dark = frame.capture();

    frame.meshes.spot_cone = frame.make_mesh<mm_vf_pos_clr_normal>(
        32,
        [](int quad, mm_vec2 corner)
        {
            const float angle = (static_cast<float>(quad % 16) + corner.x / 2) * std::numbers::pi_v<float> / 8;
            const bool is_base = quad >= 16;
            if ((corner.y > 0) == is_base)
                return mm_vf_pos_clr_normal{{0, 0, is_base ? 1.0f : 0.0f}};
            return mm_vf_pos_clr_normal{{-std::cos(angle), std::sin(angle), 1}};
        });
    c_draw_spot_light& spot = set.spot_lights.emplace_back();
    mat4_set_rotation_euler(spot.transform, std::numbers::pi_v<float> / 2, 0, 0);
    mat4_get_translation(spot.transform) = {0, 6, 12};
    spot.previous_transform = spot.transform;
    spot.cone_transform = place({}, {6.6f, 6.6f, 12});
    spot.bounds = {{-7, -6, 5}, {7, 6, 19}};
    spot.range = 12;
    spot.cone_angle = 0.5f;
    spot.direction = {0, -1, 0};
    spot.color = {3, 2.5f, 1.5f};
    spot.has_volume = true;
    frame.deferred.create_texture("graphics/effects/foam/foam_particle.txtr", spot.ies_texture,
                                  e_texture_filter::linear);
    const test_image lit = frame.capture();
    EXPECT_GT(lit.at(320, 173).r, dark.at(320, 173).r + 100);
    EXPECT_GT(lit.at(320, 290).r, dark.at(320, 290).r + 4); // The beam is faint in a light haze.
    EXPECT_EQ(lit.at(100, 173), dark.at(100, 173));

    frame.add_box(set.shadow_casters, {0, 2, 12}, {0.5f, 0.1f, 0.5f}).rain_only = true;
    EXPECT_LE(get_difference(frame.capture().at(320, 173), lit.at(320, 173)), 5);
    set.shadow_casters.back().rain_only = false;

    const auto get_uv = [](mm_vec2 corner) { return mm_vec2{corner.x / 2 + 0.5f, corner.y / 2 + 0.5f}; };
    frame.add_box(set.fire_particles, {-5, 1, 12}).geometry = frame.make_mesh<c_particle_fire_vertex>(
        1,
        [&](int, mm_vec2 corner) {
            return c_particle_fire_vertex{{corner.x, corner.y, 0}, get_uv(corner), {1, 0.3f, 0.6f}};
        });
    c_draw_skinned_item& skinned = frame.add_box(set.skinned_items, {5, 1, 12});
    skinned.geometry = frame.make_mesh<mm_vf_skinned>(
        1,
        [&](int, mm_vec2 corner) {
            return mm_vf_skinned{{corner.x, corner.y, 0}, {0, 0, 255, 255}, {}, {0, 0, -1}, {1, 0}, {1, 0}};
        });
    skinned.bones = {place({}), place({0, 3, 0})};
    skinned.light_factor = 0;
    const test_image image = frame.capture();
    image.save("frame_night");
    EXPECT_LT(image.at(320, 173).r, lit.at(320, 173).r - 60);
    EXPECT_GT(image.at(187, 198).r, 200); // The flame.
    EXPECT_GT(image.at(463, 282).b, 200); // The quad that its bone has lifted.
}

TEST(renderer_slow, rain_splashes_are_not_enlarged_near_the_camera)
{
    drawn_frame frame;
    c_draw_list_set& set = frame.set;
    set.rain_orientation = {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}};
    set.sky_color_horizon = set.sky_color_zenith = {};
    frame.add_box(set.shadow_casters, {0, -1, 0}, {20, 1, 20}).rain_only = true;
    frame.look({0, 0.3, 0}, 0);
    const test_image dry = frame.capture();
    const auto count_pixels = [&](float distance)
    {
        const auto get_vertex = [&](int, mm_vec2 corner) {
            return c_weather_burst_vertex{{corner.x * 0.1f, corner.y * 0.1f, 0}, {0, 3, distance}};
        };
        set.rain_splashes.clear();
        frame.add_box(set.rain_splashes, {}).geometry = frame.make_mesh<c_weather_burst_vertex>(1, get_vertex);
        const test_image wet = frame.capture();
        int count = 0;
        for (uint32_t y = 0; y < 360; ++y)
            for (uint32_t x = 0; x < 640; ++x)
                count += get_difference(wet.at(x, y), dry.at(x, y)) > 20;
        return count;
    };
    const int far_count = count_pixels(8);
    EXPECT_GT(far_count, 20);
    EXPECT_NEAR(count_pixels(1), far_count, far_count / 2);
}
