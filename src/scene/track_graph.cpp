#include "scene/track_graph.h"

#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"

uint32_t c_scene_track_graph::add_node(const mm_vec3d& position)
{
    nodes.emplace_back().position = position;
    return nodes.size() - 1;
}

void c_scene_track_graph::add_directed_edge(uint32_t source, uint32_t target)
{
    mm_ring_queue<edge>& edges = nodes[source].edges;
    if (source == target || std::any_of(edges.begin(), edges.end(), [&](const edge& e) { return e.target == target; }))
        return;
    const mm_vec3 offset = vec3_init_from_vec3d(nodes[target].position - nodes[source].position);
    edges.push_back({target, vec3_length(offset), vec3_normalized(offset)});
}

void c_scene_track_graph::add_edge(uint32_t a, uint32_t b)
{
    add_directed_edge(a, b);
    add_directed_edge(b, a);
}

void c_scene_track_graph::merge_close_nodes()
{
    constexpr double merge_distance = 1;
    constexpr uint32_t unassigned = UINT32_MAX;
    const mm_vec3d reach = {merge_distance, merge_distance, merge_distance};

    const mm_ring_queue<node> old_nodes = std::exchange(nodes, {});
    mm_loose_octree<uint32_t> index({}, 256000, 128);
    for (uint32_t i = 0; i < old_nodes.size(); ++i)
        index.insert(old_nodes[i].position, old_nodes[i].position, i);

    // The earliest node of each cluster survives.
    std::vector<uint32_t> new_index(old_nodes.size(), unassigned);
    for (uint32_t i = 0; i < old_nodes.size(); ++i)
    {
        if (new_index[i] != unassigned)
            continue;
        const mm_vec3d& position = old_nodes[i].position;
        new_index[i] = add_node(position);
        mm_ring_queue<mm_loose_octree<uint32_t>::item*> nearby;
        index.query_box(nearby, position - reach, position + reach);
        for (const auto* other : nearby)
        {
            if (new_index[other->payload] == unassigned && vec3d_distance(position, other->min) < merge_distance)
                new_index[other->payload] = new_index[i];
        }
    }
    for (uint32_t i = 0; i < old_nodes.size(); ++i)
    {
        for (const edge& old_edge : old_nodes[i].edges)
            add_directed_edge(new_index[i], new_index[old_edge.target]);
    }
}

void c_scene_track_graph::finish_edges()
{
    for (node& source : nodes)
    {
        for (edge& link : source.edges)
        {
            const mm_vec3 offset = vec3_init_from_vec3d(nodes[link.target].position - source.position);
            link.length = vec3_length(offset);
            link.direction = vec3_normalized(offset);
        }
    }
    build_edge_tree();
}

void c_scene_track_graph::build_edge_tree()
{
    constexpr mm_vec3d margin = {10, 10, 10};
    edge_tree.clear();
    for (uint32_t i = 0; i < nodes.size(); ++i)
    {
        for (const edge& link : nodes[i].edges)
        {
            const mm_vec3d &from = nodes[i].position, &to = nodes[link.target].position;
            edge_tree.insert(vec3d_min(from, to) - margin, vec3d_max(from, to) + margin, {link, i});
        }
    }
}

void c_scene_track_graph::query_edges(mm_ring_queue<located_edge>& result, const mm_vec3d& min,
                                      const mm_vec3d& max) const
{
    mm_ring_queue<mm_loose_octree<located_edge>::item*> found;
    edge_tree.query_box(found, min, max);
    for (const auto* item : found)
        result.push_back(item->payload);
}

void c_scene_track_graph::draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera) const
{
    constexpr double view_distance = 1000;
    constexpr float max_bend = 0.23561947f; // radians
    constexpr mm_color8 red = {255, 0, 0, 255}, green = {0, 255, 0, 255}, blue = {0, 128, 255, 255};
    constexpr mm_color8 white = {255, 255, 255, 255}, yellow = {255, 255, 0, 255};

    for (const node& at : nodes)
    {
        if (!(vec3d_distance(at.position, camera.transform.columns[3].xyz) < view_distance))
            continue;
        const uint32_t count = at.edges.size();
        drawing.draw_disc_solid(camera, camera.transform, at.position, 0.5f,
                                count < 2    ? red
                                : count == 2 ? green
                                             : blue);
        for (uint32_t i = 0; i < count; ++i)
        {
            const edge& link = at.edges[i];
            drawing.draw_line(camera, at.position, nodes[link.target].position, white);
            for (uint32_t j = 0; j < i; ++j)
            {
                const float agreement = vec3_dot(link.direction, at.edges[j].direction);
                if (count > 2 && agreement > 0.5f) // the two branches of a switch
                    drawing.draw_line(camera, nodes[link.target].position, nodes[at.edges[j].target].position, yellow);
                if (count == 2 && -agreement < std::cos(max_bend))
                    drawing.draw_line(camera, at.position, at.position + mm_vec3d{0, 10, 0}, red);
            }
        }
    }
}
