// The volume enclosed by a closed surface of voxel faces, as runs along z.
#pragma once

#include <compare>
#include <cstdint>
#include <span>
#include <vector>

#include "foundation/math/vector.h"

// One face of a surface; the kinds are those of voxel_face_table.h.
struct c_voxel_face
{
    int16_t x = 0, y = 0, z = 0;
    uint16_t kind = 0;

    c_voxel_face() = default;
    c_voxel_face(const mm_vec3i& voxel, uint32_t kind)
        : x(static_cast<int16_t>(voxel.x)),
          y(static_cast<int16_t>(voxel.y)),
          z(static_cast<int16_t>(voxel.z)),
          kind(static_cast<uint16_t>(kind))
    {
    }
    mm_vec3i voxel() const { return {x, y, z}; }
    auto operator<=>(const c_voxel_face&) const = default;
};

// A run of voxels in one column, ends included: either whole voxels or a single half voxel cut by a slope.
struct c_voxel_run
{
    int16_t x = 0, y = 0, first_z = 0, last_z = 0;
    bool is_half = false;

    float volume() const; // cubic meters
    auto operator<=>(const c_voxel_run&) const = default;
};

// The side of a surface whose volume is wanted.
enum class e_surface_side
{
    front, // the side that the faces point to: a compartment inside its walls
    back   // the side behind them: a hull and everything in it
};

// Returns the runs in ascending order of x, y and z.
std::vector<c_voxel_run> enclosed_volume(std::span<const c_voxel_face> surface, e_surface_side side);

// The run that holds a voxel, or null. The runs are in ascending order.
template <class run> const run* find_run(const std::vector<run>& runs, const mm_vec3i& voxel)
{
    size_t low = 0;
    size_t high = runs.size();
    while (low < high)
    {
        const size_t middle = (low + high) / 2;
        const run& at = runs[middle];
        const bool is_below = at.x != voxel.x ? at.x < voxel.x : at.y != voxel.y ? at.y < voxel.y : at.last_z < voxel.z;
        (is_below ? low : high) = is_below ? middle + 1 : middle;
    }
    const bool is_found =
        low < runs.size() && runs[low].x == voxel.x && runs[low].y == voxel.y && runs[low].first_z <= voxel.z;
    return is_found ? &runs[low] : nullptr;
}
