#include "vehicle/assembly/vehicle_container.h"

#include <future>

#include "support/near.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "vehicle/assembly/vehicle_record_list.h"

TEST(vehicle_record_list, finds_every_record_by_its_id)
{
    c_vehicle_record_list records;
    const uint32_t reserved = records.reserve_id();
    for (int i = 0; i < 4; ++i)
        records.add_record({});
    records.add_record({}, reserved); // out of order
    for (uint32_t id = 1; id <= 5; ++id)
    {
        const c_vehicle_record* const found = records.find_record(id);
        ASSERT_TRUE(found) << id;
        EXPECT_EQ(found->id, id);
    }
    for (const uint32_t id : {0u, 6u})
        EXPECT_FALSE(records.find_record(id)) << id;
}

TEST_F(vehicle_container, answers_only_for_vehicles_that_are_ready)
{
    mm_mat4d transform;
    const c_vehicle_local_container_entry& waiting = container.add_entry(3, at(1, 2, 3));
    EXPECT_FALSE(container.get_vehicle_transform(3, transform));
    EXPECT_EQ(container.find_entry(3), &waiting);
    load(4, at(10, 20, 30), vehicle_design().add("01_block", {}).add("01_block", {2, 0, 0}));
    EXPECT_TRUE(container.hulls.empty()) << "it has no compartment";
    physics.apply_commands();
    ASSERT_TRUE(container.get_body_transform(4, 0, transform));
    EXPECT_TRUE(near(transform.columns[3].xyz, {10.25, 20, 30}, 1e-6)) << "its centre of mass";
    EXPECT_FALSE(container.get_body_transform(4, 1, transform));
    EXPECT_FALSE(container.get_body_transform(5, 0, transform));

    load(5, at(40, 20, 30), vehicle_design().shell({}, {4, 4, 4}));
    EXPECT_EQ(container.hulls.size(), 1u);

    for (const uint32_t id : {3, 4, 5})
        container.remove_entry(id, holders, physics);
    EXPECT_TRUE(container.entries.empty());
    EXPECT_TRUE(container.hulls.empty());
    physics.apply_commands();
    EXPECT_EQ(physics.compound_shapes.size(), 0u);
}

TEST_F(vehicle_container, vehicle_that_is_loading_is_removed_at_once)
{
    std::promise<void> file_arrives;
    const std::shared_future<void> file_arrival = file_arrives.get_future();
    for (const uint32_t id : {1u, 2u}) // the second one waits for the first
        container.queue_load(
            container.add_entry(id, {}),
            [file_arrival, text = hull(3).to_xml()](mm_buffer& file, mm_string&)
            {
                file_arrival.wait();
                file = mm_buffer(text.data(), static_cast<uint32_t>(text.size()));
                return true;
            },
            *scene.tech_tree);
    for (const uint32_t id : {1u, 2u})
        container.remove_entry(id, holders, physics);
    EXPECT_TRUE(container.entries.empty());
    tick(1);
    EXPECT_EQ(container.abandoned_loads.size(), 2u) << "the loading thread still uses them";
    file_arrives.set_value();
    load(1, {}, hull(3)); // waits for the thread
    tick(1);
    EXPECT_TRUE(container.abandoned_loads.empty());
    EXPECT_EQ(container.hulls.size(), 1u);
}

TEST_F(vehicle_container, updates_the_positions_in_the_records)
{
    c_vehicle_record_list records;
    c_vehicle_record& record = records.add_record(at(2100, 50, 0));
    load(record.id, record.transform, vehicle_design().add("01_block", {}).add("01_block", {2, 0, 0}));
    tick(30);
    records.refresh_from_container(container);
    EXPECT_LT(record.get_position().y, 49.9);
    EXPECT_EQ(record.tile_offset, mm_vec2i(2, 0));
    const mm_aabb bounds = record.get_world_bounds();
    EXPECT_NEAR(bounds.max.x - bounds.min.x, 0.75, 0.01);
}

TEST_F(vehicle_container, cargo_is_inside_a_ship_that_is_longer_than_its_neighbor)
{
    load(1, at(0, -0.5, 0), hull(48));  // 12 m long
    load(2, at(2, -0.5, 50), hull(12)); // along x, it begins and ends between the ship's bow and the cargo
    const c_vehicle_local_container_entry& cargo = load(3, at(10, 0.5, 6), vehicle_design().add("01_block", {}));
    tick(2);
    EXPECT_TRUE(cargo.vehicle->bodies[0]->is_hosted);
}

TEST_F(vehicle_container, vehicles_are_found_where_their_bodies_are)
{
    load(1, at(0, 50, 0), vehicle_design().add("01_block", {0, 0, 8}).next_body().add("01_block", {0, 0, -8}));
    tick(2);
    const auto is_found = [&](double z)
    {
        constexpr mm_vec3d half_size = {0.25, 0.25, 0.25};
        return !find_vehicles_in(container, {at(0, 50, z), {-half_size, half_size}}).empty();
    };
    EXPECT_TRUE(is_found(2));
    EXPECT_TRUE(is_found(-2));
    EXPECT_FALSE(is_found(0));
    EXPECT_FALSE(is_found(6));
}

TEST_F(vehicle_container, a_body_inside_another_stays_dry)
{
    const c_vehicle_local_container_entry& ship = load(1, at(0, -0.5, 0), hull(12));
    const c_vehicle_local_container_entry& cargo = load(2, at(1.5, 0.5, 1.5), vehicle_design().add("01_block", {}));
    const c_vehicle_local_container_entry& flotsam = load(3, at(50, 0, 0), vehicle_design().add("01_block", {}));
    tick(2);
    EXPECT_TRUE(cargo.vehicle->bodies[0]->is_hosted);
    EXPECT_FALSE(ship.vehicle->bodies[0]->is_hosted);
    EXPECT_FALSE(flotsam.vehicle->bodies[0]->is_hosted);
    tick(300);
    const double floor = position_of(ship.vehicle->bodies[0]->physics_object).y - 1.5;
    EXPECT_LT(position_of(cargo.vehicle->bodies[0]->physics_object).y, floor + 0.5) << "it lies on the floor";
}
