// Index buffers for one ocean patch at each level of detail.
#pragma once

#include <cstdint>
#include <vector>

inline constexpr uint32_t ocean_mesh_sides[] = {64, 32, 16, 8, 4, 2}; // Quads per side, from near to far.

// Returns triangle indices for a row-major grid of (side + 1) x (side + 1) vertices.
std::vector<uint16_t> create_mesh_indices(uint32_t side);
