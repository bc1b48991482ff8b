// The triangles of the water that is drawn: one square of the sea, in fewer the further away it is.
#pragma once

#include <cstdint>
#include <vector>

inline constexpr uint32_t ocean_mesh_sides[] = {64, 32, 16, 8, 4, 2}; // in squares, from near to far

// Three indices each of a grid of (side + 1) x (side + 1) vertices, row after row.
std::vector<uint16_t> create_mesh_indices(uint32_t side);
