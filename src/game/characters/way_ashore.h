// Helps a follower who has fallen into the water back to their leader, by the way that a person would take.
#pragma once

#include "game/characters/character_context.h"

constexpr double max_swim = 60; // meters to a ladder

// Replaces the start of a swimmer's path, which leads over land or a deck, by the ladder that leads there. Does nothing
// if there is none nearby.
void take_ladder_out_of_water(const c_character_context& context, c_scene_object_character& swimmer);
// Returns the point to swim to next, so that the swimmer gets around hulls and piles between them and the target.
mm_vec3d swim_around_obstacles(mm_physics_scene& physics, c_scene_object_character& swimmer, const mm_vec3d& target);
