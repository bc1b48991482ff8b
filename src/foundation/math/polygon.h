// Convex, planar polygons, given as their points in order around the outline.
#pragma once

#include "foundation/math/geometry.h"

#include <span>
#include <vector>

// Keeps the part that is not above the plane.
void clip_polygon_by_plane(std::vector<mm_vec3d>& polygon, const mm_plane& plane);
float polygon_area(std::span<const mm_vec3d> polygon);
// Picks a uniformly distributed point. Returns false for an empty polygon.
bool random_point_in_polygon(std::span<const mm_vec3d> polygon, mm_vec3d& out_point);
