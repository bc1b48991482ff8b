// A trip from the start island, by keys and look direction, on a line that loses packets.
#include "characters/character.h"
#include "physics/physics_scene_object.h"
#include "server/player/interaction_session.h"
#include "server/player/sample_vehicle.h"
#include "vehicle/components/crew/seat.h"

namespace
{
// The sample boat off the end of the dock, bow to the sea, with a helm, a ladder at the stern and a rail.
struct voyage_slow : testing::Test
{
    static constexpr mm_vec3i helm = {0, 6, 4}, ladder = {4, 0, -13}, bow = {5, 5, 8};
    static constexpr mm_vec3d mooring = {0, -0.4, -72};

    voyage_slow()
    {
        session.server.settings.mode.infinite_fuel = session.server.settings.mode.infinite_batteries = true;
        EXPECT_TRUE(session.run_until(
            [&]
            {
                ada.application.scene->is_local_appearance_ready = bob.application.scene->is_local_appearance_ready =
                    true;
                return shared_world::is_playing(ada) && shared_world::is_playing(bob);
            }));
        vehicle_design parts;
        parts.add("seat", helm).link(helm + seat_axis_nodes[1], {0, 7, -5}, number_link);
        wire_axis(parts, helm, 0, "0-x*0.5", {4, 6, 0}, {0, 0, -17});
        for (int y = -3; y <= 7; ++y)
            parts.add("ladder", {ladder.x, y, ladder.z}).turn("1,0,0,0,0,-1,0,1,0");
        parts.fill({-8, 6, -11}, {-8, 7, 12}).fill({8, 6, -11}, {8, 7, 12}).fill({-7, 6, 12}, {7, 7, 12});
        mm_mat4d placement;
        mat4d_set_rotation_y(placement, pi);
        placement.columns[3].xyz = mooring;
        id = server.vehicles->add_record(placement).id;
        EXPECT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
            get_vehicle_file_path(id), mm_string(extend_sample("boat", parts))));
        EXPECT_TRUE(session.run_until(
            [&]
            {
                return std::ranges::all_of(
                    machines, [&](auto* machine)
                    { return machine->application.scene->local_vehicles->find_vehicle(id) != nullptr; });
            }));
    }

    static c_scene_object_character& own(simulated_machine& client) { return shared_world::own(client); }
    c_scene_vehicle& boat_on(simulated_machine& machine)
    {
        return *machine.application.scene->local_vehicles->find_vehicle(id);
    }
    mm_vec3d place(const mm_vec3i& voxel) { return get_component(boat_on(ada), voxel).get_world_position(); }
    mm_vec3d position_in_boat(simulated_machine& machine, uint32_t character)
    {
        return mat4d_inverse_transform_point(boat_on(machine).bodies[0]->physics_object->transform,
                                             shared_world::copy_on(machine, character).get_position());
    }
    // Moves Ada until she is within `reach` of the point, ignoring its height.
    void go_to(const std::function<mm_vec3d()>& get_target, double reach, uint32_t max_ticks)
    {
        shared_world::hold(ada, {character_button_up});
        EXPECT_TRUE(session.run_until(
            [&]
            {
                const mm_vec3d target = get_target(), position = own(ada).get_position();
                shared_world::face(ada, target);
                return std::hypot(target.x - position.x, target.z - position.z) < reach;
            },
            max_ticks))
            << own(ada).get_position().x << " " << own(ada).get_position().y << " " << own(ada).get_position().z;
        shared_world::hold(ada, {});
    }
    // Uses a seat or ladder with the key for seats.
    void use(const mm_vec3i& voxel, const std::function<bool()>& is_done)
    {
        for (int attempt = 0; attempt < 5 && !is_done(); ++attempt)
        {
            controls.look_at(place(voxel));
            controls.tap(action_use_seat);
        }
        ASSERT_TRUE(is_done()) << controls.tooltip.text.c_str();
    }

    simulated_session session{60, 0, e_test_world::islands};
    c_scene& server = *session.server.application.scene;
    simulated_machine& ada = session.start_client(11);
    simulated_machine& bob = session.start_client(12);
    const std::array<simulated_machine*, 3> machines = {&session.server, &ada, &bob};
    player_controls controls{session, ada};
    uint32_t id = 0;
};
} // namespace

TEST_F(voyage_slow, walks_swims_climbs_aboard_and_steers_with_a_passenger)
{
    session.line.loss = 0.05;
    go_to([] { return mm_vec3d{0, 2, -16}; }, 1, 3000);
    go_to([] { return mm_vec3d{0, 2, -61}; }, 1, 3000);
    EXPECT_TRUE(session.run_until([&] { return own(ada).is_swimming(); }, 300));
    go_to([&] { return place(ladder); }, 0.9, 3000);
    use(ladder, [&] { return own(ada).is_on_ladder(); });
    shared_world::hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder() && own(ada).ground.vehicle_id == id; }, 600));
    go_to([&] { return place(helm); }, 1.2, 600);
    use(helm, [&] { return own(ada).is_seated(); });
    bob.ask<c_client_to_server_request_teleport>(place(bow) + mm_vec3d{0, 1.2, 0});
    ASSERT_TRUE(session.run_until([&] { return own(bob).ground.vehicle_id == id; }, 300));
    session.run(60);

    const uint32_t captain = own(ada).record->id, passenger = own(bob).record->id;
    double worst = 0;
    const auto sail = [&](std::initializer_list<e_character_button> keys, auto is_done)
    {
        shared_world::hold(ada, keys);
        return session.run_until(
            [&]
            {
                worst = std::max(
                    {worst,
                     vec3d_distance(position_in_boat(ada, passenger), position_in_boat(session.server, passenger)),
                     vec3d_distance(position_in_boat(bob, captain), position_in_boat(session.server, captain))});
                return is_done();
            },
            5000);
    };
    const mm_mat4d& hull = boat_on(session.server).bodies[0]->physics_object->transform;
    const auto get_distance = [&, start = hull.columns[3].xyz] { return vec3d_distance(hull.columns[3].xyz, start); };
    ASSERT_TRUE(sail({character_button_up}, [&] { return get_distance() > 30; })) << get_distance();
    const mm_vec3d heading = hull.columns[2].xyz;
    EXPECT_TRUE(sail({character_button_up, character_button_right},
                     [&] { return vec3d_dot(hull.columns[2].xyz, heading) < 0.7; }));
    EXPECT_LT(worst, 0.5);
    EXPECT_EQ(own(bob).ground.vehicle_id, id);
    EXPECT_TRUE(own(ada).is_seated());
}
