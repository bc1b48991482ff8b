// Events for tiles, trees and mineral deposits, and the environment state for a joining player.
#pragma once

#include "network/events/event.h"

struct c_server_to_client_event_load_tree_states final : event_record<c_server_to_client_event_load_tree_states>
{
    mm_buffer tree_states;

    auto fields() { return std::tie(tree_states); }
};

// Mode 0 fells the tree, 1 to 3 change its state.
struct c_server_to_client_event_update_tree final : event_record<c_server_to_client_event_update_tree>
{
    int32_t mode = 0;
    int32_t tile_x = 0;
    int32_t tile_y = 0;
    int32_t tree_index = 0;
    uint32_t falling_tree_id = 0;
    uint16_t tree_state = 0;

    auto fields() { return std::tie(mode, tile_x, tile_y, tree_index, falling_tree_id, tree_state); }
};

// Like update_tree, for a falling or fallen tree. There is no mode 0.
struct c_server_to_client_event_update_tree_dynamic final : event_record<c_server_to_client_event_update_tree_dynamic>
{
    int32_t mode = 0;
    uint32_t tree_id = 0;
    uint16_t tree_state = 0;

    auto fields() { return std::tie(mode, tree_id, tree_state); }
};

// Each buffer is a binary archive. An empty one leaves that part of the world as it is.
struct c_server_to_client_event_load_env_state final : event_record<c_server_to_client_event_load_env_state>
{
    mm_buffer hazards;
    mm_buffer ropes;
    mm_buffer wildlife;
    mm_buffer volcanoes;
    mm_buffer minerals;
    mm_buffer oil_spill;

    auto fields() { return std::tie(hazards, ropes, wildlife, volcanoes, minerals, oil_spill); }
};

struct c_server_to_client_event_load_oil_spill_states final
    : event_record<c_server_to_client_event_load_oil_spill_states>
{
    mm_buffer oil_spill_data;

    auto fields() { return std::tie(oil_spill_data); }
};

struct c_server_to_client_event_init_tile final : event_record<c_server_to_client_event_init_tile>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;
    mm_string tile_file;
    bool flag = false;

    auto fields() { return std::tie(tile_x, tile_y, tile_file, flag); }
};

struct c_server_to_client_event_add_tile final : event_record<c_server_to_client_event_add_tile>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;
    bool flag = false;

    auto fields() { return std::tie(tile_x, tile_y, flag); }
};

struct c_server_to_client_event_remove_tile final : event_record<c_server_to_client_event_remove_tile>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;

    auto fields() { return std::tie(tile_x, tile_y); }
};

struct c_server_to_client_event_update_tile_state final : event_record<c_server_to_client_event_update_tile_state>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;
    mm_buffer tile_state;

    auto fields() { return std::tie(tile_x, tile_y, tile_state); }
};

struct c_server_to_client_event_sync_mineral_deposit final : event_record<c_server_to_client_event_sync_mineral_deposit>
{
    uint16_t deposit_index = 0;
    int32_t amount = 0;

    auto fields() { return std::tie(deposit_index, amount); }
};

struct c_server_to_client_event_sync_tree_velocity final : event_record<c_server_to_client_event_sync_tree_velocity>
{
    uint32_t tree_id = 0;
    mm_vec3 angular_velocity;

    auto fields() { return std::tie(tree_id, angular_velocity); }
};
