#include "vehicle/assembly/vehicle_local_container.h"

#include "audio/sound_bank.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/world_clock.h"
#include "support/near.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/part_folder.h"

#include <thread>

namespace
{
struct vehicle_container : testing::Test, protected part_folder
{
    vehicle_container() { g_is_server = true; }
    ~vehicle_container() override { g_is_server = false; }

    c_vehicle_local_container_entry& load(uint32_t id, const mm_mat4d& transform, const std::string& components)
    {
        const std::string text = "<vehicle data_version=\"3\"><bodies><body unique_id=\"1\"><components>" + components +
                                 "</components></body></bodies></vehicle>";
        c_vehicle_local_container_entry& entry = container.add_entry(id, transform);
        container.queue_load(entry, mm_buffer(text.data(), static_cast<uint32_t>(text.size())), *library);
        while (!container.is_loaded(entry))
            std::this_thread::yield();
        EXPECT_FALSE(entry.vehicle->load_failed);
        container.make_ready(entry, {world.physics, sounds}, true);
        return entry;
    }
    static std::string block(int x, int y, int z)
    {
        return "<c><o r=\"1,0,0,0,1,0,0,0,1\"><vp x=\"" + std::to_string(x) + "\" y=\"" + std::to_string(y) +
               "\" z=\"" + std::to_string(z) + "\"/></o></c>";
    }
    static std::string hull(int size)
    {
        std::string blocks;
        for (int x = 0; x <= size; ++x)
            for (int y = 0; y <= size; ++y)
                for (int z = 0; z <= size; ++z)
                    if (x % size == 0 || y % size == 0 || z % size == 0)
                        blocks += block(x, y, z);
        return blocks;
    }
    void tick(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            const c_vehicle_tick_services services = {world.physics, ocean,   weather,  oil_spill, clock,
                                                      emitters,      network, platform, ++ticks};
            container.queue_body_tick_tasks(services);
            container.update(services);
            world.tick();
            container.read_back(world.physics);
        }
    }

    ticking_world world;
    c_sound_bank sounds;
    c_scene_ocean ocean;
    c_scene_weather weather;
    c_scene_oil_spill oil_spill;
    c_world_clock clock;
    c_scene_emitter_registry emitters;
    mm_network_api network;
    mm_platform platform;
    c_vehicle_local_container container;
    uint32_t ticks = 0;
};
} // namespace

TEST_F(vehicle_container, answers_only_for_vehicles_that_are_ready)
{
    mm_mat4d transform;
    const c_vehicle_local_container_entry& waiting = container.add_entry(3, at(1, 2, 3));
    EXPECT_FALSE(container.get_vehicle_transform(3, transform));
    EXPECT_EQ(container.find_entry(3), &waiting);
    load(4, at(10, 20, 30), block(0, 0, 0) + block(2, 0, 0));
    EXPECT_EQ(container.hulls.size(), 1u);
    world.physics.apply_commands();
    ASSERT_TRUE(container.get_body_transform(4, 0, transform));
    EXPECT_TRUE(near(transform.columns[3].xyz, {10.25, 20, 30}, 1e-6)) << "its centre of mass";
    EXPECT_FALSE(container.get_body_transform(4, 1, transform));
    EXPECT_FALSE(container.get_body_transform(5, 0, transform));

    container.remove_entry(3, world.physics);
    container.remove_entry(4, world.physics);
    EXPECT_TRUE(container.entries.empty());
    EXPECT_TRUE(container.hulls.empty());
    world.physics.apply_commands();
    EXPECT_EQ(world.physics.compound_shapes.size(), 0u);
}

TEST_F(vehicle_container, tells_the_records_where_the_vehicles_are)
{
    c_vehicle_record_list records;
    c_vehicle_record& record = records.add_record(at(2100, 50, 0));
    load(record.id, record.transform, block(0, 0, 0) + block(2, 0, 0));
    tick(30);
    records.refresh_from_container(container);
    EXPECT_LT(record.get_position().y, 49.9);
    EXPECT_EQ(record.tile_offset, mm_vec2i(2, 0));
    const mm_aabb bounds = record.get_world_bounds();
    EXPECT_NEAR(bounds.max.x - bounds.min.x, 0.75, 0.01);
}

TEST_F(vehicle_container, a_body_in_the_room_of_another_stays_dry)
{
    const c_vehicle_local_container_entry& ship = load(1, at(0, -0.5, 0), hull(12));
    const c_vehicle_local_container_entry& cargo = load(2, at(1.5, 0.5, 1.5), block(0, 0, 0));
    const c_vehicle_local_container_entry& flotsam = load(3, at(50, 0, 0), block(0, 0, 0));
    tick(2);
    EXPECT_TRUE(cargo.vehicle->bodies[0]->is_hosted);
    EXPECT_FALSE(ship.vehicle->bodies[0]->is_hosted);
    EXPECT_FALSE(flotsam.vehicle->bodies[0]->is_hosted);
    tick(300);
    const double floor = position_of(ship.vehicle->bodies[0]->physics_object).y - 1.5;
    EXPECT_LT(position_of(cargo.vehicle->bodies[0]->physics_object).y, floor + 0.5) << "it lies on the floor";
}
