// Compares each tree's queries over 100,000 entries against a linear scan.
#include "foundation/containers/cell_tree.h"
#include "foundation/containers/loose_tree.h"
#include "foundation/math/random.h"
#include "ratio.h"

namespace
{

constexpr uint32_t entry_count = 100'000;
constexpr double limit = 0.02;

int32_t random_below(int32_t end)
{
    return static_cast<int32_t>((mm_rand() << 15 | mm_rand()) % end);
}

// Returns a box a few meters in size within an area of 8 by 8 km.
mm_aabb random_object()
{
    const mm_vec3d place = {random_below(8000) - 4000.0, random_below(100) * 1.0, random_below(8000) - 4000.0};
    return {place, place + mm_vec3d{1.0 + random_below(8), 2, 1.0 + random_below(8)}};
}

bool overlap(const mm_aabb& a, const mm_aabb& b)
{
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

void compare_octree(ratio_report& report)
{
    mm_octree<uint32_t> tree;
    std::vector<std::pair<mm_vec3i, uint32_t>> list;
    while (list.size() < entry_count)
    {
        const mm_vec3i cell = {random_below(80) - 40, random_below(80) - 40, random_below(80) - 40};
        if (tree.find(cell))
            continue;
        list.emplace_back(cell, list.size());
        tree.insert(cell, list.back().second);
    }

    uint32_t next = 0;
    const auto next_cell = [&] { return list[next = (next + 7919) % entry_count].first; };
    report.compare(
        "octree: find a cell", limit, [&] { keep(tree.find(next_cell())); },
        [&]
        {
            const mm_vec3i wanted = next_cell();
            keep(std::find_if(list.begin(), list.end(), [&](const auto& entry) { return entry.first == wanted; }));
        });
    report.compare(
        "octree: query a box of 5 by 5 by 5 cells", limit,
        [&]
        {
            const mm_vec3i min = next_cell();
            mm_ring_queue<uint32_t> found;
            tree.query_box(found, min, min + mm_vec3i{4, 4, 4});
            keep(found);
        },
        [&]
        {
            const mm_vec3i min = next_cell();
            mm_ring_queue<uint32_t> found;
            for (const auto& [cell, value] : list)
            {
                if (cell.x >= min.x && cell.x <= min.x + 4 && cell.y >= min.y && cell.y <= min.y + 4 &&
                    cell.z >= min.z && cell.z <= min.z + 4)
                    found.push_back(value);
            }
            keep(found);
        });
}

void compare_grid_quadtree(ratio_report& report)
{
    mm_grid_quadtree<uint32_t, 1024> tree;
    std::vector<std::pair<mm_vec2i, uint32_t>> list;
    while (list.size() < entry_count)
    {
        const mm_vec2i cell = {random_below(1024) - 512, random_below(1024) - 512};
        if (tree.contains(cell))
            continue;
        list.emplace_back(cell, list.size());
        tree.insert(cell, list.back().second);
    }

    uint32_t next = 0;
    const auto next_cell = [&] { return list[next = (next + 7919) % entry_count].first; };
    report.compare(
        "grid quadtree: query a rectangle of 16 by 16 cells", limit,
        [&]
        {
            const mm_vec2i min = next_cell();
            mm_ring_queue<uint32_t> found;
            tree.query_rect(found, min, min + mm_vec2i{15, 15});
            keep(found);
        },
        [&]
        {
            const mm_vec2i min = next_cell();
            mm_ring_queue<uint32_t> found;
            for (const auto& [cell, value] : list)
            {
                if (cell.x >= min.x && cell.x <= min.x + 15 && cell.y >= min.y && cell.y <= min.y + 15)
                    found.push_back(value);
            }
            keep(found);
        });
}

void compare_loose_trees(ratio_report& report)
{
    mm_loose_octree<uint32_t> octree({0, 0, 0}, 256'000, 16);
    mm_quadtree<uint32_t> quadtree({0, 0}, 8192, 4);
    std::vector<mm_aabb> list;
    for (uint32_t i = 0; i < entry_count; ++i)
    {
        const mm_aabb& box = list.emplace_back(random_object());
        octree.insert(box.min, box.max, i);
        quadtree.insert({float(box.min.x), float(box.min.z)}, {float(box.max.x), float(box.max.z)}, i);
    }

    uint32_t next = 0;
    const auto next_box = [&]
    {
        const mm_vec3d at = list[next = (next + 7919) % entry_count].min;
        return mm_aabb{at - mm_vec3d{50, 50, 50}, at + mm_vec3d{50, 50, 50}};
    };
    const auto scan = [&]
    {
        const mm_aabb query = next_box();
        mm_ring_queue<uint32_t> found;
        for (uint32_t i = 0; i < entry_count; ++i)
        {
            if (overlap(list[i], query))
                found.push_back(i);
        }
        keep(found);
    };
    report.compare(
        "loose octree: query a box of 100 by 100 metres", limit,
        [&]
        {
            const mm_aabb query = next_box();
            mm_ring_queue<mm_loose_octree<uint32_t>::item*> found;
            octree.query_box(found, query.min, query.max);
            keep(found);
        },
        scan);
    report.compare(
        "quadtree: query a rectangle of 100 by 100 metres", limit,
        [&]
        {
            const mm_aabb query = next_box();
            mm_ring_queue<mm_quadtree<uint32_t>::item*> found;
            quadtree.query_rect(found, {float(query.min.x), float(query.min.z)},
                                {float(query.max.x), float(query.max.z)});
            keep(found);
        },
        scan);
}

} // namespace

int main()
{
    ratio_report report;
    compare_octree(report);
    compare_grid_quadtree(report);
    compare_loose_trees(report);
    return report.exit_code();
}
