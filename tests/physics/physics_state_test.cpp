#include "physics/physics_state.h"

#include "foundation/io/archive.h"
#include "physics/joints/physics_rope.h"
#include "physics/ticking_world.h"

#include <gtest/gtest.h>

namespace
{

struct physics_state : testing::Test
{
    physics_state()
    {
        object = make_box();
        object->transform = at(1000000.25, -2, 3);
        quat_to_mat4d_rotation({0.6f, 0, 0, 0.8f}, object->transform);
        object->linear_velocity = {1, 2, 3};
        object->angular_velocity = {0, -0.5f, 0};
    }

    mm_physics_scene_object* make_box()
    {
        return world.physics.create_box({7, 7, 7}, {1, 1, 1}, 10, 0, 0, false, false);
    }

    void expect_moved_like_object(const mm_physics_scene_object* other)
    {
        for (uint32_t i = 0; i < 3; ++i)
        {
            EXPECT_NEAR(other->transform.columns[i].xyz.y, object->transform.columns[i].xyz.y, 1e-5);
            EXPECT_NEAR(other->transform.columns[i].xyz.z, object->transform.columns[i].xyz.z, 1e-5);
        }
        EXPECT_EQ(position_of(other), position_of(object));
        EXPECT_EQ(other->linear_velocity, object->linear_velocity);
        EXPECT_EQ(other->angular_velocity, object->angular_velocity);
    }

    void read_body(const char* xml, mm_physics_scene_object* into)
    {
        mm_archive archive(e_archive_format::xml, false);
        ASSERT_TRUE(archive.load_text(xml));
        serialize_rigid_body_state(archive, "body", world.physics, *into);
    }

    ticking_world world;
    mm_physics_scene_object* object;
};

} // namespace

TEST_F(physics_state, body_state_round_trips_in_every_format)
{
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        mm_archive out(format, true), in(format, false);
        serialize_rigid_body_state(out, "body", world.physics, *object);
        mm_buffer bytes;
        out.get_output_buffer(bytes);
        const bool is_binary = format == e_archive_format::binary;
        EXPECT_TRUE(!is_binary || bytes.size == 64);
        ASSERT_TRUE(in.load_buffer(bytes));
        mm_physics_scene_object* const copy = make_box();
        serialize_rigid_body_state(in, "body", world.physics, *copy);
        expect_moved_like_object(copy);

        if (is_binary)
        {
            mm_physics_scene_object* const streamed = make_box();
            mm_byte_stream stream(bytes, false);
            serialize_rigid_body_state_stream(stream, world.physics, *streamed);
            expect_moved_like_object(streamed);
        }
    }
}

TEST_F(physics_state, reaches_the_simulation)
{
    mm_buffer bytes;
    bytes.resize(64);
    mm_byte_stream out(bytes, true), in(bytes, false);
    object->angular_velocity = {};
    serialize_rigid_body_state_stream(out, world.physics, *object);
    object->transform = {}; // out of the way
    mm_physics_scene_object* const copy = make_box();
    serialize_rigid_body_state_stream(in, world.physics, *copy);
    world.tick(30);
    EXPECT_NEAR(position_of(copy).x, 1000000.25 + 0.5, 0.02);
}

TEST_F(physics_state, missing_or_corrupt_body_state_is_safe)
{
    const mm_vec3d before = position_of(object);
    read_body("<other/>", object);
    EXPECT_EQ(position_of(object), before);

    read_body("<body/>", object);
    EXPECT_EQ(object->transform, mm_mat4d());
    EXPECT_EQ(object->linear_velocity, mm_vec3());

    read_body(R"(<body><transform><pos x="nan" y="4"/><rot x="3" w="1e30"/></transform><lin_vel y="inf"/></body>)",
              object);
    EXPECT_EQ(object->transform, at(0, 4, 0));
    EXPECT_EQ(object->linear_velocity, mm_vec3());

    mm_buffer bytes;
    bytes.resize(64);
    std::memset(bytes.data, 0xFF, bytes.size); // every number is a NaN
    mm_byte_stream stream(bytes, false);
    serialize_rigid_body_state_stream(stream, world.physics, *object);
    EXPECT_EQ(object->transform, mm_mat4d());
    EXPECT_EQ(object->angular_velocity, mm_vec3());
}

TEST_F(physics_state, default_body_state_writes_an_empty_transform)
{
    mm_physics_scene_object* const resting = make_box();
    resting->transform = {};
    mm_archive archive(e_archive_format::xml, true);
    serialize_rigid_body_state(archive, "body", world.physics, *resting);
    mm_string text;
    archive.get_output_text(text, false);
    EXPECT_NE(text.view().find("<body><transform/></body>"), std::string_view::npos) << text.c_str();
}

TEST_F(physics_state, rope_state_round_trips_in_both_formats)
{
    mm_physics_rope* const rope = world.physics.create_rope({0, 9, 0}, {}, {4, 9, 0}, {1, 2, 3}, 2, 20, {}, 5);
    world.tick(10);
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        mm_archive out(format, true), in(format, false);
        serialize_rope_state(out, "rope", world.physics, *rope);
        mm_buffer bytes;
        out.get_output_buffer(bytes);
        EXPECT_TRUE(format == e_archive_format::xml ||
                    bytes.size == 72 * rope->nodes.count() + 28 * rope->links.count());
        ASSERT_TRUE(in.load_buffer(bytes));

        mm_physics_rope* const copy = world.physics.create_rope({50, 9, 0}, {}, {54, 9, 0}, {}, 2, 20, {}, 5);
        world.physics.apply_commands();
        serialize_rope_state(in, "rope", world.physics, *copy);
        world.physics.apply_commands();
        world.physics.sync_from_world();
        ASSERT_EQ(copy->nodes.count(), rope->nodes.count());
        for (uint32_t i = 0; i < rope->nodes.count(); ++i)
        {
            EXPECT_NEAR(vec3d_distance(copy->nodes[i].position, rope->nodes[i].position), 0, 1e-5);
            EXPECT_NEAR(copy->nodes[i].velocity.y, rope->nodes[i].velocity.y, 1e-5);
        }
    }
}
