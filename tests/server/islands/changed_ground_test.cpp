// Worlds that were saved before an update changed the ground of an island.
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/events/character_control_events.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "support/captured_log.h"
#include "support/simulated/simulated_session.h"
#include "support/vehicle_rig.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <gtest/gtest.h>

TEST(changed_ground_slow, what_a_save_has_inside_the_ground_stands_on_top)
{
    simulated_session session{60, 1, e_test_world::islands};
    const auto get_scene = [&]() -> c_scene& { return *session.server.application.scene; };
    const auto get_height = [&](const mm_vec3d& position)
    {
        mm_ring_queue<mm_raycast_hit> hits;
        EXPECT_TRUE(get_scene().physics->raycast_all({position + mm_vec3d{0, 100, 0}, position - mm_vec3d{0, 100, 0}},
                                                     hits, collision::ray_group, collision::fixed));
        return hits.empty() ? 0 : hits[0].point.y;
    };
    session.join(10);

    const std::string slab = vehicle_design().fill({-4, 0, -4}, {4, 1, 4}).to_xml();
    struct parked
    {
        const char* name;
        mm_vec3d place; // at the time of the save
        bool is_buried;
        uint32_t id = 0;
    } vehicles[] = {{"below the summit", {-10, 5, 150}, true}, {"on top of that", {-10, 5.5, 150}, true},
                    {"upside down", {30, 4, 190}, true},       {"just below the hillside", {0, 23.8, 160}, true},
                    {"in the shed", {-12, 2.3, 20}, false},    {"in the yard", {10, 2.3, 10}, false}};
    for (parked& vehicle : vehicles)
        vehicle.id = session.place_vehicle(make_rigid_transform(vehicle.place + mm_vec3d{0, 60, 0}, {}), slab);
    for (const parked& vehicle : vehicles)
        ASSERT_TRUE(session.run_until_loaded(vehicle.id));
    for (const parked& vehicle : vehicles)
    {
        mm_mat4d place = make_rigid_transform(vehicle.place, {});
        if (std::string_view(vehicle.name) == "upside down")
            mat4d_set_rotation_z(place, pi_f64);
        get_scene().local_vehicles->find_vehicle(vehicle.id)->set_transform(*get_scene().physics, place);
    }
    session.run(1); // the records follow
    const uint32_t crate =
        get_scene().dynamics->add_object(make_rigid_transform({-10, 6.1, 150}, {}), e_dynamic_object_type{2}).id;
    const uint32_t lost =
        get_scene().dynamics->spawn_object(make_rigid_transform({-50, 3, 150}, {}), e_dynamic_object_type::loot)->id;
    c_pseudo_object& absent =
        get_scene().dynamics->spawn_character(make_rigid_transform({-40, 3, 150}, {}), e_char_type::player, 0, 0, {});
    absent.char_steam_id = 11;
    const uint32_t unloaded = session.place_vehicle(make_rigid_transform({-25, 5, 150}, {}), slab);
    session.server.save();

    const captured_log log;
    session.restart_server();
    const bare_client& returned = session.join(11);
    session.join(10);
    for (const parked& vehicle : vehicles)
        ASSERT_TRUE(session.run_until_loaded(vehicle.id));
    ASSERT_TRUE(session.run_until_loaded(unloaded));
    session.run(300);
    for (const parked& vehicle : vehicles)
    {
        const mm_mat4d& transform =
            get_scene().local_vehicles->find_vehicle(vehicle.id)->bodies[0]->physics_object->transform;
        const mm_vec3d& position = transform.columns[3].xyz;
        const mm_vec3d offset = position - vehicle.place;
        EXPECT_LT(std::hypot(offset.x, offset.z), 1) << vehicle.name;
        EXPECT_GT(transform.columns[1].xyz.y, 0.8) << vehicle.name;
        if (vehicle.is_buried)
        {
            EXPECT_NEAR(position.y - get_height(position), 0.5, 0.6) << vehicle.name;
        }
        else
        {
            EXPECT_NEAR(offset.y, 0, 0.3) << vehicle.name;
        }
        const std::string line = "Vehicle " + std::to_string(vehicle.id) + " was inside the ground";
        EXPECT_EQ(log.text().find(line) != std::string::npos, vehicle.is_buried) << log.text();
    }
    const mm_vec3d& first_place = get_scene().vehicles->find_record(unloaded)->get_position();
    EXPECT_NEAR(first_place.y - get_height(first_place), 0.5, 0.6) << "a vehicle that had never been loaded";
    const mm_vec3d& cargo = get_scene().dynamics->find_object(crate)->get_position();
    EXPECT_GT(cargo.y, get_height(cargo)) << "what was on board comes along";
    const mm_vec3d& found = get_scene().dynamics->find_object(lost)->get_position();
    EXPECT_NEAR(found.y - get_height(found), 0.4, 0.3) << "a crate that lay there alone";
    const auto moves = returned.get_events<c_server_to_client_event_teleport_player>();
    ASSERT_EQ(moves.size(), 1u) << "a player who had logged off there";
    EXPECT_GT(moves[0]->position.y, get_height(moves[0]->position));
}
