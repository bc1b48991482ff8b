// The six planes that bound what a camera sees, for culling.
#pragma once

#include "foundation/math/geometry.h"

#include <array>

class mm_camera_orthographic;

// A point p is inside if dot(normal, p) >= distance.
using c_view_plane = mm_plane;
// Near, far, top, one side, bottom, the other side. Plane 3 is the left side of a perspective view and the right side
// of a box.
using c_view_planes = std::array<c_view_plane, 6>;

c_view_planes build_box_view_planes(const mm_camera_orthographic& camera);
// Returns false if the box is entirely outside one of the planes.
bool box_intersects_view_planes(const c_view_planes& planes, const mm_aabb& box);

// Returns true if a secondary view of this age in frames is redrawn: always at first, then with growing gaps, and never
// after 300 frames.
constexpr bool is_refresh_frame(uint32_t frame)
{
    return frame <= 300 && frame % (frame / 20 + 1) < 5;
}
