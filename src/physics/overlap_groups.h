// Reserved values for mm_physics_scene::set_overlap_group. The groups of vehicles count up from 1.
#pragma once

#include <cstdint>

// The group of characters on ladders. They pass through all other characters, too, not only those of the group.
inline constexpr int32_t climber_overlap_group = INT32_MAX;
// The group of the pieces of equipment that lie in a heap.
inline constexpr int32_t heap_overlap_group = INT32_MAX - 1;
