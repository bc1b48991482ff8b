// The railway of the whole world, as a graph that trains follow.
//
// The world layout adds nodes and edges, then calls merge_close_nodes and finish_edges. After that the graph is
// read-only and node indices are stable.
#pragma once

#include "foundation/containers/loose_tree.h"

class mm_camera;
class mm_immediate_drawing;

class c_scene_track_graph
{
public:
    struct edge
    {
        uint32_t target = 0; // node index
        float length = 0;    // meters
        mm_vec3 direction;   // unit vector towards the target
    };

    struct node
    {
        mm_vec3d position;
        mm_ring_queue<edge> edges;
        bool switch_state = false; // which branch of a junction trains take; set by rail switches
    };

    // An edge with the node that it starts from.
    struct located_edge : edge
    {
        uint32_t source = 0;
    };

    uint32_t add_node(const mm_vec3d& position); // returns its index
    void add_edge(uint32_t a, uint32_t b);       // in both directions, unless they are already linked
    // Joins nodes that are less than a meter apart, such as the track ends of neighboring tiles.
    void merge_close_nodes();
    void finish_edges(); // computes lengths and directions and builds the spatial index

    // Appends the edges that pass within about 10 m of the box. Each track appears once per direction.
    void query_edges(mm_ring_queue<located_edge>& result, const mm_vec3d& min, const mm_vec3d& max) const;
    void draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera) const;

    mm_ring_queue<node> nodes;

private:
    void add_directed_edge(uint32_t source, uint32_t target);
    void build_edge_tree();

    mm_loose_octree<located_edge> edge_tree{{}, 256000, 128};
};
