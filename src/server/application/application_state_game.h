// The running application: the world, the states of the game that can be shown, and the session with its players.
//
// The logic takes its steps on the thread "update" while the world is shown, and otherwise in the turns of the main
// thread, as always on a dedicated server. All else here runs on the main thread: see hold_world for where they meet.
#pragma once

#include <functional>
#include <memory>

#include "foundation/math/vector.h"
#include "foundation/threads/locked_queue.h"
#include "foundation/threads/ticket_mutex.h"
#include "network/messages/message.h"
#include "network/relayed_fields.h"
#include "network/requests/request.h"
#include "platform/p2p/p2p_service.h"
#include "scene/events/logic_event_queues.h"
#include "server/session.h"

class c_game_state;
class c_game_state_simulation;
class c_game_state_spawning;
class c_pseudo_object;
class c_resource_manager_deferred;
class c_scene;
class c_ui_pause_menu_interface;
class mm_resource_manager;
class mm_ui;
struct c_game_state_context;
struct c_game_state_set;
struct c_input_control;
struct mm_joystick_state;
struct mm_network_peer;
struct mm_pointer_event;

class c_application_state_game
{
public:
    static constexpr uint32_t turn_ms = 16;         // of the main loop, and of the update thread
    static constexpr uint32_t max_elapsed_ms = 100; // that one update counts

    c_application_state_game();
    ~c_application_state_game();

    // Both once. Enter loads the world, and leave ends the session; what is still being saved is saved.
    void enter(mm_platform& platform, c_application_data& application_data);
    void leave(mm_platform& platform, c_application_data& application_data);
    void stop(); // after leave: what the session has drawn with goes back to the resource manager

    // Once a turn of the main loop: the logic's step unless the update thread takes it, what the logic has posted, and
    // another state where one was asked for.
    void tick(mm_platform& platform, c_application_data& application_data);
    void apply_logic_to_game_events(const c_application_data& application_data); // part of it

    // Waits for the end of a step on the update thread, and keeps the next one from starting. Only then may the main
    // thread touch what is the logic's: the scene, the network api, the game settings. Hold it briefly, and never
    // around tick, leave or input, which take it themselves when they need it.
    [[nodiscard]] mm_ticket_lock hold_world() const;
    bool update_thread_running() const;

    // Server updates a second: those that are due, and those that the own player hears. For any thread.
    uint32_t get_network_tick_rate();
    void set_network_tick_rate(uint32_t rate);
    uint32_t get_measured_tick_rate();

    // ---- What the player at this machine does: input_routing.cpp ----
    // The interface comes first, then the state shown, then his character. A dedicated server has no such player.
    // Keys and buttons hold the world, since they open menus; the others never wait for the logic.

    void on_char_input(const c_session& session, uint32_t character);
    void on_key(const c_session& session, int32_t key, int32_t action); // 1: pressed, as in the next ones
    void on_key_repeat(const c_session& session, int32_t key);
    void on_mouse_move(const c_session& session, const mm_pointer_event& pointer, mm_vec2 moved, int32_t wheel_steps);
    void on_mouse_button(const c_session& session, const mm_pointer_event& pointer, int32_t button, int32_t action);
    void on_gamepad_axes(const c_session& session, const mm_joystick_state& gamepad);
    void on_gamepad_buttons(const c_session& session, const mm_joystick_state& gamepad, int32_t button, int32_t action);

    // ---- His menus: menu_handling.cpp ----

    void create_interface(const c_session& session);                  // part of enter, as the next is of tick
    void update_interface(const c_session& session, uint32_t now_ms); // does what its buttons have asked for, too

    bool can_enter_photo_mode() const;
    bool can_open_creative_menu() const;
    bool can_open_creative_menu_as_host(const mm_network_api& network) const;

    void post_game_to_logic_save_scene();                                      // asks for a save
    void on_callback_validate_auth_ticket_response(const mm_p2p_event& event); // the next update sends him away

    bool use_update_thread = true; // both are set before enter
    bool dedicated_server = false; // then the process hosts anew after leave, for a player of its own

    // What is drawn. A dedicated server takes the requests, too, and forgets them at the end of each step.
    const std::unique_ptr<mm_resource_manager> resource_manager;
    const std::unique_ptr<c_resource_manager_deferred> render_deferred_resources; // asked by the states
    const std::unique_ptr<c_resource_manager_deferred> deferred_resources;        // asked by the logic

    std::unique_ptr<mm_ui> ui;                       // none on a dedicated server
    c_ui_pause_menu_interface* pause_menu = nullptr; // one of its elements

    const std::unique_ptr<c_scene> scene;
    const std::unique_ptr<c_game_state_set> game_states;
    c_game_state_simulation* simulation = nullptr; // one of the states, as the next one
    c_game_state_spawning* spawning = nullptr;

    mm_vec3d spawn_position = {0, 8, 0}; // of players who come for the first time
    bool are_all_sleeping = false;       // all players: the clock runs fast

    struct voice_chunk
    {
        mm_buffer data;
        int32_t tag = 0;
    };
    mm_ring_queue<mm_string> chat_lines; // of the own player, to be sent, as the next ones; hold the world for them
    mm_ring_queue<voice_chunk> voice_chunks;
    bool is_voice_active = false; // the own player speaks

    c_logic_to_game_queue logic_to_game_queue;
    c_game_to_logic_queue game_to_logic_queue;

    mm_string door_open_sound_a, door_open_sound_b; // as the sound bank has them, from enter on

    // What the logic asks of the machine. A session that is simulated answers for itself.
    std::function<uint32_t()> get_time_ms;
    std::function<bool(std::span<const uint8_t> ticket, uint64_t account)> is_ticket_valid;
    // For who shows the logic's events by himself: hears each in tick, before the simulation state does.
    std::function<void(const c_event_logic_to_game& event)> on_logic_to_game_event;

private:
    class update_thread;
    template <class message> using message_list = mm_ring_queue<std::unique_ptr<message>>;

    void logic_step(const c_session& session);
    void switch_game_state(const c_game_state_context& context);
    void flush_deferred_resources();
    void post_game_to_logic_set_audio_volumes(const c_application_data& application_data);

    // ---- update_thread.cpp ----

    void start_update_thread();
    void stop_update_thread(); // returns after its step; nothing when it doesn't run
    void control_update_thread();

    // ---- input_routing.cpp ----

    c_game_state* get_listening_state() const; // none while the pause menu is open
    void handle_chat_key(const c_session& session, int32_t key);
    void go_back_in_menu(const c_session& session);
    void handle_global_key(const c_session& session, int32_t key, int32_t action);
    void handle_global_mouse_button(const c_session& session, int32_t button, int32_t action);
    void handle_global_pad_button(const c_session& session, int32_t pad, int32_t button, int32_t action);
    void handle_global_press(const c_session& session, const c_input_control& control);
    template <class mapper> void steer_character(mapper map); // unless a menu has the controls
    void reset_character_input();

    // ---- menu_handling.cpp ----

    void release_interface();
    bool can_leave_the_play() const; // what all three checks ask first
    void refresh_pause_menu_entries(const mm_network_api& network);
    void toggle_pause_menu(const c_session& session); // or leaves what else is open
    void open_pause_menu(const mm_network_api& network);
    void close_pause_menu();
    void close_map();
    void enter_photo_mode(); // where it's available, as the next one
    void toggle_creative_menu();
    void begin_chat_entry();
    mm_string end_chat_entry();                                 // returns what was typed
    void wake_chat(const c_application_data& application_data); // somebody has said something
    void handle_ui_actions(const c_session& session);
    void handle_ui_action(const c_session& session, uint32_t action);
    void take_save_name(); // from the dialog, for the next save
    void save_and_quit(const c_session& session);

    // ---- As the server: server_update.cpp, admission.cpp, player_sync.cpp ----

    void server_network_update(const c_session& session);
    void measure_tick_rate();
    void run_own_player(const c_session& session);
    void apply_own_updates(const c_session& session);
    void hold_sleep_vote(mm_network_api& network);
    void set_all_sleeping(bool all_sleeping);
    void advance_world(const c_session& session);
    void reveal_map_once();
    void send_player_states(mm_network_api& network);
    void remove_leaving_players(mm_network_api& network);
    void process_peer_messages(const c_session& session);
    void catch_up_with_players(const c_session& session);
    void sync_new_peer(const c_session& session, mm_network_peer& joining);

    // ---- As a client, which the server is for its own player: client_update.cpp, server_messages.cpp ----

    void client_step(const c_session& session);
    void client_network_update(const c_session& session);
    void play_updates(const c_session& session);
    void handle_server_messages(const c_session& session);
    void handle_vehicle_messages();
    void receive_update(std::unique_ptr<c_network_message_server_to_client_update> update);
    void forget_arrival(uint16_t peer_id);
    void note_arrival(uint32_t network_tick);
    void note_step();
    void collect_local_requests(mm_network_api& network, c_request_list& out);
    void collect_input(c_request_list& out);
    void collect_movement(mm_network_api& network, const c_pseudo_object& character, c_request_list& out);

    mm_ticket_mutex network_tick_lock; // each of the two guards the rate below it
    uint32_t network_tick_rate = 60;
    mm_ticket_mutex measured_rate_lock;
    uint32_t measured_tick_rate = 60;
    uint32_t logic_mark_ms = 0; // up to when updates have been run
    uint32_t last_update_ms = 0;
    bool clear_fow_applied = false; // the map was revealed, as the settings want it
    uint32_t net_stats_counter = 0; // updates since the players got these, as the next one
    uint32_t peer_transform_counter = 0;
    uint32_t peer_transform_period = 10;
    locked_queue<uint64_t> auth_failed_ids; // accounts whose ticket turned out to be no good
    message_list<c_network_message_client_to_server_request> received_request_messages;
    message_list<c_network_message_client_to_server_request_spawn_vehicle> received_spawn_vehicle_messages;

    struct update_arrival
    {
        uint32_t time_ms;
        uint32_t network_tick;
    };

    bool loaded_sent = false;
    message_list<c_network_message_server_to_client_update> received_update_lists; // by tick, to be played
    message_list<c_network_message_server_to_client_set_vehicle_data> received_vehicle_messages;
    mm_ring_queue<update_arrival> update_arrivals; // the newest 180
    float mean_arrival_interval = 16;              // milliseconds
    uint32_t playback_mark_ms = 0;                 // up to when updates were played
    mm_ring_queue<uint32_t> step_times;            // the newest 100
    uint32_t local_step_rate = 60;                 // steps a second
    c_character_animation_state sent_animation;
    uint32_t voice_state_counter = 0;
    uint32_t statistics_counter = 0;

    // Last: both use all the rest.
    mm_p2p_callback auth_ticket_response;
    std::unique_ptr<class update_thread> update_thread; // from enter on
};
