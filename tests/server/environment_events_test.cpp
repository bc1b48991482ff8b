// What players are told of weather, hazards and fire, and what they make of it.
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "network/requests/interaction_requests.h"
#include "platform/role.h"
#include "server/events/event_handlers.h"
#include "server/session_in_memory.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

namespace
{
struct environment_events : testing::Test
{
    environment_events() { g_is_server = true; }

    // All that the server has told its guest.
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

TEST_F(environment_events, the_weather_brings_the_direction_of_the_wind_along)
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
    server.ask<c_client_to_server_request_extinguish_vehicle_body_fire>(guest, 7u, 9u);
    server.ask<c_client_to_server_request_extinguish_vehicle_body_fire>(guest, 8u, 4u); // of no vehicle that is here
    EXPECT_EQ(guest.get_events()->size(), 2u);
    pass_on();
    for (const int machine : {0, 1})
    {
        EXPECT_EQ(put_out[machine]->count_cells(), 0u);
        EXPECT_EQ(burning_on[machine]->count_cells(), 1u);
    }
}

TEST_F(environment_events, particles_rise_and_the_smoke_of_a_flare_follows_it)
{
    c_particle_manager& particles = *client.application.scene->particles; // all of its kinds fly along their own y
    c_event_list& told = *guest.get_events();
    for (const int32_t kind : {37, -1, 36})
        record_sender<c_server_to_client_event_pfx_play_once>()(told, kind, mm_vec3d(), 0.0f, 1.0f);
    auto launch = std::make_unique<c_server_to_client_event_launch_flare>();
    launch->velocity = {0, 0, -50};
    told.push_back(std::move(launch));
    pass_on();
    ASSERT_EQ(particles.emitters.size(), 2u) << "none for a kind that doesn't exist";
    EXPECT_EQ(particles.emitters[0]->particles[0].velocity, mm_vec3(0, 1, 0));
    EXPECT_EQ(particles.emitters[1]->particles[0].velocity, mm_vec3(0, 0, -0.1f));
}
