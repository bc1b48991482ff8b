// The generated sea floor. It is about 300 m deep in open ocean and rises to meet the islands. Every machine computes
// the same floor from the island list, so it is never saved or sent.
#pragma once

#include "foundation/math/geometry.h"
#include "render/base/resources/owned_resource.h"
#include "serialisation/world/island_position.h"

class mm_camera;
class mm_immediate_drawing;
class mm_physics_scene;
struct mm_physics_mesh_data;

// A quarter of a tile's floor: 3 x 3 heights, 250 m apart.
class c_tile_physics_quadrant
{
public:
    c_tile_physics_quadrant();
    ~c_tile_physics_quadrant();

    // `corner` is the lowest corner in units of 250 m. These two are safe on any thread.
    void compute_heights(const mm_vec2i& corner, std::span<const c_island_position> islands);
    void create_collision_mesh();

    void add_to_physics(mm_physics_scene& physics);
    void remove_from_physics(mm_physics_scene& physics);
    void create_graphics(c_resource_manager_deferred& resources);
    void draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, bool filled) const;

    // Returns the world height at a position given in cells, 0 to 2 on each axis.
    float get_height(double cell_x, double cell_z) const;

    float heights[3][3] = {}; // [z][x], relative to the transform
    mm_mat4d transform;       // a translation to the center
    mm_aabb bounds;           // relative to the transform
    c_owned_geometry geometry;

private:
    std::array<mm_vec3, 24> get_triangles() const;

    std::unique_ptr<mm_physics_mesh_data> built_mesh;
    mm_physics_mesh_data* physics_mesh = nullptr;
};

// Where a position lies among the quadrants of a tile. A position outside the tile is moved to its edge.
struct c_quadrant_position
{
    c_quadrant_position(const mm_vec2i& tile, double x, double z);

    uint32_t slot;
    double cell_x, cell_z;
};

// Slots 0 to 3 are the quadrants (low x, low z), (high x, low z), (low x, high z) and (high x, high z).
mm_vec2i get_quadrant_corner(const mm_vec2i& tile, uint32_t slot);

// Returns the islands that are close enough to affect the tile's floor.
std::vector<c_island_position> find_islands_near(const mm_ring_queue<c_island_position>& islands, const mm_vec2i& tile);

// Returns the floor's height anywhere, without a loaded tile.
float compute_sea_floor_height(const mm_ring_queue<c_island_position>& islands, double x, double z);
