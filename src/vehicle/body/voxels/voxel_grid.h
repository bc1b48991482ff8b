// The grid that a vehicle body is built on, in the body's own frame with y up.
//
// Voxel v is the cube of 0.25 m around v * 0.25. Its corners are the lattice points v to v + (1, 1, 1): lattice point c
// lies at c * 0.25 - 0.125. Offsets from a voxel's center are often given in half voxels, so that -1 and 1 are its
// faces.
#pragma once

#include "foundation/math/vector.h"

inline constexpr float voxel_size = 0.25f; // meters
inline constexpr float voxel_volume = voxel_size * voxel_size * voxel_size;

// The voxel around a position in meters. Halves are rounded upwards on each axis.
inline mm_vec3i position_to_voxel(const mm_vec3d& position)
{
    const auto nearest = [](double p) { return static_cast<int32_t>(std::floor(p * 4 + 0.5)); };
    return {nearest(position.x), nearest(position.y), nearest(position.z)};
}

// The voxel's center in meters, as seen from `origin`.
constexpr mm_vec3 voxel_to_position(const mm_vec3i& voxel, const mm_vec3& origin = {})
{
    return vec3i_to_vec3(voxel) * voxel_size - origin;
}

// The directions along the axes: 0 to 2 are -x, -y, -z and 3 to 5 are +x, +y, +z, as is any other index +x.
constexpr mm_vec3i voxel_direction(uint32_t index)
{
    mm_vec3i direction;
    direction[index < 6 ? index % 3 : 0] = index < 3 ? -1 : 1;
    return direction;
}
// Returns 0 for a vector that isn't an axis direction.
constexpr uint32_t voxel_direction_index(const mm_vec3i& direction)
{
    for (uint32_t index = 1; index < 6; ++index)
        if (voxel_direction(index) == direction)
            return index;
    return 0;
}

// The sides of a voxel as component definitions number them: 0 +x, 1 -x, 2 +y, 3 -y, 4 +z, 5 -z. All others are +x.
constexpr mm_vec3i voxel_direction_to_vector(uint32_t side)
{
    mm_vec3i direction;
    direction[side < 6 ? side / 2 : 0] = side < 6 && side % 2 ? -1 : 1;
    return direction;
}
// Returns 1 for a vector that isn't an axis direction.
constexpr uint32_t vector_to_voxel_direction(const mm_vec3i& direction)
{
    for (uint32_t side = 0; side < 6; ++side)
        if (direction[side / 2] == (side % 2 ? -1 : 1))
            return side;
    return 1;
}
