// A server with the shipped islands and two players, the second of whom joins later, who work without gifts.
#pragma once

#include "characters/character.h"
#include "game_states/simulation/simulation_state.h"
#include "serialisation/game_data.h"
#include "server/player/interaction_session.h"
#include "server/player/sample_vehicle.h"
#include "server/world/world_session.h"
#include "tiles/tile_grid.h"
#include "vehicle/components/machinery/plant_designs.h"

#include <gmock/gmock.h>

#include <fstream>
#include <regex>

// Returns a number of the generator's table of prices, rewards and yields.
inline double read_economy(const std::string& name)
{
    std::ifstream file("tools/world/lib/economy.py");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    std::smatch match;
    if (!std::regex_search(text, match, std::regex("\\n" + name + "(?: =|:) ([0-9.]+)")))
        throw std::runtime_error("the table has no " + name);
    return std::stod(match[1]);
}
inline int32_t read_ore_price(uint32_t material)
{
    return static_cast<int32_t>(read_economy("    " + std::to_string(material)));
}

struct industry_slow : world_session
{
    industry_slow() : world_session(e_test_world::islands) { start_playing(); }

    // Without gifts, in calm weather. Leaves the wardrobe.
    void start_playing()
    {
        c_game_mode_settings& rules = server.settings.mode;
        rules.infinite_batteries = rules.infinite_fuel = rules.infinite_ammo = rules.infinite_money = false;
        enter(*client);
    }
    void enter(simulated_machine& player)
    {
        ASSERT_TRUE(run_until(
            [&]
            {
                player.application.scene->is_local_appearance_ready = true;
                return shared_world::is_playing(player);
            },
            100000));
    }
    // Bob, who comes later than the first player.
    simulated_machine& join_second_player()
    {
        simulated_machine& bob = start_client(3);
        enter(bob);
        return bob;
    }
    void restart_all()
    {
        restart();
        start_playing();
    }
    void go(simulated_machine& player, const mm_vec3d& position)
    {
        player.ask<c_client_to_server_request_teleport>(position);
        EXPECT_TRUE(
            run_until([&] { return vec3d_distance(shared_world::own(player).get_position(), position) < 3; }, 1000));
        run(30);
    }
    void take_seat(simulated_machine& player, uint32_t vehicle, const mm_vec3i& seat)
    {
        go(player, get_component(*find_vehicle(scene, vehicle), seat).get_world_position() + mm_vec3d{0, 1, 0});
        EXPECT_TRUE(run_until([&] { return find_vehicle(*player.application.scene, vehicle) != nullptr; }, 10000));
        player.ask<c_client_to_server_request_attach_character_to_seat>(shared_world::id_of(player),
                                                                        c_component_address{vehicle, 0, seat});
        ASSERT_TRUE(run_until([&] { return shared_world::own(player).is_seated(); }, 100));
    }
    // Returns the keys that drive the vehicle toward the point.
    std::vector<e_character_button> choose_keys(uint32_t vehicle, const mm_vec3d& target, float top_speed) const
    {
        const mm_physics_scene_object& hull = get_body(vehicle);
        const mm_vec3d &forward = hull.transform.columns[2].xyz, offset = target - hull.transform.columns[3].xyz;
        const double error = std::remainder(std::atan2(offset.x, offset.z) - std::atan2(forward.x, forward.z), 2 * pi);
        std::vector<e_character_button> keys;
        if (vec3_length(hull.linear_velocity) < top_speed)
            keys.push_back(character_button_up);
        if (std::abs(error) > 0.1)
            keys.push_back(error > 0 ? character_button_right : character_button_left);
        return keys;
    }
    // The seated player steers with the vehicle's axes until it is near the point.
    void steer_to(simulated_machine& player, uint32_t vehicle, const mm_vec3d& target, double reach, float top_speed)
    {
        std::vector<e_character_button> held;
        EXPECT_TRUE(run_until(
            [&]
            {
                if (const auto keys = choose_keys(vehicle, target, top_speed); keys != held)
                    shared_world::hold(player, held = keys);
                const mm_vec3d offset = target - get_body(vehicle).transform.columns[3].xyz;
                return std::hypot(offset.x, offset.z) < reach;
            },
            40000))
            << get_body(vehicle).transform.columns[3].xyz.x << " " << get_body(vehicle).transform.columns[3].xyz.z;
        shared_world::hold(player, {});
    }
    void press(simulated_machine& player, uint32_t vehicle, const mm_vec3i& button,
               const mm_vec3d& offset = {0.7, 0.8, 0})
    {
        const mm_vec3d place = get_component(*find_vehicle(scene, vehicle), button).get_world_position();
        go(player, place + offset);
        EXPECT_TRUE(run_until([&] { return find_vehicle(*player.application.scene, vehicle) != nullptr; }, 10000));
        player_controls controls(*this, player);
        controls.look_at(get_component(*find_vehicle(scene, vehicle), button).get_world_position());
        EXPECT_THAT(controls.tooltip.text.c_str(), testing::StartsWith("[e]"));
        controls.tap(action_interact_left);
    }
    mm_vec3d get_tile_center(const char* name) const
    {
        return tile_index_to_world(
            scene.tiles->find_nearest_tile_by_name(200000, {}, ("data/tiles/" + std::string(name) + ".xml").c_str())
                .value());
    }
};
