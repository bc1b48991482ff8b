// What a welding torch does to a drill rod.
#pragma once

#include "foundation/math/vector.h"

class c_pseudo_object;
struct c_character_context;

/// Asks the server to weld the end of a rod to the end of the next one, or to cut a long rod at a joint. `point` is the
/// position of the flame in the rod's frame. Returns false if there is nothing to weld or cut.
bool weld_or_cut_rod(const c_character_context& context, const c_pseudo_object& rod, const mm_vec3& point);
