// Reports whose vehicles harm players slowly, by radiation or fire.
#pragma once

#include "game/characters/character_context.h"

// Logs the vehicle that harms the player, once in ten minutes for each owner, and tells irradiated players what to do,
// once a minute. Call it on the server in each tick.
void report_harm(const c_character_context& context, const c_scene_object_character& character);
