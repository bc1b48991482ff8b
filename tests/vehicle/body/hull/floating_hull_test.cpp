#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"
#include "platform/role.h"
#include "vehicle/body/block_body.h"

namespace
{

// A floating compartment with a door in one wall.
struct barge : block_body
{
    barge(mm_physics_scene& physics, const mm_vec3d& position, double tilt)
    {
        add_shell({0, 0, 0}, {8, 4, 8}, [](const mm_vec3i& v) { return v.x == 8 && v.y == 1 && v.z >= 4 && v.z <= 5; });
        door = &add_door({8, 1, 4}, 0, 1);
        build();
        cells.build_groups();
        object = physics.create_compound_shape(position, 250, 0, 0, false, false);
        cells.add_shapes_to(*object, center_of_mass);
        mm_mat4d transform = object->transform;
        mat4d_set_rotation_axis_angle(transform, {1, 0, 0}, tilt);
        physics.set_transform(object, transform);
    }

    mm_mat4d body_transform() const
    {
        mm_mat4d offset;
        offset.columns[3].xyz = -vec3d_init_from_vec3(center_of_mass);
        return object->transform * offset;
    }

    static constexpr mm_vec3 center_of_mass = {1, 0.5f, 1};
    c_vehicle_door_opening* door;
    mm_physics_scene_object_compound_shape* object;
};

struct harbour
{
    harbour(uint32_t barge_count, uint32_t thread_count, bool has_waves)
    {
        g_is_server = true;
        if (has_waves)
        {
            uint32_t random_state = 1;
            ocean.start_session(random_state, nullptr);
        }
        for (uint32_t i = 0; i < barge_count; ++i)
            barges.push_back(
                std::make_unique<barge>(world.physics, mm_vec3d{100 + i * 5.0, 0.5, i % 3 * 2.0}, 0.1 * i + 0.3));
        for (uint32_t i = 0; i < thread_count; ++i)
            threads.push_back(std::make_unique<mm_task_thread>("vehicle_tick"));
        world.physics.apply_commands();
    }
    ~harbour() { g_is_server = false; }

    void tick()
    {
        ocean.update(++tick_count);
        std::vector<std::unique_ptr<sampling>> tasks;
        for (const std::unique_ptr<barge>& item : barges)
        {
            c_vehicle_hull_inputs inputs;
            inputs.world_transform = item->body_transform();
            inputs.center_of_mass = barge::center_of_mass;
            item->hull.set_tick_inputs(inputs, ocean, *item->object);
            tasks.push_back(std::make_unique<sampling>(item->hull));
            threads[tasks.size() % threads.size()]->push_task(tasks.back().get());
        }
        for (size_t i = 0; i < barges.size(); ++i)
        {
            tasks[i]->wait();
            barges[i]->hull.finish_tick({ocean, weather, oil_spill, emitters, 1, tick_count});
            barges[i]->hull.post_forces(world.physics, *barges[i]->object);
        }
        world.tick();
    }

    struct sampling final : mm_thread_task
    {
        explicit sampling(c_vehicle_hull& hull) : hull(hull) {}
        ~sampling() override { wait_until_unused(); }
        void run() override { hull.sample_water(); }

        c_vehicle_hull& hull;
    };

    ticking_world world;
    c_scene_ocean ocean;
    c_scene_weather weather;
    c_scene_oil_spill oil_spill;
    c_scene_emitter_registry emitters;
    std::vector<std::unique_ptr<barge>> barges;
    std::vector<std::unique_ptr<mm_task_thread>> threads;
    uint32_t tick_count = 0;
};

} // namespace

TEST(floating_hull, floats_upright_until_its_door_opens)
{
    harbour harbour(1, 1, false);
    barge& barge = *harbour.barges[0];
    for (int i = 0; i < 60 * 15; ++i)
        harbour.tick();
    EXPECT_GT(barge.object->transform.columns[1].xyz.y, 0.999);
    // A mass of 250 displaces 2.5 m3 over a base of 2.25 x 2.25 m.
    EXPECT_NEAR(position_of(barge.object).y, 1.25 / 2 - 2.5 / (2.25 * 2.25), 0.02);
    const c_vehicle_compartment& room = *barge.hull.compartments[0];
    EXPECT_EQ(room.fill, 0);

    barge.door->open = true;
    for (int i = 0; i < 60 * 60 && position_of(barge.object).y > -5; ++i)
        harbour.tick();
    EXPECT_LT(position_of(barge.object).y, -5) << "sinks";
    EXPECT_GT(room.fill, 0.5);
    EXPECT_GT(room.contents.vol[fluid_sea_water], 0);
    EXPECT_LE(room.contents.vol_total, room.capacity);
}

TEST(floating_hull, moves_the_same_on_any_number_of_threads)
{
    const auto run = [](uint32_t thread_count)
    {
        harbour harbour(8, thread_count, true);
        for (int i = 0; i < 120; ++i)
        {
            if (i == 40)
                for (const std::unique_ptr<barge>& item : harbour.barges)
                    item->door->open = true;
            harbour.tick();
        }
        std::vector<mm_mat4d> state;
        for (const std::unique_ptr<barge>& item : harbour.barges)
            state.push_back(item->object->transform);
        return state;
    };
    const std::vector<mm_mat4d> alone = run(1);
    const std::vector<mm_mat4d> together = run(8);
    EXPECT_NE(alone[0].columns[3].xyz.y, alone[1].columns[3].xyz.y);
    EXPECT_EQ(std::memcmp(alone.data(), together.data(), alone.size() * sizeof(mm_mat4d)), 0);
}
