#include "foundation/containers/loose_tree.h"

#include <gtest/gtest.h>

#include "foundation/containers/array.h"
#include "foundation/math/random.h"

#include <set>

namespace
{

using box_tree = mm_loose_octree<uint32_t>;

double random_between(double low, double high)
{
    return low + (high - low) * mm_rand() / 32767.0;
}

mm_aabb random_box()
{
    const mm_vec3d place = {random_between(-500, 500), random_between(-500, 500), random_between(-500, 500)};
    const double size = mm_rand() % 10 == 0 ? 300 : random_between(0, 10);
    return {place, place + mm_vec3d{size, random_between(0, 10), size}};
}

std::set<uint32_t> payloads(const mm_ring_queue<box_tree::item*>& items)
{
    std::set<uint32_t> found;
    for (const box_tree::item* item : items)
        EXPECT_TRUE(found.insert(item->payload).second) << "found twice: " << item->payload;
    return found;
}

bool overlap(const mm_aabb& a, const mm_aabb& b)
{
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

} // namespace

TEST(loose_octree, finds_what_a_linear_scan_finds)
{
    box_tree tree({0, 0, 0}, 1024, 4);
    std::map<uint32_t, std::pair<mm_aabb, box_tree::item*>> objects;
    for (uint32_t i = 0; i < 2000; ++i)
    {
        const mm_aabb box = random_box();
        objects[i] = {box, tree.insert(box.min, box.max, i)};
    }

    const mm_plane planes[] = {{-100, {1, 0, 0}}, {-200, {0, -1, 0}}, {30, vec3_normalized({1, 1, 1})}};
    for (uint32_t round = 0; round < 20; ++round)
    {
        for (uint32_t i = round; i < 2000; i += 23) // remove some each round, so that node bounds shrink
        {
            const auto object = objects.find(i);
            if (object != objects.end())
            {
                tree.remove(object->second.second);
                objects.erase(object);
            }
        }

        const mm_aabb query = {random_box().min, {400, 300, 450}};
        std::set<uint32_t> in_box, in_planes;
        for (const auto& [id, object] : objects)
        {
            const mm_aabb& box = object.first;
            if (overlap(box, query))
                in_box.insert(id);
            if (!aabb_outside_plane(box, planes[0]) && !aabb_outside_plane(box, planes[1]) &&
                !aabb_outside_plane(box, planes[2]))
                in_planes.insert(id);
        }
        mm_ring_queue<box_tree::item*> found;
        tree.query_box(found, query.min, query.max);
        EXPECT_EQ(payloads(found), in_box);
        found.clear();
        tree.query_planes(found, planes);
        EXPECT_EQ(payloads(found), in_planes);
        found.clear();
        tree.collect_all(found);
        EXPECT_EQ(found.size(), objects.size());
    }

    for (const auto& [id, object] : objects)
        tree.remove(object.second);
    EXPECT_TRUE(tree.empty());
    mm_ring_queue<box_tree::item*> found;
    tree.query_box(found, {-1000, -1000, -1000}, {1000, 1000, 1000});
    tree.query_planes(found, {});
    EXPECT_TRUE(found.empty());
}

TEST(loose_octree, touching_boxes_overlap)
{
    box_tree tree({0, 0, 0}, 1024, 4);
    tree.insert({1, 1, 1}, {2, 2, 2}, 7);
    mm_ring_queue<box_tree::item*> found;
    tree.query_box(found, {2, 2, 2}, {3, 3, 3});
    EXPECT_EQ(found.size(), 1u);
    tree.query_box(found, {2.001, 2, 2}, {3, 3, 3});
    EXPECT_EQ(found.size(), 1u);
}

TEST(loose_octree, lists_children_before_the_nodes_own_items)
{
    box_tree tree({0, 0, 0}, 1024, 4);
    tree.insert({-300, 0, 0}, {300, 1, 1}, 0); // too large for a child node
    tree.insert({10, 10, 10}, {11, 11, 11}, 1);
    tree.insert({-11, 10, 10}, {-10, 11, 11}, 2);
    mm_ring_queue<box_tree::item*> found;
    tree.query_box(found, {-900, -900, -900}, {900, 900, 900});
    ASSERT_EQ(found.size(), 3u);
    EXPECT_EQ(found[0]->payload, 2u);
    EXPECT_EQ(found[1]->payload, 1u);
    EXPECT_EQ(found[2]->payload, 0u);
}

TEST(loose_octree, accepts_a_nan_box)
{
    const double nan = std::numeric_limits<double>::quiet_NaN();
    box_tree tree({0, 0, 0}, 256000, 128);
    box_tree::item* broken = tree.insert({nan, nan, nan}, {nan, nan, nan}, 1);
    tree.insert({5, 5, 5}, {6, 6, 6}, 2);
    mm_ring_queue<box_tree::item*> found;
    tree.query_box(found, {5, 5, 5}, {5, 5, 5});
    EXPECT_TRUE(payloads(found).contains(2));
    tree.remove(broken);
    found.clear();
    tree.query_box(found, {5, 5, 5}, {5, 5, 5});
    EXPECT_EQ(payloads(found), std::set<uint32_t>{2});
}

TEST(loose_octree, destroys_the_payloads_that_it_owns)
{
    const auto shared = std::make_shared<int>(1);
    {
        mm_loose_octree<std::shared_ptr<int>> tree({0, 0, 0}, 1024, 4);
        auto* item = tree.insert({0, 0, 0}, {1, 1, 1}, shared);
        tree.insert({9, 9, 9}, {10, 10, 10}, shared);
        EXPECT_EQ(shared.use_count(), 3);
        tree.remove(item);
        EXPECT_EQ(shared.use_count(), 2);
        tree.clear();
        EXPECT_EQ(shared.use_count(), 1);
        tree.insert({9, 9, 9}, {10, 10, 10}, shared);
    }
    EXPECT_EQ(shared.use_count(), 1);
}

TEST(quadtree, finds_what_a_linear_scan_finds)
{
    mm_quadtree<uint32_t> tree({0, 0}, 1024, 4);
    std::vector<std::pair<mm_vec2, mm_vec2>> boxes;
    for (uint32_t i = 0; i < 2000; ++i)
    {
        const mm_aabb box = random_box();
        boxes.push_back({{float(box.min.x), float(box.min.z)}, {float(box.max.x), float(box.max.z)}});
        tree.insert(boxes.back().first, boxes.back().second, i);
    }
    const mm_vec2 min = {-120, -40}, max = {35, 210};
    std::set<uint32_t> expected, actual;
    for (uint32_t i = 0; i < 2000; ++i)
    {
        const auto& [low, high] = boxes[i];
        if (low.x <= max.x && min.x <= high.x && low.y <= max.y && min.y <= high.y)
            expected.insert(i);
    }
    mm_ring_queue<mm_quadtree<uint32_t>::item*> found;
    tree.query_rect(found, min, max);
    for (const auto* item : found)
        actual.insert(item->payload);
    EXPECT_EQ(found.size(), expected.size());
    EXPECT_EQ(actual, expected);
}
