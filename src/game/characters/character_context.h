// Context passed to the character operations, which both the logic tick and the handlers call.
#pragma once

#include "game/session.h"

class c_pseudo_object;
class c_scene_object_character;
class mm_file_system;
class mm_physics_scene;
struct c_local_player;

// Return null for an unknown player, and for one who has no character (with a body) yet.
c_pseudo_object* find_player_record(mm_network_api& network, uint16_t peer_id);
c_scene_object_character* find_player_character(mm_network_api& network, uint16_t peer_id);

struct c_character_context
{
    c_character_context(c_game_logic& game_logic, mm_network_api& network_api, c_logic_to_game_queue& queue,
                        mm_platform& platform, const c_application_data& application);
    c_character_context(const c_session& session); // implicit, so that handlers can pass their session

    c_game_logic& logic;
    c_scene& scene;
    mm_physics_scene& physics;
    mm_network_api& network;
    c_logic_to_game_queue& logic_to_game;
    mm_file_system& files;
    const c_application_data& application_data;
    c_local_player& local_player;
};
