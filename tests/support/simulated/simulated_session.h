// A server and its clients in one process, joined by the real transport on a simulated network, in simulated time.
#pragma once

#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "support/player_screen.h"
#include "support/process_state.h"
#include "support/simulated/simulated_network.h"
#include "support/test_folder.h"

enum class e_test_world
{
    bare_ocean,
    islands // the full layout from rom/
};

// The whole program, as a server or as a client.
struct simulated_machine
{
    simulated_machine(simulated_network& line, uint64_t account, const c_game_settings& rules, uint32_t seed = 0,
                      e_test_world world = e_test_world::bare_ocean, mm_vec2i screen_size = {});
    ~simulated_machine();

    void step(); // runs one frame of the main loop
    // Runs a frame if one is due, like the thread that runs a client's steps while the world is shown.
    void step_when_due();
    // Uses the screen, keyboard and mouse of a client that was started with them.
    void play(const std::function<void(player_screen& screen)>& act);
    // These two are for the server. A restart continues from the last save, like a server that was killed.
    void save();
    void restart();

    template <class request, class... field> void ask(const field&... fields)
    {
        send_record<request>(network->requests, fields...);
    }
    std::vector<uint16_t> get_player_ids() const; // ascending

    const test_folder folder;
    simulated_carrier carrier;
    c_game_settings settings; // swapped in, with the role and folder, while this machine runs
    mm_platform platform;
    const std::shared_ptr<mm_network_api> network = std::make_shared<mm_network_api>();
    c_application_data application_data;
    c_application_state_game application;
    std::unique_ptr<player_screen> screen;

private:
    template <class function> void run(function work);
    void carry();
    void start_hosting();

    double next_step_ms = 0;
};

// A client without a game: sends whatever the test wants and records everything it receives.
struct bare_client
{
    bare_client(simulated_network& line, uint64_t account);

    void step();

    // These queue messages for the next payload.
    c_network_message_client_to_server_handshake& shake_hands(const char* password = "");
    void set_loaded() { queue_message_client_to_server_set_loaded(said); }
    c_request_list& requests(uint16_t claimed_id = 0)
    {
        return queue_message_client_to_server_request(said, claimed_id).requests;
    }

    template <class message> std::vector<const message*> get_messages() const;
    template <class event> std::vector<const event*> get_events() const;
    uint16_t get_id() const; // the peer id assigned by the server

    simulated_carrier carrier;
    mm_network_object_client link{carrier};
    bool is_connected = false;
    bool is_disconnected = false;
    c_network_message_list said, heard;
};

class simulated_session
{
public:
    static constexpr uint64_t server_account = 1;

    explicit simulated_session(uint32_t day_night_length = 60, uint32_t seed = 0,
                               e_test_world test_world = e_test_world::bare_ocean);

    // A size in pixels gives the client a screen.
    simulated_machine& start_client(uint64_t account, mm_vec2i screen_size = {});
    void stop_client(simulated_machine& client); // sends a disconnect, which may get lost
    bare_client& connect(uint64_t account);      // returns once it is connected
    bare_client& join(uint64_t account);         // returns once it has joined the world

    // Ends all clients and restarts the server from its last save. Its scene and network objects stay the same.
    void restart_server();

    void run(uint32_t turns);
    [[nodiscard]] bool run_until(const std::function<bool()>& is_reached, uint32_t most_turns = 10000);

    // Adds a vehicle to the server's world and returns its id. The place is that of its voxel (0, 0, 0).
    uint32_t place_vehicle(const mm_mat4d& place, const std::string& design);
    // Runs until the server and all clients with a game have loaded the vehicle.
    [[nodiscard]] bool run_until_loaded(uint32_t vehicle_id);

    const scoped_process_state process;
    const e_test_world world;
    simulated_network line;
    simulated_machine server;
    mm_network_api& network = *server.network;
    std::vector<std::unique_ptr<simulated_machine>> clients;
    std::vector<std::unique_ptr<bare_client>> bare_clients;
    std::function<void()> after_server_step;
    bool have_clients_own_pace = false; // as in the real program; otherwise each runs one frame in each turn
};

template <class message> std::vector<const message*> bare_client::get_messages() const
{
    std::vector<const message*> found;
    for (const std::unique_ptr<c_network_message>& any : heard)
    {
        if (any->type_id == network_record_id<message>)
            found.push_back(static_cast<const message*>(any.get()));
    }
    return found;
}

template <class event> std::vector<const event*> bare_client::get_events() const
{
    std::vector<const event*> found;
    for (const auto* const update : get_messages<c_network_message_server_to_client_update>())
    {
        for (const std::unique_ptr<c_server_to_client_event>& any : update->events)
        {
            if (any->type_id == network_record_id<event>)
                found.push_back(static_cast<const event*>(any.get()));
        }
    }
    return found;
}
