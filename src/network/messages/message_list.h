// All messages between server and client: wire id and class.
#pragma once

// clang-format off
#define NETWORK_MESSAGES(row) \
    row(1, c_network_message_client_to_server_handshake) \
    row(2, c_network_message_client_to_server_set_loaded) \
    row(3, c_network_message_client_to_server_request) \
    row(4, c_network_message_client_to_server_set_controlling_peer) \
    row(5, c_network_message_client_to_server_disconnect) \
    row(6, c_network_message_server_to_client_fail_handshake) \
    row(7, c_network_message_server_to_client_handshake) \
    row(8, c_network_message_server_to_client_update) \
    row(9, c_network_message_server_to_client_set_network_tick) \
    row(10, c_network_message_server_to_client_connected_players) \
    row(11, c_network_message_server_to_client_player_disconnected) \
    row(12, c_network_message_server_to_client_set_vehicle_data) \
    row(13, c_network_message_server_to_client_use_workbench) \
    row(14, c_network_message_client_to_server_request_spawn_vehicle)
// clang-format on
