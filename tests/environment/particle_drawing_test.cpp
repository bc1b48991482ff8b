#include "environment/particles/particle_draw_data.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "environment/weather/weather_tornado.h"
#include "vehicle/body/effects/vehicle_spray.h"

#include <gtest/gtest.h>

namespace
{

class particle_drawing : public testing::Test
{
protected:
    mm_ring_queue<c_particle>& add_emitter(uint32_t definition_index)
    {
        return particles.create_emitter(definition_index)->particles;
    }
    void add_ribbon(std::initializer_list<double> points)
    {
        particles.definitions[4].is_strip = true;
        mm_ring_queue<c_particle>& ribbon = add_emitter(4);
        for (const double x : points)
            ribbon.push_back({.position = {x, 0, 0}, .size = 1});
    }
    void build() { build_draw_data(particles, view, out); }

    c_particle_manager particles;
    c_particle_draw_buffers out;
    const c_particle_view view = {{1, 0, 0}, {0, 1, 0}};
};

} // namespace

TEST_F(particle_drawing, shows_each_particle_as_a_quad)
{
    add_emitter(2).push_back({.position = {10, 0, 0},
                              .size = 4,
                              .life = 0.5f,
                              .random_a = 0.25f,
                              .color_start = {200, 0, 0, 255},
                              .color_end = {0, 0, 100, 255}});
    particles.definitions[3].is_dissolve = false;
    add_emitter(3).push_back({.size = 1});
    add_emitter(3).push_back({.life = 0});
    particles.definitions[0].is_fire = true;
    add_emitter(0).push_back({.size = 1});
    build();
    ASSERT_EQ(out.sprites.count(), 2u);
    EXPECT_EQ(out.fire.count(), 1u);
    const c_particle_sprite_vertex& first = out.sprites.vertices[0];
    EXPECT_EQ(first.color, (mm_color8{100, 0, 50, 255}));
    EXPECT_EQ(first.position, (mm_vec3{10, -1, 0})); // half of the size 2 that it has grown to
    EXPECT_EQ(first.values[0], 0.5f);
    EXPECT_EQ(first.values[1], 0.25f);
    EXPECT_EQ(out.sprites.vertices[4].values[0], -1);
    build();
    EXPECT_EQ(out.sprites.count(), 2u) << "each frame anew";
}

TEST_F(particle_drawing, flames_rise_from_what_burns_in_any_wind)
{
    constexpr mm_vec3 wind = {10 / 60.0f, 0, 0};
    constexpr uint32_t grown = 20; // ticks
    c_particle_effect_fire_object fire(particles.fire_effects);
    c_particle_effect_forest_fire_object tree(particles.forest_fire_effects);
    for (uint32_t tick = 0; tick < grown; ++tick)
    {
        if (tick == 0)
        {
            fire.emit(mm_vec3d(), mm_vec3(), 1.0f, 0.0f, true, 1.0f);
            tree.emit(mm_vec3d(), mm_vec3(), 3.0f, 1.0f);
        }
        particles.update(wind);
    }
    build();
    for (const auto* flames : {&out.fire, &out.forest_fire})
    {
        ASSERT_EQ(flames->count(), 1u);
        const mm_vec3 low = flames->vertices[0].position, high = flames->vertices[2].position;
        EXPECT_GT(vec3_length(high - low), 0.05f);
        EXPECT_LT(vec3_length((low + high) * 0.5f), 2);
    }
}

TEST_F(particle_drawing, joins_the_pieces_of_a_ribbon)
{
    add_ribbon({0, 1, 1.005, 2});
    build();
    EXPECT_EQ(out.sprites.count(), 3u * 4) << "two pieces and a joint, but nothing for 5 mm";
    particles.emitters[0]->particles[1].chain_end = true;
    build();
    EXPECT_EQ(out.sprites.count(), 2u * 4) << "two ribbons";
    for (const c_particle_sprite_vertex& vertex : out.sprites.vertices)
        EXPECT_LE(std::abs(vertex.position.y), 0.001f + 1);
}

TEST_F(particle_drawing, stops_at_buffer_capacity)
{
    for (uint32_t i = 0; i < 4094; ++i)
        add_emitter(2).push_back({.size = 1});
    add_ribbon({0, 1});
    for (uint32_t i = 0; i < 9; ++i)
        add_emitter(2).push_back({.size = 1});
    build();
    EXPECT_EQ(out.sprites.count(), 4096u);

    c_particle_water_trail_list water;
    const mm_shared_ptr<c_particle_water_trail> jet = water.add_trail(false);
    for (uint32_t i = 0; i < 400; ++i)
        jet->points.push_back({.position = {double(i), 0, 0}, .ticks_left = 150, .width = 1});
    c_quad_buffer<c_particle_sprite_vertex> sprites(1024);
    build_draw_data(water, view, {1, 2, 3, 200}, 1, sprites);
    EXPECT_EQ(sprites.count(), 1024u);
    EXPECT_EQ(sprites.vertices[0].color, (mm_color8{1, 2, 3, 50})) << "it thins as it spreads";
    EXPECT_EQ(sprites.vertices[0].position, (mm_vec3{0, -6, 0}));
}

TEST_F(particle_drawing, prefers_the_nearest_fire_if_not_all_flames_fit)
{
    c_particle_effect_fire_object far_away(particles.fire_effects), near(particles.fire_effects);
    for (uint32_t i = 0; i < 4100; ++i)
        far_away.emit(mm_vec3d{500, 0, 0}, mm_vec3(), 1.0f, 0.0f, true, 1.0f);
    near.emit(mm_vec3d{2, 0, 0}, mm_vec3(), 1.0f, 0.0f, true, 1.0f);
    build();
    EXPECT_EQ(out.fire.count(), 4096u);
    EXPECT_LT(out.fire.vertices[0].position.x, 10);
}

TEST_F(particle_drawing, shows_effects_and_sparks_while_they_glow)
{
    c_particle_effect_fire_object fire(particles.fire_effects);
    fire.emit(mm_vec3d(), mm_vec3(), 1.0f, 0.1f, true, 1.0f);
    c_particle_effect_forest_fire_object forest(particles.forest_fire_effects);
    forest.emit(mm_vec3d(), mm_vec3(), 3.0f, 1.0f);
    c_particle_effect_flare_object flare(particles.flare_effects);
    for (int i = 0; i < 5; ++i)
        flare.emit(mm_vec3d(), mm_color8{255, 255, 255, 255}, true, 1.0f);
    const mm_shared_ptr<c_particle_spark_set> sparks = particles.add_spark_set();
    particles.add_spark(sparks, {}, {1, 0, 0}, 1, 2, 0.5f);
    build();
    EXPECT_EQ(out.fire.count(), 1u);
    EXPECT_EQ(out.forest_fire.count(), 1u);
    EXPECT_EQ(out.flare.count(), 1u);
    ASSERT_EQ(out.sparks.count(), 4u);
    EXPECT_EQ(out.sparks.vertices[2].color, (mm_color8{127, 96, 16, 255}));
    EXPECT_EQ(out.sparks.vertices[2].position.x, 2);

    fire.get_effect()->intensity = 0;
    build();
    EXPECT_EQ(out.fire.count(), 0u);
}

TEST_F(particle_drawing, keeps_motes_around_the_camera)
{
    c_particle_ambient_field field;
    field.initialise();
    c_quad_buffer<mm_vec3> points(512);
    for (const mm_vec3d& camera : {mm_vec3d{0, 0, 0}, {1001.3, -7, 2.6}, {-2.2, -7, 114000.3}})
    {
        build_draw_data(field, camera, view, points);
        ASSERT_EQ(points.count(), 512u);
        for (const mm_vec3& corner : points.vertices)
            for (uint32_t axis = 0; axis < 3; ++axis)
                ASSERT_NEAR(corner[axis], 0, 2.51);
        for (size_t i = 0; i < points.vertices.size(); i += 4)
            ASSERT_NEAR(vec3_length(points.vertices[i + 2] - points.vertices[i]), 0.01, 1e-5);
    }
}

TEST_F(particle_drawing, debris_grows_with_age)
{
    c_weather_tornado tornado;
    tornado.debris.push_back({.size = 10, .initial_life = 200, .remaining_life = 200});
    tornado.debris.push_back({.size = 10, .initial_life = 200, .remaining_life = 100});
    c_quad_buffer<c_particle_sprite_vertex> sprites(1024);
    render_debris(tornado, view, sprites);
    ASSERT_EQ(sprites.count(), 2u);
    EXPECT_EQ(sprites.vertices[1].position, (mm_vec3{5, 0, 0}));
    EXPECT_EQ(sprites.vertices[5].position, (mm_vec3{7.5f, 0, 0}));
    EXPECT_EQ(sprites.vertices[5].values[0], 0.25f);
}

// The shaders place the outline around (0.5, 0.5) and read the life first.
TEST_F(particle_drawing, water_and_debris_have_the_layout_of_other_sprites)
{
    c_particle_group group;
    group.splash.push_back({.ticks_left = 20});
    c_particle_water_trail_list water;
    const mm_shared_ptr<c_particle_water_trail> jet = water.add_trail(false);
    for (uint32_t i = 0; i < 2; ++i)
        jet->points.push_back({.ticks_left = 150, .width = 1});
    c_spray_particle_system spray;
    spray.particles.push_back({.life = 20});
    c_weather_tornado tornado;
    tornado.debris.push_back({.size = 10, .initial_life = 200, .remaining_life = 200});

    c_quad_buffer<c_particle_sprite_vertex> splashes(8), trails(8), billboards(8), debris(8);
    c_quad_buffer<mm_vec3> droplets(8);
    build_draw_data(group, view, {}, splashes, droplets);
    build_draw_data(water, view, {}, 1, trails);
    build_billboards(spray, view, {}, 8, billboards);
    render_debris(tornado, view, debris);
    const std::pair<const char*, const c_quad_buffer<c_particle_sprite_vertex>*> producers[] = {
        {"splash", &splashes}, {"trail", &trails}, {"spray", &billboards}, {"debris", &debris}};
    const float lives[] = {0.5f, 0.25f, 0.5f, 0.5f};
    for (size_t i = 0; i < std::size(producers); ++i)
    {
        SCOPED_TRACE(producers[i].first);
        const std::vector<c_particle_sprite_vertex>& vertices = producers[i].second->vertices;
        ASSERT_GE(vertices.size(), 4u);
        EXPECT_EQ(vertices[0].uv, (mm_vec2{0, 0}));
        EXPECT_EQ(vertices[2].uv, (mm_vec2{1, 1}));
        EXPECT_EQ(vertices[0].values[0], lives[i]);
    }
}
