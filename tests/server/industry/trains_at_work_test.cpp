// A train on the shipped railway, from stop to stop.
#include "server/industry/industry_session.h"

#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/connector.h"

namespace
{
struct trains_at_work_slow : industry_slow
{
    static constexpr mm_vec3i seat = {6, 2, 0};
    static constexpr double car_length = 6.5, rail_height = 10;

    // The driver's second axis sets the throttle of a motor on each axle.
    static vehicle_design make_locomotive()
    {
        constexpr mm_vec3i battery = {-10, 2, 0};
        static constexpr std::initializer_list<int32_t> axles = {-10, -7, -4, -1, 2, 5, 8};
        vehicle_design engine = plants::make_rail_car(axles);
        engine.add("seat", seat).add("battery_large", battery);
        for (const int32_t x : {-8, -6, -4, -2, 0})
            engine.add("battery_large", {x, 2, 0}).link(battery, {x, 2, 0}, e_logic_node_type::electric);
        for (const int32_t x : axles)
            engine.add("motor_large", {x, 0, 1})
                .link(battery, {x, 0, 1}, e_logic_node_type::electric)
                .link(seat + seat_axis_nodes[1], {x, 0, 1}, number_link);
        return engine;
    }
    void add_train(const mm_vec3d& front, const mm_vec3& forward)
    {
        for (int i = 0; i < 4; ++i)
        {
            const bool is_turned = i == 2;
            const float yaw = std::atan2(-forward.z, forward.x) + (is_turned ? pi : 0);
            mm_mat4d pose = propulsion::make_frame(propulsion::rotation_y(yaw));
            pose.columns[3].xyz = front + mm_vec3d{0, 0.8, 0} - vec3d_init_from_vec3(forward) * (i * car_length);
            cars.push_back(place_vehicle(pose, (i == 0 ? make_locomotive() : plants::make_rail_car({-8, 8})).to_xml()));
        }
        for (const uint32_t car : cars)
            wait_for_vehicle(car);
    }
    bool is_coupled(const c_scene& world) const
    {
        uint32_t couplings = 0;
        for (const uint32_t car : cars)
            for (const int32_t x : {-12, 12})
            {
                const c_scene_vehicle* const vehicle = find_vehicle(world, car);
                couplings += vehicle && get_component<c_scene_vehicle_component_connector>(*vehicle, {x, 1, 0}).partner;
            }
        return couplings == 6;
    }
    const mm_physics_scene_object& get_car(uint32_t i) const { return get_body(cars[i]); }
    double get_speed() const { return vec3_length(get_car(0).linear_velocity); }

    // Drives at up to 25 m/s to within `reach` of the point.
    void drive_to(const mm_vec3d& target, double reach, double top_speed = 25)
    {
        shared_world::hold(*client, {character_button_up});
        bool is_pulling = true;
        EXPECT_TRUE(run_until(
            [&]
            {
                if (const bool is_slow = get_speed() < top_speed; is_slow != is_pulling)
                {
                    is_pulling = is_slow;
                    shared_world::hold(*client,
                                       is_slow ? std::vector{character_button_up} : std::vector<e_character_button>());
                }
                return vec3d_distance(get_car(0).transform.columns[3].xyz, target) < reach;
            },
            30000));
        shared_world::hold(*client, {});
    }

    std::vector<uint32_t> cars; // the locomotive is the first
};
} // namespace

TEST_F(trains_at_work_slow, train_reaches_the_siding_that_a_second_player_has_switched_to)
{
    const mm_vec3d start = get_tile_center("mega_island_8_0"), end = get_tile_center("mainland_container_depot");
    // A point of the depot, along its track and to the right of it.
    const auto at_depot = [&](double along, double across, double height)
    {
        constexpr double half = 0.70710678; // the track comes from the northeast
        return end + mm_vec3d{half * (-along - across), rail_height + height, half * (-along + across)};
    };
    const mm_vec3d front = start + mm_vec3d{0, rail_height, -60};
    teleport_player(front + mm_vec3d{8, 3, 0});
    add_train(front, {0, 0, -1});
    ASSERT_TRUE(run_until([&] { return is_coupled(scene) && is_coupled(seen()); }, 600));
    take_seat(*client, cars[0], seat);
    drive_to(start + mm_vec3d{0, rail_height, -1000}, 200);

    // The post with the button stands beside the junction.
    simulated_machine& bob = join_second_player();
    go(bob, at_depot(-25, -6, 1));
    uint32_t post = 0;
    const auto find_post = [&]
    {
        for (const auto& record : scene.vehicles->records)
            if (record->is_static && find_vehicle(scene, record->id) &&
                vec3d_distance(record->transform.columns[3].xyz, at_depot(-25, -4, 0)) < 2)
                post = record->id;
        return post != 0;
    };
    ASSERT_TRUE(run_until(find_post, 20000));
    press(bob, post, {0, 5, 0}, {-0.7, 0, -0.7});
    const auto is_switched = [&] { return vehicle_rig::get_output<bool>(*find_vehicle(scene, post), {0, 4, 0}); };
    ASSERT_TRUE(is_switched());
    // The server keeps the characters of authorized players, so the player returns to this place.
    network.settings.add_authorized(3);
    stop_client(bob); // a second client costs much of the time

    drive_to(start + mm_vec3d{-1250, rail_height, -1970}, 100);
    restart_all();
    for (const uint32_t car : cars)
        wait_for_vehicle(car);
    EXPECT_TRUE(run_until([&] { return is_coupled(scene) && is_coupled(seen()); }, 60));
    take_seat(*client, cars[0], seat);
    drive_to(at_depot(-100, 0, 0), 20);
    c_scene& other = *join_second_player().application.scene;
    drive_to(at_depot(45, 6, 0), 5, /*top_speed*/ 6);
    constexpr double max_delay = 0.3; // seconds between a train's place on the server and on a player's screen
    for (const uint32_t car : cars)
    {
        const mm_vec3d place = get_body(car).transform.columns[3].xyz;
        const double across = vec3d_dot(place - end, {-0.70710678, 0, 0.70710678});
        EXPECT_NEAR(across, 6, 1) << "the siding is on the right";
        for (const c_scene* const world : {&seen(), &other})
            EXPECT_LT(vec3d_distance(place, find_vehicle(*world, car)->transform.columns[3].xyz),
                      max_delay * get_speed());
    }
    EXPECT_TRUE(is_coupled(scene) && is_coupled(seen()) && is_coupled(other));
}
