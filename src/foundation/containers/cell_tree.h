// Values at integer cells of a fixed cube (mm_octree) or square (mm_grid_quadtree) around the origin.
//
// Only occupied space costs memory. A lookup takes one step per halving of the side, a value keeps its address until it
// is removed, and destroying the tree destroys its values. Children are visited x outermost, then y, then z.
#pragma once

#include <bit>
#include <memory>
#include <type_traits>
#include <utility>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/math/values.h"

// Base of both trees. `cell` is mm_vec2i or mm_vec3i; valid cells run from -side / 2 to side / 2 - 1.
template <class T, class cell, uint32_t side> class mm_cell_tree
{
public:
    static constexpr int32_t min_cell = -static_cast<int32_t>(side / 2);
    static constexpr int32_t max_cell = static_cast<int32_t>(side / 2) - 1;

    mm_cell_tree() = default;
    mm_cell_tree(mm_cell_tree&& other) noexcept { std::swap(root, other.root); }
    mm_cell_tree& operator=(mm_cell_tree&& other) noexcept
    {
        mm_cell_tree taken(std::move(other));
        std::swap(root, taken.root);
        return *this;
    }
    ~mm_cell_tree() { clear(); }

    uint32_t count() const { return root.count; }
    bool empty() const { return root.count == 0; }

    void clear()
    {
        delete_subtree(root, level_count);
        root = {};
    }

    // Calls visit(cell, value&) for every occupied cell.
    template <class function> void for_each(function visit) const
    {
        walk([](const cell&, uint32_t) { return true; }, visit);
    }

protected:
    static constexpr uint32_t dimensions = sizeof(cell) / sizeof(int32_t);
    static constexpr uint32_t child_count = 1u << dimensions;
    static constexpr uint32_t level_count = std::bit_width(side) - 1; // halvings from the root down to a cell
    static_assert(std::has_single_bit(side) && side >= 4);

    struct branch
    {
        uint32_t count = 0;   // cells below
        uint32_t present = 0; // a bit for each child that is there
    };

    // Owns its children: nodes of half the side or, where that side is 2, blocks.
    struct node : branch
    {
        branch* children[child_count] = {};
    };

    // The cells of a node of side 2. Small values are stored inline, which saves an indirection and an allocation.
    struct block : branch
    {
        using held = std::conditional_t<sizeof(T) <= 16, T, std::unique_ptr<T>>;
        union
        {
            held values[child_count];
        };

        block() {}
        ~block()
        {
            for (uint32_t left = this->present; left; left &= left - 1)
                std::destroy_at(&values[std::countr_zero(left)]);
        }

        T& at(uint32_t index)
        {
            if constexpr (std::is_same_v<held, T>)
                return values[index];
            else
                return *values[index];
        }
        T& add(uint32_t index, T&& value)
        {
            if constexpr (std::is_same_v<held, T>)
                std::construct_at(&values[index], std::move(value));
            else
                std::construct_at(&values[index], std::make_unique<T>(std::move(value)));
            this->present |= 1u << index;
            ++this->count;
            return at(index);
        }
        void remove(uint32_t index)
        {
            this->present &= ~(1u << index);
            --this->count;
            std::destroy_at(&values[index]);
        }
    };

    static constexpr bool is_valid(const cell& c)
    {
        bool valid = true;
        for (uint32_t axis = 0; axis < dimensions; ++axis)
            valid = valid && c[axis] >= min_cell && c[axis] <= max_cell;
        return valid;
    }

    // Returns the index of the child, of side 2^level, that contains the cell. Each bit of a coordinate, measured from
    // the lowest corner, selects the half at one level. X is the highest bit of the index, so ascending indices visit x
    // outermost.
    static constexpr uint32_t child_index(const mm_vec3i& c, uint32_t level)
    {
        return (from_corner(c.x) >> level & 1) << 2 | (from_corner(c.y) >> level & 1) << 1 |
               (from_corner(c.z) >> level & 1);
    }
    static constexpr uint32_t child_index(const mm_vec2i& c, uint32_t level)
    {
        return (from_corner(c.x) >> level & 1) << 1 | (from_corner(c.y) >> level & 1);
    }
    static constexpr mm_vec3i child_corner(const mm_vec3i& corner, uint32_t index, uint32_t level)
    {
        const int32_t i = static_cast<int32_t>(index);
        return {corner.x + ((i >> 2) << level), corner.y + ((i >> 1 & 1) << level), corner.z + ((i & 1) << level)};
    }
    static constexpr mm_vec2i child_corner(const mm_vec2i& corner, uint32_t index, uint32_t level)
    {
        const int32_t i = static_cast<int32_t>(index);
        return {corner.x + ((i >> 1) << level), corner.y + ((i & 1) << level)};
    }

    // The single-cell operations require a cell inside the tree.

    T* find_valid(const cell& c) const
    {
        const branch* at = &root;
        for (uint32_t level = level_count - 1; level > 0; --level)
        {
            at = static_cast<const node*>(at)->children[child_index(c, level)];
            if (!at)
                return nullptr;
        }
        const uint32_t index = child_index(c, 0);
        return at->present >> index & 1 ? &block_of(at).at(index) : nullptr;
    }

    // The cell must be empty.
    T& insert_valid(const cell& c, T&& value)
    {
        branch* at = &root;
        for (uint32_t level = level_count - 1; level > 0; --level)
        {
            const uint32_t index = child_index(c, level);
            branch*& child = static_cast<node*>(at)->children[index];
            if (!child)
                child = level > 1 ? static_cast<branch*>(new node) : new block;
            at->present |= 1u << index;
            ++at->count;
            at = child;
        }
        return block_of(at).add(child_index(c, 0), std::move(value));
    }

    bool remove_valid(const cell& c)
    {
        if (!find_valid(c))
            return false;
        branch* at = &root;
        for (uint32_t level = level_count - 1; level > 0; --level)
        {
            const uint32_t index = child_index(c, level);
            branch*& child = static_cast<node*>(at)->children[index];
            --at->count;
            if (child->count == 1) // it holds nothing but this cell
            {
                at->present &= ~(1u << index);
                delete_branch(std::exchange(child, nullptr), level);
                return true;
            }
            at = child;
        }
        block_of(at).remove(child_index(c, 0));
        return true;
    }

    // Calls leaf(cell, value&) for the cells of every node for which enter(lowest corner, side) holds.
    template <class predicate, class function> void walk(predicate enter, function leaf) const
    {
        walk_below(root, lowest_corner(), level_count - 1, enter, leaf);
    }

    template <class function> void visit_box(const cell& box_min, const cell& box_max, function leaf) const
    {
        for (uint32_t axis = 0; axis < dimensions; ++axis)
        {
            if (box_max[axis] < min_cell || box_min[axis] > max_cell)
                return;
        }
        visit_box_below(root, lowest_corner(), level_count - 1, box_min, box_max, leaf);
    }

    node root;

private:
    static constexpr uint32_t from_corner(int32_t coordinate) { return static_cast<uint32_t>(coordinate) + side / 2; }

    static constexpr cell lowest_corner()
    {
        cell corner;
        for (uint32_t axis = 0; axis < dimensions; ++axis)
            corner[axis] = min_cell;
        return corner;
    }

    static block& block_of(const branch* at) { return *static_cast<block*>(const_cast<branch*>(at)); }

    // `level` is that of the children.
    template <class predicate, class function>
    static void walk_below(const branch& parent, const cell& corner, uint32_t level, predicate& enter, function& leaf)
    {
        for (uint32_t left = parent.present; left; left &= left - 1)
        {
            const uint32_t index = std::countr_zero(left);
            const cell at = child_corner(corner, index, level);
            if (!enter(at, 1u << level))
                continue;
            if (level == 0)
                leaf(at, block_of(&parent).at(index));
            else
                walk_below(*static_cast<const node&>(parent).children[index], at, level - 1, enter, leaf);
        }
    }

    // Returns a mask of the children that a box overlaps. The box must overlap the parent.
    static constexpr uint32_t children_reached(const mm_vec3i& middle, const mm_vec3i& min, const mm_vec3i& max)
    {
        return ((min.x < middle.x ? 0x0Fu : 0) | (max.x >= middle.x ? 0xF0u : 0)) &
               ((min.y < middle.y ? 0x33u : 0) | (max.y >= middle.y ? 0xCCu : 0)) &
               ((min.z < middle.z ? 0x55u : 0) | (max.z >= middle.z ? 0xAAu : 0));
    }
    static constexpr uint32_t children_reached(const mm_vec2i& middle, const mm_vec2i& min, const mm_vec2i& max)
    {
        return ((min.x < middle.x ? 0x3u : 0) | (max.x >= middle.x ? 0xCu : 0)) &
               ((min.y < middle.y ? 0x5u : 0) | (max.y >= middle.y ? 0xAu : 0));
    }

    template <class function>
    static void visit_box_below(const branch& parent, const cell& corner, uint32_t level, const cell& box_min,
                                const cell& box_max, function& leaf)
    {
        const cell middle = child_corner(corner, child_count - 1, level);
        for (uint32_t left = parent.present & children_reached(middle, box_min, box_max); left; left &= left - 1)
        {
            const uint32_t index = std::countr_zero(left);
            const cell at = child_corner(corner, index, level);
            if (level == 0)
                leaf(at, block_of(&parent).at(index));
            else
                visit_box_below(*static_cast<const node&>(parent).children[index], at, level - 1, box_min, box_max,
                                leaf);
        }
    }

    // Deletes a branch of side 2^level.
    static void delete_branch(branch* removed, uint32_t level)
    {
        if (level == 1)
        {
            delete static_cast<block*>(removed);
            return;
        }
        delete_subtree(*static_cast<node*>(removed), level);
        delete static_cast<node*>(removed);
    }
    static void delete_subtree(node& parent, uint32_t level)
    {
        for (uint32_t left = parent.present; left; left &= left - 1)
            delete_branch(parent.children[std::countr_zero(left)], level - 1);
    }
};

// An octree. Cells outside the cube are clamped to it.
template <class T, uint32_t side = 512> class mm_octree : public mm_cell_tree<T, mm_vec3i, side>
{
    using base = mm_cell_tree<T, mm_vec3i, side>;

public:
    // Null for an empty cell.
    T* find(const mm_vec3i& cell) { return this->find_valid(nearest(cell)); }
    const T* find(const mm_vec3i& cell) const { return this->find_valid(nearest(cell)); }

    // Replaces the value of an occupied cell.
    T& insert(const mm_vec3i& cell, T value)
    {
        const mm_vec3i valid = nearest(cell);
        if (T* present = this->find_valid(valid))
            return *present = std::move(value);
        return this->insert_valid(valid, std::move(value));
    }

    // False for an empty cell.
    bool remove(const mm_vec3i& cell) { return this->remove_valid(nearest(cell)); }

    // Gets the lowest and highest coordinates in use. Returns false, without changing them, if the tree is empty.
    bool get_bounds(mm_vec3i& min, mm_vec3i& max) const
    {
        if (this->empty())
            return false;
        constexpr int32_t reach = static_cast<int32_t>(side / 2);
        min = {reach, reach, reach};
        max = {-reach, -reach, -reach};
        this->walk(
            [&](const mm_vec3i& corner, uint32_t size) { // only what can widen the bounds
                const int32_t last = static_cast<int32_t>(size) - 1;
                return corner.x < min.x || corner.y < min.y || corner.z < min.z || corner.x + last > max.x ||
                       corner.y + last > max.y || corner.z + last > max.z;
            },
            [&](const mm_vec3i& cell, const T&)
            {
                for (uint32_t axis = 0; axis < 3; ++axis)
                {
                    min[axis] = ::min(min[axis], cell[axis]);
                    max[axis] = ::max(max[axis], cell[axis]);
                }
            });
        return true;
    }

    // Appends the values of all cells from min to max, both included.
    void query_box(mm_ring_queue<T>& result, const mm_vec3i& min, const mm_vec3i& max) const
    {
        this->visit_box(min, max, [&result](const mm_vec3i&, const T& value) { result.push_back(value); });
    }

    // Calls test(cell, value&) for the cells near the segment, which is in units of cells; the test decides whether it
    // hits. The cell (i, j, k) reaches half a unit to each side of that point.
    template <class function> void raycast(const mm_ray& segment, function test) const
    {
        this->walk(
            [&segment](const mm_vec3i& corner, uint32_t size)
            {
                // Test twice the node's extent, to include objects that protrude from their cell.
                const mm_vec3d low = {corner.x - 0.5, corner.y - 0.5, corner.z - 0.5};
                const double reach = 2.0 * size;
                mm_ray_hit hit;
                return segment_box_hit({low, low + mm_vec3d{reach, reach, reach}}, segment, hit);
            },
            test);
    }

    // Finds the k-th occupied cell, or a dense node that represents its cells, and gets its center and side. The larger
    // the budget, the denser a node must be to be selected. Returns false if there are at most k cells.
    bool select(uint32_t k, uint32_t budget, mm_vec3i& cell, uint32_t& cell_side) const
    {
        if (k >= this->count())
            return false;
        const typename base::branch* at = &this->root;
        mm_vec3i corner = {base::min_cell, base::min_cell, base::min_cell};
        for (uint32_t level = base::level_count; level > 0; budget /= 8)
        {
            if (budget < 4 * at->count)
            {
                cell = base::child_corner(corner, 7, level - 1);
                cell_side = 1u << level;
                return true;
            }
            --level;
            for (const uint32_t index : {0, 4, 2, 6, 1, 5, 3, 7}) // x changes first here
            {
                if (!(at->present >> index & 1))
                    continue;
                const auto* child = level ? static_cast<const typename base::node*>(at)->children[index] : nullptr;
                const uint32_t below = child ? child->count : 1;
                if (k < below)
                {
                    corner = base::child_corner(corner, index, level);
                    at = child;
                    break;
                }
                k -= below;
            }
        }
        cell = corner;
        cell_side = 1;
        return true;
    }

private:
    static constexpr mm_vec3i nearest(const mm_vec3i& cell)
    {
        return {clamped(cell.x, base::min_cell, base::max_cell), clamped(cell.y, base::min_cell, base::max_cell),
                clamped(cell.z, base::min_cell, base::max_cell)};
    }
};

// The value of a tree that is only a set of cells.
struct mm_cell_mark
{
};

// A quadtree. Cells outside the square can't be inserted or found.
template <class T, uint32_t side = 256> class mm_grid_quadtree : public mm_cell_tree<T, mm_vec2i, side>
{
    using base = mm_cell_tree<T, mm_vec2i, side>;

public:
    // Null for an empty cell.
    T* find_leaf(const mm_vec2i& cell) { return base::is_valid(cell) ? this->find_valid(cell) : nullptr; }
    const T* find_leaf(const mm_vec2i& cell) const { return base::is_valid(cell) ? this->find_valid(cell) : nullptr; }
    bool contains(const mm_vec2i& cell) const { return find_leaf(cell) != nullptr; }

    // Replaces the value of an occupied cell. Null for a cell outside.
    T* insert(const mm_vec2i& cell, T value)
    {
        if (!base::is_valid(cell))
            return nullptr;
        if (T* present = this->find_valid(cell))
            return &(*present = std::move(value));
        return &this->insert_valid(cell, std::move(value));
    }

    // Finds or creates the cell's value. Returns null for a cell outside the square.
    T* insert_cell(const mm_vec2i& cell)
    {
        T* present = find_leaf(cell);
        return present ? present : insert(cell, T());
    }

    // False for an empty cell.
    bool erase(const mm_vec2i& cell) { return base::is_valid(cell) && this->remove_valid(cell); }

    // Appends the values of all cells from min to max, both included.
    void query_rect(mm_ring_queue<T>& result, const mm_vec2i& min, const mm_vec2i& max) const
    {
        this->visit_box(min, max, [&result](const mm_vec2i&, const T& value) { result.push_back(value); });
    }
    void query_rect_cells(mm_ring_queue<mm_vec2i>& result, const mm_vec2i& min, const mm_vec2i& max) const
    {
        this->visit_box(min, max, [&result](const mm_vec2i& cell, const T&) { result.push_back(cell); });
    }
};
