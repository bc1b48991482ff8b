#include "foundation/math/rigid_transform.h"
#include "game/events/event_handlers.h"
#include "game/map/map_hover.h"
#include "game_states/simulation/simulation_interface.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/role.h"
#include "scene/world_clock.h"
#include "serialisation/game_data.h"
#include "server/input/menu_controller.h"
#include "server/islands/island_for_sale.h"
#include "support/interface_on_screen.h"
#include "support/off_screen.h"
#include "support/simulated/simulated_session.h"
#include "support/vehicle_rig.h"
#include "tiles/map_data.h"
#include "tiles/tile_grid.h"
#include "ui/screens/map/mission_map.h"
#include "ui/screens/map/ui_element_hud_marker.h"
#include "ui/screens/map/ui_element_mission_tooltip.h"
#include "ui/screens/research/ui_map_research_view.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// A joined client with the map open, and a second client that watches.
struct map_screen_slow : testing::Test
{
    map_screen_slow()
    {
        session.server.settings.mode.unlock_all_components = false;
        session.server.settings.difficulty.map_show_players = true;
        server.game_data->currency = 10000000;
        server.game_data->research_points = 1000;
        put_start_island_up_for_sale(server);
        other = &session.start_client(3);
        client = &session.start_client(2); // Started last, so that its role and rules are current between turns.
        map = client->application.menus->mission_map.get();
        open_wide_screen(client->platform);
        EXPECT_TRUE(session.run_until(
            [&]
            {
                client->application.scene->is_local_appearance_ready = true; // Skips the character editor.
                return map->renderer.get_data() && !other->application.scene->map_data->map_tiles.empty() &&
                       client->application.get_game_state() == e_game_state::simulation;
            },
            2000));
        post_event(client->application.logic_to_game_queue, c_event_logic_to_game_toggle_map{});
        wait();
    }

    void wait(uint32_t turns = 40)
    {
        for (uint32_t i = 0; i < turns; ++i)
        {
            session.run(1);
            map->root.update(map->root.context); // The root's own updates follow the wall clock.
        }
        map->root.render();
    }
    template <class event, class... field> void receive(const field&... fields)
    {
        event received;
        received.fields() = std::tie(fields...);
        apply_event(*client->application.session, received);
    }
    void click_at(mm_vec2 pointer, int32_t button = 0)
    {
        client->application.on_mouse_move({pointer}, {}, 0);
        wait(3);
        client->application.on_mouse_button({pointer}, button, press_action);
        client->application.on_mouse_button({pointer}, button, 0);
        wait();
    }
    void click(const mm_ui_element& element) { click_at(get_pointer_over(map->root, element)); }
    void confirm(mm_ui_element& dialog)
    {
        std::vector<c_ui_element_point_button*> buttons;
        collect_visible(dialog, buttons);
        ASSERT_FALSE(buttons.empty());
        click(*buttons.back());
    }

    simulated_session session{60, 0, e_test_world::islands};
    c_scene& server = *session.server.application.scene;
    simulated_machine *client = nullptr, *other = nullptr;
    c_mission_map* map = nullptr;
};

TEST_F(map_screen_slow, closes_when_an_editor_opens)
{
    ASSERT_FALSE(map->is_minimised());
    client->application.request_game_state(e_game_state::character_editor);
    wait(2);
    EXPECT_TRUE(map->is_minimised());
}

TEST_F(map_screen_slow, navigates_buys_travels_and_researches)
{
    ASSERT_FALSE(map->is_minimised());
    off_screen display(client->platform, *client->application.resource_manager, 1280, 720);
    const auto save = [&](const char* name)
    {
        display.begin_frame();
        display.capture([&] { map->render(); }).save(name);
    };

    // Zooming keeps the point under the pointer, and dragging moves it with the pointer.
    const mm_vec3d point = map->view.camera.to_world({0.5f, 0.25f});
    client->application.on_mouse_move({{0.5f, -0.25f}}, {}, -5);
    wait(60);
    EXPECT_NEAR(map->view.camera.height, 1000 / std::pow(0.9f, 5), 1);
    EXPECT_LT(vec2_length_squared(map->view.camera.to_screen(point) - mm_vec2{0.5f, 0.25f}), 1e-6f);
    client->application.on_mouse_button({{0.5f, -0.25f}}, 0, press_action);
    client->application.on_mouse_move({{0.25f, 0.25f}}, {-0.25f, 0.5f}, 0);
    client->application.on_mouse_button({{0.25f, 0.25f}}, 0, 0);
    EXPECT_LT(vec2_length_squared(map->view.camera.to_screen(point) - mm_vec2{0.25f, -0.25f}), 1e-6f);

    click_at({0.25f, 0.25f}, 1);
    ASSERT_FALSE(map->screen->context_menu->entries.empty());
    click(*map->screen->context_menu->entries[0]);
    ASSERT_TRUE(map->waypoint);
    EXPECT_NEAR(map->waypoint->x, point.x, 2);

    // Buying an island turns its marker into a fast travel point.
    const auto& tiles = client->application.scene->map_data->map_tiles;
    const auto for_sale = std::ranges::find_if(
        tiles, [](const auto& tile) { return !tile.island.is_purchased && !tile.island.fast_travel_points.empty(); });
    ASSERT_NE(for_sale, tiles.end());
    const c_map_island island = for_sale->island;
    const mm_vec2i tile = {island.tile_x, island.tile_y};
    for (const int32_t money : {island.purchase_cost - 1, island.purchase_cost})
    {
        map->screen->purchase_view->set_values(map->root.context, island.purchase_cost, money);
        EXPECT_EQ(map->screen->purchase_view->can_confirm, money == island.purchase_cost);
    }
    post_event(client->application.logic_to_game_queue,
               c_event_logic_to_game_show_island_purchase_screen{island.purchase_cost, 10000000, tile.x, tile.y});
    wait();
    save("map_purchase");
    for (mm_network_peer* const peer : session.server.network->joined_peers)
        peer->is_authorized = true;
    click(*map->screen->purchase_view->confirm_button);
    EXPECT_TRUE(other->application.scene->map_data->find_map_tile(tile)->island.is_purchased);

    const mm_vec3d destination = island.fast_travel_points[0];
    receive<c_server_to_client_event_reveal_tile>(tile.x, tile.y);
    mm_ring_queue<c_map_script_label> labels;
    labels.push_back({destination + mm_vec3d{100, 0, 150}, "Supply cache", 2, 7});
    receive<c_server_to_client_event_set_map_label>(labels);
    map->target_centre = destination;
    wait(60);
    ASSERT_EQ(map->renderer.get_data()->custom_labels.size(), 1u);
    client->application.on_mouse_move({}, {}, 0);
    wait(3);
    EXPECT_EQ(map->hover.kind, map_hover_fast_travel);
    save("map");
    receive<c_server_to_client_event_remove_map_label>(7u);
    click_at({});
    EXPECT_TRUE(map->renderer.get_data()->custom_labels.empty());
    ASSERT_EQ(map->screen->get_view_mode(), e_map_view::fast_travel);
    confirm(*map->screen->fast_travel_view);
    EXPECT_EQ(map->screen->get_view_mode(), e_map_view::none);
    const auto has_arrived = [&](const auto& object)
    {
        const mm_vec3d way = object->get_position() - destination;
        return object->char_steam_id == 2 && std::hypot(way.x, way.z) < 20;
    };
    EXPECT_TRUE(session.run_until([&] { return std::ranges::any_of(server.dynamics->objects, has_arrived); }, 300));

    // A monitor shows land around the island, and only sea far from all islands.
    const auto count_sea = [&](const mm_vec3d& centre)
    {
        const c_map_view_settings surface = {
            .camera = {centre, 1000, 16.0f / 9}, .pixel_height = 720, .show_grid = false};
        return display.capture(
                          [&] {
                              map->draw_map_to_video_surface(surface, {0, 0, 255, 255});
                          })
            .count({0, 0, 255, 255});
    };
    EXPECT_LT(count_sea(tile_index_to_world(tile)), 1280 * 720 * 19 / 20);
    EXPECT_EQ(count_sea({500000, 0, 0}), 1280 * 720);

    ASSERT_TRUE(map->is_minimised()); // Traveling closes the map.
    map->toggle();
    map->target_view_height = 20000;
    wait();
    save("map_fog");
    const auto take_picture = [&] { return display.capture([&] { map->render(); }); };
    const test_image plain = take_picture();
    const auto is_sea_tinted = [&] { return !(take_picture().at(640, 300) == plain.at(640, 300)); };
    click(*map->screen->buttons[1]);
    EXPECT_TRUE(is_sea_tinted());
    save("map_temperature");
    click(*map->screen->buttons[0]);
    EXPECT_FALSE(is_sea_tinted());

    c_ui_map_research_view& research = *map->screen->research_view;
    const auto& nodes = client->application.scene->tech_tree->research_nodes;
    const auto found = std::ranges::find_if(nodes,
                                            [](const auto& node)
                                            {
                                                return !node->hidden &&
                                                       node->type == e_research_node_type::technology &&
                                                       node->state == e_research_node_state::available;
                                            });
    ASSERT_NE(found, nodes.end());
    const c_research_node& node = **found;
    click(*map->screen->buttons.back());
    click(*research.find_button(node));
    ASSERT_EQ(research.get_selected(), &node);
    EXPECT_EQ(research.cost->label->text, mm_string::from_int(node.cost, "%d"));
    EXPECT_EQ(research.cost->label->look.color, affordable_color);
    click(*research.begin_button);
    confirm(*map->screen->begin_research_dialog);
    EXPECT_EQ(server.game_data->research_points, 1000 - node.cost);
    EXPECT_EQ(other->application.scene->tech_tree->local_active_research.size(), 1u);
    client->application.scene->tech_tree->advance_local_research(node.ticks / 2);
    wait(2);
    EXPECT_NEAR(research.progress_bar->fraction, 0.5f, 0.03f);
    EXPECT_FALSE(research.begin_button->is_enabled());
    save("map_research");

    client->application.on_key(key_escape, press_action);
    EXPECT_TRUE(map->is_minimised());

    c_map_render_data early;
    early.custom_labels.push_back({destination, "Supply cache"});
    map->renderer.set_data(nullptr);
    map->renderer.add_custom_labels(early);
    map->renderer.set_data(std::make_shared<c_map_render_data>());
    EXPECT_EQ(map->renderer.get_data()->custom_labels.size(), 1u) << "the label came before the map";
}

TEST_F(map_screen_slow, follows_a_marked_mission_until_it_ends)
{
    off_screen display(client->platform, *client->application.resource_manager, 1280, 720);
    c_server_to_client_event_add_map_object fire;
    fire.marker_type = 5;
    fire.position = map->view.camera.to_world({0.25f, -0.25f});
    fire.label = "Forest Fire";
    fire.hover_label = "Put out the trees on the north shore before the fire reaches the village.";
    fire.radius = 80;
    fire.map_object_id = 31;
    fire.color = {252, 176, 45, 255};
    apply_event(*client->application.session, fire);
    const auto count_entries = [&](mm_vec2 pointer)
    {
        click_at(pointer, 1);
        return map->screen->context_menu->entries.size();
    };
    client->settings.difficulty.show_3d_waypoints = true;
    const size_t entries_elsewhere = count_entries({-0.5f, 0.25f});
    click_at({-0.5f, -0.25f});
    client->application.on_mouse_move({{0.25f, 0.25f}}, {}, 0);
    wait();
    ASSERT_TRUE(map->screen->mission_tooltip->is_visible);
    EXPECT_EQ(map->screen->mission_tooltip->name_text->text, "Forest Fire");
    c_ui_element_text& footer = *map->screen->mission_tooltip->footer_text;
    EXPECT_EQ(footer.text, "CLICK FOR MORE DETAILS\nRight-click for: Mark Active Mission");
    click_at({0.25f, 0.25f});
    EXPECT_NE(footer.text.view().find("Radius: 80m"), std::string_view::npos) << footer.text.c_str();
    display.begin_frame();
    display.capture([&] { map->render(); }).save("map_mission");
    click_at({0.25f, 0.25f});
    EXPECT_EQ(footer.text, "CLICK FOR MORE DETAILS\nRight-click for: Mark Active Mission");

    EXPECT_EQ(count_entries({0.25f, 0.25f}), entries_elsewhere + 1);
    click(*map->screen->context_menu->entries[0]);
    ASSERT_EQ(map->active_mission, 31u);
    EXPECT_EQ(count_entries({-0.5f, 0.25f}), entries_elsewhere + 1);
    click(*map->screen->context_menu->entries[1]); // Centers it.
    EXPECT_LT(vec3d_distance(map->view.camera.centre, fire.position), 1);

    map->toggle();
    wait();
    EXPECT_EQ(map->active_mission, 31u);
    receive<c_server_to_client_event_remove_map_object>(31u);
    wait();
    EXPECT_FALSE(map->active_mission);
}

TEST_F(map_screen_slow, context_menu_offers_what_another_icon_covers)
{
    const off_screen display(client->platform, *client->application.resource_manager, 1280, 720);
    for (c_game_settings* const rules : {&session.server.settings, &client->settings})
        rules->difficulty.map_show_vehicles = rules->difficulty.teleport_vehicle = true;
    client->network->local_player->is_authorized = true;
    for (mm_network_peer* const peer : session.server.network->joined_peers)
        peer->is_authorized = true;
    const auto& tiles = client->application.scene->map_data->map_tiles;
    const auto for_sale = std::ranges::find_if(
        tiles, [](const auto& tile) { return !tile.island.is_purchased && !tile.island.purchase_points.empty(); });
    ASSERT_NE(for_sale, tiles.end());
    const c_map_island island = for_sale->island;
    receive<c_server_to_client_event_reveal_tile>(island.tile_x, island.tile_y);
    c_server_to_client_event_add_map_object mission;
    mission.position = island.purchase_points[0];
    mission.map_object_id = 31;
    apply_event(*client->application.session, mission);
    c_vehicle_record& tug = server.vehicles->add_record(mm_mat4d());
    tug.transform.columns[3].xyz = island.purchase_points[0];
    tug.edit_grid_id = "bench";
    tug.source_path = "Tug";
    client->application.on_mouse_move({}, {}, 0);
    map->target_centre = island.purchase_points[0];
    wait(100);
    const auto read_coordinates = [&]
    {
        std::vector<c_ui_element_text*> texts;
        collect_visible(*map->screen, texts);
        const auto shown =
            std::ranges::find_if(texts, [](const auto* text) { return text->text.view().starts_with("X:"); });
        return shown == texts.end() ? mm_string() : (*shown)->text;
    };
    const mm_string coordinates = read_coordinates();
    EXPECT_FALSE(coordinates.empty());
    client->application.on_mouse_move({}, {}, 0);
    wait();
    EXPECT_EQ(coordinates, read_coordinates()) << "The map has moved below the pointer.";

    wait();
    EXPECT_EQ(map->hover.kind, map_hover_for_sale);
    EXPECT_TRUE(map->screen->tooltip_text->text.view().ends_with("Right-click for the other icons here"));
    click_at({}, 1);
    const auto& entries = map->screen->context_menu->entries;
    EXPECT_EQ(entries.front()->label->text, "Mark Active Mission");
    EXPECT_EQ(entries.back()->label->text, "Take to Workbench: Tug");
    click(*entries.back());
    EXPECT_EQ(map->screen->get_view_mode(), e_map_view::workbench);

    // The map stops offering a vehicle that is removed while the pointer rests.
    map->go_back();
    client->application.on_mouse_move({}, {}, 0);
    wait();
    EXPECT_EQ(map->hover.covered_vehicles.size(), 1u);
    tug.request_removal();
    wait(100);
    EXPECT_TRUE(map->hover.covered_vehicles.empty());
}

TEST_F(map_screen_slow, keeps_the_marks_of_a_player_who_returns_to_the_same_world)
{
    session.server.settings.difficulty.show_3d_waypoints = true;
    const uint32_t seed = server.clock->world_seed;
    for (const uint32_t marked_seed : {seed + 1, seed})
    {
        simulated_machine& machine = session.start_client(4 + marked_seed);
        machine.application_data.map_marks = {marked_seed, 31u, mm_vec3d{500, 0, 0}}; // as from the settings file
        c_mission_map& returned = *machine.application.menus->mission_map;
        ASSERT_TRUE(session.run_until([&] { return returned.renderer.get_data() != nullptr; }, 2000));
        session.run(10);
        const mm_camera& camera = machine.application.simulation->player_camera.view_camera;
        const auto count_markers = [&]
        {
            returned.place_hud_markers(camera, machine.application.get_time_ns());
            return find_visible<c_ui_element_hud_marker>(returned.root).size();
        };
        const bool is_same_world = marked_seed == seed;
        EXPECT_EQ(returned.waypoint.has_value(), is_same_world);
        EXPECT_EQ(count_markers(), is_same_world ? 1u : 0u) << "the script has not sent the mission yet";
        c_server_to_client_event_add_map_object fire;
        fire.map_object_id = 31;
        fire.position = mat4d_get_translation(camera.transform) + vec3d_init_from_vec3(camera.forward * 50);
        fire.position.y = 50; // as scripts place marks
        apply_event(*machine.application.session, fire);
        session.run(2);
        EXPECT_EQ(count_markers(), is_same_world ? 2u : 0u);
        if (is_same_world)
        {
            EXPECT_NEAR(find_visible<c_ui_element_hud_marker>(returned.root).back()->position.y, 0, 0.1)
                << "the place is straight ahead";
        }
        post_event(machine.application.session->logic_to_game,
                   c_event_logic_to_game_set_map_render_data{.world_seed = seed + 2});
        session.run(2);
        EXPECT_EQ(count_markers(), 0u) << "another world's map has arrived after its missions";
    }
}

// They returned to where the script had first placed them, so players sailed to an empty place.
TEST_F(map_screen_slow, leaves_marks_where_what_they_follow_was_last)
{
    const mm_vec3d boat_place = {-60, 0, -150}, survivor_place = {-60, 0, -170}, first_place = {500, 50, 500};
    const uint32_t boat = session.place_vehicle(make_rigid_transform(boat_place, {}),
                                                vehicle_design().fill({0, 0, 0}, {4, 2, 4}).to_xml());
    server.vehicles->find_record(boat)->on_map = false;
    const uint32_t survivor = session.server.application.simulation->game_logic.script_operators
                                  .spawn_character(make_rigid_transform(survivor_place, {}), 5)
                                  ->id;
    const c_scene& scene = *client->application.scene;
    ASSERT_TRUE(session.run_until_loaded(boat));
    ASSERT_TRUE(session.run_until([&] { return scene.dynamics->find_object(survivor) != nullptr; }));
    for (const int32_t followed : {c_map_object::follows_vehicle, c_map_object::follows_object})
    {
        c_server_to_client_event_add_map_object mark;
        static_cast<c_map_object&>(mark) = {
            .position_type = followed, .position = first_place, .vehicle_id = boat, .object_id = survivor};
        apply_event(*client->application.session, mark);
    }
    const auto expect_marks_in_place = [&]
    {
        const auto& marks = scene.map_data->map_objects;
        EXPECT_LT(vec3d_distance(get_map_object_position(scene, marks[0]), boat_place), 5);
        EXPECT_LT(vec3d_distance(get_map_object_position(scene, marks[1]), survivor_place), 5);
    };
    expect_marks_in_place();
    receive<c_server_to_client_event_remove_vehicle>(boat); // as when no player is near
    receive<c_server_to_client_event_remove_object>(survivor);
    ASSERT_FALSE(scene.dynamics->find_object(survivor));
    expect_marks_in_place();
}

TEST(map_markers, at_the_edge_leave_the_pointer_to_a_nearer_icon)
{
    using enum c_map_marker::e_style;
    c_map_view_settings view;
    view.pixel_height = 720;
    view.markers = {{.position = {1e5, 0, 0}, .style = clamped}};
    const mm_vec2 edge = get_point_in_sight(view, view.markers[0].position);
    EXPECT_TRUE(find_place_of_edge_marker(view, edge));
    const double house = edge.x / view.camera.to_screen({1, 0, 0}).x;
    view.markers.push_back({.position = {house, 0, 0}, .style = disc});
    EXPECT_FALSE(find_place_of_edge_marker(view, edge));
}

// The marker at the edge showed nothing, so players had to find the place by zooming out.
TEST_F(map_screen_slow, names_missions_beyond_the_view)
{
    const off_screen display(client->platform, *client->application.resource_manager, 1280, 720);
    c_server_to_client_event_add_map_object cargo;
    cargo.position = map->view.camera.to_world({4, -3});
    cargo.label = "Cargo";
    cargo.map_object_id = 31;
    apply_event(*client->application.session, cargo);
    wait();
    const auto point_at = [&](mm_vec2 point)
    {
        client->application.on_mouse_move({{point.x, -point.y}}, {}, 0);
        wait();
        return map->screen->mission_tooltip->is_visible;
    };
    const mm_vec2 edge = get_point_in_sight(map->view, cargo.position);
    EXPECT_LT(std::max(std::abs(edge.x), std::abs(edge.y)), 1);
    EXPECT_FALSE(point_at(edge + mm_vec2{-0.3f, 0.3f}));
    ASSERT_TRUE(point_at(edge));
    EXPECT_EQ(map->screen->mission_tooltip->name_text->text, "Cargo");
    EXPECT_LT(std::abs(map->screen->mission_tooltip->position.y), 1);
}

TEST_F(map_screen_slow, stays_readable_beside_notifications)
{
    mm_ui& hud = client->application.simulation->interface->hud_root;
    const c_map_camera& camera = map->view.camera;
    c_server_to_client_event_add_map_object cargo;
    cargo.position = camera.to_world({6, -0.5f});
    cargo.label = "Cargo";
    apply_event(*client->application.session, cargo);
    for (uint32_t count = 1; count <= 3; ++count)
    {
        post_event(
            client->application.logic_to_game_queue,
            c_event_logic_to_game_notification{"Cargo", "Harbor Station pays for each crate. See your map (M)."});
        wait(2);
        for (uint32_t i = 0; i < 30; ++i)
            hud.update(hud.context);
        wait(2);
        ASSERT_TRUE(map->notices);
        const auto expect_clear = [&](const mm_ui_element& element)
        {
            const mm_vec2 half = element.size * 0.5f;
            EXPECT_FALSE(map->notices->overlaps({element.position - half, element.position + half})) << count;
        };
        const mm_vec2 mark = get_point_in_sight(map->view, cargo.position), point = {mark.x * camera.aspect, mark.y};
        EXPECT_FALSE(map->notices->overlaps({point, point})) << count;
        client->application.on_mouse_move({{mark.x, -mark.y}}, {}, 0);
        wait(3);
        ASSERT_TRUE(map->screen->mission_tooltip->is_visible) << count;
        expect_clear(*map->screen->mission_tooltip);
        click_at({(map->notices->min.x - 0.1f) / camera.aspect, 0.25f}, 1);
        ASSERT_TRUE(map->screen->context_menu->is_open());
        expect_clear(*map->screen->context_menu);
        map->screen->context_menu->close();
        wait();
    }
}
