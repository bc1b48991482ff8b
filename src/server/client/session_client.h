// The client side of a session: sends the local player's requests and plays one logic tick for each update from the
// server. A server runs part of it for its own peer.
//
// Runs on the logic thread.
#pragma once

#include <chrono>
#include <optional>

#include "game/session.h"
#include "network/relayed_fields.h"
#include "network/requests/request.h"
#include "server/client/update_playback.h"

class c_application_state_game;
class c_scene;
class c_scene_object_character;
struct c_network_message;
struct c_network_message_server_to_client_update;
struct c_network_message_server_to_client_use_workbench;
struct c_network_position;

// Returns the character's position relative to the vehicle that it is on, or in the world.
c_network_position get_network_position(const c_scene& scene, const c_scene_object_character& character);

class c_session_client
{
public:
    c_session_client(c_application_state_game& owner, const c_session& joined);
    ~c_session_client();

    // Runs one step of a process that isn't the server.
    void client_step();
    // Returns whether client_step would find nothing to play. Leaves the world as it is.
    [[nodiscard]] bool is_update_late();
    bool has_played_update() const { return has_played; } // in the last client_step
    // Returns the time from the last step to the next. It varies a little on a client, where it keeps the updates'
    // pace.
    std::chrono::duration<double, std::milli> get_step_period() const;

    // ---- The steps that a server runs for its own peer ----

    void send_local_player_requests();
    void handle_server_messages();
    void apply_received_updates();
    void handle_vehicle_messages();
    std::optional<uint32_t> measure_tick_rate() const; // updates received per second; none before the second update

    // ---- The local player's chat and voice, sent with the next step. Other threads must lock the world ----

    struct voice_chunk
    {
        mm_buffer data;
        int32_t tag = 0;
    };
    mm_ring_queue<mm_string> chat_lines;
    mm_ring_queue<voice_chunk> voice_chunks;
    bool is_voice_active = false;

private:
    struct update_arrival
    {
        uint32_t time_ms;
        uint32_t network_tick;
    };
    struct recent_message
    {
        uint32_t time_ms;
        mm_string text;
    };
    struct departure
    {
        uint16_t peer_id;
        uint32_t network_tick; // of the update that the player left in
    };

    void client_network_update();
    bool is_interrupted() const;
    void play_updates();
    void record_step();
    void report_delay();

    // ---- server_messages.cpp ----
    // Returns false if the player can't enter the editor yet.
    [[nodiscard]] bool open_workbench(const c_network_message_server_to_client_use_workbench& message);
    void open_waiting_workbench();
    void receive_update(std::unique_ptr<c_network_message_server_to_client_update> update);
    void keep_recent_messages(const c_network_message_server_to_client_update& update);
    mm_string get_own_disconnect_text(uint32_t reason) const;
    void queue_departure(uint16_t peer_id);
    void remove_departed_players();

    // ---- local_requests.cpp ----
    void collect_local_requests(mm_network_api& network, c_request_list& out);
    void collect_input(c_request_list& out);
    void collect_movement(mm_network_api& network, const c_scene_object_character& character, c_request_list& out);

    c_application_state_game& application;
    const c_session& session;
    bool loaded_sent = false;
    mm_string refusal; // why the server will close the connection
    record_list<c_network_message_server_to_client_update> received_update_lists; // not yet played, sorted by tick
    mm_ring_queue<departure> departures;                                          // that wait for earlier updates
    record_list<c_network_message> received_vehicle_messages;
    std::unique_ptr<c_network_message_server_to_client_use_workbench> waiting_workbench; // until its tile is loaded
    mm_ring_queue<update_arrival> update_arrivals;                                       // the latest 180
    mm_ring_queue<recent_message> recent_messages; // chat lines and notifications, which can say why the player must go
    c_update_playback playback;
    bool has_played = false;
    mm_ring_queue<uint32_t> step_times; // the latest 100, in milliseconds
    uint32_t local_step_rate = 60;      // steps per second
    uint32_t next_delay_report_ms = 0;
    uint32_t last_report_tick = 0; // of the local player's position
    c_relayed_animation_state sent_animation;
    uint32_t voice_state_counter = 0;
    uint32_t statistics_counter = 0;
};
