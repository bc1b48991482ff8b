#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"

#include <set>

TEST(tile_grid, tile_includes_its_lower_edges)
{
    for (const auto& [x, tile] : {std::pair(499.9999, 0), {500, 1}, {-500, 0}, {-500.0001, -1}, {-128500, -128}})
        EXPECT_EQ(world_to_tile_index({x, 7000, 12000}), (mm_vec2i{tile, 12})) << x;
    EXPECT_EQ(tile_index_to_world({-3, 12}), (mm_vec3d{-3000, 0, 12000}));
}

TEST(tile_queries, finds_the_nearest_tile_by_name)
{
    c_pseudo_data_tile all[] = {{{2, 0}, "rock"}, {{0, 1}, "reef"}, {{0, -2}, "rock"}, {{3, 3}, "rock"}};
    c_tile_streaming_manager manager;
    for (c_pseudo_data_tile& tile : all)
        manager.tiles.push_back(&tile);
    EXPECT_EQ(manager.find_nearest_tile_by_name(-2500, {}, "rock"), (mm_vec2i{0, -2})) << "the lower x of two";
    EXPECT_EQ(manager.find_nearest_tile_by_name(2500, {1, 0, 0}, "rock"), (mm_vec2i{2, 0}));
    EXPECT_EQ(manager.find_nearest_tile_by_name(3000, {}, "rock", {{2, 0}, {0, -2}, {999, 0}}), (mm_vec2i{3, 3}));
    EXPECT_FALSE(manager.find_nearest_tile_by_name(1999, {}, "rock"));
    EXPECT_FALSE(manager.find_nearest_tile_by_name(5000, {}, "Rock"));
    EXPECT_FALSE(manager.find_nearest_tile_by_name(1e30f, {1e30, 0, 0}, "rock"));
}

TEST(tile_queries, finds_each_ocean_tile_in_range_once)
{
    c_pseudo_data_tile island = {{1, 0}, "rock"}, ocean = {{0, 1}, ""};
    c_tile_streaming_manager manager;
    manager.tiles = {&island, &ocean};
    const auto find_all = [&](float minimum, float maximum, const mm_vec3d& position)
    {
        std::multiset<std::pair<int, int>> found;
        mm_ring_queue<mm_vec2i> taken;
        while (const auto tile = manager.find_ocean_tile_in_range(minimum, maximum, position, taken))
            found.insert({taken.push_back(*tile).x, tile->y});
        return found;
    };
    using tiles = std::multiset<std::pair<int, int>>;
    EXPECT_EQ(find_all(1000, 1000, {}), (tiles{{-1, 0}, {0, -1}, {0, 1}}));
    EXPECT_EQ(find_all(0, 1000, {0, 0, 128000}), (tiles{{0, 127}})) << "the grid ends there";
}

TEST(tile_queries, recognizes_unique_tile_names)
{
    EXPECT_TRUE(is_unique_tile_name("data/tiles/arctic_tile_11.xml"));
    EXPECT_TRUE(is_unique_tile_name("data/tiles/island_41_underwater_mining.xml"));
    EXPECT_FALSE(is_unique_tile_name("data/tiles/island_13.xml"));
}
