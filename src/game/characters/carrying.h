// Carried objects and held handles. Neither is a joint: spring forces pull them into place every tick.
//
// Every process moves its own copy of the object and the character. Only the server pushes vehicles, and it sends those
// pushes to the clients.
#pragma once

#include "game/characters/character_context.h"

void update_carry_and_handles(const c_character_context& context, c_scene_object_character& character);
