// The local player's interaction: finding what they aim at, describing it, and turning their keys into requests.
#pragma once

#include "game/characters/character_context.h"

struct interactable_tooltip_data;

// Stores what is under the crosshair in c_interaction_state and posts its tooltip. Call it once per tick.
void update_interaction_prompt(const c_character_context& context);

// Writes the text of the stored target's prompt, and the flags can_interact and is_touch_screen.
void compose_interaction_prompt(const c_character_context& context, const c_scene_object_character& character,
                                interactable_tooltip_data& tooltip);

// Handles an e_input_action. The key state is 0 for a release, 1 for a press and 2 for a repeat.
void on_key_action(const c_character_context& context, int32_t action, int32_t key_state);
