// The world's tiles: it owns their records, streams them in and out around the players, and keeps the progress that is
// saved with the world. Logic thread only.
#pragma once

#include "foundation/containers/cell_tree.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"
#include "render/base/resources/owned_resource.h"
#include "serialisation/world/island_position.h"

#include <map>
#include <optional>
#include <set>

class c_path_graph;
class c_pseudo_data_tile;
class c_scene;
class c_scene_tile_definition;
class c_tile_library;
class mm_archive;
class mm_camera;
class mm_immediate_drawing;
class mm_network_api;
class mm_physics_scene;
struct c_tile_library_entry;

// The stock of a tile's workbenches.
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
    // A route node placed by an addon.
    struct addon_node
    {
        void serialize(mm_archive& archive);

        mm_vec2 pos;                   // x and z
        mm_ring_queue<uint32_t> links; // indices into addon_nodes
        mm_string tags;                // comma-separated
    };

    c_tile_streaming_manager();
    ~c_tile_streaming_manager(); // waits for the tiles' tasks

    // ---- Session start ----

    void load_tile_library(mm_file_system& files, c_resource_manager_deferred* resources);
    const c_tile_library_entry* find_tile_library_entry(const mm_string& path) const; // null for an unknown path

    // Places all tiles (server only). The same seed and tile files always give the same world.
    void build_world_layout(c_scene& scene, uint32_t world_seed, bool is_new_world);
    // Returns null, placing nothing, for an unknown path or a cell that is occupied or outside the grid.
    c_pseudo_data_tile* place_tile(c_scene& scene, const mm_vec2i& index, const mm_string& path, bool is_new_world);
    void spawn_initial_pseudo_objects(c_scene& scene); // the loot of a new world
    // Builds the route graph, after the addons have placed their nodes, and starts loading the base island, which the
    // players own from the start.
    void finish_setup();

    // ---- Streaming ----

    void update(c_scene& scene, mm_network_api& network); // once per tick
    // Decides which tiles must simulate, announces the changes and answers state requests (server only).
    void update_player_tiles(c_scene& scene, mm_network_api& network);
    void activate_tile(const mm_vec2i& index, mm_network_api& network);
    void queue_tile_state_request(uint16_t peer_id, const mm_vec2i& index);
    // Marks the tiles within `range` meters for drawing from afar. With `decay`, those out of range for a second drop
    // out.
    void update_visible_tiles(const mm_vec3d& view_position, float range, bool decay);

    // ---- Events from the server (client only) ----

    void on_event_initialise_island_positions(c_scene& scene, const mm_ring_queue<c_island_position>& positions);
    void on_event_init_tile(c_scene& scene, const mm_vec2i& index, const mm_string& name, bool is_purchased);
    void on_event_add_tile(const mm_vec2i& index, bool is_purchased);
    void queue_tile_removal(const mm_vec2i& index);
    void on_event_update_tile_state(c_scene& scene, const mm_vec2i& index, const mm_buffer& delta);

    // ---- Queries ----

    // These return null where there is no record. Open ocean gets a record when a player first comes near.
    c_pseudo_data_tile* find_tile_at(const mm_vec3d& position) const;
    c_pseudo_data_tile* find_tile_at_index(const mm_vec2i& index) const;
    c_scene_tile_definition* find_simulating_definition(const mm_vec3d& position) const;

    bool is_any_tile_loading() const; // among the active ones
    bool is_any_tile_loading(const mm_aabb& bounds) const;

    // Searches a square around the position. Ties go to the lower x, then the lower z.
    std::optional<mm_vec2i> find_nearest_tile_by_name(float radius, const mm_vec3d& position, const mm_string& name,
                                                      const mm_ring_queue<mm_vec2i>& excluded = {}) const;
    // Picks a random open-ocean tile whose center is within the given distances of the position.
    std::optional<mm_vec2i> find_ocean_tile_in_range(float minimum, float maximum, const mm_vec3d& position,
                                                     const mm_ring_queue<mm_vec2i>& excluded = {}) const;
    // Returns the nearest fast-travel point on a discovered and purchased tile, or `position` if there is none.
    mm_vec3d find_respawn_point(const mm_vec3d& position) const;
    float compute_sea_floor_height(const mm_vec3d& position) const; // needs no loaded tile

    // Finds a sea route through nodes that have all required tags and no excluded one. Points are world x and z.
    // Returns false if the route stops short of the goal.
    bool find_ocean_path(const mm_vec2& from, const mm_vec2& to, mm_ring_queue<mm_vec2>& route,
                         const mm_ring_queue<mm_string>& required_tags,
                         const mm_ring_queue<mm_string>& excluded_tags) const;

    void draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags) const;

    // ---- Progress ----

    void add_purchased_tile(const mm_vec2i& index);
    c_tile_inventory& get_tile_inventory(const mm_vec2i& tile);
    mm_ring_queue<mm_vec2i> get_revealed_tiles() const;
    void reveal_all();
    void serialize_progress(mm_archive& archive);

    uint32_t seed = 0;
    mm_vec3d spawn_position = {0, 8, 0};              // of new players
    mm_ring_queue<c_pseudo_data_tile*> tiles;         // all records, in creation order
    mm_ring_queue<c_pseudo_data_tile*> active_tiles;  // server: those that are wanted; client: those that simulate
    mm_ring_queue<c_pseudo_data_tile*> visible_tiles; // named tiles only
    mm_ring_queue<c_island_position> islands;
    // One byte per tile, in rows of equal z: 255 in open water, lower near islands. It scales the waves.
    mm_buffer island_map;
    c_owned_texture island_map_texture;
    mm_grid_quadtree<bool> revealed_tiles;
    mm_ring_queue<mm_vec2i> purchased_tiles;
    mm_ring_queue<addon_node> addon_nodes;
    mm_ring_queue<c_tile_inventory> tile_inventories;
    std::unique_ptr<c_path_graph> path_graph;

private:
    c_pseudo_data_tile* find_or_create_tile(const mm_vec2i& index); // null outside the grid
    void update_server_tiles(c_scene& scene, mm_network_api& network);
    void update_client_tiles(c_scene& scene, mm_network_api& network);
    void release_distant_tiles(mm_network_api& network);
    void activate_tiles_around(const mm_vec2i& center, mm_network_api& network);
    void follow_players(mm_network_api& network);
    void follow_remote_vehicles(c_scene& scene, mm_network_api& network);
    void answer_state_requests(const c_scene& scene, mm_network_api& network);
    void build_island_map(c_scene& scene);
    void mark_island_cell(const mm_vec2i& tile);
    void apply_refinery_fuel_prices();

    std::unique_ptr<c_tile_library> library;
    mm_grid_quadtree<std::unique_ptr<c_pseudo_data_tile>> grid;
    // The current tile of each remote place of a vehicle, by the vehicle's id and the place's index.
    std::map<std::pair<uint32_t, size_t>, mm_vec2i> vehicle_tiles;
    std::set<std::tuple<uint16_t, int32_t, int32_t>> state_requests; // peer id, tile x, tile z
    uint32_t settle_countdown = 0; // ticks until the next island may finish a load or save
    uint32_t next_to_settle = 0;   // position in `tiles` of the island that has the first turn then
};
