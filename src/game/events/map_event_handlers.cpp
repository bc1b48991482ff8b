#include "game/events/event_handlers.h"
#include "network/events/map_events.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "tiles/map_data.h"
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

void apply_event(const c_session& session, c_server_to_client_event_initialise_map_data& event)
{
    session.scene.map_data->set_map_tiles(event.islands, *session.scene.tiles);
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
