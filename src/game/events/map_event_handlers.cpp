#include "game/events/event_handlers.h"
#include "network/events/map_events.h"
#include "platform/role.h"
#include "render/base/map_render_data.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "tiles/definition/tile_library.h"
#include "tiles/map_data.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"

void apply_event(const c_session& session, c_server_to_client_event_add_map_vehicle& event)
{
    session.scene.map_data->add_map_vehicle(event);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_map_vehicle& event)
{
    session.scene.map_data->remove_map_vehicle(event.vehicle_id);
}

void apply_event(const c_session& session, c_server_to_client_event_update_map_vehicle& event)
{
    session.scene.map_data->update_map_vehicle(event);
}

void apply_event(const c_session& session, c_server_to_client_event_add_map_object& event)
{
    session.scene.map_data->add_map_object(event);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_map_object& event)
{
    session.scene.map_data->remove_map_object(event.map_object_id);
}

void apply_event(const c_session& session, c_server_to_client_event_add_map_line& event)
{
    session.scene.map_data->add_map_line(event);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_map_line& event)
{
    session.scene.map_data->remove_map_line(event.map_line_id);
}

void apply_event(const c_session& session, c_server_to_client_event_update_map_addon_zone& event)
{
    session.scene.map_data->update_map_addon_zone(event);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_map_addon_zone& event)
{
    session.scene.map_data->remove_map_addon_zone(event.zone_index);
}

void apply_event(const c_session& session, c_server_to_client_event_set_map_label& event)
{
    auto data = std::make_shared<c_map_render_data>();
    for (const c_map_script_label& label : event.labels)
        data->custom_labels.push_back({label.position, label.text, label.icon, static_cast<int32_t>(label.label_id)});
    post_event(session.logic_to_game, c_event_logic_to_game_set_map_label_render_data{std::move(data)});
}

void apply_event(const c_session& session, c_server_to_client_event_remove_map_label& event)
{
    post_event(session.logic_to_game,
               c_event_logic_to_game_remove_map_label_render_data{static_cast<int32_t>(event.label_id)});
}

void apply_event(const c_session& session, c_server_to_client_event_set_map_vehicle_popup& event)
{
    session.scene.map_data->pending_vehicle_popup = event.vehicle_id;
}

static std::shared_ptr<c_map_render_data> build_map_render_data(const c_map_data& map)
{
    auto data = std::make_shared<c_map_render_data>();
    for (const auto& [island, entry] : map.map_tiles)
    {
        for (const c_map_label& label : island.labels)
            data->labels.push_back({label.position, label.text, label.icon});
        if (!entry)
            continue;
        c_map_render_data::tile& tile = data->tiles.emplace_back();
        tile.centre = tile_index_to_world({island.tile_x, island.tile_y});
        std::ranges::transform(entry->layers, tile.layers.begin(), &c_owned_geometry::get);
        std::ranges::transform(entry->contours, tile.contours.begin(), &c_owned_geometry::get);
    }
    return data;
}

void apply_event(const c_session& session, c_server_to_client_event_initialise_map_data& event)
{
    session.scene.map_data->set_map_tiles(event.islands, *session.scene.tiles);
    if (!g_is_dedicated_server)
        post_event(session.logic_to_game,
                   c_event_logic_to_game_set_map_render_data{build_map_render_data(*session.scene.map_data),
                                                             session.scene.clock->world_seed});
    if (g_is_server)
        return; // the server's map is the source
    auto& revealed = session.scene.tiles->revealed_tiles;
    revealed.clear();
    for (const mm_vec2i& tile : event.discovered_tiles)
        revealed.insert(tile, true);
}

void apply_event(const c_session& session, c_server_to_client_event_reveal_tile& event)
{
    session.scene.tiles->revealed_tiles.insert({event.tile_x, event.tile_y}, true);
}

void apply_event(const c_session& session, c_server_to_client_event_clear_fow&)
{
    session.scene.tiles->reveal_all();
}
