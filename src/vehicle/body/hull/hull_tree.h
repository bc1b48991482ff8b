// A body's volume and its outer faces, summed up for ever larger parts of space: the sea asks how deep a part lies, and
// only goes on to smaller ones where its surface cuts it.
//
// The nodes lie in the order of the walk, each followed by the parts of it, down to the size that the body is measured
// at. A body of 12 m takes 50 KB.
#pragma once

#include <span>
#include <vector>

#include "foundation/math/matrix.h"
#include "vehicle/body/voxels/voxel_volume.h"

struct c_hull_tree_face // all faces of one kind in a node
{
    mm_vec3 center;
    float area = 0;
    uint32_t kind = 0;
};

struct c_hull_tree_node
{
    mm_vec3 center;      // metres, in the body
    float half_size = 0; // how far it reaches up and down from there, however the body turns
    float volume = 0;
    uint32_t next = 0; // the node behind all of its parts
    uint32_t first_face = 0;
    uint32_t face_count = 0;

    bool is_leaf(uint32_t index) const { return next == index + 1; }
};

struct c_hull_tree
{
    /// Halvings of a cube of 1024 voxels: 10 is a single voxel.
    static constexpr uint32_t voxel_level = 10;

    /// Centres are those of the volume. There are nodes down to `last_level`.
    static c_hull_tree of_volume(std::span<const c_voxel_run> runs, uint32_t last_level);
    /// Centres are those of the boxes, which the faces' voxels make. There are nodes from `first_level` to
    /// `last_level`.
    static c_hull_tree of_faces(std::span<const c_voxel_face> faces, uint32_t first_level, uint32_t last_level);

    std::span<const c_hull_tree_face> faces_of(const c_hull_tree_node& node) const
    {
        return {faces.data() + node.first_face, node.face_count};
    }

    std::vector<c_hull_tree_node> nodes;
    std::vector<c_hull_tree_face> faces;
};
