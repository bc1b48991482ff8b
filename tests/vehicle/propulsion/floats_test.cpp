// Floating bodies lie at the depth at which they displace their weight, and come to rest there.
#include "environment/ocean/scene_ocean.h"
#include "propulsion_rig.h"

TEST(floating_box, comes_to_rest_at_its_waterline)
{
    const struct
    {
        const char* name;
        mm_vec3i size; // of a closed box of blocks
        float mass;    // 0: that of the blocks
    } boxes[] = {{"block", {1, 1, 1}, 0}, {"plank", {1, 1, 6}, 0}, {"raft", {7, 1, 7}, 0},
                 {"buoy", {3, 7, 3}, 0},  {"crate", {4, 4, 4}, 0}, {"heavy crate", {4, 4, 4}, 80},
                 {"boat", {10, 8, 32}, 0}};
    for (const auto& box : boxes)
    {
        propulsion_rig rig;
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design().shell({}, box.size - mm_vec3i{1, 1, 1}), {3000, 0.5, 0});
        if (box.mass > 0)
            set_vehicle_mass(rig, vehicle, box.mass);
        rig.tick(1200);
        const double area = box.size.x * box.size.z * voxel_size * voxel_size;
        const double draft = box.size.y * voxel_size / 2 - place_of(vehicle).y;
        EXPECT_NEAR(draft / (object_of(vehicle).mass / 100 / area), 1, 0.05) << box.name;
        EXPECT_LT(speed_of(vehicle), 0.1f) << box.name;
    }
}

TEST(floating_box, stays_on_the_surface_of_a_calm_sea)
{
    for (const int32_t side : {1, 4, 10})
    {
        propulsion_rig rig;
        c_scene_ocean& ocean = *rig.scene.ocean;
        uint32_t seed = 5;
        ocean.start_session(seed, nullptr);
        ocean.follow_cloud_wind({});
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design().shell({}, {side - 1, 0, side - 1}), {3000, 0.5, 0});
        double highest = 0;
        for (int i = 0; i < 1200; ++i)
        {
            ocean.update(rig.network.network_tick + 1);
            rig.tick();
            if (i > 600)
                highest = std::max(highest, place_of(vehicle).y - ocean.get_surface_height(place_of(vehicle)));
        }
        EXPECT_LT(highest, 0.3) << side;
    }
}

// The waves of a wind of 25 m/s, up to 18 m from trough to crest. They are steeper than real ones.
TEST(floating_box, follows_the_waves_of_a_storm)
{
    struct design_row
    {
        const char* name;
        vehicle_design design;
        double highest; // of its center above the surface
    };
    vehicle_design boat;
    for (int32_t z = -10; z <= 8; z += 3)
        boat.add("battery_large", {-1, 1, z});
    const design_row rows[] = {{"block", vehicle_design().fill({}, {}), 2},
                               {"crate", vehicle_design().shell({}, {3, 3, 3}), 2.6},
                               {"boat with ballast", boat.shell({-5, 0, -12}, {5, 7, 12}), 4.5}};
    for (const design_row& row : rows)
    {
        propulsion_rig rig;
        c_scene_ocean& ocean = *rig.scene.ocean;
        uint32_t seed = 5;
        ocean.start_session(seed, nullptr);
        ocean.set_target_wind({15, 0});
        const auto run = [&](int count, const std::function<void()>& check)
        {
            for (int i = 0; i < count; ++i)
            {
                ocean.update(rig.network.network_tick + 1);
                rig.tick();
                check();
            }
        };
        run(240, [] {});
        const mm_vec3d place = {3000, 0, 0};
        c_scene_vehicle& vehicle = rig.spawn(row.design, place + mm_vec3d{0, ocean.get_surface_height(place), 0});
        run(300, [] {});
        double highest = 0, most_tilted = 1;
        run(1500,
            [&]
            {
                highest = std::max(highest, place_of(vehicle).y - ocean.get_surface_height(place_of(vehicle)));
                most_tilted = std::min(most_tilted, object_of(vehicle).transform.columns[1].xyz.y);
            });
        EXPECT_LT(highest, row.highest) << row.name;
        if (row.name == std::string("boat with ballast"))
        {
            EXPECT_GT(most_tilted, 0) << "it doesn't capsize";
        }
    }
}

TEST(floating_boat, rides_over_a_tsunami)
{
    for (const char* const name : {"speedboat", "fishing_boat"})
        for (const float magnitude : {0.03f, 0.05f, 0.2f, 0.5f})
        {
            SCOPED_TRACE(std::string(name) + ", magnitude " + std::to_string(magnitude));
            propulsion_rig rig;
            c_scene_ocean& ocean = *rig.scene.ocean;
            const c_scene_vehicle& boat = rig.spawn_sample(name, {3000, 1, 0});
            rig.tick(300);
            const double waterline = place_of(boat).y;
            ocean.start_tsunami(e_tsunami_type::tsunami, {2600, 0, 0}, magnitude);
            ocean.tsunami.magnitude = magnitude;
            double lowest = 0, top = 0, most_tilted = 1;
            for (int i = 0; i < 50 * 60; ++i) // the crest passes after 20 s
            {
                ocean.update(rig.network.network_tick + 1);
                rig.tick();
                const mm_vec3d place = place_of(boat);
                lowest = std::min(lowest, place.y - ocean.get_surface_height(place) - waterline);
                top = std::max(top, place.y);
                most_tilted = std::min<double>(most_tilted, object_of(boat).transform.columns[1].xyz.y);
            }
            EXPECT_GT(lowest, -1);
            EXPECT_NEAR(top, 90 * magnitude, 2);
            EXPECT_GT(most_tilted, 0.9);
        }
}

TEST(floating_boat, stays_on_the_surface_of_a_whirlpool)
{
    propulsion_rig rig;
    c_scene_ocean& ocean = *rig.scene.ocean;
    const c_scene_vehicle& boat = rig.spawn_sample("speedboat", {3000, 1, 0});
    rig.tick(300);
    const double waterline = place_of(boat).y;
    ocean.tsunami_sea_floor_height = -120;
    ocean.start_tsunami(e_tsunami_type::whirlpool, {2900, 0, 0}, 1);
    double lowest = 0;
    const auto run = [&](int seconds)
    {
        for (int i = 0; i < seconds * 60; ++i)
        {
            ocean.update(rig.network.network_tick + 1);
            rig.tick();
            lowest = std::min(lowest, place_of(boat).y - ocean.get_surface_height(place_of(boat)) - waterline);
        }
    };
    run(60);
    EXPECT_LT(place_of(boat).y, -90) << "it isn't pulled to the middle";
    ocean.cancel_tsunami();
    run(40);
    EXPECT_NEAR(place_of(boat).y, waterline, 0.1);
    EXPECT_GT(lowest, -1);
}

TEST(submerged_hull, is_not_moved_by_a_storm_far_above)
{
    constexpr float water_mass = 100; // of a cubic meter
    constexpr mm_vec3i size = {11, 8, 25};
    constexpr float volume = size.x * size.y * size.z * voxel_size * voxel_size * voxel_size;
    propulsion_rig rig;
    c_scene_ocean& ocean = *rig.scene.ocean;
    uint32_t seed = 5;
    ocean.start_session(seed, nullptr);
    ocean.set_target_wind({25, 0});
    for (int i = 0; i < 600; ++i)
        ocean.update(rig.network.network_tick + 1 + i);
    c_scene_vehicle& hull = rig.spawn(vehicle_design().shell({}, size - mm_vec3i{1, 1, 1}), {3000, -50, 0});
    set_vehicle_mass(rig, hull, volume * water_mass);
    const mm_vec3d start = place_of(hull);
    for (int i = 0; i < 600; ++i)
    {
        ocean.update(rig.network.network_tick + 601);
        rig.tick();
    }
    const mm_vec3d moved = place_of(hull) - start;
    EXPECT_LT(std::hypot(moved.x, moved.z), 0.5);
}

TEST(flooded_dock, takes_the_boat_in_it_along)
{
    propulsion_rig rig;
    const c_scene_vehicle& ship = rig.spawn(vehicle_design().shell({-20, -10, -30}, {20, 10, 30}), {3000, 0, 0});
    rig.tick(300);
    for (const std::unique_ptr<c_vehicle_compartment>& hold : ship.bodies[0]->simulation.compartments)
        hold->fill = 0.3f;
    rig.tick(600);
    const c_scene_vehicle& boat =
        rig.spawn(vehicle_design().shell({-4, 0, -8}, {4, 4, 8}), place_of(ship) + mm_vec3d{0, 0.5, 0});
    rig.tick(300);
    constexpr mm_vec3 velocity = {0, 0, 4};
    rig.physics.set_linear_velocity(&object_of(boat), velocity);
    for (int i = 0; i < 1200; ++i)
    {
        rig.physics.set_linear_velocity(&object_of(ship), velocity);
        rig.tick();
    }
    EXPECT_GT(place_of(ship).z, 75);
    EXPECT_NEAR(place_of(boat).z, place_of(ship).z, 2);
}

// A deck carries the weight of what stands on it, and isn't driven through the water by it.
TEST(floating_deck, carries_the_weight_of_a_vehicle)
{
    constexpr mm_vec3i size = {25, 5, 41};
    constexpr double area = size.x * size.z * voxel_size * voxel_size;
    for (const char* wheel : {"wheel_medium", "wheel_advanced_3", "wheel_advanced_3_sus", "wheel_tank_drive_1"})
    {
        propulsion_rig rig;
        c_scene_vehicle& barge = rig.spawn(vehicle_design().shell({}, size - mm_vec3i{1, 1, 1}), {3000, 0.5, 0});
        rig.tick(600);
        const mm_vec3d empty = place_of(barge);
        const c_scene_vehicle& cart = rig.spawn(make_cart(wheel, 3), empty + mm_vec3d{1, 1.6, 3});
        rig.tick(1200);
        const mm_vec3d loaded = place_of(barge);
        EXPECT_NEAR((empty.y - loaded.y) / (cart.total_mass / 100 / area), 1, 0.3) << wheel;
        rig.tick(600);
        EXPECT_LT(vec3d_length(place_of(barge) - loaded), 0.1) << wheel;
    }
}

// Neither one that drives against the bulwark nor one that brakes on a slanting deck moves the ferry, or makes it bob.
TEST(floating_deck, lies_still_whatever_a_vehicle_aboard_does)
{
    vehicle_design ferry;
    ferry.shell({-10, 0, -20}, {10, 4, 20});
    for (const int32_t z : {-20, 20})
        ferry.fill({-10, 5, z}, {10, 10, z});
    for (const char* wheel : {"wheel_medium", "wheel_advanced_3", "wheel_tank_drive_1"})
        for (const bool drives : {false, true})
        {
            propulsion_rig rig;
            const c_scene_vehicle& deck = rig.spawn(ferry, {3000, 0.2, 0});
            rig.tick(300);
            const c_scene_vehicle& car = rig.spawn(drives ? make_electric_car(wheel) : make_cart(wheel, 1),
                                                   place_of(deck) + mm_vec3d{0.5, 1.5, 2});
            rig.tick(60);
            if (drives)
                rig.set_input(car, {0, 3, 0}, 1.0f);
            else
                for (const int32_t x : {-5, 5})
                    for (const int32_t z : {-5, 5})
                        rig.set_input(car, {x, 0, z}, true);
            rig.tick(900);
            const mm_vec3d before = place_of(deck);
            double moved = 0;
            for (int i = 0; i < 300; ++i)
            {
                rig.tick();
                moved = std::max(moved, vec3d_length(place_of(deck) - before));
            }
            EXPECT_LT(moved, 0.05) << wheel << (drives ? " drives" : " brakes");
        }
}
