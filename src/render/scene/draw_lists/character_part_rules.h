// Decides which meshes of an appearance are drawn, so that none pokes through another.
#pragma once

#include <vector>

#include "characters/character_parts.h"
#include "serialisation/characters/character_visual_data.h"

// Returns the parts in drawing order, without the parachute. The appearance need not have a mesh for each.
std::vector<e_character_part> get_drawn_character_parts(const c_character_visual_data& appearance);
mm_color8 get_character_hand_color(const c_character_visual_data& appearance); // Of the gloves or the skin.
