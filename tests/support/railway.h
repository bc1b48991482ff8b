// Where trains can go.
#pragma once

#include "scene/track_graph.h"
#include "tiles/tile_grid.h"

// Returns whether rails lead from one tile to the other.
inline bool are_connected_by_rails(const c_scene_track_graph& graph, const mm_vec2i& from, const mm_vec2i& to)
{
    const auto is_on = [&](uint32_t node, const mm_vec2i& tile)
    { return world_to_tile_index(graph.nodes[node].position) == tile; };
    std::vector<uint32_t> reached;
    std::vector<bool> is_known(graph.nodes.size());
    for (uint32_t i = 0; i < graph.nodes.size() && reached.empty(); ++i)
    {
        if (is_on(i, from))
            reached.push_back(i);
    }
    for (size_t i = 0; i < reached.size(); ++i)
    {
        for (const auto& edge : graph.nodes[reached[i]].edges)
        {
            if (!is_known[edge.target])
                reached.push_back(edge.target);
            is_known[edge.target] = true;
        }
    }
    return std::ranges::any_of(reached, [&](uint32_t node) { return is_on(node, to); });
}
