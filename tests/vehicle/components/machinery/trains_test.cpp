// Trains of one or more cars on curves and over junctions.
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "plant_designs.h"
#include "scene/track_graph.h"
#include "support/vehicle_rig.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/connector.h"

namespace
{
constexpr double rail_height = 20, start_speed = 15;

struct train_rig : vehicle_rig
{
    c_scene_track_graph& tracks = *scene.track_graph;

    // Adds a track along the x axis that forks at x = 30, towards -z if node 1 is switched.
    void add_junction(bool is_switched)
    {
        for (const mm_vec3d& position : {mm_vec3d{-100, rail_height, 0},
                                         {30, rail_height, 0},
                                         {80, rail_height, 4},
                                         {80, rail_height, -4},
                                         {300, rail_height, 25},
                                         {300, rail_height, -25}})
            tracks.add_node(position);
        for (const auto& [a, b] : {std::pair(0, 1), {1, 2}, {1, 3}, {2, 4}, {3, 5}})
            tracks.add_edge(a, b);
        tracks.finish_edges();
        tracks.nodes[1].switch_state = is_switched;
    }

    // Adds cars along the x axis, with their first one in front, and sets them rolling.
    void add_train(uint32_t count, bool is_second_turned)
    {
        constexpr double car_length = 6.5;
        for (uint32_t i = 0; i < count; ++i)
        {
            mm_mat4d place;
            if (is_second_turned && i == 1)
                place.columns[0].xyz = {-1, 0, 0}, place.columns[2].xyz = {0, 0, -1};
            place.columns[3].xyz = {-car_length * i, rail_height + 0.8, 0};
            cars.push_back(&spawn(plants::make_rail_car({-8, 8}).to_xml(), place));
        }
        tick(60);
        for (c_scene_vehicle* const car : cars)
            physics.set_linear_velocity(car->bodies[0]->physics_object, {start_speed, 0, 0});
    }
    const mm_physics_scene_object& get_body(size_t car) const { return *cars[car]->bodies[0]->physics_object; }
    bool is_on_track(size_t car) const
    {
        return get_component<c_scene_vehicle_component_train>(*cars[car], {8, 0, 0}).slider_constraint &&
               get_component<c_scene_vehicle_component_train>(*cars[car], {-8, 0, 0}).slider_constraint;
    }

    bool is_coupled(size_t car) const // to one at least
    {
        return get_component<c_scene_vehicle_component_connector>(*cars[car], {12, 1, 0}).partner ||
               get_component<c_scene_vehicle_component_connector>(*cars[car], {-12, 1, 0}).partner;
    }

    std::vector<c_scene_vehicle*> cars;
};
} // namespace

TEST(train, keeps_its_speed_in_curves)
{
    for (const auto& [count, physics_rate] : {std::pair{1, 180.0f}, {2, 180.0f}, {4, 180.0f}, {4, 60.0f}})
    {
        float speeds[2] = {};
        for (const bool is_curved : {false, true})
        {
            train_rig rig;
            rig.physics_rate = physics_rate;
            mm_vec3d position = {-100, rail_height, 0};
            double heading = 0;
            constexpr double piece = 15;
            for (uint32_t i = 0; i < 40; ++i)
            {
                rig.tracks.add_node(position);
                if (i > 0)
                    rig.tracks.add_edge(i - 1, i);
                if (is_curved && i >= 7)
                    heading += i < 20 ? 0.03 : -0.03; // a radius of 500 m
                position += mm_vec3d{std::cos(heading), 0, std::sin(heading)} * piece;
            }
            rig.tracks.finish_edges();
            rig.add_train(count, false);
            float highest_jolt = 0;
            for (int i = 0; i < 900; ++i)
            {
                const mm_vec3 before = rig.get_body(0).linear_velocity;
                rig.tick();
                highest_jolt = std::max(highest_jolt, vec3_length(rig.get_body(0).linear_velocity - before));
            }
            EXPECT_LT(highest_jolt, 0.13f) << count;
            for (int car = 0; car < count; ++car)
            {
                EXPECT_TRUE(rig.is_on_track(car));
                EXPECT_TRUE(count == 1 || rig.is_coupled(car));
            }
            speeds[is_curved] = vec3_length(rig.get_body(0).linear_velocity);
        }
        EXPECT_NEAR(speeds[1] / speeds[0], 1, 0.03) << count;
    }
}

TEST(train, stays_together_at_a_junction_whichever_way_its_cars_face)
{
    for (const bool is_switched : {false, true})
    {
        train_rig rig;
        rig.add_junction(is_switched);
        rig.add_train(3, true);
        ASSERT_TRUE(rig.run_until([&] { return rig.get_body(2).transform.columns[3].xyz.x > 70; }, 900));
        for (size_t car = 0; car < 3; ++car)
        {
            EXPECT_TRUE(rig.is_on_track(car));
            EXPECT_TRUE(rig.is_coupled(car));
            EXPECT_EQ(rig.get_body(car).transform.columns[3].xyz.z < 0, is_switched) << car;
        }
    }
}

TEST(train, car_stays_on_its_branch_when_the_switch_changes_under_it)
{
    for (const bool is_switched : {false, true})
    {
        train_rig rig;
        rig.add_junction(is_switched);
        rig.add_train(1, false);
        const auto get_place = [&] { return rig.get_body(0).transform.columns[3].xyz; };
        ASSERT_TRUE(rig.run_until([&] { return get_place().x > 28; }, 900)); // its front is beyond the junction
        rig.tracks.nodes[1].switch_state = !is_switched;
        ASSERT_TRUE(rig.run_until([&] { return get_place().x > 32; }, 900)); // its rear isn't
        EXPECT_TRUE(rig.is_on_track(0));
        rig.physics.set_linear_velocity(rig.cars[0]->bodies[0]->physics_object, {-start_speed, 0, 0});
        ASSERT_TRUE(rig.run_until([&] { return get_place().x < 28; }, 900));
        rig.physics.set_linear_velocity(rig.cars[0]->bodies[0]->physics_object, {start_speed, 0, 0});
        ASSERT_TRUE(rig.run_until([&] { return get_place().x > 70; }, 900));
        EXPECT_TRUE(rig.is_on_track(0));
        EXPECT_EQ(get_place().z < 0, is_switched);
    }
}

// Sends a train of three cars, one of them turned around, over each junction from every side, pulled and pushed, and
// both slowly and fast.
TEST(train_slow, passes_every_junction_of_the_shipped_railway)
{
    train_rig rig;
    c_tile_streaming_manager& tiles = *rig.scene.tiles;
    tiles.load_tile_library(rig.files, nullptr);
    tiles.build_world_layout(rig.scene, 1, true);
    tiles.finish_setup();
    rig.tracks.merge_close_nodes();
    rig.tracks.finish_edges();
    const auto& nodes = rig.tracks.nodes;

    // Returns the point of the track at a distance from a junction, and the direction towards the junction.
    const auto find_place = [&](uint32_t node, const c_scene_track_graph::edge* edge, double distance)
    {
        while (distance > edge->length)
        {
            distance -= edge->length;
            const uint32_t previous = std::exchange(node, edge->target);
            const mm_vec3 direction = edge->direction;
            for (const c_scene_track_graph::edge& next : nodes[node].edges)
                if (next.target != previous && vec3_dot(next.direction, direction) > 0.5f)
                    edge = &next;
        }
        return std::pair(nodes[node].position + vec3d_init_from_vec3(edge->direction) * distance, -edge->direction);
    };

    uint32_t junctions = 0;
    for (uint32_t junction = 0; junction < nodes.size(); ++junction)
    {
        if (nodes[junction].edges.size() < 3)
            continue;
        ++junctions;
        for (const c_scene_track_graph::edge& side : nodes[junction].edges)
            for (const bool is_switched : {false, true})
                for (const auto& [driven, top_speed] : {std::pair(0, 12.0f), {2, 12.0f}, {0, 2.0f}, {2, 2.0f}})
                {
                    SCOPED_TRACE(testing::Message() << junction << " from " << side.target << ", switch " << is_switched
                                                    << ", driven car " << driven << " at " << top_speed << " m/s");
                    rig.tracks.nodes[junction].switch_state = is_switched;
                    for (int i = 0; i < 3; ++i)
                    {
                        const auto [point, forward] = find_place(junction, &side, 12 + 6.5 * i);
                        const float yaw = std::atan2(-forward.z, forward.x) + (i == 1 ? pi : 0);
                        mm_mat4d place = propulsion::make_frame(propulsion::rotation_y(yaw));
                        place.columns[3].xyz = point + mm_vec3d{0, 0.8, 0};
                        rig.cars.push_back(&rig.spawn(plants::make_rail_car({-8, 8}).to_xml(), place));
                    }
                    rig.tick(60);
                    const mm_vec3 forward = find_place(junction, &side, 12 + 6.5 * driven).second;
                    const bool is_turned =
                        vec3_dot(vec3_init_from_vec3d(rig.get_body(driven).transform.columns[0].xyz), forward) < 0;
                    const auto is_beyond = [&](uint32_t car)
                    {
                        const mm_vec3d& place = rig.get_body(car).transform.columns[3].xyz;
                        return vec3d_distance(place, nodes[junction].position) > 20 &&
                               vec3d_dot(place - nodes[junction].position, vec3d_init_from_vec3(side.direction)) < 0;
                    };
                    for (int i = 0; i < 2400 && !(is_beyond(0) && is_beyond(2)); ++i)
                    {
                        mm_physics_scene_object& engine = *rig.cars[driven]->bodies[0]->physics_object;
                        const mm_vec3 ahead =
                            vec3_init_from_vec3d(engine.transform.columns[0].xyz) * (is_turned ? -1 : 1);
                        if (vec3_length(engine.linear_velocity) < top_speed)
                            rig.physics.set_impulse(&engine, ahead * 3000, {}, true);
                        rig.tick();
                    }
                    for (size_t car = 0; car < 3; ++car)
                    {
                        EXPECT_TRUE(rig.is_on_track(car) && rig.is_coupled(car)) << car;
                        EXPECT_GT(vec3_length(rig.get_body(car).linear_velocity), 0.8f * top_speed) << car;
                        const mm_vec3d& place = rig.get_body(car).transform.columns[3].xyz;
                        EXPECT_TRUE(is_beyond(car)) << car;
                        EXPECT_LT(vec3d_distance(place, rig.get_body(1).transform.columns[3].xyz), 7) << car;
                    }
                    for (c_scene_vehicle* const car : std::exchange(rig.cars, {}))
                        rig.remove(*car);
                    if (testing::Test::HasFailure())
                        return;
                }
    }
    EXPECT_GE(junctions, 5u);
}
