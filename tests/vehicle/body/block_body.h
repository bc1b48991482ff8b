// A hull of plain blocks, built without components.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"
#include "vehicle/body/voxels/voxel_face_table.h"

struct block_body
{
    void add_block(const mm_vec3i& voxel, uint32_t buoy_pipes = 0)
    {
        ++block_count;
        hull.add_voxel(voxel, buoy_pipes, {});
        cells.fill_voxel(voxel);
        for (uint32_t kind = 0; kind < 6; ++kind)
            hull.add_surface(voxel, {}, 1, voxel_face_kind_normal(kind));
    }

    // The walls of a box, without those voxels for which exclude(voxel) holds.
    template <class predicate> void add_shell(const mm_vec3i& min, const mm_vec3i& max, predicate exclude)
    {
        for (int32_t x = min.x; x <= max.x; ++x)
            for (int32_t y = min.y; y <= max.y; ++y)
                for (int32_t z = min.z; z <= max.z; ++z)
                    if ((x == min.x || x == max.x || y == min.y || y == max.y || z == min.z || z == max.z) &&
                        !exclude(mm_vec3i{x, y, z}))
                        add_block({x, y, z});
    }
    void add_shell(const mm_vec3i& min, const mm_vec3i& max)
    {
        add_shell(min, max, [](const mm_vec3i&) { return false; });
    }

    // Faces +x and extends along +y and +z.
    c_vehicle_door_opening& add_door(const mm_vec3i& voxel, int32_t extent_y, int32_t extent_z)
    {
        c_vehicle_door_opening& door = *openings.push_back(std::make_unique<c_vehicle_door_opening>());
        door.normal = {1, 0, 0};
        door.axis_a = {0, 1, 0};
        door.axis_b = {0, 0, 1};
        door.extent_a = extent_y;
        door.extent_b = extent_z;
        door.voxel = voxel;
        return door;
    }

    void build() { hull.build(openings, ends, cells); }

    uint32_t block_count = 0;
    c_vehicle_hull hull;
    c_vehicle_body_physics_cells cells;
    mm_ring_queue<std::unique_ptr<c_vehicle_door_opening>> openings;
    mm_ring_queue<std::unique_ptr<c_vehicle_opening_end>> ends;
};
