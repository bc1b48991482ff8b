#include "tiles/map_sync.h"

#include "game/events/event_handlers.h"
#include "support/session_in_memory.h"
#include "tiles/tile_streaming_manager.h"

TEST(map_sync, carries_more_tiles_than_a_list_holds)
{
    const struct
    {
        int32_t revealed;
        uint32_t events;
    } cases[] = {{3, 1}, {32768, 1}, {32770, 3}, {65536, 2}};
    for (const auto& map : cases)
    {
        c_tile_streaming_manager tiles;
        for (int32_t i = 0; i < map.revealed; ++i)
            tiles.revealed_tiles.insert({i % 256 - 128, i / 256 - 128}, true);
        c_network_message_list sent, received;
        c_event_list& events = queue_message_server_to_client_update(sent, 0, 0).events;
        send_map(tiles, events);
        EXPECT_EQ(events.size(), map.events);

        mm_buffer payload;
        serialize_message_list_to_buffer(payload, sent);
        mm_byte_stream stream(payload, false);
        serialize_message_list(received, stream);
        session_in_memory client;
        apply_game_events(client.session, static_cast<c_network_message_server_to_client_update&>(*received[0]).events);
        EXPECT_TRUE(client.application.scene->tiles->get_revealed_tiles() == tiles.get_revealed_tiles())
            << map.revealed;
    }
}
