#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "physics/physics_scene_object.h"
#include "vehicle/body/block_body.h"

namespace
{

// Two adjacent compartments, with one door between them and one from the second to the sea at high x.
struct two_rooms : block_body
{
    two_rooms()
    {
        add_shell({0, 0, 0}, {12, 4, 4}, [](const mm_vec3i& v) { return v.x == 12 && v.y == 1 && v.z == 2; });
        for (int32_t y = 1; y <= 3; ++y)
            for (int32_t z = 1; z <= 3; ++z)
                if (y != 1 || z != 2)
                    add_block({6, y, z});
        inner = &add_door({6, 1, 2}, 0, 0);
        outer = &add_door({12, 1, 2}, 0, 0);
        build();
        first = hull.compartments[0].get();
        second = hull.compartments[1].get();
    }

    void fill(c_vehicle_compartment& room, e_fluid_type type, float share)
    {
        room.contents.vol[type] = room.capacity * share;
        room.contents.update_total();
        room.update_fill();
    }

    c_vehicle_door_opening* inner;
    c_vehicle_door_opening* outer;
    c_vehicle_compartment* first;
    c_vehicle_compartment* second;
};

struct door_flow : testing::Test
{
    void run(two_rooms& body, double height, int ticks)
    {
        const mm_vec3d position = {0, height, 0};
        const mm_physics_scene_object_box object(position, {1, 1, 1}, 100, 0, 0, false, false);
        c_vehicle_hull_inputs inputs;
        inputs.world_transform.columns[3].xyz = position;
        for (int i = 0; i < ticks; ++i)
        {
            body.hull.set_tick_inputs(inputs, ocean, object);
            body.hull.sample_water();
            body.hull.finish_tick({ocean, weather, oil_spill, emitters, 3, tick++});
        }
    }

    c_scene_ocean ocean;
    c_scene_weather weather;
    c_scene_oil_spill oil_spill;
    c_scene_emitter_registry emitters;
    uint32_t tick = 0;
    two_rooms body;
};

} // namespace

TEST_F(door_flow, compartments_equalize_and_conserve_volume)
{
    body.fill(*body.first, fluid_fresh_water, 0.8f);
    body.first->contents.temp = 80;
    const float total = body.first->contents.vol_total;
    run(body, 100, 60);
    EXPECT_EQ(body.second->fill, 0) << "the door is closed";
    body.inner->open = true;
    run(body, 100, 60 * 120);
    EXPECT_NEAR(body.first->fill, body.second->fill, 0.01);
    EXPECT_NEAR(body.first->contents.vol_total + body.second->contents.vol_total, total, total * 1e-3);
    EXPECT_NEAR(body.second->contents.temp, 80, 0.5);
}

TEST_F(door_flow, water_comes_in_below_the_surface_and_runs_out_above_it)
{
    body.outer->open = true;
    run(body, -10, 60 * 120);
    EXPECT_GT(body.second->fill, 0.95);
    EXPECT_GT(body.second->contents.vol[fluid_sea_water], 0);
    EXPECT_EQ(body.first->fill, 0);
    run(body, 10, 60 * 120);
    EXPECT_LT(body.second->fill, 0.1) << "down to the doorstep";
}

TEST_F(door_flow, sea_that_comes_and_goes_is_no_leak)
{
    constexpr int second = 60;
    const c_vehicle_door_link& door = *body.outer->link;
    const auto rise_and_fall = [&](double height, int seconds)
    {
        uint32_t leaking_ticks = 0;
        for (int i = 0; i < seconds * second; ++i)
        {
            constexpr double period = 8;
            run(body, height + 0.2 * std::sin(i * 2 * std::numbers::pi / (period * second)), 1);
            leaking_ticks += door.is_leaking();
        }
        return leaking_ticks;
    };
    body.outer->open = true;
    EXPECT_EQ(rise_and_fall(0.2, 60), 0u) << "the door is above the waves";
    EXPECT_GT(rise_and_fall(-0.25, 5), 2u * second) << "they come in";
    rise_and_fall(-0.5, 60);
    EXPECT_GT(body.second->fill, 0.3f);
    EXPECT_EQ(rise_and_fall(-0.5, 60), 0u) << "as in a well that is meant to be open";
}

TEST_F(door_flow, fuel_spills_into_the_sea)
{
    body.fill(*body.second, fluid_diesel, 0.9f);
    const float before = body.second->contents.vol_total;
    body.outer->open = true;
    run(body, 10, 60 * 20);
    const float spilled = before - body.second->contents.vol_total;
    EXPECT_GT(spilled, 1);
    for (int i = 0; i < 1000; ++i)
        (void)oil_spill.update();
    EXPECT_GT(oil_spill.get_oil_amount({3, 0, 0.5}), 0);
}

TEST_F(door_flow, docked_doors_join_their_compartments)
{
    two_rooms other;
    for (const auto& [mine, its] : {std::pair(body.outer, other.outer), {other.outer, body.outer}})
    {
        mine->is_docking = true;
        mine->linked_opening = its;
    }
    body.fill(*body.second, fluid_fresh_water, 0.8f);
    body.outer->open = true;
    run(other, 100, 1);
    run(body, 100, 60);
    EXPECT_EQ(other.second->fill, 0) << "the other door is closed";
    EXPECT_NEAR(body.second->fill, 0.8, 1e-5) << "and nothing gets out";
    other.outer->open = true;
    run(body, 100, 60 * 120);
    EXPECT_NEAR(body.second->fill, other.second->fill, 0.01);
}

TEST_F(door_flow, zero_volume_compartments_stay_finite)
{
    c_vehicle_compartment slit;
    slit.contents.vol_total = 5;
    slit.update_fill();
    EXPECT_EQ(slit.fill, 0);
    EXPECT_EQ(slit.get_water_level(), 0);
}
