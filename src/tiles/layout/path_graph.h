// The graph of sea routes: the nodes that addons have placed, and a lattice over the open ocean between the tiles.
#pragma once

#include "foundation/containers/loose_tree.h"
#include "foundation/string.h"

#include <deque>

class c_tile_streaming_manager;

class c_path_graph
{
public:
    struct link
    {
        uint32_t target; // node index
        float length;
    };

    struct path_node
    {
        bool has_tag(const mm_string& tag) const;

        mm_vec2 position; // world x and z
        std::vector<link> links;
        std::vector<mm_string> tags;
        bool is_from_addon = false;
        bool is_ocean_path = false; // stands for the tag "ocean_path"
    };

    // Adds the manager's addon nodes and the lattice around its tiles.
    void build(const c_tile_streaming_manager& world);

    // Runs a bounded A* search among the nodes that have all required and no excluded tags, and prepends the points to
    // `route`. See c_tile_streaming_manager::find_ocean_path. Called from one thread at a time.
    bool find_route(const mm_vec2& from, const mm_vec2& to, mm_ring_queue<mm_vec2>& route,
                    const mm_ring_queue<mm_string>& required_tags, const mm_ring_queue<mm_string>& excluded_tags) const;

    std::vector<path_node> nodes;

private:
    static constexpr uint32_t no_node = UINT32_MAX;

    // The connected networks that remain when only nodes with certain tags count.
    struct networks
    {
        static constexpr uint32_t excluded = UINT32_MAX; // the network of a node without the right tags

        std::vector<mm_string> required_tags, excluded_tags;
        std::vector<uint32_t> of_node;
        uint32_t count = 0;
    };
    struct end_nodes
    {
        uint32_t start = no_node, goal = no_node;
    };

    const networks& get_networks(const mm_ring_queue<mm_string>& required_tags,
                                 const mm_ring_queue<mm_string>& excluded_tags) const;
    end_nodes find_end_nodes(const networks& allowed, const mm_vec2& from, const mm_vec2& to) const;

    void add_addon_nodes(const c_tile_streaming_manager& world);
    void add_ocean_lattice(const c_tile_streaming_manager& world);
    uint32_t find_nearest_node(const mm_vec2& position, float reach) const; // within a square
    uint32_t find_node(const mm_vec2& position) const;                      // within the merge radius
    uint32_t get_or_create_node(const mm_vec2& position);
    void link_nodes(uint32_t a, uint32_t b);

    mm_quadtree<uint32_t> index{{}, 262144, 1000};
    mutable std::deque<networks> known_networks; // of the latest searches, because finding them visits every node
};
