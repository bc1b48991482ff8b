#include "tiles/tile_streaming_manager.h"

#include "foundation/io/archive.h"
#include "render/base/resources/resource_texture.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/definition/tile_library.h"
#include "tiles/layout/path_graph.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/sea_floor.h"
#include "tiles/tile_grid.h"

static constexpr int32_t island_map_side = max_tile_index - min_tile_index + 1;

c_tile_streaming_manager::c_tile_streaming_manager()
    : path_graph(std::make_unique<c_path_graph>()), library(std::make_unique<c_tile_library>())
{
    island_map.resize(island_map_side * island_map_side);
    std::memset(island_map.data, 255, island_map.size);
}

c_tile_streaming_manager::~c_tile_streaming_manager() = default;

void c_tile_streaming_manager::load_tile_library(mm_file_system& files, c_resource_manager_deferred* resources)
{
    library->load(files, resources);
}

const c_tile_library_entry* c_tile_streaming_manager::find_tile_library_entry(const mm_string& path) const
{
    return library->find(path);
}

void c_tile_streaming_manager::finish_setup()
{
    constexpr float base_search_radius = 200000;
    path_graph->build(*this);

    const std::optional<mm_vec2i> base =
        find_nearest_tile_by_name(base_search_radius, {}, get_game_mode_settings().base_island);
    c_pseudo_data_tile* const tile = find_tile_at_index(base.value_or(mm_vec2i()));
    if (!tile)
        return;
    tile->is_wanted = true;
    tile->is_purchased = true; // Players can use its workbench without buying it first.
    add_purchased_tile(tile->index);
    if (const c_pseudo_data_tile::marker_record* const arrival =
            tile->find_marker(c_pseudo_data_tile::marker_record::fast_travel))
        spawn_position = arrival->get_position();
}

c_pseudo_data_tile* c_tile_streaming_manager::find_tile_at_index(const mm_vec2i& index) const
{
    const std::unique_ptr<c_pseudo_data_tile>* const tile = grid.find_leaf(index);
    return tile ? tile->get() : nullptr;
}

c_pseudo_data_tile* c_tile_streaming_manager::find_tile_at(const mm_vec3d& position) const
{
    return find_tile_at_index(world_to_tile_index(position));
}

c_scene_tile_definition* c_tile_streaming_manager::find_simulating_definition(const mm_vec3d& position) const
{
    const c_pseudo_data_tile* const tile = find_tile_at(position);
    return tile ? tile->get_definition() : nullptr;
}

c_pseudo_data_tile* c_tile_streaming_manager::find_or_create_tile(const mm_vec2i& index)
{
    if (c_pseudo_data_tile* const tile = find_tile_at_index(index); tile || !is_in_tile_grid(index))
        return tile;
    return tiles.push_back(grid.insert(index, std::make_unique<c_pseudo_data_tile>(index))->get());
}

mm_vec3d c_tile_streaming_manager::find_respawn_point(const mm_vec3d& position) const
{
    const mm_vec3d* nearest = nullptr;
    for (const c_pseudo_data_tile* tile : tiles)
    {
        if (!tile->is_purchased || !revealed_tiles.contains(tile->index))
            continue;
        for (const c_pseudo_data_tile::marker_record& marker : tile->markers)
        {
            if (marker.kind == marker.fast_travel &&
                (!nearest || vec3d_distance(marker.get_position(), position) < vec3d_distance(*nearest, position)))
                nearest = &marker.get_position();
        }
    }
    return nearest ? *nearest : position;
}

float c_tile_streaming_manager::compute_sea_floor_height(const mm_vec3d& position) const
{
    return ::compute_sea_floor_height(islands, position.x, position.z);
}

bool c_tile_streaming_manager::find_ocean_path(const mm_vec2& from, const mm_vec2& to, mm_ring_queue<mm_vec2>& route,
                                               const mm_ring_queue<mm_string>& required_tags,
                                               const mm_ring_queue<mm_string>& excluded_tags) const
{
    return path_graph->find_route(from, to, route, required_tags, excluded_tags);
}

// ---- The island map ----

static uint8_t& get_island_map_cell(mm_buffer& map, const mm_vec2i& tile)
{
    return map.data[(tile.y - min_tile_index) * island_map_side + tile.x - min_tile_index];
}

void c_tile_streaming_manager::mark_island_cell(const mm_vec2i& tile)
{
    constexpr int32_t reach = 6;
    const auto mark = [&](const mm_vec2i& cell)
    {
        const float distance =
            std::hypot(static_cast<float>(tile.x - cell.x) - 0.5f, static_cast<float>(tile.y - cell.y) - 0.5f);
        uint8_t& value = get_island_map_cell(island_map, cell);
        value = min(value, static_cast<uint8_t>((0.9f * min(distance / reach, 1.0f) + 0.1f) * 255));
    };
    if (is_in_tile_grid(tile))
        for_each_tile_around(tile, reach, mark);
}

void c_tile_streaming_manager::build_island_map(c_scene& scene)
{
    constexpr uint8_t core_limit = 76, core_value = 32;
    std::memset(island_map.data, 255, island_map.size);
    for (const c_island_position& island : islands)
        mark_island_cell({island.tile_x, island.tile_z});

    for (int32_t z = min_tile_index + 1; z < max_tile_index; ++z)
    {
        for (int32_t x = min_tile_index + 1; x < max_tile_index; ++x)
        {
            uint8_t& value = get_island_map_cell(island_map, {x, z});
            if (value >= core_limit)
                continue;
            uint8_t highest = 0;
            for_each_tile_around({x, z}, 1,
                                 [&](mm_vec2i at) { highest = max(highest, get_island_map_cell(island_map, at)); });
            if (highest <= core_limit)
                value = core_value;
        }
    }

    island_map_texture = {};
    if (scene.resources)
        scene.resources->create_texture_from_data(island_map_side, island_map_side, island_map,
                                                  island_map_texture.bind(*scene.resources), e_texture_filter::linear);
}

// ---- Progress ----

void c_tile_streaming_manager::add_purchased_tile(const mm_vec2i& index)
{
    if (std::find(purchased_tiles.begin(), purchased_tiles.end(), index) == purchased_tiles.end())
        purchased_tiles.push_back(index);
}

void c_tile_inventory::serialize(mm_archive& archive)
{
    archive.serialize("c", tile);
    archive.serialize("c", coal);
    archive.serialize("u", uranium);
    archive.serialize("d", diesel);
    archive.serialize("j", jet_fuel);
}

void c_tile_streaming_manager::addon_node::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize_items(
        "links", "l", links.size(),
        [&](uint32_t i)
        { archive.serialize("index", archive.is_writing() ? links[i] : links.emplace_back(), UINT32_MAX); });
    archive.serialize("tags", tags);
}

c_tile_inventory& c_tile_streaming_manager::get_tile_inventory(const mm_vec2i& tile)
{
    for (c_tile_inventory& inventory : tile_inventories)
    {
        if (inventory.tile == tile)
            return inventory;
    }
    return tile_inventories.push_back({tile});
}

mm_ring_queue<mm_vec2i> c_tile_streaming_manager::get_revealed_tiles() const
{
    mm_ring_queue<mm_vec2i> revealed;
    revealed_tiles.query_rect_cells(revealed, {revealed_tiles.min_cell, revealed_tiles.min_cell},
                                    {revealed_tiles.max_cell, revealed_tiles.max_cell});
    return revealed;
}

void c_tile_streaming_manager::reveal_all()
{
    for (int32_t x = revealed_tiles.min_cell; x <= revealed_tiles.max_cell; ++x)
    {
        for (int32_t z = revealed_tiles.min_cell; z <= revealed_tiles.max_cell; ++z)
            revealed_tiles.insert({x, z}, true);
    }
}

void c_tile_streaming_manager::serialize_progress(mm_archive& archive)
{
    archive.serialize("seed", seed);

    mm_ring_queue<mm_vec2i> revealed;
    if (archive.is_writing())
        revealed = get_revealed_tiles();
    archive.serialize_list("discovered_tiles", "tile", revealed);
    if (!archive.is_writing())
    {
        for (const mm_vec2i& tile : revealed)
            revealed_tiles.insert(tile, true);
    }

    archive.serialize_list("purchased_tiles", "tile", purchased_tiles);
    archive.serialize_list("addon_nodes", "node", addon_nodes);
    if (archive.begin_object("workbench"))
    {
        archive.serialize_list("inventories", "i", tile_inventories);
        archive.end_object();
    }
}
