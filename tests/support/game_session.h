// A server's session without its main loop.
#pragma once

#include "game/events/event_handlers.h"
#include "game/game_logic.h"
#include "game/session.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/game_settings.h"

// Ignores what handlers ask of the application.
struct idle_game_host final : c_game_host
{
    e_game_state get_game_state() const override { return e_game_state::simulation; }
    void request_game_state(e_game_state) override {}
    void notify_ready_to_spawn() override {}
    void mark_player_list_dirty() override {}
    void set_network_tick_rate(uint32_t) override {}
    void post_game_to_logic_save_scene() override {}
};

struct game_session
{
    explicit game_session(const char* save_name, uint32_t seed = 1,
                          const mm_ring_queue<c_server_playlist_entry>& playlists = {}, bool is_bare_ocean = true)
    {
        get_game_settings().reset(false);
        application_data.save_name = save_name;
        application_data.seed = seed;
        application_data.playlists = playlists;
        application_data.is_bare_ocean = is_bare_ocean;
        scene.start_session(platform.file_system, application_data);
        logic.initialise(platform, application_data);
    }

    void save()
    {
        logic.start_save(platform.file_system, "");
        logic.wait_for_save();
    }
    void save_as(const char* name)
    {
        scene.is_named_save_requested = true;
        scene.requested_save_name = name;
        save();
    }

    // Returns a context for calling handlers directly.
    c_session get_context(mm_network_api& network, c_logic_to_game_queue& logic_to_game)
    {
        return {scene, logic, network, platform, application_data, logic_to_game, host};
    }

    idle_game_host host;
    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    c_scene scene;
    c_game_logic logic{scene};
};

// Peer 0 is the server itself. The network outlives the world, which refers to it.
struct session_network
{
    session_network() { network.add_peer(0, 0).is_loopback = true; }

    mm_network_api network;
};

// The same with players, whose messages stay in memory. The caller starts and finishes every tick.
struct played_session : session_network, game_session
{
    using game_session::game_session;
    ~played_session() { scene.physics->join_step(); }

    // The caller gives the player a character and a position.
    mm_network_peer& add_player(uint16_t id)
    {
        mm_network_peer& peer = network.add_peer(id, id);
        peer.state = mm_network_peer::joined;
        network.joined_peers.push_back(&peer);
        return peer;
    }

    // Drops what the last tick has sent, and loads and unloads the world around the players.
    void start_tick()
    {
        ++network.network_tick;
        for (mm_network_peer* const peer : network.joined_peers)
        {
            peer->list_queue.clear();
            peer->single_queue.clear();
            peer->waiting_events.clear();
            peer->open_update(network.network_tick, 16);
        }
        scene.range_table->update(scene, platform.file_system, network);
    }

    // The server applies its own events, such as damage, like any player's machine.
    void finish_tick(c_logic_to_game_queue& logic_to_game)
    {
        apply_game_events(get_context(network, logic_to_game), std::exchange(network.find_peer(0)->waiting_events, {}));
        logic.tick(platform, network, logic_to_game, application_data);
    }
};
