// The pull of a rope, hose or cable between its hook and the hand that holds its other end.
//
// The physics rope only shows where the line runs (see c_rope::create_physics). The pull is a force that is no larger
// than a person's strength, whatever position the holder's client reports. Each process pulls its own characters, and
// only the server pulls vehicles.
#pragma once

#include "game/characters/character_context.h"

void update_held_line(const c_character_context& context, c_scene_object_character& character);
