// The permanent record of one tile: a summary that is always available, and the state machine that loads and unloads
// the full tile. Logic thread only; files are read and written by tasks on the "streaming" thread.
//
//     server: stored -> loading -> simulating -> saving -> stored
//     client: stored -> loading -> waiting_for_state -> simulating -> stored
#pragma once

#include "serialisation/world/tile_edit_grid_info.h"
#include "tiles/definition/tile_definition.h"

class c_owned_mesh;
class c_simulating_tile;
class c_tile_load_task;
class c_tile_save_task;
class mm_network_api;

enum class e_tile_state : uint8_t
{
    stored,
    loading,
    waiting_for_state, // a client has loaded the files and requested the server's state
    simulating,
    saving
};

class c_pseudo_data_tile : public c_tile_data
{
public:
    struct marker_record
    {
        // Kinds 0 to 4 and 7 have no meaning of their own.
        static constexpr uint32_t loot = 5, fast_travel = 6, npc = 8;

        const mm_vec3d& get_position() const { return transform.columns[3].xyz; }

        mm_mat4d transform; // world space
        uint32_t kind = 0;
        uint32_t value = 0; // the loot type
        mm_string text;
        bool is_in_ocean = false;
    };

    struct map_label_record
    {
        mm_vec3d position;
        mm_string text;
        uint32_t icon = 0;
    };

    struct fuel_station_record
    {
        // Begins the line of the tooltip that advises players who hold no hose.
        static constexpr std::string_view advice = "\nConnect a pipe, or ";

        mm_vec3d position;
        uint32_t fluid_type = 0;
        bool is_sell = false;      // the players sell here
        float price_factor = 1;    // the station moves 0.1 times this amount for one unit of currency
        uint32_t vehicle_id = 0;   // of the static vehicle that holds the tank; 0 until one is found
        bool is_sign_free = false; // the vehicle's tooltip gives a price of 0
        bool is_leaking = false;   // the tank has a hole, and the tooltip says so
        bool has_hose = false;     // one lies nearby, and the tooltip says so
        bool is_unpaid = false;    // the players have no money left for it, and the tooltip says so
    };

    // A mesh that is drawn from afar, while the tile isn't loaded.
    struct static_mesh_record
    {
        mm_string file_name;
        mm_mat4d transform; // relative to the tile
        bool is_volcanic_additive = false;
        float additive_factor = 1;
        std::shared_ptr<c_owned_mesh> mesh; // while the tile is visible
    };

    c_pseudo_data_tile(const mm_vec2i& tile_index, const mm_string& definition_path = {});
    ~c_pseudo_data_tile(); // waits for its tasks

    bool is_simulating() const { return state == e_tile_state::simulating; }
    // These two return null unless the tile is simulating.
    c_scene_tile_definition* get_definition() const;
    const c_simulating_tile* get_instance() const { return is_simulating() ? instance.get() : nullptr; }
    const marker_record* find_marker(uint32_t kind) const; // the first one, or null

    // Fills the summary and registers the tile's volcanoes and railway (server only). In a new world it also creates
    // the props and mineral deposits.
    void set_definition(c_scene& scene, const c_scene_tile_definition& definition, bool is_new_world);
    void set_summary(const c_scene_tile_definition& definition); // the part that a client needs too
    void add_definition_static_meshes(const c_scene_tile_definition& definition);

    // Runs one step of the server's state machine. A finished load or save is only taken over with `may_complete`;
    // returns true if one was.
    bool update(c_scene& scene, bool may_complete);
    // Trades fuel between each station and the largest compartment of its vehicle (server only, once per tick).
    void update_fuel_stations(const c_scene& scene, mm_network_api& network);
    void update_client(c_scene& scene, mm_network_api& network);
    // Starts simulating on a client, with the server's state given as a difference to the pristine state.
    void apply_server_state(c_scene& scene, const mm_buffer& delta);

    // Marks the tile as bought and, if it is simulating, triggers and hides its purchase points.
    void purchase(mm_physics_scene& physics);

    // Returns the content of the state file if the working folder's copy may be out of date, else an empty buffer.
    mm_buffer get_unsaved_state_file(mm_physics_scene& physics) const;

    const mm_vec2i index;
    mm_string name; // the path of its definition; empty for open ocean
    e_tile_state state = e_tile_state::stored;
    bool is_wanted = false;          // the state machine moves towards `simulating` if set, else towards `stored`
    bool is_active = false;          // in the manager's active list
    bool is_state_requested = false; // by a client, since the last add_tile
    bool is_purchased = false;
    bool is_visible = false;
    int32_t visible_ticks_left = 0;
    mm_ring_queue<marker_record> markers;
    mm_ring_queue<c_tile_edit_grid_info> workbenches;
    mm_ring_queue<map_label_record> map_labels;
    mm_ring_queue<fuel_station_record> fuel_stations;
    mm_ring_queue<static_mesh_record> static_meshes;

private:
    void update_mesh_resources(c_scene& scene);
    void start_loading(c_scene& scene);
    mm_buffer finish_loading(); // returns the content of the state file
    void start_simulating(c_scene& scene);
    void start_saving(c_scene& scene);
    void finish_saving(c_scene& scene);
    void unload(c_scene& scene);

    // Run on the server whenever the tile starts simulating.
    void spawn_default_vehicles(c_scene& scene);
    void find_fuel_station_vehicles(c_scene& scene);
    void spawn_sea_animals(c_scene& scene);

    bool has_mesh_resources = false;
    std::unique_ptr<c_simulating_tile> instance; // null while stored or held by the load task
    std::unique_ptr<c_tile_load_task> load_task;
    std::unique_ptr<c_tile_save_task> save_task;
    mm_buffer unsaved_state_file; // kept until a write of it has succeeded
};

// Returns the path of a tile's state file in the user data folder.
mm_string get_tile_file_path(const mm_vec2i& tile);

// Returns true for the tiles that exist only once, far in the north.
bool is_unique_tile_name(std::string_view name);
