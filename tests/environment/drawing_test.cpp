#include "environment/drawing/environment_resources.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/sky/scene_sky.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/file_system.h"
#include "foundation/io/texture_file.h"
#include "platform/role.h"
#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"
#include "render/base/off_screen_test.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_texture.h"
#include "support/near.h"
#include "vehicle/body/effects/vehicle_spray.h"

#include <gtest/gtest.h>

namespace
{

class environment_drawing : public testing::Test
{
protected:
    environment_drawing()
    {
        uint32_t random_state = 1;
        sky.initialise({}, {}, random_state);
        drawn.emplace(files, deferred, sky);
        deferred.flush(resources);
    }

    static uint32_t count(const mm_resource_list& list)
    {
        uint32_t found = 0;
        list.find([&](const mm_resource&) { return ++found, false; });
        return found;
    }
    template <class vertex_type> static uint32_t get_sent_vertices(const c_quad_buffer<vertex_type>& buffer)
    {
        return buffer.geometry.get().object->resource->vertices.pending_count;
    }

    mm_file_system files;
    mm_resource_manager resources;
    c_resource_manager_deferred deferred;
    c_scene_sky sky;
    std::optional<c_environment_resources> drawn;
    const c_particle_view view = {{1, 0, 0}, {0, 1, 0}};
};

} // namespace

TEST_F(environment_drawing, indices_stay_within_vertex_count)
{
    struct
    {
        const c_owned_geometry& geometry;
        uint32_t index_count, vertex_count;
    } const expected[] = {{drawn->stars, 60000, 40000},
                          {drawn->disc, 6, 4},
                          {drawn->water[0], 64 * 64 * 6, 65 * 65},
                          {drawn->water[5], 2 * 2 * 6, 3 * 3},
                          {drawn->weather_pools[0], 96000, 4000 * 6},
                          {drawn->weather_pools[1], 96000, 16000 * 4},
                          {drawn->weather_pools[2], 96000, 16000 * 4},
                          {drawn->bursts.geometry, 32538, 5423 * 4},
                          {drawn->particles.sprites.geometry, 4096 * 6, 4096 * 4}};
    for (const auto& e : expected)
    {
        const mm_resource_geometry::buffer& indices = e.geometry.get().object->resource->indices;
        ASSERT_EQ(indices.pending_count, e.index_count);
        ASSERT_EQ(indices.pending.size, e.index_count * 2);
        std::vector<uint16_t> sorted(e.index_count);
        std::memcpy(sorted.data(), indices.pending.data, indices.pending.size);
        std::sort(sorted.begin(), sorted.end());
        sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
        EXPECT_EQ(sorted.size(), e.vertex_count) << "each is used";
        EXPECT_EQ(sorted.back(), e.vertex_count - 1);
    }
}

TEST_F(environment_drawing, uploads_particles_and_releases_all_resources)
{
    c_particle_group_list groups;
    groups.create_particle_group({}, 3);
    groups.create_particle_group({}, 0)->emit_particle_burst(5, 0.5f, {});
    c_scene_weather stormy;
    stormy.spawn_tornado(0, 0, 0);
    stormy.tornadoes[0].debris.push_back({.size = 1, .initial_life = 2, .remaining_life = 1});
    c_scene_weather_particles rain;
    rain.burst_rate = 120;
    rain.update({1000, 0, 0});
    for (int frame = 0; frame < 2; ++frame)
    {
        drawn->send(groups, view, {});
        drawn->send(stormy, view);
        drawn->send(rain, view);
        deferred.flush(resources);
        ASSERT_EQ(drawn->groups.size(), 2u);
        EXPECT_EQ(get_sent_vertices(drawn->groups[0].splash_geometry), 60u * 4);
        EXPECT_EQ(get_sent_vertices(drawn->groups[1].droplet_geometry), 10u * 4);
        ASSERT_EQ(drawn->tornadoes.size(), 1u);
        EXPECT_EQ(get_sent_vertices(drawn->tornadoes[0]), 4u);
        EXPECT_EQ(get_sent_vertices(drawn->bursts), 2u * 16 * 4);
    }
    EXPECT_NEAR(drawn->bursts.vertices[0].origin.x, 1000, 37.5f);
    EXPECT_NEAR(drawn->bursts.vertices[0].position.x, 0, 0.1f);

    EXPECT_EQ(count(resources.textures), 11u);
    drawn.reset();
    deferred.flush(resources);
    EXPECT_EQ(count(resources.textures), 0u);
    EXPECT_EQ(count(resources.geometries), 0u);
}

TEST_F(environment_drawing, uploads_vehicle_spray)
{
    c_vehicle_spray calm, spray;
    spray.wake_patches.configure(10, 500);
    spray.wake_patches.patches[7] = {
        .age = 25, .lifetime = 50, .position = {10, 1, 0}, .angle = std::numbers::pi_v<float> / 2, .full_half_size = 8};
    spray.particles.particles = {{.life = 0}, {.position = {0, 5, 0}, .life = 20}};
    emit_droplet_box(spray.droplets, 2, {}, {}, {});
    const mm_shared_ptr<c_particle_water_trail> jet = spray.water_trails.add_trail(false);
    for (int i = 0; i < 3; ++i)
        jet->push({}, {}, false, {}, 1);
    const c_vehicle_spray* const bodies[] = {&calm, &spray};
    drawn->send(bodies, view, {}, 1, 7);
    deferred.flush(resources);

    const c_environment_resources::body_spray& sent = drawn->body_sprays[1];
    EXPECT_EQ(get_sent_vertices(sent.droplets), 10u * 4);
    EXPECT_EQ(get_sent_vertices(sent.water_trails), 4u * 4);
    ASSERT_EQ(get_sent_vertices(sent.particles), 4u);
    EXPECT_TRUE(near(vec3d_init_from_vec3(sent.particles.vertices[1].position), {0.8, 5, 0}, 1e-5));
    ASSERT_EQ(get_sent_vertices(sent.wake_patches), 4u);
    EXPECT_TRUE(near(vec3d_init_from_vec3(sent.wake_patches.vertices[0].position), {5, 1, 5}, 1e-4));
    EXPECT_FLOAT_EQ(sent.wake_patches.vertices[0].values[0], 0.55f);
}

TEST(environment_drawing_nowhere, allocates_nothing_on_dedicated_server)
{
    g_is_dedicated_server = true;
    c_scene_sky sky;
    c_scene_weather_particles rain;
    c_particle_ambient_field specks;
    uint32_t random_state = 1;
    sky.initialise({}, {}, random_state);
    rain.initialise(random_state);
    specks.initialise();
    rain.pools[0].active_count = 4000; // Set by the weather update in every role.
    rain.update({1e6, 0, 0});
    rain.wrap({1e6, 0, 0});
    specks.update();
    EXPECT_EQ(sky.stars.size() + rain.pools[0].particles.size() + specks.motes.size(), 0u);
    g_is_dedicated_server = false;
}

TEST_F(environment_drawing, shows_oil_one_sweep_behind)
{
    const auto get_pixel = [](const c_resource_object_texture& texture, uint32_t i, uint32_t j)
    { return texture.resource->pending_image->levels[0].data[j * 256 + i]; };
    c_scene_oil_spill spill;
    spill.create_textures(deferred);
    spill.add_oil(1000, -1, {});
    const auto run = [&](int steps)
    {
        for (int i = 0; i < steps; ++i)
            (void)spill.update();
        deferred.flush(resources);
    };
    run(1);
    EXPECT_EQ(get_pixel(*spill.get_handle_before().object, 128, 128), 255);
    EXPECT_EQ(get_pixel(*spill.get_handle_after().object, 128, 128), 255);
    EXPECT_EQ(get_pixel(*spill.get_handle_after().object, 129, 128), 0);
    run(1024);
    EXPECT_EQ(get_pixel(*spill.get_handle_before().object, 128, 128), 255);
    EXPECT_EQ(get_pixel(*spill.get_handle_after().object, 128, 128), 248); // 976.25
    EXPECT_EQ(get_pixel(*spill.get_handle_after().object, 129, 128), 5);   // 20.625
    run(1024);
    EXPECT_EQ(get_pixel(*spill.get_handle_before().object, 128, 128), 248);
    EXPECT_EQ(get_pixel(*spill.get_handle_after().object, 128, 128), 243);
}

class oil_drawing_slow : public off_screen_test
{
};

TEST_F(oil_drawing_slow, debug_view_shows_current_and_next_oil)
{
    mm_immediate_drawing drawing(resources);
    bind_target();
    // A pixel is 25 m. No edge lies where two pixels meet.
    mm_camera_orthographic camera;
    camera.set_bounds(-100, 100, -100, 100);
    mat4d_get_translation(camera.transform) = {2000 - 16.25, -16.25, -3200};
    camera.update();
    const auto draw = [&](const c_scene_oil_spill& oil)
    {
        glClearColor(0, 0, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        oil.draw_debug(camera, drawing);
        return read_picture();
    };

    c_scene_oil_spill oil;
    oil.add_oil(2500, -1, {2000, 0, -3000});
    EXPECT_EQ(draw(oil), "bbbbbbbb\n"
                         "bbwwwwwb\n"
                         "bbwwwwwb\n"
                         "bbwwwwwb\n"
                         "bbwwwwwb\n"
                         "bbwwwwwb\n"
                         "bbbbbbbb\n"
                         "bbbbbbbb\n");
    for (uint32_t i = 0; i < 1024; ++i)
        (void)oil.update();
    EXPECT_EQ(draw(oil)[3 * 9 + 3], '.');
}
