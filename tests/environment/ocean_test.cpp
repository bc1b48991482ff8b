#include "environment/ocean/ocean_surface_table.h"
#include "environment/ocean/ocean_waves.h"
#include "environment/ocean/scene_ocean.h"
#include "foundation/io/archive.h"
#include "foundation/math/geometry.h"
#include "foundation/math/values.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{

// An ocean started from a world seed.
struct ocean_world
{
    explicit ocean_world(uint32_t seed = 1, const uint8_t* map = nullptr) : random_state(seed)
    {
        ocean.start_session(random_state, map);
    }
    void run_to(uint32_t tick)
    {
        while (ocean.ocean_time < tick)
            ocean.update(ocean.ocean_time + 1);
    }
    float height(double x, double z) const { return ocean.get_surface_height({x, 0, z}); }
    // Of the water at the surface.
    mm_vec3 velocity(double x, double z) const
    {
        mm_vec3 result;
        ocean.get_surface_height_and_velocity({x, 100, z}, result);
        return result;
    }

    uint32_t random_state;
    c_scene_ocean ocean;
};

void expect_near(const mm_vec3& a, const mm_vec3& b, float tolerance)
{
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
}

} // namespace

TEST(ocean, is_deterministic_and_periodic)
{
    ocean_world world;
    EXPECT_EQ(world.random_state, 1842597425u); // The sky continues from this random state.
    const auto check = [&]
    {
        for (const double shift : {0.0, 208.0, -208.0 * 100})
        {
            EXPECT_NEAR(world.height(0, shift), -0.240f, 0.003f);
            EXPECT_NEAR(world.height(10 + shift, 20), 0.488f, 0.003f);
            EXPECT_NEAR(world.height(-50, 35 + shift), -0.268f, 0.003f);
            EXPECT_NEAR(world.height(100 + shift, -100 + shift), -0.129f, 0.003f);
            expect_near(world.velocity(10, 20 + shift), {-0.37f, -0.01f, 0.77f}, 0.01f);
        }
    };
    world.run_to(600);
    check();
    // The waves repeat after 12000 ticks; the readers see those of the tick before.
    const uint32_t thirty_days = 30u * 24 * 3600 * 60;
    world.ocean.update(thirty_days + 598);
    world.ocean.update(thirty_days + 599);
    world.ocean.update(thirty_days + 600);
    check();
}

TEST(ocean, continues_after_a_time_without_readers)
{
    ocean_world world, unused;
    world.run_to(400);
    for (uint32_t tick = 1; tick < 400; ++tick)
        unused.ocean.update(tick, /*is_in_use*/ false);
    unused.run_to(400);
    for (int i = 0; i < 300; ++i)
    {
        const double x = i * 3.1, z = i % 17 * 3.25;
        EXPECT_EQ(unused.height(x, z), world.height(x, z));
        EXPECT_EQ(unused.velocity(x, z), world.velocity(x, z));
    }
}

TEST(ocean, moves_no_faster_at_the_start_of_a_session_than_later)
{
    ocean_world world;
    for (uint32_t tick = 1; tick < 5; ++tick)
    {
        EXPECT_GT(std::abs(world.height(10, 20)), 0.01f);
        EXPECT_LT(vec3_length(world.velocity(10, 20)), 3.0f);
        world.run_to(tick);
    }
}

// The first surface has no predecessor to take velocities from.
TEST(ocean, first_waves_stand_still_whatever_the_memory_held)
{
    alignas(c_ocean_waves) static uint8_t memory[sizeof(c_ocean_waves)];
    std::fill(std::begin(memory), std::end(memory), uint8_t{0xFF}); // as floats, these bytes are NaN
    uint32_t random_state = 1;
    c_ocean_waves* const waves = new (memory) c_ocean_waves(random_state);
    waves->rebuild_spectrum(1, {10, 0});
    c_ocean_surface_table table;
    waves->update(1, 1, table);
    const c_ocean_surface_table::nodes& nodes = table.get_nodes();
    EXPECT_NE(nodes.surface[0].height, 0);
    EXPECT_TRUE(std::ranges::all_of(nodes.surface, [](const auto& point) { return point.velocity == mm_vec3(); }));
    std::destroy_at(waves);
}

TEST(ocean, is_level_without_a_session_and_survives_several)
{
    c_scene_ocean ocean;
    ocean.update(1);
    mm_vec3 velocity;
    EXPECT_EQ(ocean.get_surface_height_and_velocity({5, 0, 5}, velocity), 0);
    EXPECT_EQ(velocity, mm_vec3());
    for (int session = 0; session < 5; ++session)
    {
        uint32_t random_state = 1;
        ocean.start_session(random_state, nullptr);
        ocean.update(1);
        ocean.update(2);
        EXPECT_NEAR(ocean.get_surface_height({10, 0, 20}), ocean_world().height(10, 20), 0.02f);
    }
}

TEST(ocean, follows_the_wind_slowly_even_through_a_calm)
{
    ocean_world world;
    world.ocean.set_target_wind({0, -20}); // the opposite of the first
    double highest = 0;
    for (uint32_t tick = 1; tick <= 300; ++tick)
    {
        world.run_to(tick);
        for (int i = 0; i < 64; ++i)
        {
            ASSERT_TRUE(std::isfinite(world.height(i * 17, i * 29)));
            highest = std::max(highest, std::abs(double(world.height(i * 17, i * 29))));
        }
    }
    EXPECT_GT(highest, 3);
    EXPECT_LT(highest, 30);
}

TEST(ocean_slow, has_a_swell_for_every_wind)
{
    const auto get_swell = [](const mm_vec2& cloud_wind)
    {
        ocean_world at_rest;
        at_rest.ocean.follow_cloud_wind(cloud_wind);
        at_rest.run_to(400);
        double squares = 0;
        for (int i = 0; i < 4096; ++i)
            squares += std::pow(at_rest.height(i % 64 * 3.25, i / 64 * 3.25), 2);
        return std::sqrt(squares / 4096);
    };
    EXPECT_GT(get_swell({0, 0}), 0.05);
    EXPECT_LT(get_swell({0, 0}), 0.5);
    EXPECT_GT(get_swell({0.4f, 0}), 1);
    EXPECT_LT(get_swell({0.4f, 0}), 9);
}

TEST(ocean, is_bit_exact)
{
    const auto run = []
    {
        ocean_world world(77);
        std::vector<mm_vec3d> points;
        for (uint32_t tick = 1; tick <= 200; ++tick)
        {
            world.ocean.set_target_wind({tick * 0.1f, 20 - tick * 0.2f});
            world.run_to(tick);
            mm_vec3 velocity;
            const float height = world.ocean.get_surface_height_and_velocity({tick * 1.7, 0, tick * -3.1}, velocity);
            points.push_back({height, velocity.x, velocity.z});
        }
        return points;
    };
    EXPECT_EQ(run(), run());
}

TEST(ocean, is_quieter_between_islands)
{
    std::vector<uint8_t> map(256 * 256, 255);
    for (int row = 0; row < 256; ++row)
    {
        map[row * 256] = 0; // along the western edge
        for (int column = 100; column < 110; ++column)
            map[row * 256 + column] = 127;
    }
    ocean_world open_sea, world(1, map.data());
    const auto factor = [&](double x, double z) { return world.ocean.get_wave_factor({x, 0, z}); };
    // Whole periods of the waves away from each other.
    const double there = -208 * 115.0;
    EXPECT_FLOAT_EQ(factor(there, 0), 127 / 255.0f);
    EXPECT_NEAR(world.height(there + 10, 20), open_sea.height(10, 20) * 127 / 255, 1e-3f);
    mm_vec3 sheltered, open;
    world.ocean.get_surface_height_and_velocity({there + 10, 100, 20}, sheltered);
    open_sea.ocean.get_surface_height_and_velocity({10, 100, 20}, open);
    expect_near(sheltered, open * (127 / 255.0f), 1e-2f);
    EXPECT_EQ(factor(0, 0), 1);
    EXPECT_FLOAT_EQ(factor(-127000, 0), 0.5f); // halfway between two squares
    for (const double far : {-127500.0, -200000.0, -1e300})
        EXPECT_EQ(factor(far, far), 0);
    EXPECT_EQ(factor(1e300, std::nan("")), 1);

    // Deep water is still: half the speed 5 m below the surface.
    mm_vec3 top, deep;
    const float height = open_sea.ocean.get_surface_height_and_velocity({10, 100, 20}, top);
    open_sea.ocean.get_surface_height_and_velocity({10, height - 5, 20}, deep);
    expect_near(deep, top * 0.5f, 1e-4f);
}

TEST(ocean, is_read_by_many_threads_while_the_next_waves_are_made)
{
    ocean_world world;
    float first[20] = {};
    for (uint32_t tick = 1; tick <= 30; ++tick)
    {
        world.run_to(tick);
        // Read like the body tasks do: from the ocean's update until they are joined.
        std::vector<std::thread> readers;
        for (int reader = 0; reader < 20; ++reader)
        {
            readers.emplace_back(
                [&, reader]
                {
                    first[reader] = world.height(10, 20);
                    for (int i = 0; i < 300; ++i)
                        ASSERT_TRUE(std::isfinite(world.height(i * 1.7 + reader, i)));
                    ASSERT_EQ(world.height(10, 20), first[reader]);
                });
        }
        // Meanwhile the logic thread changes the ocean, as scripts and events do.
        world.ocean.start_tsunami(e_tsunami_type::tsunami, {0, 0, 0}, 0.01f * tick);
        world.ocean.choppiness = 0.5f + 0.01f * tick;
        world.ocean.target_amplitude = 0.00005f + 0.000001f * tick;
        for (std::thread& reader : readers)
            reader.join();
        for (const float height : first)
            EXPECT_EQ(height, first[0]);
    }
}

// ---- Tsunamis and whirlpools, on a level sea ----

TEST(tsunami, rises_runs_outwards_and_ends)
{
    c_scene_ocean ocean;
    uint32_t tick = 1000;
    const auto run = [&](uint32_t ticks)
    {
        for (; ticks > 0; --ticks)
            ocean.update(++tick);
    };
    run(1);
    EXPECT_FALSE(ocean.start_tsunami(e_tsunami_type::tsunami, {1e300, 0, 0}, 1));
    EXPECT_TRUE(ocean.start_tsunami(e_tsunami_type::tsunami, {1000, 0, 0}, 0.5f));
    EXPECT_FALSE(ocean.start_tsunami(e_tsunami_type::tsunami, {0, 0, 0}, 0.5f));
    EXPECT_TRUE(ocean.start_tsunami(e_tsunami_type::tsunami, {0, 0, 0}, 7)); // counts as 1
    run(600);
    const float magnitude = ocean.tsunami.magnitude;
    EXPECT_NEAR(magnitude, 1 / 3.0f, 0.001f);
    const auto height = [&](double x) { return ocean.get_surface_height({x, 0, 0}); };
    EXPECT_NEAR(height(200), 90 * magnitude, 0.01f); // the crest, after 10 s
    EXPECT_LT(height(150), height(200));
    EXPECT_EQ(height(505), 0);

    mm_vec3 velocity;
    ocean.get_surface_height_and_velocity({0, 100, 200}, velocity);
    expect_near(velocity, {0, 3, 24 * magnitude}, 0.1f); // the crest still rises by 3 m/s
    ocean.get_surface_height_and_velocity({0, -150, 200}, velocity);
    EXPECT_EQ(velocity, mm_vec3());

    run(1200);
    EXPECT_EQ(ocean.tsunami.magnitude, 1);
    run(18000);
    EXPECT_EQ(ocean.tsunami.magnitude, 1);
    run(1800 + 2);
    EXPECT_EQ(ocean.tsunami.magnitude, 0);
    EXPECT_TRUE(ocean.can_start_tsunami(0.1f));
}

TEST(tsunami, resumes_after_restart)
{
    c_scene_ocean before;
    before.update(50000);
    before.start_tsunami(e_tsunami_type::tsunami, {0, 0, 0}, 1);
    for (uint32_t tick = 50001; tick <= 50600; ++tick)
        before.update(tick);

    mm_archive writer(e_archive_format::xml, true), reader(e_archive_format::xml, false);
    ASSERT_TRUE(writer.begin_object("scene"));
    before.serialize_tsunami(writer);
    writer.end_object(false);
    mm_string text;
    writer.get_output_text(text, false);
    ASSERT_TRUE(reader.load_text(text));
    ASSERT_TRUE(reader.begin_object("scene"));
    c_scene_ocean after;
    after.serialize_tsunami(reader);
    after.update(1); // a new session counts from 0
    after.update(2);
    before.update(50601);
    EXPECT_NEAR(after.get_surface_height({200, 0, 0}), before.get_surface_height({200, 0, 0}), 0.1f);
    EXPECT_GT(after.get_surface_height({200, 0, 0}), 20);
}

TEST(tsunami, magnitude_from_corrupt_save_is_clamped)
{
    mm_archive reader(e_archive_format::xml, false);
    ASSERT_TRUE(reader.load_text(R"(<ocean tsunami_magnitude="1e30" tsunami_scale="-5" tsunami_state="9"/>)"));
    ASSERT_TRUE(reader.begin_object("ocean"));
    c_scene_ocean ocean;
    ocean.serialize_tsunami(reader);
    ocean.update(1);
    EXPECT_NEAR(ocean.get_surface_height({0, 0, 0}), 90, 0.1f);
    for (uint32_t tick = 2; tick < 1810; ++tick)
        ocean.update(tick);
    EXPECT_EQ(ocean.get_surface_height({0, 0, 0}), 0);
}

// Starts one in water 20 m deep, and advances to the tick.
static void start_whirlpool(c_scene_ocean& ocean, uint32_t last_tick)
{
    ocean.tsunami_sea_floor_height = -20;
    ocean.start_tsunami(e_tsunami_type::whirlpool, {0, 0, 0}, 1);
    for (uint32_t tick = 1; tick <= last_tick; ++tick)
        ocean.update(tick);
}

TEST(tsunami, as_a_whirlpool_is_a_funnel_that_drifts)
{
    c_scene_ocean ocean;
    start_whirlpool(ocean, 3000);
    EXPECT_NEAR(ocean.tsunami.magnitude, 0.18f, 1e-4f); // as much as the depth allows
    const mm_vec2 origin = ocean.tsunami.origin;
    EXPECT_GT(vec2_length_squared(origin), 100 * 100);
    const auto height = [&](double x) { return ocean.get_surface_height({origin.x + x, 0, origin.y}); };
    EXPECT_NEAR(height(0), -96.7f * 0.18f, 0.05f);
    EXPECT_LT(height(50), height(150));
    EXPECT_EQ(height(630), 0);
    mm_vec3 velocity;
    ocean.get_surface_height_and_velocity({origin.x + 100, 0, origin.y}, velocity);
    EXPECT_LT(velocity.x, 0); // inwards
    EXPECT_GT(velocity.z, 0); // and round

    EXPECT_TRUE(ocean.cancel_tsunami());
    EXPECT_FALSE(ocean.cancel_tsunami());
    for (uint32_t tick = 3001; tick <= 4000; ++tick)
        ocean.update(tick);
    EXPECT_EQ(height(0), 0);
}

TEST(tsunami, as_a_whirlpool_over_land_can_be_cancelled)
{
    c_scene_ocean ocean;
    start_whirlpool(ocean, 600);
    ocean.tsunami_sea_floor_height = 5;
    ocean.update(601);
    EXPECT_GT(ocean.tsunami.magnitude, 0.17f) << "the funnel fills at once";
    for (uint32_t tick = 602; tick <= 1000; ++tick)
        ocean.update(tick);
    EXPECT_EQ(ocean.tsunami.magnitude, 0);
    EXPECT_FALSE(ocean.can_start_tsunami(0.5f));
    EXPECT_TRUE(ocean.cancel_tsunami());
    ocean.update(1001);
    EXPECT_TRUE(ocean.can_start_tsunami(0.5f));
}

// So does what floats, however little it weighs.
TEST(tsunami, water_at_the_surface_stays_there)
{
    for (const e_tsunami_type type : {e_tsunami_type::tsunami, e_tsunami_type::whirlpool})
        for (const float magnitude : {0.1f, 0.5f, 1.0f})
            for (const double distance : {15, 100, 200})
            {
                SCOPED_TRACE(testing::Message() << "type " << static_cast<int>(type) << ", magnitude " << magnitude
                                                << ", from " << distance << " m");
                c_scene_ocean ocean;
                ocean.tsunami_sea_floor_height = -200;
                ocean.start_tsunami(type, {0, 0, 0}, magnitude);
                mm_vec3d drop = {distance, 0, 0};
                double farthest = 0, lowest = 0, highest = 0;
                for (uint32_t tick = 1; tick <= 100 * ticks_per_second; ++tick)
                {
                    if (tick == 60 * ticks_per_second)
                        ocean.cancel_tsunami();
                    ocean.update(tick);
                    mm_vec3 velocity;
                    const float surface = ocean.get_surface_height_and_velocity(drop, velocity);
                    farthest = std::max(farthest, std::abs(surface - drop.y));
                    lowest = std::min<double>(lowest, surface);
                    highest = std::max<double>(highest, surface);
                    drop += vec3d_init_from_vec3(velocity) / ticks_per_second;
                }
                EXPECT_LT(farthest, 1);
                EXPECT_GT(highest - lowest, 5 * magnitude) << "nothing happens there";
            }
}

TEST(tsunami, expands_render_bounds)
{
    c_scene_ocean ocean;
    const mm_aabb box = {{300, -1, 0}, {400, 1, 100}};
    EXPECT_EQ(ocean.expand_bounds_for_tsunami(box), box);
    ocean.tsunami.magnitude = 0.5f;
    EXPECT_EQ(ocean.expand_bounds_for_tsunami(box), (mm_aabb{{220, -1, -80}, {480, 51, 180}}));
    ocean.tsunami.type = e_tsunami_type::whirlpool;
    const mm_aabb wide = ocean.expand_bounds_for_tsunami(box);
    EXPECT_EQ(wide.min.y, -50);
    EXPECT_NEAR(wide.max.x, std::hypot(350, 50) + std::hypot(100, 100) + 113.144, 1e-9);
    const mm_aabb far = {{90000, -1, 0}, {90100, 1, 100}};
    EXPECT_EQ(ocean.expand_bounds_for_tsunami(far), far);
}
