#include "environment/oil/scene_oil_spill.h"
#include "vehicle/assembly/vehicle_container.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{
struct vehicle_damage : vehicle_container
{
    // A closed box of 9 x 5 x 9 voxels.
    c_scene_vehicle_body& spawn_box(double height = 0, bool is_static = false)
    {
        vehicle_design design = vehicle_design().shell({}, {8, 4, 8});
        return *spawn(is_static ? design.make_static() : design, {0, height, 0}).bodies[0];
    }
    static void hit(c_scene_vehicle_body& body, const mm_vec3i& voxel, float magnitude, float radius,
                    bool ignite = false)
    {
        body.queue_impact(magnitude, 0, voxel_to_position(voxel, body.centre_of_mass), {}, ignite, radius);
    }
    static size_t count_damaged(const c_scene_vehicle_body& body, uint32_t level)
    {
        return std::count_if(body.components.begin(), body.components.end(),
                             [&](const auto& component) { return component->damage == level; });
    }
    static double draft_of(const c_scene_vehicle_body& body)
    {
        return body.centre_of_mass.y + 0.125 - position_of(body.physics_object).y;
    }
};
using vehicle_damage_slow = vehicle_damage;
} // namespace

TEST_F(vehicle_damage_slow, box_floats_leaks_and_sinks)
{
    c_scene_vehicle_body& box = spawn_box(-0.4);
    ASSERT_EQ(box.components.size(), 258u);
    tick(900);
    EXPECT_NEAR(draft_of(box), 0.51, 0.04);

    hit(box, {0, 1, 4}, 5000, 0.25f);
    tick(1);
    EXPECT_EQ(count_damaged(box, 3), 12u);
    EXPECT_EQ(count_damaged(box, 0), 246u);
    tick(3600);
    EXPECT_NEAR(box.simulation.compartments[0]->contents.vol[fluid_sea_water], 9.72, 0.01);

    const uint32_t start = network.network_tick - 3600;
    ASSERT_TRUE(run_until([&] { return draft_of(box) > 1.25; }, 80000));
    EXPECT_NEAR(network.network_tick - start, 67300, 1400);
    RecordProperty("ticks_until_sunk", network.network_tick - start);
}

TEST_F(vehicle_damage, damage_depends_on_magnitude_and_distance)
{
    const struct
    {
        float magnitude, radius;
        std::vector<uint32_t> damage; // at distances 0 to 6
    } cases[] = {{1000, 0, {1, 0, 0, 0, 0, 0, 0}},
                 {1000, 4, {1, 1, 1, 0, 0, 0, 0}},
                 {4000, 1, {3, 3, 3, 2, 2, 0, 0}},
                 {1e30f, 1e30f, {50, 50, 50, 50, 50, 50, 50}},
                 {0, 4, {0, 0, 0, 0, 0, 0, 0}}};
    for (const auto& row : cases)
    {
        c_scene_vehicle& beam = spawn(vehicle_design().fill({}, {6, 0, 0}).make_static(), {0, 10, 0});
        hit(*beam.bodies[0], {}, row.magnitude, row.radius);
        beam.bodies[0]->queue_impact(5000, 0, {1e30f, 0, 0}, {}, true, 4);
        tick(1);
        for (uint32_t i = 0; i < 7; ++i)
            EXPECT_EQ(beam.bodies[0]->components[i]->damage, row.damage[i]) << row.magnitude << " at " << i;
        remove(beam);
    }
}

TEST_F(vehicle_damage, incendiary_touch_ignites_without_damage)
{
    c_scene_vehicle_body& box = spawn_box(5, true);
    hit(box, {0, 2, 4}, 0, 0, true);
    tick(1);
    EXPECT_TRUE(box.fire.has_fire_at({0, 2, 4}));
    EXPECT_TRUE(damages.empty());
}

TEST_F(vehicle_damage, scripts_receive_one_sum_for_each_component_and_tick)
{
    c_scene_vehicle_body& box = spawn_box(5, true);
    for (const auto& [count, sum] : {std::pair(1, 3), {5, 15}, {1000, 50}})
    {
        for (int i = 0; i < count; ++i)
            hit(box, {0, 1, 4}, 5000, 0.25f);
        damages.clear();
        tick(1);
        EXPECT_EQ(damages.size(), 12u) << count; // the radius includes neighbors
        EXPECT_EQ(std::ranges::count_if(damages,
                                        [&, sum = sum](const c_vehicle_damage& damage) {
                                            return damage.voxel == mm_vec3i{0, 1, 4} && damage.amount == sum;
                                        }),
                  1)
            << count;
    }
}

TEST_F(vehicle_damage, repeated_impacts_make_one_breach_and_a_repair_closes_it)
{
    c_scene_vehicle_body& box = spawn_box(-0.6, true);
    for (int i = 0; i < 5; ++i)
        hit(box, {0, 1, 4}, 5000, 0.25f);
    tick(11);
    ASSERT_EQ(box.breaches.get().size(), 1u);
    EXPECT_TRUE(box.breaches.is_leaking());
    const c_vehicle_fluid_contents& water = box.simulation.compartments[0]->contents;
    EXPECT_NEAR(water.vol_total, 10 * 9 * 0.0003, 1e-5);

    damages.clear();
    box.repair_area({0, 1, 4}, 100, 0.25f);
    tick(10);
    EXPECT_EQ(count_damaged(box, 0), 258u);
    EXPECT_EQ(damages.at(0).amount, -15);
    EXPECT_TRUE(box.breaches.get().empty());
    EXPECT_FALSE(box.breaches.is_leaking());
    EXPECT_NEAR(water.vol_total, 10 * 9 * 0.0003, 1e-5);

    hit(box, {0, 1, 4}, 5000, 0.25f);
    tick(1);
    EXPECT_EQ(box.breaches.get().size(), 1u) << "the repaired faces are forgotten";
}

TEST_F(vehicle_damage, breach_leaks_on_after_a_reload)
{
    c_scene_vehicle_body& box = spawn_box(-0.6, true);
    hit(box, {0, 1, 4}, 5000, 0.25f);
    tick(11);
    const c_scene_vehicle_body& loaded = *reload(*box.vehicle).bodies[0];
    const c_vehicle_fluid_contents& water = loaded.simulation.compartments[0]->contents;
    const float water_before = water.vol_total;
    tick(10);
    EXPECT_NEAR(water.vol_total - water_before, 10 * 9 * 0.0003, 1e-5);
}

TEST_F(vehicle_damage, breach_above_the_sea_spills_fuel)
{
    scene.oil_spill->start_session();
    c_scene_vehicle_body& box = spawn_box(5, true);
    c_vehicle_compartment& tank = *box.simulation.compartments[0];
    tank.contents.vol[fluid_diesel] = 0.1f;
    tank.contents.update_total();
    tank.update_fill();
    hit(box, {0, 2, 4}, 5000, 0.25f);
    tick(60);
    EXPECT_NEAR(tank.contents.vol_total, 0, 1e-4);
    EXPECT_FALSE(box.breaches.is_leaking());
    EXPECT_GT(scene.oil_spill->get_oil_amount(position_of(box.physics_object)), 0);
}

TEST_F(vehicle_damage, breach_that_waves_wash_in_and_out_of_is_no_leak)
{
    c_scene_vehicle_body& box = spawn_box(0, true);
    hit(box, {0, 3, 4}, 5000, 0.25f); // tears the hull from 0.5 m above its lowest blocks
    mm_mat4d frame = box.physics_object->transform;
    const double start = frame.columns[3].xyz.y;
    const auto count_leaking_ticks = [&](double height, int ticks)
    {
        int leaking_ticks = 0;
        for (int i = 0; i < ticks; ++i)
        {
            constexpr double period = 240; // ticks
            frame.columns[3].xyz.y = start + height + 0.2 * std::sin(i * 2 * std::numbers::pi / period);
            physics.set_transform(box.physics_object, frame);
            tick(1);
            leaking_ticks += box.breaches.is_leaking();
        }
        return leaking_ticks;
    };
    EXPECT_GT(count_leaking_ticks(-0.45, 1200), 0) << "the first waves reach it";
    EXPECT_EQ(count_leaking_ticks(-0.45, 2400), 0);
    EXPECT_LT(box.simulation.compartments[0]->contents.vol_total, 1);
    (void)count_leaking_ticks(-0.8, 1200);
    EXPECT_EQ(count_leaking_ticks(-0.8, 1200), 1200) << "below the waterline";
    EXPECT_GT(box.simulation.compartments[0]->contents.vol_total, 5);
}

TEST_F(vehicle_damage, breach_in_the_hold_of_a_dry_ship_lets_no_sea_in)
{
    spawn(vehicle_design().shell({-2, -2, -2}, {10, 6, 10}).make_static(), {0, -0.6, 0});
    c_scene_vehicle_body& box = spawn_box(-0.6, true);
    hit(box, {0, 1, 4}, 5000, 0.25f);
    tick(11);
    ASSERT_TRUE(box.is_hosted);
    EXPECT_EQ(box.breaches.get().size(), 1u);
    EXPECT_EQ(box.simulation.compartments[0]->contents.vol_total, 0);
    EXPECT_FALSE(box.breaches.is_leaking());
}

TEST_F(vehicle_damage, breach_in_a_bulkhead_floods_the_next_compartment)
{
    const vehicle_design design = vehicle_design().shell({}, {8, 4, 8}).fill({4, 0, 0}, {4, 4, 8}).make_static();
    c_scene_vehicle_body& box = *spawn(design, {0, 5, 0}).bodies[0];
    c_vehicle_compartment &full = *box.simulation.compartments[0], &empty = *box.simulation.compartments[1];
    full.contents.vol[fluid_fresh_water] = 50;
    full.contents.update_total();
    full.update_fill();
    hit(box, {4, 2, 4}, 5000, 0.25f);
    tick(101);
    EXPECT_NEAR(empty.contents.vol[fluid_fresh_water], 100 * 9 * 0.0003, 1e-3);
    EXPECT_NEAR(full.contents.vol_total + empty.contents.vol_total, 50, 1e-3);
}

TEST_F(vehicle_damage, hot_compartment_splits_oil_and_cools)
{
    c_vehicle_fluid_contents& contents = spawn_box(5, true).simulation.compartments[0]->contents;
    contents.vol[fluid_oil] = 0.055f;
    contents.temp = 400;
    tick(100);
    EXPECT_NEAR(contents.vol[fluid_oil], 0.015, 1e-6);
    EXPECT_NEAR(contents.vol[fluid_jet_fuel], 0.02, 1e-6);
    EXPECT_NEAR(contents.temp, 399.62, 0.05);
    contents.temp = 300;
    tick(1);
    EXPECT_NEAR(contents.vol[fluid_oil], 0.035, 1e-6);
}
