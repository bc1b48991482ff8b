#include "foundation/containers/cell_tree.h"

#include <gtest/gtest.h>

#include "foundation/containers/summary_octree.h"
#include "foundation/math/random.h"

#include <map>
#include <set>

namespace
{

int32_t random_cell(int32_t reach)
{
    return mm_rand() % (2 * reach) - reach;
}

template <class T> std::set<T> sorted(const mm_ring_queue<T>& queue)
{
    return {queue.begin(), queue.end()};
}

// Counts its live instances, to check that the tree destroys its values.
struct counted_value
{
    explicit counted_value(int32_t id) : id(id) { ++alive; }
    ~counted_value() { --alive; }
    int32_t id;
    static inline int32_t alive = 0;
};

} // namespace

TEST(octree, agrees_with_a_map_through_random_changes)
{
    mm_octree<int32_t> tree;
    std::map<std::array<int32_t, 3>, int32_t> expected;
    for (int32_t i = 0; i < 20000; ++i)
    {
        // A small cube, so that cells are hit again and nodes become empty, in several octants and at the border.
        mm_vec3i cell = {random_cell(6), random_cell(6), random_cell(6)};
        if (i % 3 == 0)
            cell.x += 250;
        const std::array<int32_t, 3> key = {cell.x, cell.y, cell.z};
        if (mm_rand() % 2)
        {
            tree.insert(cell, i);
            expected[key] = i;
        }
        else
        {
            EXPECT_EQ(tree.remove(cell), expected.erase(key) == 1);
        }
        ASSERT_EQ(tree.count(), expected.size());
    }

    mm_vec3i low = {INT32_MAX, INT32_MAX, INT32_MAX}, high = {INT32_MIN, INT32_MIN, INT32_MIN};
    for (const auto& [key, value] : expected)
    {
        ASSERT_NE(tree.find({key[0], key[1], key[2]}), nullptr);
        EXPECT_EQ(*tree.find({key[0], key[1], key[2]}), value);
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            low[axis] = std::min(low[axis], key[axis]);
            high[axis] = std::max(high[axis], key[axis]);
        }
    }
    mm_vec3i min, max;
    ASSERT_TRUE(tree.get_bounds(min, max));
    EXPECT_EQ(min, low);
    EXPECT_EQ(max, high);

    const mm_vec3i box_min = {-3, -1, 0}, box_max = {2, 5, 4};
    std::set<int32_t> inside;
    for (const auto& [key, value] : expected)
    {
        if (key[0] >= box_min.x && key[0] <= box_max.x && key[1] >= box_min.y && key[1] <= box_max.y &&
            key[2] >= box_min.z && key[2] <= box_max.z)
            inside.insert(value);
    }
    mm_ring_queue<int32_t> found;
    tree.query_box(found, box_min, box_max);
    EXPECT_EQ(found.size(), inside.size());
    EXPECT_EQ(sorted(found), inside);

    for (const auto& [key, value] : expected)
        EXPECT_TRUE(tree.remove({key[0], key[1], key[2]}));
    EXPECT_FALSE(tree.get_bounds(min, max)) << "a tree emptied cell by cell is empty";
    EXPECT_EQ(min, low);
}

TEST(octree, reaches_its_corners_and_takes_the_nearest_cell_for_one_outside)
{
    mm_octree<int32_t> tree;
    tree.insert({-256, -256, -256}, 1);
    tree.insert({255, 255, 255}, 2);
    tree.insert({300, 0, 0}, 3);
    EXPECT_EQ(*tree.find({-256, -256, -256}), 1);
    EXPECT_EQ(*tree.find({255, 255, 255}), 2);
    EXPECT_EQ(*tree.find({255, 0, 0}), 3);
    EXPECT_EQ(tree.find({254, 0, 0}), nullptr);
    EXPECT_EQ(*tree.find({INT32_MIN, INT32_MIN, INT32_MIN}), 1);
}

TEST(octree, lists_x_before_y_before_z)
{
    mm_octree<int32_t> tree;
    for (int32_t i = 0; i < 8; ++i)
        tree.insert({i >> 2, i >> 1 & 1, i & 1}, i);
    mm_ring_queue<int32_t> found;
    tree.query_box(found, {0, 0, 0}, {1, 1, 1});
    EXPECT_EQ(found, (mm_ring_queue<int32_t>{0, 1, 2, 3, 4, 5, 6, 7}));
}

TEST(octree, owns_its_values)
{
    {
        mm_octree<std::unique_ptr<counted_value>> tree;
        for (int32_t i = 0; i < 10; ++i)
            tree.insert({i * 20, 0, -i}, std::make_unique<counted_value>(i));
        EXPECT_EQ(counted_value::alive, 10);
        tree.remove({20, 0, -1});
        tree.insert({40, 0, -2}, std::make_unique<counted_value>(99));
        EXPECT_EQ(counted_value::alive, 9);
        EXPECT_EQ(tree.count(), 9u);
        const auto moved = std::move(tree);
        EXPECT_EQ((*moved.find({40, 0, -2}))->id, 99);
        EXPECT_EQ(counted_value::alive, 9);
    }
    EXPECT_EQ(counted_value::alive, 0);
}

TEST(octree, raycast_visits_every_cell_on_the_segment)
{
    mm_octree<mm_vec3i> tree;
    for (int32_t i = 0; i < 40000; ++i)
    {
        const mm_vec3i cell = {random_cell(30), random_cell(30), random_cell(30)};
        tree.insert(cell, cell);
    }
    const mm_ray segment = {{-40.2, -3.3, 7.9}, {35.4, 12.8, -20.1}};
    const auto hits = [&segment](const mm_vec3i& cell)
    {
        const mm_vec3d center = {double(cell.x), double(cell.y), double(cell.z)};
        mm_ray_hit hit;
        return segment_box_hit({center - mm_vec3d{0.5, 0.5, 0.5}, center + mm_vec3d{0.5, 0.5, 0.5}}, segment, hit);
    };
    uint32_t expected = 0, met = 0, tested = 0;
    tree.for_each([&](const mm_vec3i& cell, const mm_vec3i&) { expected += hits(cell); });
    tree.raycast(segment,
                 [&](const mm_vec3i& cell, const mm_vec3i& value)
                 {
                     EXPECT_EQ(cell, value);
                     ++tested;
                     met += hits(cell);
                 });
    EXPECT_GT(expected, 0u);
    EXPECT_EQ(met, expected);
    EXPECT_LT(tested, tree.count() / 10);
}

TEST(octree, selects_each_cell_or_a_dense_node_in_its_place)
{
    mm_octree<int32_t, 1024> tree;
    const mm_vec3i lone[] = {{-500, 3, 9}, {20, -7, 100}, {511, 511, 511}};
    for (const mm_vec3i& cell : lone)
        tree.insert(cell, 0);

    uint32_t found = 0;
    for (uint32_t k = 0; k < 3; ++k)
    {
        mm_vec3i cell;
        uint32_t side = 0;
        ASSERT_TRUE(tree.select(k, 1 << 30, cell, side));
        EXPECT_EQ(side, 1u);
        for (const mm_vec3i& expected : lone)
            found += cell == expected;
    }
    EXPECT_EQ(found, 3u);

    mm_vec3i cell = {7, 7, 7};
    uint32_t side = 7;
    EXPECT_FALSE(tree.select(3, 1 << 30, cell, side));
    EXPECT_EQ(cell, (mm_vec3i{7, 7, 7}));

    // A node of side 4 with more than a quarter of its 64 cells in use is selected as a whole.
    for (int32_t i = 0; i < 17; ++i)
        tree.insert({i & 3, i >> 2 & 3, i >> 4 & 3}, 0);
    uint32_t whole = 0;
    for (uint32_t k = 0; k < tree.count(); ++k)
    {
        ASSERT_TRUE(tree.select(k, 1 << 30, cell, side));
        whole += side == 4 && cell == mm_vec3i{2, 2, 2};
    }
    EXPECT_EQ(whole, 17u);
}

TEST(grid_quadtree, ignores_cells_outside_the_square)
{
    mm_grid_quadtree<int32_t> grid;
    EXPECT_NE(grid.insert({-128, 127}, 5), nullptr);
    EXPECT_EQ(*grid.find_leaf({-128, 127}), 5);
    for (const mm_vec2i& outside : {mm_vec2i{-129, 127}, {-128, 128}, {INT32_MAX, INT32_MIN}})
    {
        EXPECT_EQ(grid.insert(outside, 6), nullptr);
        EXPECT_EQ(grid.find_leaf(outside), nullptr);
        EXPECT_FALSE(grid.erase(outside));
    }
    EXPECT_EQ(grid.count(), 1u);
    EXPECT_TRUE(grid.erase({-128, 127}));
    EXPECT_TRUE(grid.empty());
}

TEST(grid_quadtree, keeps_sets_of_cells)
{
    mm_grid_quadtree<mm_cell_mark> cells;
    const mm_cell_mark* mark = cells.insert_cell({3, 4});
    EXPECT_EQ(cells.insert_cell({3, 4}), mark);
    for (const mm_vec2i& cell : {mm_vec2i{4, 3}, {3, 3}, {5, 9}, {4, 4}})
        cells.insert_cell(cell);
    EXPECT_EQ(cells.count(), 5u);
    EXPECT_TRUE(cells.contains({4, 3}));
    EXPECT_FALSE(cells.contains({9, 5}));

    mm_ring_queue<mm_vec2i> found;
    cells.query_rect_cells(found, {3, 3}, {4, 4});
    EXPECT_EQ(found, (mm_ring_queue<mm_vec2i>{{3, 3}, {3, 4}, {4, 3}, {4, 4}}));
}

TEST(summary_octree, sums_up_boxes_weights_and_centres)
{
    mm_summary_octree<> tree(64);
    tree.insert({0, 0, 0}, 1);
    tree.insert({8, 0, 0}, 3);
    tree.insert({-32, 31, 4}, 0);
    for (uint32_t times = 0; times < 2; ++times) // a second update changes nothing
    {
        tree.update_summary();
        EXPECT_EQ(tree.root().count, 3u);
        EXPECT_EQ(tree.root().weight, 4);
        EXPECT_EQ(tree.root().center, (mm_vec3d{1.5, 0, 0}));
        EXPECT_EQ(tree.root().box, (mm_aabb{{-8.125, -0.125, -0.125}, {2.125, 7.875, 1.125}}));
        EXPECT_FLOAT_EQ(tree.root().radius, std::sqrt(10.25f * 10.25f + 8 * 8 + 1.25f * 1.25f) / 2);
    }
    EXPECT_EQ(tree.find({8, 0, 0})->center, (mm_vec3d{2, 0, 0}));
    EXPECT_EQ(tree.find({8, 0, 0})->depth, 5u);
    EXPECT_EQ(tree.find({9, 0, 0}), nullptr);

    // The octant that holds only the weightless cell still has a center.
    const auto& weightless = tree.root().children[3];
    ASSERT_TRUE(weightless);
    EXPECT_EQ(weightless->center, (mm_vec3d{-8, 7.75, 1}));
}

TEST(summary_octree, combines_the_owners_data)
{
    struct area
    {
        float total = 0;
    };
    mm_summary_octree<area> tree(64);
    for (int32_t i = 0; i < 10; ++i)
        tree.insert({i, -i, 3 * i}).total = 2;
    tree.update_summary(
        [](mm_summary_node<area>& node)
        {
            node.total = 0;
            for (const auto& child : node.children)
                node.total += child ? child->total : 0;
        });
    EXPECT_EQ(tree.root().total, 20);
}

TEST(cell_tree, query_outside_the_root_finds_nothing)
{
    mm_octree<int, 8> octree;
    mm_grid_quadtree<int, 8> quadtree;
    for (const int32_t edge : {-4, 3})
    {
        octree.insert({0, 0, edge}, edge);
        quadtree.insert({edge, 0}, edge);
    }
    const struct
    {
        int32_t min, max;
        uint32_t found;
    } cases[] = {{4, 9, 0}, {-9, -5, 0}, {3, 9, 1}, {-9, -4, 1}, {-9, 9, 2}};
    for (const auto& [min, max, found] : cases)
    {
        mm_ring_queue<int> in_octree, in_quadtree;
        octree.query_box(in_octree, {0, 0, min}, {0, 0, max});
        quadtree.query_rect(in_quadtree, {min, 0}, {max, 0});
        EXPECT_EQ(in_octree.size(), found) << min;
        EXPECT_EQ(in_quadtree.size(), found) << min;
    }
}
