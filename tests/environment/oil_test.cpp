#include "environment/oil/scene_oil_spill.h"
#include "foundation/io/archive.h"

#include <gtest/gtest.h>

#include <limits>
#include <thread>

namespace
{

struct notice
{
    int32_t x, z;
    float delta, amount;
};

void expect_notices(const mm_ring_queue<c_scene_oil_spill_change>& got, std::initializer_list<notice> expected)
{
    ASSERT_EQ(got.size(), expected.size());
    uint32_t i = 0;
    for (const notice& n : expected)
    {
        EXPECT_EQ(got[i].x, n.x);
        EXPECT_EQ(got[i].z, n.z);
        EXPECT_NEAR(got[i].delta, n.delta, 1e-3f);
        EXPECT_NEAR(got[i].amount, n.amount, 1e-3f);
        ++i;
    }
}

void run(c_scene_oil_spill& spill, uint32_t steps)
{
    for (uint32_t i = 0; i < steps; ++i)
        (void)spill.update();
}

// Round-trips the grid through its save formats.
void save_and_load(c_scene_oil_spill& from, c_scene_oil_spill& to)
{
    mm_archive writer(e_archive_format::xml, true), reader(e_archive_format::xml, false);
    ASSERT_TRUE(writer.begin_object("oil_spill"));
    from.serialize_settings(writer);
    writer.end_object();
    mm_string text;
    writer.get_output_text(text, false);
    ASSERT_TRUE(reader.load_text(text));
    ASSERT_TRUE(reader.begin_object("oil_spill"));
    to.serialize_settings(reader);

    mm_buffer bytes;
    bytes.resize(2 * 256 * 256 * 4);
    mm_byte_stream out(bytes, true);
    from.serialize_data(out);
    mm_byte_stream in(bytes, false);
    to.serialize_data(in);
    EXPECT_EQ(in.bytes_left, 0u);
}

} // namespace

TEST(oil, spreads_drifts_and_reports_changes)
{
    for (const bool with_save : {false, true})
    {
        c_scene_oil_spill spill, loaded;
        spill.add_oil(1000, 7, {0, 0, 0});
        EXPECT_EQ(spill.get_oil_amount({0, 0, 0}), 1000);
        const mm_ring_queue<c_scene_oil_spill_change> added = spill.update();
        expect_notices(added, {{0, 0, 1000, 1000}});
        EXPECT_EQ(added[0].source, 7);
        run(spill, 300);
        if (with_save)
            save_and_load(spill, loaded);
        c_scene_oil_spill& going_on = with_save ? loaded : spill;
        run(going_on, 227);
        expect_notices(
            going_on.update(),
            {{0, 0, -23.75f, 976.25f}, {1, 0, 20.625f, 20.625f}, {0, 1, 0.625f, 0.625f}, {1, 1, 0.3125f, 0.3125f}});
        run(going_on, 1024);
        EXPECT_NEAR(going_on.get_oil_amount({0, 0, 0}), 976.25f * 0.97625f + 20.625f * 2 + 0.625f * 2 + 0.3125f * 2, 2);
    }
}

TEST(oil, maps_any_position_to_a_cell)
{
    struct
    {
        double x, z;
        int32_t cell_x, cell_z;
    } const cases[] = {{0, 0, 0, 0},
                       {-128000, 5000, -128, 5},
                       {128000, 0, -128, 0}, // the grid repeats
                       {-129000, -1000, 127, -1},
                       {256e9, -256e12, 0, 0}};
    for (const auto& c : cases)
    {
        c_scene_oil_spill spill;
        spill.add_oil(100, -1, {c.x, 0, c.z});
        EXPECT_EQ(spill.get_oil_amount({c.x, 0, c.z}), 100);
        expect_notices(spill.update(), {{c.cell_x, c.cell_z, 100, 100}});
    }
}

TEST(oil, is_split_between_cells_and_never_negative)
{
    c_scene_oil_spill spill;
    const mm_vec3d place = {250, 0, -500}; // between columns 0 and 1, rows -1 and 0
    run(spill, 520);                       // the rows lie on both sides of the sweep
    spill.add_oil(100, -1, place);
    EXPECT_FLOAT_EQ(spill.get_oil_amount(place), 100);
    expect_notices(spill.update(),
                   {{0, -1, 37.5f, 37.5f}, {1, -1, 12.5f, 12.5f}, {0, 0, 37.5f, 37.5f}, {1, 0, 12.5f, 12.5f}});
    EXPECT_FLOAT_EQ(spill.add_oil(-1000, -1, place), -100) << "no more than there is";
    EXPECT_EQ(spill.get_oil_amount(place), 0);
    spill.set_oil(place, 10);
    spill.set_oil(place, 20);
    EXPECT_FLOAT_EQ(spill.get_oil_amount(place), 20);
}

TEST(oil, survives_invalid_numbers)
{
    const double nan = std::numeric_limits<double>::quiet_NaN(), inf = std::numeric_limits<double>::infinity();
    c_scene_oil_spill spill;
    for (const mm_vec3d& place : {mm_vec3d{nan, 0, 0}, {0, 0, inf}, {0, nan, 0}, {0, 10001, 0}})
    {
        spill.add_oil(100, -1, place);
        spill.set_oil(place, 100);
        EXPECT_EQ(spill.get_oil_amount(place), 0);
    }
    spill.add_oil(static_cast<float>(nan), -1, {0, 0, 0});
    spill.add_oil(static_cast<float>(inf), -1, {0, 0, 0});
    EXPECT_EQ(spill.get_oil_amount({0, 0, 0}), 0);
    for (int i = 0; i < 3; ++i)
        spill.add_oil(3e38f, -1, {0, 0, 0});
    run(spill, 3000);
    EXPECT_TRUE(std::isfinite(spill.get_oil_amount({0, 0, 0})));

    // Invalid buffer or texture indices are reset.
    for (const char* text : {R"(<a oil_data_src="5"/>)", R"(<a oil_data_dst="0"/>)", R"(<a oil_texture_upl="1"/>)",
                             R"(<a oil_texture_src="-1" oil_texture_dst="2" oil_texture_upl="2"/>)",
                             R"(<a oil_chunk_index="4000000000"/>)"})
    {
        mm_archive reader(e_archive_format::xml, false);
        ASSERT_TRUE(reader.load_text(text));
        ASSERT_TRUE(reader.begin_object("a"));
        c_scene_oil_spill damaged;
        damaged.serialize_settings(reader);
        run(damaged, 1030);
        damaged.add_oil(5, -1, {0, 0, 0});
        EXPECT_EQ(damaged.get_oil_amount({0, 0, 0}), 5) << text;
    }
}

TEST(oil_thread, supports_concurrent_changes)
{
    c_scene_oil_spill spill;
    std::vector<std::thread> vehicles;
    for (int32_t id = 0; id < 4; ++id)
        vehicles.emplace_back(
            [&, id]
            {
                for (int i = 0; i < 500; ++i)
                    spill.add_oil(1, id, {0, 0, 0});
            });
    float told = 0;
    const auto listen = [&]
    {
        for (const c_scene_oil_spill_change& change : spill.update())
            told += change.source >= 0 ? change.delta : 0;
    };
    for (int i = 0; i < 500; ++i)
        listen();
    for (std::thread& vehicle : vehicles)
        vehicle.join();
    listen();
    EXPECT_EQ(told, 2000);
}
