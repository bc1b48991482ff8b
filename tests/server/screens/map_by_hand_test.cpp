#include <filesystem>
#include <fstream>
#include <regex>

#include "characters/character.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "platform/input/input_action.h"
#include "scene/objects/area_objects.h"
#include "serialisation/game_data.h"
#include "server/input/menu_controller.h"
#include "server/islands/island_for_sale.h"
#include "support/interface_on_screen.h"
#include "support/simulated/simulated_session.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/map_data.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/screens/map/mission_map.h"
#include "ui/screens/research/ui_map_research_view.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// A copy of the game data in which "Doors" unlocks only two components, of the values 250 and 300.
struct data_with_two_doors
{
    data_with_two_doors()
    {
        namespace fs = std::filesystem;
        for (const char* part : {"rom", "system"})
            fs::copy(project / part, folder.path + "/" + part, fs::copy_options::recursive);
        const std::string definitions = folder.path + "/rom/data/definitions/";
        std::vector<fs::path> others;
        for (const fs::directory_entry& file : fs::directory_iterator(definitions))
            if (file.path().filename().string().find("door_") != std::string::npos)
                others.push_back(file.path());
        for (const fs::path& path : others)
            fs::remove(path);
        for (const auto& [name, value] : {std::pair("door", "250"), {"hatch", "300"}})
        {
            const std::string path = definitions + name + ".xml";
            const std::string text = (std::ostringstream() << std::ifstream(path).rdbuf()).str();
            std::ofstream(path) << std::regex_replace(text, std::regex(" value=\"\\d+\""),
                                                      " value=\"" + std::string(value) + "\"");
        }
        fs::current_path(folder.path);
    }
    ~data_with_two_doors() { std::filesystem::current_path(project); }

    const std::filesystem::path project = std::filesystem::current_path();
    const std::string images = std::filesystem::absolute(program_folder() + "/images/");
    const test_folder folder;
};

// A player who uses only keys and the mouse, and a second one who watches.
struct map_by_hand_slow : testing::Test
{
    map_by_hand_slow()
    {
        session.server.settings.mode.unlock_all_components = false;
        session.server.settings.difficulty.map_show_players = true;
        server.game_data->research_points = 5;
        put_start_island_up_for_sale(server);
        const auto is_playing = [](simulated_machine* machine)
        {
            machine->application.scene->is_local_appearance_ready = true; // Skips the character editor.
            return machine->application.scene->get_local_character() &&
                   machine->application.get_game_state() == e_game_state::simulation;
        };
        EXPECT_TRUE(session.run_until(
            [&]
            {
                const bool is_other_playing = is_playing(&other);
                return is_playing(&client) && is_other_playing;
            },
            3000));
        EXPECT_TRUE(session.run_until([&] { return world.tiles->find_simulating_definition({}) != nullptr; }, 3000));
        session.run(120);
    }

    // ---- Keys and mouse ----

    void play(const std::function<void(player_screen& screen)>& act, uint32_t turns = 40)
    {
        client.play(act);
        session.run(turns);
    }
    void press(e_input_action action, uint32_t turns = 5)
    {
        const mm_string key = get_key_name(get_input_action_table().actions[action].key);
        play([&](player_screen& screen) { EXPECT_TRUE(screen.set_key(key.view(), true)); }, turns);
        play([&](player_screen& screen) { EXPECT_TRUE(screen.set_key(key.view(), false)); });
    }
    static mm_vec2 to_pixels(const player_screen& screen, mm_vec2 pointer)
    {
        return {(pointer.x + 1) * static_cast<float>(screen.width) / 2,
                (pointer.y + 1) * static_cast<float>(screen.height) / 2};
    }
    // Rests on the point first, as a player does.
    void click_at(mm_vec2 pointer, int32_t button = 0)
    {
        play([&](player_screen& screen) { screen.move_pointer(to_pixels(screen, pointer)); }, 5);
        play([&](player_screen& screen) { screen.click(to_pixels(screen, pointer), button); });
    }
    void click(const mm_ui_element& element) { click_at(get_pointer_over(map.root, element)); }
    void click_on_map(const mm_vec3d& position)
    {
        const mm_vec2 point = map.view.camera.to_screen(position);
        click_at({point.x, -point.y});
    }
    void confirm(mm_ui_element& dialog) { click(*find_visible<c_ui_element_point_button>(dialog).back()); }

    // Turns the view towards a point with the mouse. Returns the horizontal distance.
    double look_at(const mm_vec3d& point)
    {
        const mm_vec3d way = point - mat4d_get_translation(simulation.player_camera.view_camera.transform);
        const mm_vec3& forward = simulation.player_camera.view_camera.forward;
        const double distance = std::hypot(way.x, way.z);
        const auto yaw = static_cast<float>(
            std::remainder(std::atan2(way.x, way.z) - std::atan2(forward.x, forward.z), 2 * std::numbers::pi));
        const auto pitch = static_cast<float>(std::atan2(way.y, distance) - std::asin(forward.y));
        play(
            [&](player_screen& screen) {
                screen.look(mm_vec2{yaw, -pitch} * (0.25f * static_cast<float>(screen.width)));
            },
            1);
        return distance;
    }
    void walk_to(const mm_vec3d& point, double near_enough)
    {
        for (int turn = 0; turn < 20; ++turn)
            look_at(point);
        play([](player_screen& screen) { EXPECT_TRUE(screen.set_key("w", true)); }, 1);
        EXPECT_TRUE(session.run_until([&] { return look_at(point) < near_enough; }, 1000));
        play([](player_screen& screen) { EXPECT_TRUE(screen.set_key("w", false)); });
        for (int turn = 0; turn < 20; ++turn)
            look_at(point);
    }
    void save_picture(const char* name)
    {
        std::filesystem::create_directories(data.images);
        play([&](player_screen& screen) { EXPECT_TRUE(screen.save(data.images + name + ".png")); });
    }

    const data_with_two_doors data;
    simulated_session session{60, 0, e_test_world::islands};
    simulated_machine &other = session.start_client(3), &client = session.start_client(2, player_screen::full_size);
    c_scene &server = *session.server.application.scene, &world = *client.application.scene;
    c_game_state_simulation& simulation = *client.application.simulation;
    c_mission_map& map = *client.application.menus->mission_map;
};

TEST_F(map_by_hand_slow, marks_buys_travels_and_researches)
{
    press(action_map);
    ASSERT_FALSE(map.is_minimised());
    const mm_vec3d point = map.view.camera.to_world({0.5f, 0.25f});
    play(
        [](player_screen& screen)
        {
            screen.move_pointer({1200, 337.5f});
            screen.turn_wheel(-5);
        });
    EXPECT_NEAR(map.target_view_height, 1000 / std::pow(0.9f, 5), 1);
    EXPECT_LT(vec2_length_squared(map.view.camera.to_screen(point) - mm_vec2{0.5f, 0.25f}), 1e-4f);
    play(
        [](player_screen& screen)
        {
            screen.set_button(0, true);
            screen.move_pointer({1000, 337.5f});
            screen.set_button(0, false);
        });
    EXPECT_LT(vec2_length_squared(map.view.camera.to_screen(point) - mm_vec2{0.25f, 0.25f}), 1e-4f);
    click_at({0.25f, -0.25f}, 1);
    ASSERT_TRUE(map.screen->context_menu->is_open());
    play([](player_screen& screen) { EXPECT_TRUE(screen.press_key("escape")); });
    EXPECT_FALSE(map.screen->context_menu->is_open());
    ASSERT_FALSE(map.is_minimised());
    click_at({0.25f, -0.25f}, 1);
    ASSERT_FALSE(map.screen->context_menu->entries.empty());
    click(*map.screen->context_menu->entries[0]);
    ASSERT_TRUE(map.waypoint);
    EXPECT_LT(vec3d_distance(*map.waypoint, point), 20);
    press(action_map);
    ASSERT_TRUE(map.is_minimised());

    // The sign on the island offers it for sale.
    for (mm_network_peer* const peer : session.server.network->joined_peers)
        peer->is_authorized = true;
    client.network->local_player->is_authorized = true;
    const c_scene_object_interactable* sign = nullptr;
    for (const c_scene_object_interactable& object : world.tiles->find_simulating_definition({})->interactables)
        sign = object.interact_type == c_scene_object_interactable::purchase ? &object : sign;
    ASSERT_TRUE(sign);
    walk_to(sign->get_position(), 2);
    save_picture("purchase_sign");
    press(action_interact_right);
    ASSERT_EQ(map.screen->get_view_mode(), e_map_view::purchase);
    save_picture("map_purchase_by_hand");
    const int32_t money_left = server.game_data->currency - 20000;
    click(*map.screen->purchase_view->confirm_button);
    const auto& island = other.application.scene->map_data->find_map_tile({})->island;
    EXPECT_TRUE(session.run_until([&] { return island.is_purchased; }, 200));
    EXPECT_EQ(server.game_data->currency, money_left);

    // Now it is a place to travel to.
    press(action_map);
    ASSERT_TRUE(map.is_minimised());
    const mm_vec3d home = island.fast_travel_points.at(0);
    const auto get_way_home = [&](const c_scene& scene)
    {
        for (const auto& object : scene.dynamics->objects)
            if (object->char_steam_id == 2)
                return vec3d_distance(object->get_position(), home);
        return 1e9;
    };
    press(action_down, 400);
    ASSERT_GT(get_way_home(*other.application.scene), 8);
    press(action_map);
    click_on_map(home);
    ASSERT_EQ(map.screen->get_view_mode(), e_map_view::fast_travel);
    confirm(*map.screen->fast_travel_view);
    EXPECT_TRUE(session.run_until([&] { return get_way_home(*other.application.scene) < 3; }, 600));
    EXPECT_LT(get_way_home(server), 3);

    press(action_map);
    ASSERT_FALSE(map.is_minimised());
    click(*map.screen->buttons.back());
    c_ui_map_research_view& research = *map.screen->research_view;
    constexpr uint32_t doors = 5;
    const c_research_node& node = *world.tech_tree->find_research_node(e_research_node_type::technology, doors, "");
    click(*research.find_button(node));
    ASSERT_EQ(research.get_selected(), &node);
    EXPECT_EQ(research.cost->label->text, "5");
    EXPECT_EQ(research.cost->label->look.color, affordable_color);
    EXPECT_EQ(research.duration->label->text, "20m 0s");
    click(*research.begin_button);
    confirm(*map.screen->begin_research_dialog);
    const auto& watched = other.application.scene->tech_tree->local_active_research;
    EXPECT_TRUE(session.run_until([&] { return watched.size() == 1 && watched[0].tech_id == doors; }, 200));

    constexpr uint32_t ten_minutes = 36000;
    world.tech_tree->advance_local_research(ten_minutes - world.tech_tree->local_active_research.at(0).ticks);
    session.run(2);
    EXPECT_TRUE(research.timer_text->text == "10m 0s" || research.timer_text->text == "9m 59s");
    EXPECT_NEAR(research.progress_bar->fraction, 0.5f, 0.001f);
    EXPECT_EQ(map.screen->research_counter->label->text, "0");
    save_picture("map_research_by_hand");
}

// The map knows no heights, so players swam below the island.
TEST_F(map_by_hand_slow, teleports_onto_a_hill)
{
    for (simulated_machine* machine : {&session.server, &client})
    {
        machine->settings.mode.dev_goto = true;
        machine->settings.difficulty.fast_travel = false;
    }
    const mm_vec3d hill = {0, 0, 195};
    press(action_map);
    play([](player_screen& screen) { screen.turn_wheel(-5); });
    const mm_vec2 point = map.view.camera.to_screen(hill);
    click_at({point.x, -point.y}, 1);
    ASSERT_TRUE(map.screen->context_menu->is_open());
    click(*map.screen->context_menu->entries.back());
    const auto get_offset = [&](const c_scene& scene)
    {
        for (const auto& object : scene.dynamics->objects)
            if (object->char_steam_id == 2)
                return object->get_position() - hill;
        return mm_vec3d();
    };
    EXPECT_TRUE(session.run_until(
        [&] { return get_offset(server).y > 10 && client.application.get_game_state() == e_game_state::simulation; },
        1200));
    session.run(120);
    for (const c_scene* scene : {&server, &world, other.application.scene.get()})
    {
        EXPECT_GT(get_offset(*scene).y, 10);
        EXPECT_LT(std::hypot(get_offset(*scene).x, get_offset(*scene).z), 10);
    }
}
