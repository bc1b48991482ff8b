// Searches for tiles on which to place things.
#include "foundation/math/random.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"

#include <bitset>

namespace
{

// The grid cells in a square around a position, minus the excluded ones.
class c_tile_search
{
public:
    c_tile_search(const mm_vec3d& position, float radius, const mm_ring_queue<mm_vec2i>& excluded) : position(position)
    {
        const int64_t reach = truncate_to_i32(min(std::abs(radius / float(tile_side)), float(2 * side)));
        const mm_vec2i centre = world_to_tile_index(position);
        const auto from = [&](int64_t middle)
        { return int32_t(clamped<int64_t>(middle - reach, lowest, highest + 1)); };
        const auto to = [&](int64_t middle) { return int32_t(clamped<int64_t>(middle + reach, lowest - 1, highest)); };
        first = {from(centre.x), from(centre.y)};
        last = {to(centre.x), to(centre.y)};
        for (const mm_vec2i& tile : excluded)
            exclude(tile);
    }

    void exclude(const mm_vec2i& tile)
    {
        if (is_in_square(tile))
            excluded_cells.set(get_bit(tile));
    }
    bool includes(const mm_vec2i& tile) const { return is_in_square(tile) && !excluded_cells[get_bit(tile)]; }

    float get_distance_squared(const mm_vec2i& tile) const // horizontal
    {
        const mm_vec3d way = position - tile_index_to_world(tile);
        const float x = static_cast<float>(way.x), z = static_cast<float>(way.z);
        return x * x + z * z;
    }

    mm_vec2i first, last;

private:
    static constexpr int32_t lowest = mm_grid_quadtree<bool>::min_cell, highest = mm_grid_quadtree<bool>::max_cell;
    static constexpr int32_t side = highest - lowest + 1;

    static size_t get_bit(const mm_vec2i& tile) { return size_t((tile.y - lowest) * side + tile.x - lowest); }
    bool is_in_square(const mm_vec2i& tile) const
    {
        return tile.x >= first.x && tile.x <= last.x && tile.y >= first.y && tile.y <= last.y;
    }

    const mm_vec3d position;
    std::bitset<side * side> excluded_cells;
};

} // namespace

std::optional<mm_vec2i>
c_tile_streaming_manager::find_nearest_tile_by_name(float radius, const mm_vec3d& position, const mm_string& name,
                                                    const mm_ring_queue<mm_vec2i>& excluded) const
{
    const c_tile_search search(position, radius, excluded);
    const auto rank = [&](const mm_vec2i& tile)
    { return std::tuple(search.get_distance_squared(tile), tile.x, tile.y); };
    std::optional<mm_vec2i> nearest;
    for (const c_pseudo_data_tile* tile : tiles)
    {
        if (tile->name == name && search.includes(tile->index) && (!nearest || rank(tile->index) < rank(*nearest)))
            nearest = tile->index;
    }
    return nearest;
}

std::optional<mm_vec2i>
c_tile_streaming_manager::find_ocean_tile_in_range(float minimum, float maximum, const mm_vec3d& position,
                                                   const mm_ring_queue<mm_vec2i>& excluded) const
{
    c_tile_search search(position, maximum, excluded);
    for (const c_pseudo_data_tile* tile : tiles)
    {
        if (!tile->name.empty())
            search.exclude(tile->index);
    }
    mm_ring_queue<mm_vec2i> candidates;
    for (int32_t x = search.first.x; x <= search.last.x; ++x)
    {
        for (int32_t z = search.first.y; z <= search.last.y; ++z)
        {
            const float distance = search.get_distance_squared({x, z});
            if (search.includes({x, z}) && distance >= minimum * minimum && distance <= maximum * maximum)
                candidates.push_back({x, z});
        }
    }
    if (candidates.empty())
        return std::nullopt;
    return candidates[static_cast<uint32_t>(mm_rand()) % candidates.size()];
}

bool is_unique_tile_name(std::string_view name)
{
    const auto has = [&](const char* part) { return name.find(part) != name.npos; };
    return name == "data/tiles/island_41_underwater_mining.xml" || name == "data/tiles/island_37_container_depot.xml" ||
           has("arctic") || has("ice_shelf") || has("volcano");
}
