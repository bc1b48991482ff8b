#include "environment/ocean/scene_ocean.h"
#include "physics/physics_scene_object.h"
#include "server/characters/shared_world.h"
#include "support/sample_file.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"

#include <map>

namespace
{
using swimming_slow = shared_world;
} // namespace

// Neither presses a key: the player reads their map, and the survivor waits for a boat.
TEST_F(swimming_slow, resting_swimmers_keep_their_heads_out_of_the_waves)
{
    teleport(ada, {origin.x + 100, 0, origin.z});
    const uint32_t survivor = add_survivor({origin.x + 110, 0, origin.z});
    for (const float wind : {0.4f, 0.6f})
    {
        session.server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, wind);
        session.run(15 * 60);
        constexpr int ticks = 40 * 60;
        int player_breaths = 0, survivor_breaths = 0;
        float lowest = 1e9f, highest = -1e9f;
        for (int i = 0; i < ticks; ++i)
        {
            session.run(1);
            const c_scene_object_character& waiting = copy_on(session.server, survivor);
            player_breaths += own(ada).submersion < 0.95f;
            survivor_breaths += waiting.submersion < 0.95f;
            const float level = server.ocean->get_surface_height(waiting.get_position());
            lowest = std::min(lowest, level);
            highest = std::max(highest, level);
        }
        SCOPED_TRACE("wind " + std::to_string(wind) + ", waves " + std::to_string(highest - lowest) + " m high");
        RecordProperty("breaths", std::to_string(player_breaths) + " " + std::to_string(survivor_breaths));
        EXPECT_GT(player_breaths, ticks * 95 / 100);
        EXPECT_GT(survivor_breaths, ticks * 95 / 100);
        EXPECT_GT(highest - lowest, 2 * wind) << "there are no waves";
    }
    EXPECT_GT(own(ada).record->pseudo_health, 90);
    EXPECT_GT(copy_on(session.server, survivor).record->pseudo_health, 90);
}

TEST_F(swimming_slow, survivors_come_up_from_a_sunken_boat_before_they_drown)
{
    constexpr double depth = 15;
    const uint32_t survivor = add_survivor({origin.x + 110, -depth, origin.z});
    const c_scene_object_character& swimmer = copy_on(session.server, survivor);
    EXPECT_TRUE(session.run_until([&] { return swimmer.submersion < 0.95f; }, 10 * 60));
    session.run(5 * 60);
    EXPECT_EQ(swimmer.record->pseudo_health, 100);
}

TEST_F(swimming_slow, players_haul_themselves_over_low_sides_but_not_over_high_ones)
{
    constexpr int high = 16;       // voxels; the others reach less than 0.5 m above the water
    std::map<int, uint32_t> decks; // by height
    for (const int height : {1, 4, high})
    {
        vehicle_design design;
        design.fill({-12, 0, -12}, {12, height - 1, 12});
        if (height == high) // A raft would bob.
            design.make_static();
        const mm_vec3d place = {origin.x + 100 + 10 * height, 0, origin.z};
        decks[height] = session.place_vehicle(make_rigid_transform(place, {}), design.to_xml());
        ASSERT_TRUE(session.run_until_loaded(decks[height]));
    }
    for (const float wind : {0.0f, 0.4f})
    {
        session.server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, wind);
        session.run(15 * 60);
        for (const auto& [height, id] : decks)
            for (const mm_vec3d side : {mm_vec3d{-4.5, 0, 0}, mm_vec3d{0.5, 0, 4.5}, mm_vec3d{4.5, 0, -1.5}})
            {
                SCOPED_TRACE(std::to_string(height) + " voxels high, wind " + std::to_string(wind));
                const c_scene_vehicle& deck = *scene_of(ada).local_vehicles->find_vehicle(id);
                const auto get_middle = [&] { return deck.bodies[0]->physics_object->transform.columns[3].xyz; };
                hold(ada, {});
                const mm_vec3d start = get_middle() + side;
                teleport(ada, {start.x, -0.5, start.z});
                ASSERT_TRUE(session.run_until([&] { return own(ada).is_swimming(); }, 120));
                hold(ada, {character_button_up});
                const bool is_aboard = session.run_until(
                    [&]
                    {
                        face(ada, get_middle());
                        const mm_vec3d place = mat4d_inverse_transform_point(deck.bodies[0]->physics_object->transform,
                                                                             own(ada).get_position());
                        return place.y > height * voxel_size / 2 && std::abs(place.x) < 3 && std::abs(place.z) < 3;
                    },
                    10 * 60);
                EXPECT_EQ(is_aboard, height != high);
            }
    }
}

TEST_F(swimming_slow, parked_vehicles_stay_where_they_are_below_a_storm)
{
    std::map<std::string, uint32_t> parked;
    for (const char* const name : {"car", "crane_truck", "helicopter"})
    {
        const mm_vec3d place = origin + mm_vec3d{10.0 * static_cast<double>(parked.size()), 1, 20};
        parked[name] = session.place_vehicle(make_rigid_transform(place, {}), read_example_vehicle(name));
        ASSERT_TRUE(session.run_until_loaded(parked[name]));
    }
    session.run(600);
    const auto get_place = [&](uint32_t id)
    { return server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object->transform.columns[3].xyz; };
    std::map<std::string, mm_vec3d> start;
    for (const auto& [name, id] : parked)
        start[name] = get_place(id);
    constexpr float strong_gale = 0.6f; // 24 m/s
    session.server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, strong_gale);
    session.run(60 * 60);
    for (const auto& [name, id] : parked)
        EXPECT_LT(vec3d_distance(get_place(id), start[name]), 0.5) << name;
}
