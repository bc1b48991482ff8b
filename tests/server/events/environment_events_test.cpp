// Weather, hazard and fire events, from the server to a client's world.
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "game/events/event_handlers.h"
#include "network/events/object_events.h"
#include "network/requests/interaction_requests.h"
#include "platform/role.h"
#include "server/vehicle_texts.h"
#include "support/session_in_memory.h"
#include "support/simulated/simulated_session.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

namespace
{
struct environment_events : testing::Test
{
    environment_events() { g_is_server = true; }

    // Applies all events that the server has sent to the guest.
    void pass_on()
    {
        g_is_server = false;
        apply_game_events(client.session, *guest.get_events());
        g_is_server = true;
        guest.get_events()->clear();
    }
    static c_vehicle_body_fire& add_burning_body(const session_in_memory& machine, uint32_t body_id)
    {
        c_vehicle_local_container& vehicles = *machine.application.scene->local_vehicles;
        c_vehicle_local_container_entry& entry =
            vehicles.entries.empty() ? vehicles.add_entry(7, {}) : *vehicles.entries[0];
        entry.state = e_vehicle_entry_state::ready;
        c_scene_vehicle_body& body = entry.vehicle->add_body(body_id);
        body.fire.ignite(body.simulation, {}, 2);
        return body.fire;
    }

    session_in_memory server, client;
    mm_network_peer& guest = server.join(1, {});
};
} // namespace

TEST_F(environment_events, weather_event_carries_the_wind_direction)
{
    c_scene_weather& weather = *server.application.scene->weather;
    weather.wind_direction_override = 2.5f;
    weather.set_weather(0.1f, 0.2f, 0.3f, server.network);
    pass_on();
    const c_scene_weather& seen = *client.application.scene->weather;
    EXPECT_EQ(seen.wind_direction_override, 2.5f);
    EXPECT_EQ(seen.fog_override.target, 0.1f);
    EXPECT_EQ(seen.rain_override.target, 0.2f);
    EXPECT_EQ(seen.wind_override.target, 0.3f);
}

TEST_F(environment_events, a_hull_fire_that_is_out_on_one_machine_goes_out_on_all)
{
    const c_vehicle_body_fire *const burning_on[] = {&add_burning_body(server, 4), &add_burning_body(client, 4)},
                                     *const put_out[] = {&add_burning_body(server, 9), &add_burning_body(client, 9)};
    server.ask<c_client_to_server_request_extinguish_vehicle_body_fire>(guest, 7u, 4u); // not sent to the guest yet
    guest.add_loaded_vehicle(7);
    server.ask<c_client_to_server_request_extinguish_vehicle_body_fire>(guest, 7u, 9u);
    server.ask<c_client_to_server_request_extinguish_vehicle_body_fire>(guest, 8u, 4u); // an unknown vehicle
    EXPECT_EQ(guest.get_events()->size(), 1u);
    pass_on();
    for (const int machine : {0, 1})
    {
        EXPECT_EQ(put_out[machine]->count_cells(), 0u);
        EXPECT_EQ(burning_on[machine]->count_cells(), 1u);
    }
}

TEST_F(environment_events, particles_rise_and_the_smoke_of_a_flare_follows_it)
{
    // all these particle kinds move along their local y axis
    c_particle_manager& particles = *client.application.scene->particles;
    c_event_list& told = *guest.get_events();
    for (const int32_t kind : {37, -1, 36})
        send_record<c_server_to_client_event_pfx_play_once>(told, kind, mm_vec3d(), 0.0f, 1.0f);
    auto launch = std::make_unique<c_server_to_client_event_launch_flare>();
    launch->velocity = {0, 0, -50};
    told.push_back(std::move(launch));
    pass_on();
    ASSERT_EQ(particles.emitters.size(), 2u) << "none for a kind that doesn't exist";
    EXPECT_EQ(particles.emitters[0]->particles[0].velocity, mm_vec3(0, 1, 0));
    EXPECT_EQ(particles.emitters[1]->particles[0].velocity, mm_vec3(0, 0, -0.1f));
}

TEST(environment_over_the_wire, late_joiner_gets_wind_and_tornadoes_as_they_are)
{
    simulated_session session;
    c_scene_weather& weather = *session.server.application.scene->weather;
    weather.wind_direction_override = 2.5f;
    weather.spawn_tornado(-9000, 0, 0);
    weather.tornadoes[0].active_factor = 1;
    weather.despawn_tornadoes();
    weather.spawn_tornado(9000, 0, 0);

    const c_scene& seen = *session.start_client(2).application.scene;
    ASSERT_TRUE(session.run_until([&] { return !seen.weather->tornadoes.empty(); }));
    ASSERT_EQ(weather.tornadoes.size(), 2u);
    ASSERT_EQ(seen.weather->tornadoes.size(), 2u);
    for (uint32_t i = 0; i < 2; ++i)
    {
        EXPECT_EQ(seen.weather->tornadoes[i].is_active, i == 1);
        EXPECT_NEAR(seen.weather->tornadoes[i].active_factor, weather.tornadoes[i].active_factor, 0.05);
        EXPECT_NEAR(seen.weather->tornadoes[i].top_pos.x, weather.tornadoes[i].top_pos.x, 100);
    }
    EXPECT_EQ(seen.weather->wind_direction_override, 2.5f);
}

TEST(environment_over_the_wire, a_hose_on_either_side_puts_out_a_hull_for_both)
{
    simulated_session session;
    c_scene& world = *session.server.application.scene;
    mm_mat4d transform;
    transform.columns[3].xyz = {50, 30, 0};
    c_vehicle_record& record = world.vehicles->add_record(transform);
    record.is_static = true;
    ASSERT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
        get_vehicle_file_path(record.id), mm_string(vehicle_text({row_of_blocks(3)}))));
    c_scene& seen = *session.start_client(2).application.scene;
    ASSERT_TRUE(session.run_until([&] { return seen.local_vehicles->find_vehicle(record.id) != nullptr; }, 100000));
    c_scene_vehicle_body* const bodies[] = {world.local_vehicles->find_vehicle(record.id)->bodies[0].get(),
                                            seen.local_vehicles->find_vehicle(record.id)->bodies[0].get()};
    const auto count_cells = [&] { return bodies[0]->fire.count_cells() + bodies[1]->fire.count_cells(); };

    for (c_scene* const spraying : {&world, &seen})
    {
        for (c_scene_vehicle_body* body : bodies)
            body->fire.ignite(body->simulation, {}, 2);
        session.run(60);
        ASSERT_EQ(count_cells(), 2u);
        const mm_shared_ptr<c_particle_water_trail> hose = spraying->water_trails->add_trail(true);
        for (int i = 0; i < 2; ++i)
            hose->push({50.25, 33, 0}, {0, -0.5f, 0}, false, {}, 1);
        EXPECT_TRUE(session.run_until([&] { return count_cells() == 0; }, 200));
        session.run(60); // until both sides have exchanged their events
    }
}
