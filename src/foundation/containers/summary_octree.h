// An octree of weights at a vehicle body's cells, with totals in every node. Buoyancy tests a node's depth and descends
// only where the water surface cuts it.
#pragma once

#include <bit>
#include <memory>

#include "foundation/math/geometry.h"
#include "foundation/math/values.h"

// `data` is extra user data, stored per cell and combined for the parent nodes.
template <class data> struct mm_summary_node : data
{
    std::unique_ptr<mm_summary_node> children[8]; // index 4 * (x high) + 2 * (y high) + (z high); null where empty
    uint32_t count = 0;                           // insertions below or at this node
    uint32_t depth = 0;                           // 0 for the root and its children, one more for each level below
    mm_aabb box;                                  // in meters, like the weighted center; a cell is 0.25 m
    mm_vec3d center;
    float radius = 0;
    float weight = 0;
};

struct mm_no_data
{
};

template <class data = mm_no_data> class mm_summary_octree
{
public:
    using node = mm_summary_node<data>;

    // The side of the root's cube in cells, a power of two; cells run from -side / 2 to side / 2 - 1.
    explicit mm_summary_octree(uint32_t side = 1024) : root_side(side) {}

    const node& root() const { return root_node; }
    uint32_t side() const { return root_side; }
    bool empty() const { return root_node.count == 0; }
    void clear() { root_node = {}; }

    // Finds or creates the cell's node. Cells outside the cube are clamped to it.
    node& insert(const mm_vec3i& cell, float weight = 0)
    {
        node* at = &root_node;
        ++at->count;
        uint32_t depth = 0;
        for (uint32_t bit = root_side / 2; bit > 0; bit /= 2, ++depth)
        {
            std::unique_ptr<node>& child = at->children[child_index(cell, bit)];
            if (!child)
            {
                child = std::make_unique<node>();
                child->depth = depth;
            }
            at = child.get();
            ++at->count;
        }
        at->weight = weight;
        return *at;
    }

    // Null for an empty cell.
    node* find(const mm_vec3i& cell)
    {
        node* at = &root_node;
        for (uint32_t bit = root_side / 2; at && bit > 0; bit /= 2)
            at = at->children[child_index(cell, bit)].get();
        return at;
    }

    // Computes the totals; call it after the last insertion. Calls combine(node&) for each node after its children, to
    // combine the user data.
    template <class function> void update_summary(function combine)
    {
        const int32_t lowest = -static_cast<int32_t>(root_side / 2);
        summarise(root_node, {lowest, lowest, lowest}, root_side, combine);
    }
    void update_summary()
    {
        update_summary([](node&) {});
    }

private:
    // Each bit of a coordinate, measured from the lowest corner, selects the half at one level.
    uint32_t child_index(const mm_vec3i& cell, uint32_t bit) const
    {
        const int32_t half = static_cast<int32_t>(root_side / 2);
        const auto high = [half, bit](int32_t coordinate)
        { return (static_cast<uint32_t>(clamped(coordinate, -half, half - 1) + half) & bit) != 0 ? 1u : 0u; };
        return 4 * high(cell.x) + 2 * high(cell.y) + high(cell.z);
    }

    template <class function> static void summarise(node& at, const mm_vec3i& corner, uint32_t size, function& combine)
    {
        if (size == 1)
        {
            at.center = vec3d_init_from_vec3(vec3i_to_vec3(corner)) * 0.25;
            at.box = {at.center - mm_vec3d{0.125, 0.125, 0.125}, at.center + mm_vec3d{0.125, 0.125, 0.125}};
            at.radius = 0.125f;
            return;
        }

        const int32_t half = static_cast<int32_t>(size / 2);
        bool is_first = true;
        at.box = {};
        at.center = {};
        at.weight = 0;
        for (int32_t i = 0; i < 8; ++i)
        {
            node* child = at.children[i].get();
            if (!child)
                continue;
            summarise(*child, corner + mm_vec3i{(i >> 2) * half, (i >> 1 & 1) * half, (i & 1) * half}, size / 2,
                      combine);
            at.box = is_first ? child->box
                              : mm_aabb{vec3d_min(at.box.min, child->box.min), vec3d_max(at.box.max, child->box.max)};
            at.center += child->center * child->weight;
            at.weight += child->weight;
            is_first = false;
        }
        // Use the box's center if there is no weight: forces are computed from the center, so it must be finite.
        at.center = at.weight > 0 ? at.center / at.weight : (at.box.min + at.box.max) / 2;
        at.radius = static_cast<float>(vec3d_distance(at.box.min, at.box.max) / 2);
        combine(at);
    }

    uint32_t root_side;
    node root_node;
};
