// Trips in the sample fishing boat, by keys and look direction, on a line that loses packets.
#include "characters/character.h"
#include "environment/weather/scene_weather.h"
#include "physics/physics_scene_object.h"
#include "server/player/interaction_session.h"
#include "server/player/sample_vehicle.h"
#include "vehicle/components/crew/seat.h"

namespace
{
// Two players and a moored boat, bow to -z, in a fresh breeze.
struct sailing : testing::Test
{
    static constexpr mm_vec3i helm = {0, 7, 4}, ladder = {4, 0, -21}, deck = {-4, 6, -6};

    sailing(e_test_world world, const mm_vec3d& mooring) : session(60, 0, world)
    {
        EXPECT_TRUE(session.run_until(
            [&]
            {
                ada.application.scene->is_local_appearance_ready = bob.application.scene->is_local_appearance_ready =
                    true;
                return shared_world::is_playing(ada) && shared_world::is_playing(bob);
            }));
        for (simulated_machine* const machine : machines) // in other weather, a client would have other waves
        {
            c_game_mode_settings& rules = machine->settings.mode;
            rules.infinite_fuel = rules.infinite_batteries = rules.override_weather = true;
            machine->application.scene->weather->wind_override = {0.25f, 0.25f};
        }
        if (world == e_test_world::bare_ocean)
            for (simulated_machine* const client : {&ada, &bob})
                client->ask<c_client_to_server_request_teleport>(mooring + mm_vec3d{10, 0, 0});
        mm_mat4d placement;
        mat4d_set_rotation_y(placement, pi);
        placement.columns[3].xyz = mooring;
        id = session.place_vehicle(placement, make_boarding_boat());
        EXPECT_TRUE(session.run_until_loaded(id));
        session.line.loss = 0.05;
    }

    static c_scene_object_character& own(simulated_machine& client) { return shared_world::own(client); }
    c_scene_vehicle& boat_on(simulated_machine& machine)
    {
        return *machine.application.scene->local_vehicles->find_vehicle(id);
    }
    const mm_mat4d& get_hull() { return boat_on(session.server).bodies[0]->physics_object->transform; }
    mm_vec3d place(const mm_vec3i& voxel) { return get_component(boat_on(ada), voxel).get_world_position(); }
    mm_vec3d position_in_boat(simulated_machine& machine, uint32_t character)
    {
        return mat4d_inverse_transform_point(boat_on(machine).bodies[0]->physics_object->transform,
                                             shared_world::copy_on(machine, character).get_position());
    }
    void bring_passenger_aboard()
    {
        bob.ask<c_client_to_server_request_teleport>(place(deck) + mm_vec3d{0, 1.2, 0});
        ASSERT_TRUE(session.run_until([&] { return own(bob).ground.vehicle_id == id; }, 300));
        session.run(60);
    }
    // Ada holds the keys that `choose_keys` returns in each tick, until it returns none.
    [[nodiscard]] bool sail(const std::function<std::vector<e_character_button>()>& choose_keys, uint32_t max_ticks)
    {
        const uint32_t captain = own(ada).record->id, passenger = own(bob).record->id;
        std::vector<e_character_button> held;
        return session.run_until(
            [&]
            {
                worst_error = std::max(
                    {worst_error,
                     vec3d_distance(position_in_boat(ada, passenger), position_in_boat(session.server, passenger)),
                     vec3d_distance(position_in_boat(bob, captain), position_in_boat(session.server, captain))});
                if (const std::vector<e_character_button> keys = choose_keys(); keys != held)
                    shared_world::hold(ada, held = keys);
                return held.empty();
            },
            max_ticks);
    }
    void expect_both_aboard()
    {
        EXPECT_LT(worst_error, 0.5) << "one player saw the other in the wrong place aboard";
        EXPECT_EQ(own(bob).ground.vehicle_id, id);
        EXPECT_TRUE(own(ada).is_seated());
    }

    simulated_session session;
    c_scene& server = *session.server.application.scene;
    simulated_machine& ada = session.start_client(11);
    simulated_machine& bob = session.start_client(12);
    const std::array<simulated_machine*, 3> machines = {&session.server, &ada, &bob};
    std::optional<player_controls> controls{std::in_place, session, ada};
    uint32_t id = 0;
    double worst_error = 0;
};

// The boat is off the end of the start island's dock.
struct voyage_slow : sailing
{
    voyage_slow() : sailing(e_test_world::islands, {0, -0.4, -74}) {}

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
            controls->look_at(place(voxel));
            controls->tap(action_use_seat);
        }
        ASSERT_TRUE(is_done()) << controls->tooltip.text.c_str();
    }
};

struct open_sea_slow : sailing
{
    open_sea_slow() : sailing(e_test_world::bare_ocean, {30000, -0.4, 30000}) {}
};
} // namespace

TEST_F(voyage_slow, walks_swims_climbs_aboard_and_steers_with_a_passenger)
{
    go_to([] { return mm_vec3d{0, 2, -16}; }, 1, 3000);
    go_to([] { return mm_vec3d{0, 2, -61}; }, 1, 3000);
    EXPECT_TRUE(session.run_until([&] { return own(ada).is_swimming(); }, 300));
    go_to([&] { return place(ladder); }, 0.9, 3000);
    use(ladder, [&] { return own(ada).is_on_ladder(); });
    shared_world::hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder() && own(ada).ground.vehicle_id == id; }, 600));
    for (const mm_vec3i& beside_engine : {mm_vec3i{4, 6, -12}, {3, 6, -4}})
        go_to([&] { return place(beside_engine); }, 0.5, 600);
    go_to([&] { return place(helm); }, 1.2, 600);
    use(helm, [&] { return own(ada).is_seated(); });
    bring_passenger_aboard();

    const mm_mat4d start = get_hull();
    EXPECT_TRUE(sail(
        [&]() -> std::vector<e_character_button>
        {
            if (vec3d_distance(get_hull().columns[3].xyz, start.columns[3].xyz) < 30)
                return {character_button_up};
            const bool has_turned = vec3d_dot(get_hull().columns[2].xyz, start.columns[2].xyz) < 0.7;
            return has_turned ? std::vector<e_character_button>()
                              : std::vector{character_button_up, character_button_right};
        },
        5000));
    expect_both_aboard();
}

TEST_F(open_sea_slow, boat_keeps_its_course_and_is_steered_for_a_kilometer)
{
    ada.ask<c_client_to_server_request_attach_character_to_seat>(own(ada).record->id, c_component_address{id, 0, helm});
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 60));
    bring_passenger_aboard();
    const mm_mat4d start = get_hull();
    const auto get_distance = [&] { return vec3d_distance(get_hull().columns[3].xyz, start.columns[3].xyz); };
    const auto get_drift = [&] { return vec3d_dot(get_hull().columns[2].xyz, start.columns[0].xyz); }; // to the right
    // Where the bow will point in two seconds, as a helmsman would judge it.
    const auto foresee_drift = [&]
    { return get_drift() + 2 * boat_on(session.server).bodies[0]->physics_object->angular_velocity.y; };
    ASSERT_TRUE(sail(
        [&]() -> std::vector<e_character_button>
        {
            if (get_distance() < 150)
                return {character_button_up};
            return {};
        },
        5000));
    EXPECT_LT(std::abs(get_drift()), 0.6) << "it veers more than the breeze turns it";

    ASSERT_TRUE(sail(
        [&]() -> std::vector<e_character_button>
        {
            if (get_distance() > 1000)
                return {};
            if (std::abs(foresee_drift()) < 0.1)
                return {character_button_up};
            return {character_button_up, foresee_drift() > 0 ? character_button_left : character_button_right};
        },
        15000))
        << get_distance();
    EXPECT_LT(std::abs(get_drift()), 0.3);
    expect_both_aboard();
}

TEST_F(open_sea_slow, passenger_wakes_up_on_deck_after_a_restart)
{
    bring_passenger_aboard();
    session.server.save();
    controls.reset();
    session.restart_server();
    simulated_machine& returned = session.start_client(12);
    ASSERT_TRUE(session.run_until(
        [&]
        {
            returned.application.scene->is_local_appearance_ready = true;
            return shared_world::is_playing(returned);
        }));
    session.run(120);
    EXPECT_EQ(own(returned).ground.vehicle_id, id) << own(returned).get_position().y;
}

TEST_F(open_sea_slow, passenger_who_reconnects_stays_on_the_deck_of_a_moving_boat)
{
    ada.ask<c_client_to_server_request_attach_character_to_seat>(own(ada).record->id, c_component_address{id, 0, helm});
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 60));
    bring_passenger_aboard();
    const uint32_t passenger = own(bob).record->id;
    shared_world::hold(ada, {character_button_up});
    const auto get_speed = [&]
    { return vec3_length(boat_on(session.server).bodies[0]->physics_object->linear_velocity); };
    ASSERT_TRUE(session.run_until([&] { return get_speed() > 4; }, 3000)) << get_speed();
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return session.network.count_players() == 1; }, 600));
    const mm_vec3d left_at = position_in_boat(session.server, passenger);

    simulated_machine& returned = session.start_client(12);
    double worst_distance = 0;
    ASSERT_TRUE(session.run_until(
        [&]
        {
            returned.application.scene->is_local_appearance_ready = true;
            worst_distance =
                std::max(worst_distance, vec3d_distance(position_in_boat(session.server, passenger), left_at));
            return shared_world::is_playing(returned);
        }));
    session.run(120);
    EXPECT_GT(get_speed(), 2);
    EXPECT_EQ(own(returned).ground.vehicle_id, id) << own(returned).get_position().y;
    EXPECT_LT(vec3d_distance(position_in_boat(returned, passenger), left_at), 1);
    EXPECT_LT(worst_distance, 1) << "the others saw them leave the deck";
}
