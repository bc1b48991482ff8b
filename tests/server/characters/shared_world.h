// A server and two complete clients, whose players stand on a floor high above the world.
#pragma once

#include "characters/character_actions.h"
#include "foundation/math/rigid_transform.h"
#include "game/characters/equipment.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "support/simulated/simulated_session.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

struct shared_world : testing::Test
{
    static constexpr mm_vec3d origin = {30000, 100, 30000}; // on the floor, over open sea

    explicit shared_world(e_test_world world = e_test_world::bare_ocean) : session(60, 0, world)
    {
        enter_world(session, {&ada, &bob});
        session.server.ask<c_client_to_server_request_set_weather_stepping>(false);
        session.server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, /*wind*/ 0.2f);
        for (simulated_machine* const machine : machines)
        {
            machine->settings.difficulty.player_damage = machine->settings.difficulty.npc_damage = true;
            add_floor(*machine);
        }
        teleport(ada, origin + mm_vec3d{0, 1, 0});
        teleport(bob, origin + mm_vec3d{-5, 1, 0});
        session.run(60);
    }

    static c_scene& scene_of(simulated_machine& machine) { return *machine.application.scene; }
    static c_scene_object_character& own(simulated_machine& client) { return *scene_of(client).get_local_character(); }
    static uint32_t id_of(simulated_machine& client) { return own(client).record->id; }
    static c_scene_object_character& copy_on(simulated_machine& machine, uint32_t id)
    {
        c_scene_object_character* const character = scene_of(machine).dynamics->find_character(id);
        if (!character)
            throw std::runtime_error("the character has no body on this machine");
        return *character;
    }
    static void hold(simulated_machine& client, const std::vector<e_character_button>& buttons)
    {
        c_character_input& input = client.application.simulation->player_input;
        input.buttons = 0;
        for (const e_character_button button : buttons)
            input.buttons |= uint64_t{1} << button;
        input.buttons_changed = true;
    }
    static void face(simulated_machine& client, const mm_vec3d& target)
    {
        const mm_vec3d offset = target - own(client).get_position();
        own(client).set_look({static_cast<float>(std::atan2(offset.x, offset.z)), 0});
    }

    static void add_floor(simulated_machine& machine)
    {
        scene_of(machine).physics->create_box(origin - mm_vec3d{0, 2, 0}, {60, 2, 60}, 0, 0, 0, false, false);
    }
    static bool is_playing(simulated_machine& client)
    {
        return scene_of(client).get_local_character() &&
               client.application.get_game_state() == e_game_state::simulation;
    }
    // Skips the character editors of the clients, and waits until their players are in the world.
    static void enter_world(simulated_session& session, const std::vector<simulated_machine*>& clients)
    {
        EXPECT_TRUE(session.run_until(
            [&]
            {
                for (simulated_machine* const client : clients)
                    scene_of(*client).is_local_appearance_ready = true;
                return std::ranges::all_of(clients, [](simulated_machine* client) { return is_playing(*client); });
            },
            3000));
    }
    static simulated_machine& join(simulated_session& session, uint64_t account)
    {
        simulated_machine& client = session.start_client(account);
        enter_world(session, {&client});
        return client;
    }
    void teleport(simulated_machine& client, const mm_vec3d& position)
    {
        client.ask<c_client_to_server_request_teleport>(position);
        EXPECT_TRUE(session.run_until([&] { return vec3d_distance(own(client).get_position(), position) < 1; }, 600));
    }
    // Returns its id once it has a body on every machine.
    uint32_t add_survivor(const mm_vec3d& position)
    {
        const uint32_t id =
            server.dynamics->spawn_character(make_rigid_transform(position, {}), e_char_type::npc, 0, 1, {}).id;
        EXPECT_TRUE(session.run_until(
            [&] { return scene_of(ada).dynamics->find_character(id) && scene_of(bob).dynamics->find_character(id); },
            2000));
        return id;
    }

    simulated_session session;
    c_scene& server = scene_of(session.server);
    simulated_machine& ada = session.start_client(11);
    simulated_machine& bob = session.start_client(12);
    const std::array<simulated_machine*, 3> machines = {&session.server, &ada, &bob};
};
