// People in and beside doors that move.
#include "physics/joints/physics_constraint.h"
#include "server/characters/shared_world.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/propulsion/doors/door_manual.h"

namespace
{
struct doorway : shared_world
{
    static constexpr const char* upright = "1,0,0,0,1,0,0,0,1";

    // Builds a fixed door whose middle is at this height above the floor. `corner` is any voxel of its frame.
    void build(const vehicle_design& design, const mm_vec3i& corner, double height)
    {
        frame = corner;
        place = origin + mm_vec3d{next_x, height, 0};
        next_x += 6;
        id = session.place_vehicle(make_rigid_transform(place, {}), vehicle_design(design).make_static().to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
    }
    c_scene_vehicle_component_door& door_on(simulated_machine& machine) const
    {
        return get_component<c_scene_vehicle_component_door>(*scene_of(machine).local_vehicles->find_vehicle(id),
                                                             frame);
    }
    void move_door(bool is_open)
    {
        for (simulated_machine* const machine : machines)
        {
            machine->settings.mode.infinite_batteries = true;
            auto& door = door_on(*machine);
            if (auto* const manual = dynamic_cast<c_scene_vehicle_component_door_manual_base*>(&door))
                manual->set_open(*scene_of(*machine).physics, is_open);
            else
                door.open_input.value = is_open;
        }
        session.run(150);
    }
    void expect_open(bool is_open)
    {
        for (simulated_machine* const machine : machines)
            EXPECT_EQ(door_on(*machine).opening->open, is_open);
    }

    uint32_t id = 0;
    mm_vec3i frame;
    mm_vec3d place;
    double next_x = 3;
};
} // namespace

TEST_F(doorway, closes_once_nobody_is_in_it)
{
    const struct
    {
        const char *definition, *rotation;
        mm_vec3i corner;
        double height, soles;
    } doors[] = {{"door", upright, {0, 4, 2}, 1.125, 0.25},
                 {"hatch", upright, {2, 0, 0}, 1, 0},
                 {"door_manual_sliding_small", upright, {2, 0, 0}, 1, 0},
                 {"door_manual_small", "1,0,0,0,0,-1,0,1,0", {2, 0, 0}, 1, 0}, // its leaf hangs down
                 {"door_manual_small", "1,0,0,0,0,1,0,-1,0", {2, 0, 0}, 1, 0}, // its leaf stands up
                 {"door_dock_small", "1,0,0,0,0,-1,0,1,0", {2, 0, 0}, 1, 0}};
    for (const auto& [definition, rotation, corner, height, soles] : doors)
    {
        SCOPED_TRACE(definition);
        build(vehicle_design().add(definition, {}).turn(rotation), corner, height);
        move_door(true);
        const mm_vec3d middle = {place.x, origin.y + soles + c_scene_object_character::half_height, place.z};
        teleport(ada, middle);
        session.run(60);
        move_door(false);
        expect_open(true);
        for (simulated_machine* const machine : machines)
        {
            EXPECT_LT(vec3d_distance(copy_on(*machine, id_of(ada)).get_position(), middle), 0.1);
            EXPECT_NEAR(door_on(*machine).joint->get_value(), door_on(ada).joint->get_value(), 0.02);
        }
        teleport(ada, origin + mm_vec3d{0, 1, 0});
        session.run(150);
        expect_open(false);
    }
}

// Otherwise a player could lock others in.
TEST_F(doorway, opens_against_somebody_who_stands_in_the_way)
{
    build(vehicle_design().add("door_manual_small", {}), {2, 0, 0}, 1);
    teleport(ada, place + mm_vec3d{0, -0.2, -0.45});
    session.run(60);
    move_door(true);
    expect_open(true);
    EXPECT_LT(own(ada).get_position().z, place.z - 0.7) << "pushed aside";
    EXPECT_NEAR(own(ada).get_position().y, place.y - 0.2, 0.1);
}

// The open leaf of a submarine's hatch is part of the deck.
TEST_F(doorway, closes_below_somebody_who_stands_on_its_leaf)
{
    build(vehicle_design().add("hatch", {}).fill({-2, 0, -6}, {2, 0, -6}), {2, 0, 0}, 1);
    move_door(true);
    teleport(ada, place + mm_vec3d{0, 1, -0.9});
    session.run(60);
    move_door(false);
    expect_open(false);
}
