// What a welding torch does to a drill rod.
#pragma once

#include "foundation/math/vector.h"

class c_pseudo_object;
struct c_character_context;
struct c_env_drill_rod;

// Returns whether an end of the rod is within `max_gap` meters of `end`, which is an end of a rod in line with it.
bool adjoins(const c_env_drill_rod& rod, const mm_vec3d& end, const mm_vec3d& direction, double max_gap);

// Asks the server to weld the end of a rod to the end of the next one, or to cut a long rod at a joint. `point` is the
// position of the flame in the rod's frame. Returns false if there is nothing to weld or cut.
bool weld_or_cut_rod(const c_character_context& context, const c_pseudo_object& rod, const mm_vec3& point);
