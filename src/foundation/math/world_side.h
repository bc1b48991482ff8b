// The extent of the world.
#pragma once

// The side of a cube around the world's center, in meters. A spatial tree of objects in the world must have this side:
// what lies outside of it isn't divided, so that a search there tests every item.
inline constexpr float world_side = 256000;
