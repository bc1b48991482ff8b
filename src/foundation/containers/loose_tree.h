// Finds objects by their bounding boxes: mm_quadtree for f32 boxes on a plane, mm_loose_octree for f64 boxes in space.
//
// An object is stored once, in the first node whose step is no larger than the object, so small objects are deep and
// large ones near the root. Each node stores the bounds of its subtree. To move an object, remove and reinsert it.
#pragma once

#include <memory>
#include <span>

#include "foundation/assert.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/math/values.h"

// Base of both trees. `vector` is mm_vec2 or mm_vec3d.
template <class T, class vector> class mm_loose_tree
{
protected:
    struct node;

public:
    // An entry of the tree, which owns it and its payload.
    struct item
    {
        vector min, max;
        T payload;

    private:
        friend class mm_loose_tree;
        node* holder = nullptr;
        item* previous = nullptr; // the node's items, in the order of their insertion
        std::unique_ptr<item> next;

    public:
        item(const vector& box_min, const vector& box_max, T&& value)
            : min(box_min), max(box_max), payload(std::move(value))
        {
        }
    };

    // Side and minimum item size are in the unit of the boxes.
    mm_loose_tree(const vector& center, float side, float minimum_size)
        : root_center(center), root_side(side), minimum_item_size(minimum_size)
    {
        mm_assert(minimum_size > 0);
    }
    mm_loose_tree(const mm_loose_tree&) = delete;
    mm_loose_tree& operator=(const mm_loose_tree&) = delete;

    bool empty() const { return root.bounds_empty; }

    // The item keeps its address until it is removed.
    item* insert(const vector& min, const vector& max, T payload)
    {
        float extent = 0;
        for (uint32_t axis = 0; axis < dimensions; ++axis)
            extent = ::max(static_cast<float>(max[axis] - min[axis]), extent);
        // A NaN extent also uses the minimum size, so that the descent terminates.
        const float size = extent > minimum_item_size ? extent : minimum_item_size;

        node* at = &root;
        vector center = root_center;
        at->widen(min, max);
        for (float step = root_side / 4; step > size; step /= 2)
        {
            uint32_t index = 0;
            for (uint32_t axis = 0; axis < dimensions; ++axis)
            {
                const bool is_high = static_cast<float>((min[axis] + max[axis]) / 2) >= center[axis];
                index |= static_cast<uint32_t>(is_high) << axis;
                center[axis] += is_high ? step : -step;
            }
            std::unique_ptr<node>& child = at->children[index];
            if (!child)
            {
                child = std::make_unique<node>();
                child->parent = at;
            }
            at = child.get();
            at->widen(min, max);
        }
        return at->append(std::make_unique<item>(min, max, std::move(payload)));
    }

    // Appends all items, children before their parent's own items.
    void collect_all(mm_ring_queue<item*>& result) const { collect_all(result, root); }

    // Deletes all items.
    void clear() { clear(root); }

protected:
    static constexpr uint32_t dimensions = sizeof(vector) / sizeof(vector().x);
    static constexpr uint32_t child_count = 1u << dimensions;

    struct node
    {
        vector min, max;
        node* parent = nullptr;
        std::unique_ptr<node> children[child_count]; // bit 0 of the index is set for the high half of x, bit 1 for y
        std::unique_ptr<item> first;
        item* last = nullptr;
        bool bounds_empty = true;

        node() = default;
        ~node() { delete_items(); }

        item* append(std::unique_ptr<item> added)
        {
            added->holder = this;
            added->previous = last;
            std::unique_ptr<item>& end = last ? last->next : first;
            end = std::move(added);
            return last = end.get();
        }

        void remove(item* removed)
        {
            std::unique_ptr<item>& owner = removed->previous ? removed->previous->next : first;
            (removed->next ? removed->next->previous : last) = removed->previous;
            const std::unique_ptr<item> gone = std::exchange(owner, std::move(removed->next));
        }

        void delete_items() // iterative, because recursive destruction of a long list overflows the stack
        {
            while (first)
                first = std::move(first->next);
            last = nullptr;
        }

        template <class function> void for_each_item(function visit) const
        {
            for (item* at = first.get(); at; at = at->next.get())
                visit(*at);
        }

        void widen(const vector& box_min, const vector& box_max)
        {
            for (uint32_t axis = 0; axis < dimensions; ++axis)
            {
                min[axis] = bounds_empty ? box_min[axis] : ::min(box_min[axis], min[axis]);
                max[axis] = bounds_empty ? box_max[axis] : ::max(box_max[axis], max[axis]);
            }
            bounds_empty = false;
        }
    };

    // Appends the items whose boxes overlap or touch the query box.
    void query_overlap(mm_ring_queue<item*>& result, const vector& min, const vector& max) const
    {
        if (!root.bounds_empty)
            query_overlap(result, min, max, root);
    }

    void remove_item(item* removed)
    {
        node* at = removed->holder;
        at->remove(removed);
        while (at)
        {
            refit(*at);
            node* parent = at->parent;
            if (parent && at->bounds_empty)
            {
                for (std::unique_ptr<node>& child : parent->children)
                {
                    if (child.get() == at)
                        child.reset();
                }
            }
            at = parent;
        }
    }

    node root;

private:
    static bool misses(const vector& min, const vector& max, const vector& box_min, const vector& box_max)
    {
        for (uint32_t axis = 0; axis < dimensions; ++axis)
        {
            if (max[axis] < box_min[axis] || box_max[axis] < min[axis])
                return true;
        }
        return false;
    }

    static bool contains(const vector& min, const vector& max, const vector& box_min, const vector& box_max)
    {
        bool inside = true;
        for (uint32_t axis = 0; axis < dimensions; ++axis)
            inside = inside && min[axis] <= box_min[axis] && box_max[axis] <= max[axis];
        return inside;
    }

    static void query_overlap(mm_ring_queue<item*>& result, const vector& min, const vector& max, const node& at)
    {
        if (misses(min, max, at.min, at.max))
            return;
        if (contains(min, max, at.min, at.max))
        {
            collect_all(result, at);
            return;
        }
        for (const std::unique_ptr<node>& child : at.children)
        {
            if (child)
                query_overlap(result, min, max, *child);
        }
        at.for_each_item(
            [&](item& candidate)
            {
                if (!misses(min, max, candidate.min, candidate.max))
                    result.push_back(&candidate);
            });
    }

    static void collect_all(mm_ring_queue<item*>& result, const node& at)
    {
        for (const std::unique_ptr<node>& child : at.children)
        {
            if (child)
                collect_all(result, *child);
        }
        at.for_each_item([&](item& found) { result.push_back(&found); });
    }

    // Recomputes the node's bounds from its children and items.
    static void refit(node& at)
    {
        at.bounds_empty = true;
        for (const std::unique_ptr<node>& child : at.children)
        {
            if (child)
                at.widen(child->min, child->max);
        }
        at.for_each_item([&](const item& held) { at.widen(held.min, held.max); });
    }

    static void clear(node& at)
    {
        for (std::unique_ptr<node>& child : at.children)
            child.reset();
        at.delete_items();
        at.bounds_empty = true;
    }

    vector root_center;
    float root_side;
    float minimum_item_size;
};

template <class T> class mm_quadtree : public mm_loose_tree<T, mm_vec2>
{
public:
    using typename mm_loose_tree<T, mm_vec2>::item;
    using mm_loose_tree<T, mm_vec2>::mm_loose_tree;

    // Appends the items whose boxes overlap or touch the rectangle.
    void query_rect(mm_ring_queue<item*>& result, const mm_vec2& min, const mm_vec2& max) const
    {
        this->query_overlap(result, min, max);
    }
};

template <class T> class mm_loose_octree : public mm_loose_tree<T, mm_vec3d>
{
    using base = mm_loose_tree<T, mm_vec3d>;

public:
    using base::base;
    using typename base::item;

    // Appends the items whose boxes overlap or touch the box.
    void query_box(mm_ring_queue<item*>& result, const mm_vec3d& min, const mm_vec3d& max) const
    {
        this->query_overlap(result, min, max);
    }

    // Appends the items that do not lie wholly on the negative side of any plane.
    void query_planes(mm_ring_queue<item*>& result, std::span<const mm_plane> planes) const
    {
        if (!this->root.bounds_empty)
            query_planes(result, planes, this->root);
    }

    // Deletes the item and its payload. The item must belong to this tree.
    void remove(item* removed) { this->remove_item(removed); }

private:
    static bool is_outside(const mm_aabb& box, std::span<const mm_plane> planes)
    {
        for (const mm_plane& plane : planes)
        {
            if (aabb_outside_plane(box, plane))
                return true;
        }
        return false;
    }

    static void query_planes(mm_ring_queue<item*>& result, std::span<const mm_plane> planes,
                             const typename base::node& at)
    {
        if (is_outside({at.min, at.max}, planes))
            return;
        for (const auto& child : at.children)
        {
            if (child)
                query_planes(result, planes, *child);
        }
        at.for_each_item(
            [&](item& candidate)
            {
                if (!is_outside({candidate.min, candidate.max}, planes))
                    result.push_back(&candidate);
            });
    }
};
