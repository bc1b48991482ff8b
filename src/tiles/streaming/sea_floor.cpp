#include "tiles/streaming/sea_floor.h"

#include "foundation/math/grid_noise.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/shapes/physics_mesh_data.h"
#include "tiles/tile_grid.h"

static constexpr float lattice_step = 250;    // meters
static constexpr float island_influence = 16; // lattice steps
static constexpr float ocean_depth = 300;

static float compute_lattice_height(const mm_vec2i& point, std::span<const c_island_position> islands)
{
    const auto noise_at = [&](int32_t cell) { return gradient_noise_2d_at({cell, cell}, point.x, point.y); };
    const float noise = 0.8f * noise_at(32) + 0.9f * noise_at(16) + 1.2f * noise_at(4);

    struct influence
    {
        float weight, floor_height;
    };
    std::vector<influence> influences;
    float strongest = 0;
    for (const c_island_position& island : islands)
    {
        const mm_vec2 offset = {static_cast<float>(point.x) - island.map_x, static_cast<float>(point.y) - island.map_z};
        const float distance = std::sqrt(vec2_length_squared(offset)) / island_influence;
        if (!(distance < 1))
            continue;
        influences.push_back({1 - distance * std::sqrt(distance), clamped(island.sea_floor_height, -1e4f, 1e4f)});
        strongest = max(strongest, influences.back().weight);
    }

    // An island counts to the extent that no other one does, so each island's own point has exactly its height.
    double share_sum = 0, height_sum = 0;
    for (const influence& own : influences)
    {
        double share = own.weight;
        for (const influence& other : influences)
            share *= &other == &own ? 1 : 1 - other.weight;
        share_sum += share;
        height_sum += share * own.floor_height;
    }
    const float island_height = share_sum > 0 ? static_cast<float>(height_sum / share_sum) : 0;
    return min(1.0f, (1 - strongest) * 10) * noise + strongest * (island_height + ocean_depth) - ocean_depth;
}

c_tile_physics_quadrant::c_tile_physics_quadrant() = default;
c_tile_physics_quadrant::~c_tile_physics_quadrant() = default;

void c_tile_physics_quadrant::compute_heights(const mm_vec2i& corner, std::span<const c_island_position> islands)
{
    float lowest = INFINITY, highest = -INFINITY;
    for (int32_t z = 0; z < 3; ++z)
    {
        for (int32_t x = 0; x < 3; ++x)
        {
            heights[z][x] = compute_lattice_height(corner + mm_vec2i{x, z}, islands);
            lowest = min(lowest, heights[z][x]);
            highest = max(highest, heights[z][x]);
        }
    }
    const float middle = (lowest + highest) / 2;
    for (auto& row : heights)
    {
        for (float& height : row)
            height -= middle;
    }
    transform.columns[3].xyz = {double{lattice_step} * (corner.x + 1), middle, double{lattice_step} * (corner.y + 1)};
    bounds = {{-lattice_step, lowest - middle, -lattice_step}, {lattice_step, highest - middle, lattice_step}};
}

std::array<mm_vec3, 24> c_tile_physics_quadrant::get_triangles() const
{
    static constexpr mm_vec2i cell_corners[] = {{0, 0}, {1, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 1}};
    std::array<mm_vec3, 24> vertices;
    for (int32_t i = 0; i < 24; ++i)
    {
        const mm_vec2i at = mm_vec2i{i / 12, i / 6 % 2} + cell_corners[i % 6];
        vertices[i] = {static_cast<float>(at.x - 1) * lattice_step, heights[at.y][at.x],
                       static_cast<float>(at.y - 1) * lattice_step};
    }
    return vertices;
}

void c_tile_physics_quadrant::create_collision_mesh()
{
    built_mesh = std::make_unique<mm_physics_mesh_data>();
    built_mesh->mesh_objects
        .push_back(new mm_physics_scene_object_triangle_mesh(transform.columns[3].xyz, 0, collision::fixed,
                                                             collision::everything))
        ->build_shape(get_triangles());
}

void c_tile_physics_quadrant::add_to_physics(mm_physics_scene& physics)
{
    physics_mesh = physics.add_triangle_mesh_set(std::move(built_mesh));
    physics.set_collision_flags(physics_mesh->mesh_objects[0], physics_flag_static);
}

void c_tile_physics_quadrant::remove_from_physics(mm_physics_scene& physics)
{
    if (physics_mesh)
        physics.remove_triangle_mesh_set(std::exchange(physics_mesh, nullptr));
}

void c_tile_physics_quadrant::create_graphics(c_resource_manager_deferred& resources)
{
    constexpr mm_color8 sand = {0x89, 0x76, 0x33, 0xff};
    const std::array<mm_vec3, 24> corners = get_triangles();
    mm_geometry_data<mm_vf_pos_clr_normal> data(corners.size(), corners.size());
    for (uint16_t i = 0; i < corners.size(); ++i)
    {
        const mm_vec3* const triangle = &corners[i / 3 * 3];
        const mm_vec3 normal = vec3_normalized(vec3_cross(triangle[2] - triangle[0], triangle[1] - triangle[0]));
        data.get_vertices()[i] = {corners[i], sand, normal};
        data.get_indices()[i] = i;
    }
    resources.create_geometry(geometry.bind(resources));
    resources.update_object_geometry(geometry.get(), data);
}

float c_tile_physics_quadrant::get_height(double cell_x, double cell_z) const
{
    const uint32_t x = cell_x < 1 ? 0 : 1, z = cell_z < 1 ? 0 : 1;
    const auto along_row = [&](uint32_t row)
    { return lerp(heights[row][x], heights[row][x + 1], static_cast<float>(cell_x - x)); };
    return lerp(along_row(z), along_row(z + 1), static_cast<float>(cell_z - z)) +
           static_cast<float>(transform.columns[3].xyz.y);
}

c_quadrant_position::c_quadrant_position(const mm_vec2i& tile, double x, double z)
{
    const auto to_cells = [](double offset) { return clamped(offset / lattice_step + 2, 0.0, 4.0); };
    cell_x = to_cells(x - tile.x * tile_side);
    cell_z = to_cells(z - tile.y * tile_side);
    const uint32_t column = cell_x < 2 ? 0 : 1, row = cell_z < 2 ? 0 : 1;
    slot = column + 2 * row;
    cell_x -= 2 * column;
    cell_z -= 2 * row;
}

mm_vec2i get_quadrant_corner(const mm_vec2i& tile, uint32_t slot)
{
    return {4 * tile.x - (slot & 1 ? 0 : 2), 4 * tile.y - (slot & 2 ? 0 : 2)};
}

std::vector<c_island_position> find_islands_near(const mm_ring_queue<c_island_position>& islands, const mm_vec2i& tile)
{
    constexpr float reach = island_influence + 2; // from the tile's center
    std::vector<c_island_position> near;
    for (const c_island_position& island : islands)
    {
        if (std::abs(island.map_x - static_cast<float>(4 * tile.x)) < reach &&
            std::abs(island.map_z - static_cast<float>(4 * tile.y)) < reach)
            near.push_back(island);
    }
    return near;
}

float compute_sea_floor_height(const mm_ring_queue<c_island_position>& islands, double x, double z)
{
    const mm_vec2i tile = world_to_tile_index({x, 0, z});
    const c_quadrant_position at(tile, x, z);
    c_tile_physics_quadrant quadrant;
    quadrant.compute_heights(get_quadrant_corner(tile, at.slot), find_islands_near(islands, tile));
    return quadrant.get_height(at.cell_x, at.cell_z);
}
