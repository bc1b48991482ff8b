// Snapshots of the physics world for debugging.
#pragma once

#include "foundation/string.h"

class mm_physics_scene;

// Returns the physics world in Bullet's file format, for its debugging tools. Waits for a step in flight.
mm_buffer take_physics_snapshot(mm_physics_scene& physics);
