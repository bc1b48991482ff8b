#include "vehicle/body/effects/vehicle_body_fire.h"

#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "physics/physics_scene_object.h"
#include "support/near.h"
#include "vehicle/body/block_body.h"

namespace
{
constexpr uint32_t top = 2; // the kind of a block's upper face

struct body_fire : testing::Test, block_body
{
    void build()
    {
        block_body::build();
        fire.fit_to(hull);
    }
    void build_deck(int32_t length, int32_t width = 1)
    {
        for (int32_t x = 0; x < length; ++x)
            for (int32_t z = 0; z < width; ++z)
                add_block({x, 0, z});
        build();
    }
    // The number of times that it reported being extinguished.
    int burn(uint32_t ticks)
    {
        int ends = 0;
        for (uint32_t i = 0; i < ticks; ++i)
            ends += fire.update(hull, reached);
        return ends;
    }
    void put_at_height(double height)
    {
        const mm_physics_scene_object_box object({0, height, 0}, {1, 1, 1}, 100, 0, 0, false, false);
        c_vehicle_hull_inputs inputs = {.is_burning = true};
        inputs.world_transform.columns[3].xyz.y = height;
        hull.set_tick_inputs(inputs, ocean, object);
        hull.sample_water();
        fire.extinguish_submerged(hull);
    }
    bool burns(const mm_vec3i& voxel, uint32_t kind = top) const
    {
        const c_vehicle_body_fire_cell* const cell = fire.outer_region.find(voxel);
        return cell && cell->has_face(kind);
    }

    c_scene_ocean ocean;
    c_vehicle_body_fire fire;
    std::vector<mm_vec3i> reached;
};

std::string write(c_vehicle_body_fire& fire, e_archive_format format)
{
    mm_archive archive(format, true);
    archive.serialize("body", fire);
    mm_buffer bytes;
    archive.get_output_buffer(bytes);
    return std::string(bytes.begin(), bytes.end());
}

void read(c_vehicle_body_fire& fire, e_archive_format format, const std::string& stored)
{
    mm_archive archive(format, false);
    ASSERT_TRUE(archive.load_buffer(mm_buffer(stored.data(), static_cast<uint32_t>(stored.size()))));
    archive.serialize("body", fire);
}
} // namespace

TEST_F(body_fire, a_face_ignites_its_neighbors_after_five_seconds)
{
    build_deck(5, 5);
    EXPECT_TRUE(fire.ignite(hull, {2, 0, 2}, top));
    EXPECT_FALSE(fire.ignite(hull, {2, 0, 2}, top));
    burn(299);
    EXPECT_EQ(fire.count_cells(), 1u);
    EXPECT_TRUE(reached.empty());
    burn(1);
    EXPECT_EQ(reached, std::vector<mm_vec3i>({{2, 0, 2}}));
    EXPECT_EQ(fire.count_cells(), 5u);
    for (const mm_vec3i& next : {mm_vec3i{1, 0, 2}, {3, 0, 2}, {2, 0, 1}, {2, 0, 3}})
        EXPECT_TRUE(burns(next)) << next.x << ' ' << next.z;
    EXPECT_EQ(fire.active_faces.size(), 4u) << "the first burns on, and spreads no more";

    burn(20000);
    EXPECT_TRUE(burns({0, 0, 0}, 3)) << "around the edge, to the underside";
    EXPECT_TRUE(fire.active_faces.empty());
    EXPECT_EQ(reached.size(), 2u * 25 + 4 * 5) << "each face of the surface once, and none between two blocks";
}

TEST_F(body_fire, three_faces_spread_in_a_tick)
{
    build_deck(30);
    for (int32_t i = 0; i < 5; ++i)
        fire.ignite(hull, {i * 5, 0, 0}, top);
    burn(300);
    EXPECT_EQ(reached.size(), 3u);
    burn(1);
    EXPECT_EQ(reached.size(), 5u);
}

TEST_F(body_fire, clearing_it_is_not_reported)
{
    build_deck(1);
    fire.ignite(hull, {}, top);
    burn(1);
    fire.clear(); // as the server's event does on every machine
    EXPECT_EQ(burn(2), 0);
}

TEST_F(body_fire, a_shut_door_keeps_it_in_its_room)
{
    add_shell({0, 0, 0}, {8, 4, 4});
    for (int32_t y = 1; y <= 3; ++y)
        for (int32_t z = 1; z <= 3; ++z)
            if (y != 1 || z != 2)
                add_block({4, y, z});
    c_vehicle_door_opening& door = add_door({4, 1, 2}, 0, 0);
    build();
    ASSERT_EQ(fire.compartment_regions.size(), 2u);
    const mm_vec3i near_floor = {2, 0, 2}, far_floor = {6, 0, 2};

    for (const auto& [lit, beyond] : {std::pair(near_floor, far_floor), {far_floor, near_floor}})
    {
        fire.clear();
        door.open = false;
        fire.ignite(hull, lit, top);
        burn(10000);
        EXPECT_TRUE(burns({lit.x, 4, 2}, 3)) << "the ceiling";
        EXPECT_FALSE(burns(beyond));
        EXPECT_FALSE(fire.active_faces.empty()) << "it waits at the door";
        door.open = true;
        burn(10000);
        EXPECT_TRUE(burns(beyond));
        EXPECT_FALSE(burns({lit.x, 4, 2}, top)) << "the roof: it stays inside the hull";
    }
}

TEST_F(body_fire, water_leaves_a_gap_that_the_rim_spreads_into_again)
{
    build_deck(30);
    fire.ignite(hull, {15, 0, 0}, top);
    EXPECT_EQ(burn(20000), 0);
    ASSERT_TRUE(fire.active_faces.empty());
    fire.extinguish_around({15, 8, -8});
    for (int32_t x = 0; x < 30; ++x)
        EXPECT_EQ(burns({x, 0, 0}), std::abs(x - 15) > 8) << x;
    burn(310);
    EXPECT_TRUE(burns({7, 0, 0}) && burns({23, 0, 0}));

    // With faces that are still active.
    fire.extinguish_around({5, 0, 0});
    fire.extinguish_around({22, 0, 0});
    EXPECT_EQ(fire.count_cells(), 0u);
    EXPECT_TRUE(fire.active_faces.empty());
    EXPECT_EQ(burn(5), 1) << "it is reported once";
}

TEST_F(body_fire, goes_out_below_the_sea_but_not_in_a_dry_room_there)
{
    add_shell({0, 0, 0}, {4, 8, 4});
    build();
    for (int32_t y = 0; y <= 8; ++y)
        fire.ignite(hull, {0, y, 0}, 1);
    fire.ignite(hull, {2, 0, 2}, top); // the floor
    fire.ignite(hull, {2, 8, 2}, 3);   // the ceiling
    c_vehicle_body_fire_region& room = fire.compartment_regions[0];
    put_at_height(0.1);
    EXPECT_EQ(fire.outer_region.count(), 11u);
    put_at_height(-0.9);
    for (int32_t y = 0; y <= 8; ++y)
        EXPECT_EQ(burns({0, y, 0}, 1), y >= 4) << y;
    put_at_height(-500);
    EXPECT_TRUE(fire.outer_region.empty());
    EXPECT_EQ(room.count(), 2u);

    hull.compartments[0]->fill = 0.5f;
    put_at_height(-500);
    EXPECT_FALSE(room.find({2, 0, 2}));
    EXPECT_TRUE(room.find({2, 8, 2}));
    EXPECT_EQ(fire.active_faces.size(), 1u);
}

TEST_F(body_fire, is_detected_within_a_radius)
{
    build_deck(1);
    fire.ignite(hull, {}, top);
    const struct
    {
        mm_vec3i place;
        bool is_at, is_near;
        float exposure;
    } cases[] = {{{1, -1, 1}, true, true, 0.9f},
                 {{5, 2, 0}, false, true, 0.9f},
                 {{6, 0, -10}, false, true, 1},
                 {{0, 11, 0}, false, false, 1},
                 {{4000, 4000, 4000}, false, false, 1}};
    for (const auto& row : cases)
    {
        float exposure = 1;
        bool is_near = false;
        fire.check_fire_near(row.place, exposure, is_near);
        EXPECT_EQ(fire.has_fire_at(row.place), row.is_at);
        EXPECT_EQ(is_near, row.is_near) << row.place.x;
        EXPECT_FLOAT_EQ(exposure, row.exposure) << row.place.x;
    }
}

TEST_F(body_fire, emits_one_flame_per_tick_and_sixty_cells)
{
    build_deck(90);
    for (int32_t x = 0; x < 90; x += 3)
        fire.ignite(hull, {x, 0, 0}, top);
    mm_physics_scene_object_box object({100, 20, 0}, {1, 1, 1}, 100, 0, 0, false, false);
    object.linear_velocity = {0, 0, 30};
    c_particle_manager particles;
    for (int tick = 0; tick < 40; ++tick)
        fire.emit_fire_particles(particles, object, {10, 0, 0});
    ASSERT_EQ(particles.fire_effects.size(), 1u);
    EXPECT_EQ(particles.fire_effects[0]->particles.size(), 20u);
    for (const c_particle_fire& flame : particles.fire_effects[0]->particles)
    {
        EXPECT_NEAR(flame.position.x, 101, 11.2);
        EXPECT_NEAR(flame.position.y, 20, 0.13);
        EXPECT_NEAR(flame.velocity.z, 0.5, 0.011);
    }
}

TEST_F(body_fire, keeps_burning_after_save_and_load)
{
    add_shell({0, 0, 0}, {4, 4, 4});
    build();
    fire.ignite(hull, {2, 0, 2}, top);
    burn(450);
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const std::string stored = write(fire, format);
        c_vehicle_body_fire copy;
        read(copy, format, stored);
        copy.fit_to(hull);
        EXPECT_EQ(write(copy, format), stored);
        ASSERT_EQ(copy.active_faces.size(), fire.active_faces.size());
        std::vector<mm_vec3i> spread;
        for (int tick = 0; tick < 140; ++tick)
            EXPECT_FALSE(copy.update(hull, spread));
        EXPECT_TRUE(spread.empty());
        for (int tick = 0; tick < 20; ++tick)
            EXPECT_FALSE(copy.update(hull, spread));
        EXPECT_EQ(spread.size(), 8u) << "four faces, in two regions";

        for (size_t length = 0; format == e_archive_format::binary && length < stored.size(); ++length)
            read(copy, format, stored.substr(0, length));
    }
    const std::string text = write(fire, e_archive_format::xml);
    for (const char* part :
         {R"(<outer_compartment_fires count="5">)", R"(<compartment_fires size="1">)", "<active_fire4>"})
        EXPECT_NE(text.find(part), std::string::npos) << text;
}

TEST_F(body_fire, drops_invalid_faces_when_reading)
{
    build_deck(3);
    read(fire, e_archive_format::xml, R"(<body><outer_compartment_fires count="4000000000">
        <active_fire0><nodes><f type="2" timer="999" active="true"/><f type="2" active="true"/><f type="58" active="true"/>
            </nodes><pos x="1"/></active_fire0>
        <active_fire1><nodes><f type="2" active="true"/></nodes><pos x="2147483647"/></active_fire1>
        <active_fire2><pos x="2"/></active_fire2>
        <active_fire3><nodes><f active="true"/></nodes><pos y="40"/></active_fire3></outer_compartment_fires>
        <compartment_fires size="4000000000"><f count="1"><active_fire0><nodes><f active="true"/></nodes></active_fire0></f>
        </compartment_fires></body>)");
    fire.fit_to(hull);
    EXPECT_EQ(fire.count_cells(), 1u);
    EXPECT_EQ(fire.active_faces.size(), 1u);
    burn(1);
    EXPECT_EQ(fire.count_cells(), 3u);

    read(fire, e_archive_format::binary, std::string(40, '\xff'));
    fire.fit_to(hull);
    EXPECT_EQ(fire.count_cells(), 0u);
}
