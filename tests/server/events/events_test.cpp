#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "game/events/event_handlers.h"
#include "game/map/map_hover.h"
#include "game_states/game_state_set.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/requests/player_requests.h"
#include "platform/role.h"
#include "scene/events/game_to_logic_events.h"
#include "serialisation/game_settings.h"
#include "support/near.h"
#include "support/session_in_memory.h"
#include "tiles/map_data.h"
#include "tiles/tile_grid.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// A client with peer id 1 that receives events; the session has one other player.
class events : public testing::Test
{
protected:
    events()
    {
        g_is_server = false;
        client.network.own_peer_id = 1;
        for (const uint16_t id : {1, 2})
        {
            c_pseudo_object character(50u + id, {}, e_dynamic_object_type::character);
            tell<c_server_to_client_event_player_connected>(id, mm_string("P"), false, false, false);
            tell<c_server_to_client_event_spawn_player>(id, character.id, pseudo_object_to_buffer(character));
        }
        client.application.game_states->requested_index = e_game_state::simulation;
    }
    ~events() { g_is_server = true; }

    template <class event, class... field> void tell(const field&... fields)
    {
        c_event_list told;
        send_record<event>(told, fields...);
        apply_game_events(client.session, told);
    }
    c_pseudo_object& character_of(uint16_t player) { return *client.network.find_player(player)->character; }

    session_in_memory client;
};

} // namespace

TEST_F(events, only_characters_become_players)
{
    c_pseudo_object thing(60, {}, e_dynamic_object_type{2});
    tell<c_server_to_client_event_add_object>(thing.id, pseudo_object_to_buffer(thing));
    tell<c_server_to_client_event_spawn_player>(uint16_t{2}, thing.id, pseudo_object_to_buffer(thing));
    EXPECT_EQ(character_of(2).id, 52u);
}

TEST_F(events, respawn_the_local_player)
{
    for (const uint16_t player : {1, 2})
    {
        tell<c_server_to_client_event_kill_character>(50u + player);
        EXPECT_EQ(character_of(player).pseudo_health, 0);
        tell<c_server_to_client_event_respawn_character>(player, mm_vec3d{1, 2, 3});
        EXPECT_EQ(character_of(player).pseudo_health, 100);
        EXPECT_EQ(character_of(player).get_position(), (mm_vec3d{1, 2, 3}));
    }
    EXPECT_EQ(client.application.game_states->requested_index, e_game_state::spawning);

    // The client reports its position and health.
    std::vector<int32_t> ids;
    for (std::unique_ptr<c_client_to_server_request> request; client.network.requests.pop(request);)
        ids.push_back(request->type_id);
    EXPECT_EQ(ids, (std::vector<int32_t>{network_record_id<c_client_to_server_request_set_authoritative_transform>,
                                         network_record_id<c_client_to_server_request_sync_character_health>}));

    tell<c_server_to_client_event_sync_character_health>(51u, false, 7.0f, 5, 8.0f, 9.0f);
    tell<c_server_to_client_event_sync_character_health>(52u, false, 7.0f, 5, 8.0f, 9.0f);
    EXPECT_EQ(character_of(1).pseudo_health, 100);
    EXPECT_EQ(character_of(2).pseudo_health, 7);
}

TEST_F(events, move_and_remove_other_players_characters)
{
    tell<c_server_to_client_event_set_peer_transform>(uint16_t(2), mm_vec3d{4, 5, 6}, 0u, 0u);
    EXPECT_EQ(client.network.find_player(2)->world_position, (mm_vec3d{4, 5, 6}));
    tell<c_server_to_client_event_set_peer_transform>(uint16_t(2), mm_vec3d{1, 1, 1}, 77u, 0u); // an unknown vehicle
    EXPECT_EQ(client.network.find_player(2)->world_position, (mm_vec3d{4, 5, 6}));

    tell<c_server_to_client_event_remove_object>(52u);
    tell<c_server_to_client_event_remove_object>(51u);
    EXPECT_EQ(client.network.find_player(2)->character, nullptr);
    EXPECT_EQ(client.application.scene->local_player, nullptr);
    tell<c_server_to_client_event_set_peer_transform>(uint16_t(2), mm_vec3d{1, 1, 1}, 0u, 0u);
    tell<c_server_to_client_event_fast_travel>(mm_vec3d{1, 1, 1}, false);
}

TEST_F(events, update_the_map)
{
    c_map_data& map = *client.application.scene->map_data;
    const c_vehicle_local_container& vehicles = *client.application.scene->local_vehicles;
    for (const double x : {10.0, 99.0}) // the second event updates the existing entry
        tell<c_server_to_client_event_add_map_vehicle>(3u, mm_vec3d{x, 0, 0}, mm_quat(), uint8_t(1), true);
    ASSERT_EQ(map.map_vehicles.size(), 1u);
    tell<c_server_to_client_event_set_vehicle_data>(3u, /*editable*/ 0, false);
    EXPECT_FALSE(map.map_vehicles[0].is_editable);
    tell<c_server_to_client_event_set_vehicle_tooltip>(3u | c_server_to_client_event_set_vehicle_tooltip::map_name_flag,
                                                       mm_string("Tug"));
    EXPECT_EQ(map.map_vehicles[0].name, "Tug");
    tell<c_server_to_client_event_update_map_vehicle>(3u, mm_vec3d{70, 0, 0}, mm_quat());
    for (int i = 0; i < 30; ++i)
        map.update_map_vehicles(vehicles);
    EXPECT_TRUE(near(map.map_vehicles[0].transform.columns[3].xyz, mm_vec3d{40, 0, 0}, 0.001));
    for (int i = 0; i < 40; ++i)
        map.update_map_vehicles(vehicles);
    EXPECT_TRUE(near(map.map_vehicles[0].transform.columns[3].xyz, mm_vec3d{70, 0, 0}, 0.001));

    for (const uint32_t id : {5u, 6u, 5u})
        tell<c_server_to_client_event_add_map_line>(mm_vec3d(), mm_vec3d(), 1.0f, id, mm_color8());
    tell<c_server_to_client_event_remove_map_line>(5u);
    ASSERT_EQ(map.map_lines.size(), 1u);
    EXPECT_EQ(map.map_lines[0].map_line_id, 6u);
    for (const char* const name : {"a", "b"})
        tell<c_server_to_client_event_update_map_addon_zone>(mm_vec3d(), mm_string(name), 2, 0);
    ASSERT_EQ(map.map_addon_zones.size(), 1u);
    EXPECT_EQ(map.map_addon_zones[0].name, "b");
    EXPECT_EQ(resolve_map_hover(*client.application.scene, {}).title, "b") << "also where nobody has been";

    c_map_object mission;
    mission.label = "Survivor";
    map.add_map_object(mission);
    c_event_game_to_logic_map_hover pointer;
    EXPECT_EQ(resolve_map_hover(*client.application.scene, pointer).title, "b");
    pointer.is_edge_marker = true;
    EXPECT_EQ(resolve_map_hover(*client.application.scene, pointer).title, "Survivor") << "the zone isn't in view";
}

TEST_F(events, hide_a_player_from_the_map)
{
    get_difficulty_settings().map_show_players = get_difficulty_settings().map_show_vehicles = true;
    tell<c_server_to_client_event_respawn_character>(uint16_t(2), mm_vec3d{500, 0, 0});
    c_event_game_to_logic_map_hover pointer;
    pointer.cursor = {500, 0};
    const c_map_hover_data player = resolve_map_hover(*client.application.scene, pointer);
    EXPECT_EQ(player.kind, map_hover_player);
    c_map_data& map = *client.application.scene->map_data;
    map.map_vehicles.push_back({.vehicle_id = 3, .map_kind = 1});
    map.map_vehicles.back().transform.columns[3].xyz = {500, 0, 0};
    EXPECT_EQ(resolve_map_hover(*client.application.scene, pointer).title, player.title + "\nVehicle") << "its crew";
    map.map_vehicles.clear();
    tell<c_server_to_client_event_set_master_data>(2u, 0u);
    EXPECT_EQ(resolve_map_hover(*client.application.scene, pointer).kind, map_hover_nothing);
}

TEST_F(events, reveal_oil_deposits_on_the_map)
{
    c_scene& scene = *client.application.scene;
    scene.env_data->oil_deposits.add({.pos = {500, -294, 0}, .radius = 263, .oil = 9}, 1);
    c_event_game_to_logic_map_hover pointer;
    pointer.cursor = {500, -294};
    EXPECT_EQ(resolve_map_hover(scene, pointer).kind, map_hover_nothing);
    const mm_vec2i tile = world_to_tile_index({500, 0, 0});
    tell<c_server_to_client_event_reveal_tile>(tile.x, tile.y);
    EXPECT_EQ(resolve_map_hover(scene, pointer).text, "31 m deep in the middle\n4 drill rods reach it");
}

TEST_F(events, reach_the_live_parts_of_objects)
{
    c_scene& scene = *client.application.scene;
    scene.env_data->particles = scene.particles.get();
    c_pseudo_object fire(7, {}, e_dynamic_object_type::fire), rod(8, {}, e_dynamic_object_type::drill_rod);
    fire.is_explosion = true;
    fire.explosion_ignition_point = 0.8f;
    for (c_pseudo_object* sent : {&fire, &rod})
        tell<c_server_to_client_event_add_object>(sent->id, pseudo_object_to_buffer(*sent));

    const c_scene_fire_source& flames = *scene.dynamics->find_object(7)->live->fire;
    tell<c_server_to_client_event_sync_fire_magnitude>(7u, 0.1f, true);
    EXPECT_EQ(flames.magnitude, 0.1f) << "it goes on dying";
    tell<c_server_to_client_event_set_fire_lit>(7u, false);
    EXPECT_FALSE(flames.is_lit);
    tell<c_server_to_client_event_set_fire_explode>(7u);
    EXPECT_GE(flames.magnitude, 0.8f);

    rod.drill_segments = 4;
    tell<c_server_to_client_event_update_object>(8u, pseudo_object_to_buffer(rod));
    tell<c_server_to_client_event_update_drill_rod_constraints>(8u, c_wire_transform());
    tell<c_server_to_client_event_teleport_dynamic_object>(8u, mm_vec3d{1, 2, 3}, false);
    const c_scene_object_movable& movable = *scene.dynamics->find_object(8)->live->movable;
    EXPECT_EQ(movable.size.z, 40);
    EXPECT_EQ(movable.get_position(), (mm_vec3d{1, 2, 3}));
}
