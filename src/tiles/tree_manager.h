// The trees of all tiles: their collision, felling and fires. Logic thread only.
//
// Trees are plain arrays in cells of 500 m, and are identified by their cell and their index in it. The server decides
// what happens to them; a client only animates fires and fallen trunks between the server's events.
#pragma once

#include "environment/particles/particle_effects.h"
#include "foundation/containers/cell_tree.h"
#include "foundation/math/geometry.h"
#include "physics/physics_user_record.h"
#include "render/base/resources/owned_resource.h"
#include "tiles/tree_manager_base.h"

class c_particle_water_trail_list;
class c_scene;
class mm_archive;
class mm_byte_stream;
class mm_network_api;
class mm_physics_scene;
struct c_weather_sample;
struct mm_physics_scene_object_capsule;
struct mm_physics_scene_object_compound_shape;

// The kinds of the events update_tree and update_tree_dynamic.
enum class e_tree_change : int32_t
{
    felled = 0,
    ignited = 1,
    extinguished = 2,
    state_changed = 3
};

class c_tree_manager final : public c_tree_manager_base
{
public:
    static constexpr double cell_side = 500;
    static constexpr uint32_t max_dynamic_trees = 50;

    struct tree_instance
    {
        mm_vec3 position; // of the trunk's base, relative to the cell's origin
        float scale;      // the height in units of 10 m
    };

    // 16 bits in saves and on the wire: the level, then the flags.
    struct tree_state
    {
        enum e_flag : uint8_t
        {
            burnt = 1,
            felled = 2,
            spread_exhausted = 4 // nothing is left to ignite nearby
        };

        static tree_state from_word(uint16_t word) { return {uint8_t(word), uint8_t(word >> 8)}; }
        uint16_t to_word() const { return uint16_t(fire_level | flags << 8); }
        bool can_ignite() const { return fire_level == 0 && !(flags & (burnt | felled)); }

        uint8_t fire_level = 0; // rises to 255, where the tree is burnt, and then falls
        uint8_t flags = 0;
    };

    struct tree_cell
    {
        struct capsule
        {
            mm_physics_scene_object_capsule* body = nullptr; // null for a felled tree
            c_physics_user_record user;
        };

        struct burning_tree
        {
            uint32_t index;
            std::unique_ptr<c_particle_effect_forest_fire_object> effect;
        };

        // One mm_mat4 per tree, relative to the cell's origin.
        struct render_slot
        {
            c_owned_resource<c_resource_object_instance_buffer> instances;
            uint32_t instance_count = 0;
        };

        mm_vec3d get_tree_position(uint32_t index) const
        {
            return origin + vec3d_init_from_vec3(trees[index].position);
        }

        mm_vec2i coordinates;
        mm_vec3d origin;
        mm_aabb bounds;
        std::vector<tree_instance> trees;
        std::vector<tree_state> states; // one per tree
        std::vector<capsule> capsules;  // one per tree while something is near, else empty
        std::vector<burning_tree> burning;
        int32_t capsule_ticks_left = 0;
        int32_t render_ticks_left = 0; // nonzero while in render_list
        bool is_render_dirty = true;
        render_slot render_slots[2]; // live trees, burnt trees
    };

    // A felled tree. These are not saved.
    struct dynamic_tree
    {
        uint32_t id = 0;
        float scale = 1;
        mm_mat4d render_transform; // scaled, with the trunk's base as its origin
        tree_state state;
        std::unique_ptr<c_particle_effect_forest_fire_object> fire_effect;
        mm_physics_scene_object_compound_shape* body = nullptr;
        // On the server:
        mm_mat4d sent_transform; // of the body, as the players have it
        int32_t still_ticks = 0; // counts until the trunk has come to rest for the first time
    };

    // ---- Setup ----

    void add_tree(float scale, const mm_vec3d& position);
    void add_tile_trees(const mm_vec2i& tile, std::span<const mm_vec4> positions_and_scales);
    static mm_vec2i get_cell_coordinates(const mm_vec3d& position);
    tree_cell* find_cell(const mm_vec2i& coordinates) const; // null if it has no trees

    // u32 cell count; per cell i32 x, i32 z, u32 tree count and a u16 state per tree.
    void write_tree_states(mm_buffer& out) const;
    // Skips cells that don't exist or whose tree count differs. Moved trunks may follow, which clients of earlier
    // versions ignore: per trunk its u32 id and the transform of its body.
    void read_tree_states(c_scene& scene, mm_byte_stream& stream);
    // Serializes the trunks of felled trees for joining players. Reading replaces them.
    void serialize_trunks(const c_scene& scene, mm_archive& archive);

    // ---- Every tick ----

    void update(c_scene& scene, mm_network_api& network, const mm_vec3d& viewpoint);
    // Trees only have collision bodies for 10 ticks after one of these calls has come near them.
    void keep_collisions(mm_physics_scene& physics, const mm_aabb& box);
    void keep_vehicle_collisions(c_scene& scene);
    void keep_cells_rendered(c_resource_manager_deferred& resources, const mm_vec3d& viewpoint, float view_distance);

    // ---- Changes. The server announces them in its next update. All of these accept an index out of range ----

    void on_tree_contact(c_scene& scene, tree_cell& cell, uint32_t index); // fells the tree on the server
    void fell_tree(c_scene& scene, tree_cell& cell, uint32_t index, uint32_t dynamic_id);
    void ignite_tree(c_scene& scene, tree_cell& cell, uint32_t index, uint8_t level);
    void extinguish_tree(tree_cell& cell, uint32_t index);
    void extinguish_all();
    // Within the position's cell. Returns false if there is none that can burn.
    bool ignite_nearest_tree(c_scene& scene, const mm_vec3d& position, float radius);
    // Fells and ignites trees at random on the server, and pushes fallen ones everywhere.
    // Returns whether it has set a tree on fire.
    bool on_explosion(c_scene& scene, const mm_vec3d& position, float radius, float strength);
    void apply_water(c_particle_water_trail_list& water);

    // ---- Events from the server ----

    void apply_update_tree(c_scene& scene, e_tree_change kind, tree_cell& cell, uint32_t index, uint16_t state);
    void apply_update_tree_dynamic(uint32_t id, uint16_t state);

    // ---- Queries ----

    dynamic_tree* find_dynamic_tree(uint32_t id);
    float get_fire_intensity(const mm_vec3d& position, float radius) const;
    float get_fire_intensity(const mm_vec3d& position) const override { return get_fire_intensity(position, 8); }
    uint32_t get_lod(const mm_vec3d& viewpoint, const mm_vec3d& point) const; // 0 to 2
    void set_detail_level(uint32_t level);                                    // 1 to 3
    static const mm_mat3& get_tree_rotation(uint32_t index);

    std::vector<std::unique_ptr<tree_cell>> cells; // in creation order
    std::vector<tree_cell*> render_list;
    std::vector<tree_cell*> burning_cells;     // a cell leaves in the update after its last fire is out
    mm_ring_queue<dynamic_tree> dynamic_trees; // oldest first
    double lod_near = 500, lod_far = 1000;
    // The renderer bends the trees towards a direction that blends from the previous wind to the target.
    mm_vec2 wind_previous = {0, 1}, wind_target = {0, 1};
    float wind_blend = 1;
    mm_vec3d wind_offset; // at the viewpoint; shifts the flames

private:
    struct change
    {
        e_tree_change kind;
        const tree_cell* cell; // null for a dynamic tree
        uint32_t index;
        uint32_t dynamic_id;
        uint16_t state;
    };

    dynamic_tree& add_trunk(const c_scene& scene, uint32_t id, float scale, tree_state state, const mm_mat4d& center);
    std::vector<tree_cell*> find_cells(const mm_aabb& box) const; // by x and z only
    void create_capsules(mm_physics_scene& physics, tree_cell& cell);
    void update_capsules(mm_physics_scene& physics);
    void update_render_list(c_resource_manager_deferred& resources);
    static mm_vec3d get_wind_offset(const c_weather_sample& weather); // up to one meter downwind
    void update_wind(c_scene& scene, const mm_vec3d& viewpoint);
    void announce(e_tree_change kind, const tree_cell& cell, uint32_t index);
    void announce(e_tree_change kind, const dynamic_tree& tree);
    void send_changes(mm_network_api& network);
    void send_moved_trunks(mm_network_api& network);

    void add_burning_entry(c_scene& scene, tree_cell& cell, uint32_t index);
    void ignite_dynamic_tree(dynamic_tree& tree, uint8_t level);
    void extinguish_dynamic_tree(dynamic_tree& tree);
    void update_fires(c_scene& scene);
    void emit_flames();
    void step_cell_fires(c_scene& scene, tree_cell& cell);
    void step_dynamic_fire(c_scene& scene, dynamic_tree& tree);
    void try_spread(c_scene& scene, tree_state& state, const mm_vec3d& position, int32_t threshold);
    bool spread_fire(c_scene& scene, const mm_vec3d& source);

    mm_grid_quadtree<tree_cell*, 512> cell_grid;
    std::vector<tree_cell*> capsule_cells;
    std::vector<change> unsent_changes;
    c_physics_user_record dynamic_tree_user{.kind = e_physics_user::dynamic_tree, .link = this};
    uint32_t fire_tick = 0;
    uint32_t next_dynamic_id = 0;
    int32_t trunk_send_ticks = 0; // until the server may send moved trunks again
};
