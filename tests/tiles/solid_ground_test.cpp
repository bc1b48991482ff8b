// Which places count as inside the ground, from where a vehicle of a saved world has to be raised.
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "serialisation/world/tile_edit_grid_info.h"
#include "tile_world.h"
#include "tiles/tile_grid.h"

#include <algorithm>

using solid_ground = tile_world;

// Returns false for railways, which are flat, and for buildings and rocks, which are convex.
static bool is_ground(const mm_raycast_hit& hit)
{
    const auto* const mesh = dynamic_cast<const mm_physics_scene_object_triangle_mesh*>(hit.object);
    return mesh && mesh->mesh_bounds.max.y - mesh->mesh_bounds.min.y > 0.1;
}

// Players must be able to stand at both long sides, and the workbench must not hang in the air.
static void expect_floor_around_workbenches(mm_physics_scene& physics, const c_pseudo_data_tile& tile, const char* name)
{
    constexpr double center_height = 0.6, distance = 0.6; // from the middle of the long sides
    for (const c_tile_edit_grid_info& workbench : tile.workbenches)
        for (const double side : {-distance, distance})
        {
            const mm_mat4d& transform = workbench.workbench_transform;
            const mm_vec3d beside = transform.columns[3].xyz + transform.columns[2].xyz * side;
            mm_ring_queue<mm_raycast_hit> hits;
            ASSERT_TRUE(physics.raycast_all({beside, beside - mm_vec3d{0, 100, 0}}, hits, -1, -1)) << name;
            EXPECT_NEAR(beside.y - hits[0].point.y, center_height, 0.15) << name << ": " << workbench.grid_id.c_str();
        }
}

// On every shipped tile: above each surface on which something can stand, whatever is above it, and deep below it.
TEST_F(solid_ground, has_nothing_standing_in_it_on_any_tile)
{
    constexpr int32_t reach = 480, step = 37;
    std::filesystem::current_path(original_folder);
    c_tile_streaming_manager& tiles = *scene.tiles;
    tiles.load_tile_library(files, nullptr);
    tiles.build_world_layout(scene, 1, true);
    tiles.finish_setup();
    for (const char* const name :
         {"arctic_island_shipbreaking", "island11", "island12", "island_13", "island_15", "island_33_tile_04",
          "island_36_oil_refinery", "island_42_volcano_tile_22", "island_harbor_station", "mainland_container_depot",
          "mega_island_8_0", "oil_rig_playerbase", "track_bridge_straight", "track_bridge_diagonal_left"})
    {
        const std::optional<mm_vec2i> index = tiles.find_nearest_tile_by_name(200000, {}, get_tile_path(name));
        if (!index)
            continue; // this world has none
        home = tiles.find_tile_at_index(*index);
        const mm_vec3d middle = tile_index_to_world(*index);
        player.sync_position = middle;
        ASSERT_TRUE(poll_until([&] { return home->is_simulating(); }, [&] { tick(); })) << name;
        const auto is_inside = [&](const mm_vec3d& at)
        { return find_ground_above(*scene.physics, at, tiles.compute_sea_floor_height(at)).has_value(); };
        uint32_t columns = 0, solid_columns = 0;
        for (int32_t x = -reach; x <= reach; x += step)
            for (int32_t z = -reach; z <= reach; z += step)
            {
                const mm_vec3d at = middle + mm_vec3d{x + 0.3, 0, z + 0.1};
                mm_ring_queue<mm_raycast_hit> hits;
                scene.physics->raycast_all({at + mm_vec3d{0, 500, 0}, at - mm_vec3d{0, 500, 0}}, hits);
                const auto ground = std::ranges::find_if(hits, is_ground);
                ASSERT_NE(ground, hits.end()) << name;
                for (auto hit = hits.begin(); hit != ground + 1; ++hit)
                    EXPECT_FALSE(is_inside(hit->point + mm_vec3d{0, 0.5, 0}))
                        << name << " " << x << " " << hit->point.y << " " << z;
                ++columns;
                solid_columns += is_inside(ground->point - mm_vec3d{0, 2, 0});
            }
        EXPECT_GT(solid_columns, 0.95 * columns) << name << ": others are below the foot of a building or rock";
        expect_floor_around_workbenches(*scene.physics, *home, name);
    }
}
