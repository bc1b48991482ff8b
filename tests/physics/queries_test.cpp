#include "foundation/threads/world_access.h"
#include "physics/collision_groups.h"
#include "physics/physics_ghost_object.h"
#include "physics/physics_user_record.h"
#include "physics/shapes/physics_mesh_data.h"
#include "physics/solid_ray.h"
#include "physics/ticking_world.h"

#include <random>
#include <vector>

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <gtest/gtest.h>

namespace
{

const mm_ray down{{0, 10, 0}, {0, -10, 0}};

std::unique_ptr<mm_physics_mesh_data> mesh_of(std::span<const mm_vec3> triangles)
{
    auto set = std::make_unique<mm_physics_mesh_data>();
    auto mesh = std::make_unique<mm_physics_scene_object_triangle_mesh>(mm_vec3d{}, 0.0f, 0, 0);
    mesh->build_shape(triangles);
    set->mesh_objects.push_back(mesh.release());
    set->update_bounds();
    return set;
}

} // namespace

TEST(raycast, lists_hits_nearest_first)
{
    ticking_world world;
    auto* low = world.physics.create_box({0, -3, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    auto* high = world.physics.create_box({0, 5, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    auto* ghost = world.physics.create_ghost(std::make_unique<btBoxShape>(btVector3(0.5, 0.5, 0.5)), mm_mat4d(), 4, -1);
    world.physics.set_transform_ghost(ghost, at(0, 7, 0));
    world.physics.create_ghost(std::make_unique<btSphereShape>(8), mm_mat4d(), collision::fixed | collision::unseen,
                               collision::everything);
    world.physics.destroy_box(world.physics.anchor_box);
    world.tick();

    mm_ring_queue<mm_raycast_hit> hits;
    hits.push_back({nullptr, {}, {}, 1});
    ASSERT_TRUE(world.physics.raycast_all(down, hits, -1, -1));
    ASSERT_EQ(hits.count(), 4u);
    EXPECT_EQ(hits[0].distance_squared, 1) << "hits from before are sorted in";
    EXPECT_EQ(hits[1].object, ghost);
    EXPECT_EQ(hits[2].object, high);
    EXPECT_EQ(hits[3].object, low);
    EXPECT_NEAR(hits[3].distance_squared, 12.5 * 12.5, 0.01);
    EXPECT_EQ(hits[3].normal, (mm_vec3{0, 1, 0}));

    hits.clear();
    ASSERT_TRUE(world.physics.raycast_all_solid(down, hits));
    ASSERT_EQ(hits.count(), 2u);
    EXPECT_EQ(hits[0].object, high);

    mm_vec3d point{1, 2, 3};
    mm_physics_scene_object* object = nullptr;
    EXPECT_FALSE(world.physics.raycast_closest({down.from, down.from}, point, object, -1, -1));
    EXPECT_FALSE(world.physics.raycast_closest(down, point, object, 1, 1)) << "static bodies are of group 2";
    EXPECT_EQ(point, (mm_vec3d{1, 2, 3}));
    ASSERT_TRUE(world.physics.raycast_closest(down, point, object, 1, 2));
    EXPECT_EQ(object, high);
    EXPECT_NEAR(point.y, 5.5, 1e-6);
}

// The world's own search for short rays must find what Bullet's search finds, in the same order.
TEST(raycast, short_rays_find_the_same_objects_as_bullet)
{
    struct collector final : btBroadphaseRayCallback
    {
        collector(const btVector3& from, const btVector3& to)
        {
            const btVector3 direction = (to - from).normalized();
            for (int axis = 0; axis < 3; ++axis)
            {
                m_rayDirectionInverse[axis] = direction[axis] == 0 ? BT_LARGE_FLOAT : 1 / direction[axis];
                m_signs[axis] = m_rayDirectionInverse[axis] < 0;
            }
            m_lambda_max = from.distance(to);
        }
        bool process(const btBroadphaseProxy* proxy) override
        {
            found.push_back(proxy);
            return true;
        }
        std::vector<const btBroadphaseProxy*> found;
    };

    std::mt19937 random(7);
    const auto pick = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
    const auto pick_point = [&](double reach)
    { return btVector3(pick(-reach, reach), pick(-reach, reach), pick(-reach, reach)); };
    ticking_world world;
    std::vector<mm_physics_scene_object_box*> boxes;
    for (int i = 0; i < 500; ++i)
    {
        const btVector3 position = pick_point(10);
        const auto size = static_cast<float>(pick(0.1, i % 50 == 0 ? 8 : 1));
        boxes.push_back(world.physics.create_box({position.x(), position.y(), position.z()}, {size, size, size},
                                                 i % 3 == 0 ? 1.0f : 0, 0, 0, false, false));
    }
    world.tick(3);

    auto& broadphase = static_cast<btDbvtBroadphase&>(*world.physics.library_world()->getBroadphase());
    const btVector3 none(0, 0, 0);
    size_t found = 0;
    btVector3 center;
    for (int i = 0; i < 2000; ++i)
    {
        if (i % 20 == 0)
            center = pick_point(11);
        if (i % 50 == 0) // some boxes fall, and one disappears
        {
            world.physics.destroy_box(boxes[static_cast<size_t>(i / 50)]);
            world.tick();
        }
        const btVector3 from = center + pick_point(1),
                        to = from + (i % 2 == 0 ? btVector3(0, pick(-3, 3), 0) : pick_point(3));
        collector ours(from, to), expected(from, to);
        broadphase.rayTest(from, to, ours, none, none);
        broadphase.btDbvtBroadphase::rayTest(from, to, expected, none, none);
        ASSERT_EQ(ours.found, expected.found) << "ray " << i;
        found += ours.found.size();
    }
    EXPECT_GT(found, 500u);
}

TEST(raycast, nearest_hit_skips_objects_on_request)
{
    ticking_world world;
    auto* const high = world.physics.create_box({0, 5, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    auto* const middle = world.physics.create_box({0, 2, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    world.physics.create_box({0, -3, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    world.physics.set_transform_ghost(
        world.physics.create_ghost(std::make_unique<btBoxShape>(btVector3(0.5, 0.5, 0.5)), mm_mat4d(), 4, -1),
        at(0, 7, 0));
    c_physics_user_record owner;
    high->owner = &owner;
    world.physics.destroy_box(world.physics.anchor_box);
    world.tick();

    mm_raycast_hit hit;
    const auto is_high = [&](const mm_physics_scene_object& object) { return &object == high; };
    ASSERT_TRUE(raycast_body(world.physics, down, is_high, hit));
    EXPECT_EQ(hit.object, middle);
    EXPECT_NEAR(hit.point.y, 2.5, 1e-6);
    ASSERT_TRUE(raycast_solid_past(world.physics, down, nullptr, hit));
    EXPECT_EQ(hit.object, high);
    ASSERT_TRUE(raycast_solid_past(world.physics, down, &owner, hit));
    EXPECT_EQ(hit.object, middle);
    EXPECT_FALSE(raycast_body(
        world.physics, down, [](const auto&) { return true; }, hit));
    EXPECT_EQ(hit.object, middle) << "unchanged";
}

// A ray with a memory casts again whenever a cast would find something else.
TEST(raycast, remembers_a_hit_until_something_near_changes)
{
    ticking_world world;
    mm_physics_scene& physics = world.physics;
    const auto create_plate = [&](double height, float mass) {
        return physics.create_box({0, height, 0}, {1, 0.1f, 1}, mass, 0, 0, false, false);
    };
    physics.destroy_box(physics.anchor_box);
    auto* const lowest = create_plate(-9, 0);
    auto* const low = create_plate(-5, 0);
    auto* const high = create_plate(0, 0);
    mm_physics_scene_object_box* added = nullptr;

    struct step
    {
        const char* change;
        std::function<void()> make;
        const mm_physics_scene_object* hit; // null for `added`
    };
    const step steps[] = {
        {"nothing", [] {}, high},
        {"appears", [&] { added = create_plate(3, 0); }, nullptr},
        {"moves away", [&] { physics.set_transform(added, at(50, 3, 0)); }, high},
        {"comes back", [&] { physics.set_transform(added, at(0, 3, 0)); }, nullptr},
        {"moves a little", [&] { physics.set_transform(added, at(0, 3.05, 0)); }, nullptr},
        {"disappears", [&] { physics.destroy_box(added); }, high},
        {"lets everything through",
         [&] { physics.set_collision_flags(high, physics_flag_static | physics_flag_no_contact_response); }, low},
        {"is hidden from rays", [&] { physics.set_collision_masks(low, collision::fixed, 0); }, lowest},
        {"collides again", [&] { physics.set_collision_flags(high, physics_flag_static); }, high},
        {"begins to fall", [&] { physics.set_mass(10, high); }, high},
        {"is passed by a falling one", [&] { added = create_plate(3, 10); }, nullptr},
    };
    mm_ray_memory memory;
    for (const step& step : steps)
    {
        step.make();
        for (int i = 0; i < 10; ++i)
        {
            world.tick();
            mm_raycast_hit expected, hit;
            ASSERT_TRUE(raycast_solid_past(physics, down, nullptr, expected));
            ASSERT_TRUE(raycast_solid_past(physics, down, nullptr, hit, memory)) << step.change;
            ASSERT_EQ(hit.object, step.hit ? step.hit : added) << step.change;
            ASSERT_EQ(hit.object, expected.object) << step.change;
            ASSERT_EQ(hit.point, expected.point) << step.change << ", tick " << i;
        }
        EXPECT_EQ(memory.change_count.has_value(), memory.hit->object->mass == 0) << step.change;
    }
}

TEST(raycast, hits_the_bow_of_a_fast_body_after_every_step)
{
    constexpr float half_length = 10;
    for (const float rate : {60.0f, 180.0f})
    {
        ticking_world world(rate);
        auto* body = world.physics.create_box({0, 50, 0}, {1, 1, half_length}, 1, 0, 0, false, false);
        world.physics.set_gravity(0, body);
        world.physics.set_linear_velocity(body, {0, 0, 150});
        for (int tick = 0; tick < 60; ++tick)
        {
            world.tick();
            const mm_vec3d bow = position_of(body) + mm_vec3d{0, 0, half_length - 0.1};
            mm_raycast_hit hit;
            EXPECT_TRUE(raycast_solid_past(world.physics, {bow + mm_vec3d{0, 5, 0}, bow}, nullptr, hit)) << tick;
        }
    }
}

TEST(raycast, passes_through_triangles_from_behind)
{
    ticking_world world;
    const mm_vec3 triangle[] = {{-5, 0, -5}, {-5, 0, 5}, {5, 0, -5}, {1, 1, 1}};
    mm_physics_mesh_data* set = world.physics.add_triangle_mesh_set(mesh_of(triangle));
    EXPECT_EQ(set->bounds.max, (mm_vec3d{5, 0, 5})) << "the vertex left over doesn't count";
    world.physics.destroy_box(world.physics.anchor_box);
    world.tick();

    mm_vec3d point;
    mm_physics_scene_object* object = nullptr;
    const mm_ray through{{-2, 5, -2}, {-2, -5, -2}};
    const bool from_above = world.physics.raycast_closest(through, point, object, -1, -1);
    const bool from_below = world.physics.raycast_closest({through.to, through.from}, point, object, -1, -1);
    EXPECT_NE(from_above, from_below);

    // A ball rests on the side that rays hit.
    const float side = from_above ? 1.0f : -1.0f;
    auto* ball = world.physics.create_sphere({-2, side, -2}, 0.5f, 1, 0, 0, false);
    world.physics.set_gravity(10 * side, ball);
    world.tick(120);
    EXPECT_NEAR(position_of(ball).y, side * 0.5, 0.1);

    EXPECT_TRUE(world.physics.remove_triangle_mesh_set(set));
    EXPECT_FALSE(world.physics.remove_triangle_mesh_set(set));
    world.tick();
    EXPECT_TRUE(world.physics.triangle_meshes.empty());
}

TEST(triangle_mesh, never_pushes_bodies_out_of_its_back_side)
{
    ticking_world world;
    const mm_vec3 triangle[] = {{-5, 20, -5}, {5, 20, -5}, {-5, 20, 5}};
    world.physics.add_triangle_mesh_set(mesh_of(triangle));
    auto* ball = world.physics.create_sphere({-2, 19.9, -2}, 0.5f, 1, 0, 0, false); // its center is behind
    world.tick(120);
    EXPECT_GT(position_of(ball).y, 19.4);
}

TEST(triangle_mesh, lets_wheels_hulls_and_crates_cross_its_seams_smoothly)
{
    const struct
    {
        int32_t group;
        bool is_ball;
        float curb; // height, halfway
        bool is_smooth;
    } rides[] = {{collision::moving, true, 0, true},
                 {collision::moving, true, 0.1f, false},
                 {collision::moving, false, 0, true},
                 {collision::moving, false, 0.1f, false},
                 {collision::living, false, 0, false}};
    for (const auto& ride : rides)
    {
        SCOPED_TRACE(testing::Message() << ride.group << (ride.is_ball ? " ball " : " box ") << ride.curb);
        ticking_world world;
        std::vector<mm_vec3> triangles;
        const auto add_strip = [&](const mm_vec2& start, const mm_vec2& end) // x and y
        {
            const mm_vec3 corners[] = {
                {start.x, start.y, -20}, {end.x, end.y, -20}, {start.x, start.y, 20}, {end.x, end.y, 20}};
            for (const int i : {0, 1, 2, 1, 3, 2})
                triangles.push_back(corners[i]);
        };
        for (float x = 0; x < 200; x += 5)
            add_strip({x, x < 100 ? 0 : ride.curb}, {x + 5, x < 100 ? 0 : ride.curb});
        if (ride.curb > 0)
            add_strip({100, 0}, {100, ride.curb});
        const mm_physics_mesh_data* const set = world.physics.add_triangle_mesh_set(mesh_of(triangles));
        world.physics.set_collision_flags(set->mesh_objects[0], physics_flag_static); // as scenery does
        mm_physics_scene_object* body = nullptr;
        if (ride.is_ball)
            body = world.physics.create_sphere({2, 0.33, 0.5}, 0.325f, 8, ride.group, collision::everything, false);
        else
            body = world.physics.create_box({2, 0.13, 0.5}, {0.4f, 0.125f, 0.1f}, 8, ride.group, collision::everything,
                                            false, false);
        world.physics.set_friction(body, 0);
        world.tick(60);
        world.physics.set_linear_velocity(body, {34, 0, 0});
        float highest_speed = 0;
        for (int i = 0; i < 300 && position_of(body).x < 190 && position_of(body).x > 1; ++i)
        {
            world.tick();
            highest_speed = std::max(highest_speed, std::abs(body->linear_velocity.y));
        }
        EXPECT_EQ(highest_speed < 0.2f, ride.is_smooth) << highest_speed;
        EXPECT_EQ(body->linear_velocity.x > 33.9f, ride.is_smooth) << body->linear_velocity.x;
    }
}

TEST(triangle_mesh, touches_a_resting_body_after_it_has_turned_within_its_bounds)
{
    ticking_world world;
    const mm_vec3 triangles[] = {{-5, 0, -5}, {-1, 0, -5}, {-5, 0, 5}, // a floor on one side
                                 {-1, 0, -5}, {-1, 0, 5},  {-5, 0, 5}, //
                                 {4, 0, 4},   {5, 0, 4},   {5, 0, 5}}; // as far on the other side
    const mm_physics_mesh_data* const set = world.physics.add_triangle_mesh_set(mesh_of(triangles));
    world.physics.set_collision_flags(set->mesh_objects[0], physics_flag_static);
    auto* ball = world.physics.create_sphere({3, 0.3, 0}, 0.5f, 1, 0, 0, false);
    world.physics.set_gravity(0, ball);
    world.physics.set_transform(set->mesh_objects[0], at(0, 0, 0)); // its bounds leave some room from now on
    world.tick(20);
    EXPECT_NEAR(position_of(ball).y, 0.3, 0.001);

    mm_mat4d turned = at(0, 0, 0);
    turned.columns[0].xyz.x = turned.columns[2].xyz.z = -1;
    world.physics.set_transform(set->mesh_objects[0], turned);
    world.tick(20);
    EXPECT_GT(position_of(ball).y, 0.4);
}

TEST(triangle_mesh, carries_a_compound_body_that_can_leave_and_come_back)
{
    ticking_world world;
    const mm_vec3 slope[] = {{-50, 0, -50}, {-50, 0, 50}, {50, 0, -50}, {50, 0, -50}, {-50, 0, 50}, {50, 0, 50}};
    const mm_vec3 peak[] = {{100, 90, 0}, {101, 90, 0}, {100, 90, 1}}; // so that the mesh's bounds contain the body
    std::vector<mm_vec3> triangles(std::begin(slope), std::end(slope));
    triangles.insert(triangles.end(), std::begin(peak), std::end(peak));
    for (size_t i = 0; i < triangles.size(); i += 3) // the side that rays hit is the solid one
        std::swap(triangles[i + 1], triangles[i + 2]);
    world.physics.add_triangle_mesh_set(mesh_of(triangles));
    mm_physics_scene_object_compound_shape* const body =
        world.physics.create_compound_shape({20, 3, 20}, 1, 0, 0, false, true);
    for (const float x : {-2.0f, 2.0f})
        body->add_child_box(at(x, 0, 0), 1, 0.5f, 1);

    const auto let_it_fall = [&](double height)
    {
        world.physics.set_transform(body, at(20, height, 20));
        world.physics.set_linear_velocity(body, {});
        world.tick(180);
        return position_of(body).y;
    };
    EXPECT_NEAR(let_it_fall(3), 0.5, 0.1);
    world.physics.set_gravity(0, body);
    EXPECT_NEAR(let_it_fall(8), 8, 0.01) << "nothing holds it any more";
    world.physics.set_gravity(10, body);
    EXPECT_NEAR(let_it_fall(3), 0.5, 0.1);
}

TEST(overlap_sphere, finds_moving_bodies_by_their_bounds)
{
    ticking_world world;
    auto* moving = world.physics.create_box({0, 0, 3}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    world.physics.set_gravity(0, moving);
    world.tick();
    mm_ring_queue<mm_physics_scene_object*> found;
    EXPECT_FALSE(world.physics.overlap_sphere({0, 0, 10}, 1.2f, found));
    auto* ghost = world.physics.create_ghost(std::make_unique<btBoxShape>(btVector3(1, 1, 1)), mm_mat4d(), 1, 127);
    world.physics.set_transform_ghost(ghost, at(0, 50, 0));
    world.tick();
    ASSERT_TRUE(world.physics.overlap_sphere({0, 0, 1.5}, 1.2f, found)) << "next to the static box at the origin";
    ASSERT_EQ(found.count(), 1u);
    EXPECT_EQ(found[0], moving);
}

TEST(ghost, lists_what_it_touches_without_pushing)
{
    ticking_world world;
    auto* box = world.physics.create_box({0, 20, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    world.physics.set_gravity(0, box);
    auto* ghost = world.physics.create_ghost(std::make_unique<btBoxShape>(btVector3(1, 1, 1)), mm_mat4d(), 1, 127);
    world.physics.set_transform_ghost(ghost, at(0, 21.4, 0));
    world.tick(3);
    ASSERT_FALSE(ghost->contacts.empty());
    for (const mm_physics_ghost_contact& contact : ghost->contacts)
    {
        EXPECT_EQ(contact.other, box);
        EXPECT_NEAR(contact.point.y, 20.5, 0.01);
        EXPECT_NEAR(contact.normal.y, 1, 1e-5);
    }
    EXPECT_NEAR(position_of(box).y, 20, 1e-9);

    world.physics.destroy_box(box);
    world.physics.apply_commands();
    mm_physics_scene_object* object = nullptr;
    EXPECT_FALSE(ghost->get_first_contact_object(object)) << "it is gone";
}

#ifdef MM_ASSERTS
TEST(physics_commands, assert_stops_a_thread_that_may_not_use_the_world)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    ticking_world world;
    claim_world();
    const auto change_world = [&] { world.physics.create_sphere({}, 1, 1, 0, 0, false); };
    change_world();
    EXPECT_DEATH(std::thread(change_world).join(), "may_use_world");
    release_world();
}
#endif
