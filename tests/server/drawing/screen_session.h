// A server and one client with a screen, whose player stands on a floor high above the sea and looks along +z.
#pragma once

#include <cstring>
#include <filesystem>
#include <set>

#include "characters/character.h"
#include "game_states/simulation/simulation_state.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "support/simulated/simulated_session.h"
#include "support/stored_vehicle.h"
#include "support/vehicle_rig.h"

struct screen_session : testing::Test
{
    static constexpr mm_vec3d origin = {30000, 100, 30000};

    explicit screen_session(mm_vec2i screen_size = {320, 180}) : client(session.start_client(2, screen_size))
    {
        EXPECT_TRUE(session.run_until(
            [&]
            {
                seen.is_local_appearance_ready = true; // Skips the character editor.
                return seen.get_local_character() && client.application.get_game_state() == e_game_state::simulation;
            },
            1000));
        session.server.settings.mode.infinite_batteries = client.settings.mode.infinite_batteries = true;
        session.server.ask<c_client_to_server_request_set_time_of_day_percent>(0.5f);
        for (c_scene* const scene : {&world, &seen})
            scene->physics->create_box(origin - mm_vec3d{0, 2, 0}, {60, 2, 60}, 0, 0, 0, false, false);
        client.ask<c_client_to_server_request_teleport>(origin + mm_vec3d{0, 1, 0});
        EXPECT_TRUE(session.run_until([&] { return vec3d_distance(get_eye(), origin) < 3; }, 600));
        session.run(60);
    }

    mm_vec3d get_eye() const { return seen.get_local_character()->get_head_position(); }

    // Adds a fixed vehicle at an offset from the player's eyes and waits until both machines have it.
    uint32_t spawn(vehicle_design design, const mm_vec3d& offset)
    {
        mm_mat4d transform;
        mat4d_get_translation(transform) = get_eye() + offset;
        c_vehicle_record& record = world.vehicles->add_record(transform);
        record.is_no_sleep = true;
        EXPECT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
            get_vehicle_file_path(record.id), mm_string(design.make_static().to_xml())));
        const auto has_it = [&](const c_scene* scene) { return scene->local_vehicles->find_vehicle(record.id); };
        EXPECT_TRUE(session.run_until([&] { return has_it(&world) && has_it(&seen); }));
        return record.id;
    }

    // Draws a frame, saves it as images/NAME.png in the build folder if there is a name, and returns its pixels from
    // the bottom row on.
    std::vector<mm_color8> take_picture(const std::string& name = "")
    {
        const std::string folder = program_folder() + "/images/";
        std::filesystem::create_directories(folder);
        client.play([&](player_screen& screen)
                    { EXPECT_TRUE(name.empty() ? screen.draw() : screen.save(folder + name + ".png")); });
        EXPECT_EQ(glGetError(), 0u);
        const mm_buffer& bytes = client.screen->image.data;
        std::vector<mm_color8> pixels(bytes.size / sizeof(mm_color8));
        std::memcpy(pixels.data(), bytes.data, bytes.size);
        return pixels;
    }

    simulated_session session;
    simulated_machine& client;
    c_scene& world = *session.server.application.scene;
    c_scene& seen = *client.application.scene;
};
