// An octree of a body's volume and outer faces. Buoyancy and drag use a node's sums as a whole and descend only where
// the water surface cuts the node.
//
// Nodes are stored in depth-first order. The tree of a 12 m body takes 50 KB.
#pragma once

#include <span>
#include <vector>

#include "foundation/math/matrix.h"
#include "vehicle/body/voxels/voxel_volume.h"

struct c_hull_tree_face // the sum of all faces of one kind in a node
{
    mm_vec3 center;
    float area = 0;
    uint32_t kind = 0;
};

struct c_hull_tree_node
{
    mm_vec3 center; // of the bounding box, in body space; meters
    mm_vec3 half_extents;
    mm_vec3 centroid; // of the volume
    float volume = 0;
    uint32_t next = 0; // index of the first node after this node's subtree
    uint32_t first_face = 0;
    uint32_t face_count = 0;

    bool is_leaf(uint32_t index) const { return next == index + 1; }
};

struct c_hull_tree
{
    // The level at which a node is one voxel. Level 0 is a cube of 1024 voxels.
    static constexpr uint32_t voxel_level = 10;

    // Builds nodes down to `last_level`.
    static c_hull_tree of_volume(std::span<const c_voxel_run> runs, uint32_t last_level);
    // Builds nodes from `first_level` to `last_level`, each with the bounding box of its faces' voxels.
    static c_hull_tree of_faces(std::span<const c_voxel_face> faces, uint32_t first_level, uint32_t last_level);

    std::span<const c_hull_tree_face> faces_of(const c_hull_tree_node& node) const
    {
        return {faces.data() + node.first_face, node.face_count};
    }

    std::vector<c_hull_tree_node> nodes;
    std::vector<c_hull_tree_face> faces;
};
