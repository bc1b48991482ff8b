// Non-player characters that were sent to a place.
#pragma once

#include "game/characters/character_context.h"

// Sends a character to a point, on foot. It walks around what is in the way.
void start_walk(c_scene_object_character& character, const mm_vec3d& target);
void update_walk(const c_character_context& context, c_scene_object_character& character);
