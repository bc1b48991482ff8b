// The world's tiles, 1000 m squares around the origin, and what is remembered of them: the seed they were laid out
// from, those that players have seen, those that were bought.
#pragma once

#include "foundation/containers/cell_tree.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"

#include <optional>

class c_pseudo_data_tile;
class mm_archive;
class mm_network_api;

// What a tile's workbenches have in stock.
struct c_tile_inventory
{
    mm_vec2i tile;
    uint32_t coal = 100;
    uint32_t uranium = 0; // ingots
    float diesel = 500;
    float jet_fuel = 200;

    void serialize(mm_archive& archive);
};

class c_tile_streaming_manager
{
public:
    // A point of the routes that an addon has laid.
    struct addon_node
    {
        void serialize(mm_archive& archive);

        mm_vec2 pos;                   // x and z
        mm_ring_queue<uint32_t> links; // places in addon_nodes
        mm_string tags;                // with commas between them
    };

    void build_world_layout(uint32_t world_seed);

    void update();                                     // once a tick
    void update_player_tiles(mm_network_api& network); // tells those who wait that they can enter the world

    c_pseudo_data_tile* find_tile_at(const mm_vec3d& position) const; // null where there is none
    // In a square around the position. Of two as near, the one with the lower x, then z.
    std::optional<mm_vec2i> find_nearest_tile_by_name(float radius, const mm_vec3d& position, const mm_string& name,
                                                      const mm_ring_queue<mm_vec2i>& excluded = {}) const;
    // Any whose centre is that far from the position, by chance.
    std::optional<mm_vec2i> find_ocean_tile_in_range(float minimum, float maximum, const mm_vec3d& position,
                                                     const mm_ring_queue<mm_vec2i>& excluded = {}) const;
    c_tile_inventory& get_tile_inventory(const mm_vec2i& tile);

    mm_ring_queue<mm_vec2i> get_revealed_tiles() const;
    void reveal_all();

    void serialize_progress(mm_archive& archive);

    uint32_t seed = 0;
    mm_ring_queue<c_pseudo_data_tile*> tiles;
    mm_grid_quadtree<bool> revealed_tiles;
    mm_ring_queue<mm_vec2i> purchased_tiles;
    mm_ring_queue<addon_node> addon_nodes;
    mm_ring_queue<c_tile_inventory> tile_inventories;
};
