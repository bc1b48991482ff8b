#include "vehicle/body/voxels/voxel_volume.h"

#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{

// How a surface bounds a column at a voxel: the volume begins or ends below it, above it or in its middle.
enum mark_bits : uint32_t
{
    mark_floor = 1,
    mark_ceiling = 2,
    mark_slope_floor = 4,
    mark_slope_ceiling = 8
};

struct column_mark
{
    int16_t x, y, z;
    uint16_t bits;

    auto operator<=>(const column_mark&) const = default;
    bool is_same_column(const column_mark& other) const { return x == other.x && y == other.y; }
};

std::vector<column_mark> marks_of(std::span<const c_voxel_face> surface, e_surface_side side)
{
    std::vector<column_mark> marks;
    for (const c_voxel_face& face : surface)
    {
        const int32_t rise = voxel_face_kind_normal(face.kind).z * (side == e_surface_side::front ? 1 : -1);
        if (rise == 0)
            continue;
        const bool is_slope = face.kind >= voxel_first_slope_kind;
        const int32_t z = face.z + (is_slope || side == e_surface_side::back ? 0 : rise);
        const uint32_t bits =
            is_slope ? (rise > 0 ? mark_slope_floor : mark_slope_ceiling) : (rise > 0 ? mark_floor : mark_ceiling);
        marks.push_back({face.x, face.y, static_cast<int16_t>(z), static_cast<uint16_t>(bits)});
    }
    std::sort(marks.begin(), marks.end());
    return marks;
}

} // namespace

float c_voxel_run::volume() const
{
    return is_half ? voxel_volume / 2 : voxel_volume * static_cast<float>(last_z - first_z + 1);
}

std::vector<c_voxel_run> enclosed_volume(std::span<const c_voxel_face> surface, e_surface_side side)
{
    const std::vector<column_mark> marks = marks_of(surface, side);
    std::vector<c_voxel_run> runs;
    const auto add = [&](const column_mark& column, int32_t first_z, int32_t last_z, bool is_half)
    {
        if (first_z > last_z)
            return;
        c_voxel_run* previous = runs.empty() ? nullptr : &runs.back();
        if (previous && !is_half && !previous->is_half && previous->x == column.x && previous->y == column.y &&
            previous->last_z == first_z - 1)
            previous->last_z = static_cast<int16_t>(last_z);
        else
            runs.push_back({column.x, column.y, static_cast<int16_t>(first_z), static_cast<int16_t>(last_z), is_half});
    };

    // Nothing changes between two marks, so only the marks are visited.
    bool is_inside = false;
    bool is_above_ceiling = false;
    for (size_t i = 0; i < marks.size();)
    {
        const column_mark& mark = marks[i];
        uint32_t bits = 0;
        for (; i < marks.size() && marks[i].is_same_column(mark) && marks[i].z == mark.z; ++i)
            bits |= marks[i].bits;

        // A thin wall has the volume on both sides of it, or on neither.
        const bool lower = is_inside || (bits & mark_floor && !(is_above_ceiling && side == e_surface_side::back));
        bool upper = lower;
        if (bits & (mark_slope_floor | mark_slope_ceiling))
        {
            upper = bits & mark_slope_ceiling ? bits & mark_slope_floor && side == e_surface_side::front : true;
        }
        if (lower || upper)
            add(mark, mark.z, mark.z, lower != upper);
        is_inside = upper && !(bits & mark_ceiling);
        is_above_ceiling = bits & mark_ceiling && i < marks.size() && marks[i].z == mark.z + 1;

        if (i == marks.size() || !marks[i].is_same_column(mark))
            is_inside = is_above_ceiling = false;
        else if (is_inside)
            add(mark, mark.z + 1, marks[i].z - 1, false);
    }
    return runs;
}
