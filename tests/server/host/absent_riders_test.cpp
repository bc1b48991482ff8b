// Players who leave the session while they sit in a vehicle.
#include "server/characters/shared_world.h"
#include "support/vehicle_rig.h"

namespace
{
struct absent_riders : shared_world
{
    bool is_seated_everywhere(uint32_t rider)
    {
        return copy_on(session.server, rider).is_seated() && copy_on(bob, rider).is_seated();
    }
    void leave(simulated_machine& client)
    {
        session.stop_client(client);
        ASSERT_TRUE(session.run_until([&] { return session.network.count_players() == 1; }, 600));
        session.run(300);
    }
};
} // namespace

TEST_F(absent_riders, keep_their_seat_in_flight_and_get_up_once_the_vehicle_is_parked)
{
    const mm_vec3d place = origin + mm_vec3d{0, 20, 0};
    const uint32_t vehicle = session.place_vehicle(make_rigid_transform(place, {}),
                                                   vehicle_design().add("seat", {0, 0, 0}).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    const uint32_t rider = id_of(ada);
    teleport(ada, place + mm_vec3d{0, 2, 0});
    ada.ask<c_client_to_server_request_attach_character_to_seat>(rider, c_component_address{vehicle, 0, {0, 0, 0}});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(rider); }, 600));

    leave(ada);
    EXPECT_TRUE(is_seated_everywhere(rider));
    simulated_machine& returned = session.start_client(11);
    ASSERT_TRUE(session.run_until(
        [&]
        {
            scene_of(returned).is_local_appearance_ready = true;
            return is_playing(returned) && own(returned).is_seated();
        },
        3000));

    leave(returned);
    for (simulated_machine* const machine : {&session.server, &bob})
        scene_of(*machine).physics->create_box(place - mm_vec3d{0, 2, 0}, {3, 1, 3}, 0, 0, 0, false, false);
    EXPECT_TRUE(session.run_until(
        [&] { return !copy_on(session.server, rider).is_seated() && !copy_on(bob, rider).is_seated(); }, 300));
}
