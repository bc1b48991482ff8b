// The world as the local player sees and hears it, and the displays that the logic refreshes in every tick.
#pragma once

#include "foundation/math/vector.h"
#include "game/characters/character_context.h"

class c_scene_tile_definition;

// Runs at the end of each tick, also while the session is paused. Does nothing on the dedicated server.
void update_listener(const c_character_context& context, bool is_running);

// Returns 1 inside an indoor zone of the tile, falling to 0 across the zone's margin.
float get_indoor_factor(const c_scene_tile_definition& tile, const mm_vec3d& position);

// Resets the photo mode's controls and camera.
void reset_photo_mode(const c_character_context& context);
