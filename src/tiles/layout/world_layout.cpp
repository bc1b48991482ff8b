// Lays out the world from its seed. The layout is not saved but rebuilt at every start, and tile state files are named
// after their cell, so saved worlds depend on every number and on the order of the steps here.
#include "environment/hazards/hazards.h"
#include "foundation/math/random.h"
#include "platform/settings/content_packs.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/definition/tile_library.h"
#include "tiles/layout/railway_layout.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

constexpr mm_vec2i arctic_center = {-29, 90};

struct c_fixed_tile
{
    const char* name;
    mm_vec2i cell;
};

struct c_scattered_tile
{
    const char* name;
    int32_t min_distance; // cells from the center on at least one axis
    uint32_t seed_offset;
};

// clang-format off
constexpr c_fixed_tile archipelago_tiles[] = {
    {"island_33_tile_11", {-21, -3}}, {"island_33_tile_12", {-20, -3}}, {"island_33_tile_13", {-19, -3}},
    {"island_33_tile_21", {-21, -4}}, {"island_33_tile_22", {-20, -4}}, {"island_33_tile_23", {-19, -4}},
    {"island_33_tile_31", {-21, -5}}, {"island_33_tile_32", {-20, -5}}, {"island_33_tile_33", {-19, -5}},
    {"island_33_tile_03", {-19, -2}}, {"island_33_tile_04", {-18, -2}}, {"island_33_tile_05", {-17, -2}},
    {"island_33_tile_06", {-16, -2}}, {"island_33_tile_07", {-15, -2}}, {"island_33_tile_08", {-14, -2}},
    {"island_33_tile_09", {-13, -2}}, {"island_33_tile_end", {-13, -3}}, {"island_33_tile_end_1", {-12, -3}},
    {"island_33_tile_end_2", {-12, -4}}};

// Relative to the arctic center.
constexpr c_fixed_tile arctic_tiles[] = {
    {"arctic_tile_11", {-1, 1}}, {"arctic_tile_12_oilrig", {0, 1}}, {"arctic_tile_13", {1, 1}},
    {"arctic_tile_21", {-1, 0}}, {"arctic_tile_22", {0, 0}}, {"arctic_tile_23", {1, 0}},
    {"arctic_tile_31", {-1, -1}}, {"arctic_tile_32", {0, -1}}, {"arctic_tile_33", {1, -1}},
    {"arctic_island_playerbase", {-2, 1}}};

// Relative to the crater.
constexpr c_fixed_tile volcano_slope_tiles[] = {
    {"island_42_volcano_tile_11", {-1, 1}}, {"island_42_volcano_tile_12", {0, 1}}, {"island_42_volcano_tile_13", {1, 1}},
    {"island_42_volcano_tile_21", {-1, 0}}, {"island_42_volcano_tile_23", {1, 0}},
    {"island_42_volcano_tile_31", {-1, -1}}, {"island_42_volcano_tile_32", {0, -1}},
    {"island_42_volcano_tile_33", {1, -1}}};

constexpr c_scattered_tile scattered_islands[] = {
    {"island_15", 4, 3911}, {"test_tile", 2, 8520}, {"island_13", 1, 9032}, {"wind_turbine", 3, 7509},
    {"oil_rig", 1, 997}, {"island_17", 1, 3657}, {"island_18", 3, 1880}, {"island_24", 4, 7531},
    {"island_25", 3, 218}, {"island_26_fishing", 3, 7915}, {"island_27_airbase", 3, 9626},
    {"island_28_windfarm", 4, 337}, {"island_29_playerbase_submarine", 4, 591}, {"island_30_playerbase_boat", 4, 1564},
    {"island_31_playerbase_combo", 4, 6792}, {"island_32_playerbase_heli", 4, 6333}, {"oil_rig_playerbase", 4, 3701},
    {"island_34_military", 4, 1830}, {"island_35_seafort", 4, 5531}, {"island_36_oil_refinery", 4, 305},
    {"island_38_lighthouse", 4, 6304}, {"island_39_observatory", 4, 4254}, {"oil_rig_medium", 4, 5072},
    {"island_43_multiplayer_base", 4, 3236}};

constexpr c_scattered_tile seabed_tiles[] = {
    {"seabed_island_14", 4, 9913}, {"seabed_island_19", 4, 9095}, {"seabed_island_20", 4, 5505},
    {"seabed_island_21", 4, 4270}, {"seabed_island_22", 4, 8606}, {"seabed_island_23", 4, 7521},
    {"seabed_island_38", 4, 7430}, {"seabed_cave_system", 4, 714}, {"seabed_shipwreck", 4, 6889},
    {"seabed_shipwreck_02", 4, 923}};

constexpr const char* small_islands[] = {
    "island_2", "island_4", "island_14", "island_16", "island_19", "island_20", "island_21", "island_22", "island_23",
    "wind_turbine"};
// clang-format on

class c_world_layout
{
public:
    c_world_layout(c_scene& target, bool new_world)
        : scene(target), world(*target.tiles), seed(world.seed), is_new_world(new_world)
    {
    }

    void place_tiles()
    {
        place("island12", {0, 0});
        place_group(archipelago_tiles, {});
        place_family("mega_island_", {20, 10}, {-8, -12});
        if (is_arid)
            place_family("arid_island_", {30, 15}, {-24, -40});
        else
            place("mainland_container_depot", {-3, -15});
        place_family("volcanic_", {30, 15}, {-28, -25});
        place_group(arctic_tiles, arctic_center);
        place_near({"arctic_island_survey", 0, 9067}, arctic_center, /*range*/ 5, /*clearance*/ 2);
        place("island11", {0, -1});

        const auto has_tile = [this](const mm_vec2i& cell) { return world.find_tile_at_index(cell) != nullptr; };
        const std::vector<c_railway_tile> network =
            generate_track_network(has_tile, arctic_center, is_arid, seed + 7192);
        for (const c_railway_tile& track : network)
            place(track.base_name, track.cell);

        const mm_vec2i center = {0, is_arid ? -15 : 0};
        for (const c_scattered_tile& island : scattered_islands)
        {
            const std::optional<mm_vec2i> cell = place_near(island, center, /*range*/ 18, /*clearance*/ 0);
            if (std::string_view(island.name) == "oil_rig_playerbase")
                player_rig = cell;
        }
        if (const auto crater = place_near({"island_42_volcano_tile_22", 4, 7362}, arctic_center, 10, /*clearance*/ 1))
            place_group(volcano_slope_tiles, *crater);
        for (const c_scattered_tile& tile : seabed_tiles)
            place_near(tile, center, /*range*/ 8, /*clearance*/ 0);

        place_small_islands();
        place_wind_turbines();
        place_ice_shelves();
        // Last, so that everything else stays where earlier versions put it.
        for (const c_railway_tile& track : generate_harbor_line(has_tile, network, seed + 2290))
            place_or_replace(track);
    }

    void create_oil_deposits()
    {
        if (player_rig)
        {
            uint32_t state = seed + 1911;
            const float amount = random_lcg_range_f32(state, 40000, 60000);
            if (world.find_tile_at_index(*player_rig))
                random_lcg_next(state);
            add_deposit(state, tile_index_to_world(*player_rig), amount, world.find_tile_at_index(*player_rig));
        }
        if (is_arid)
        {
            uint32_t state = seed + 5475;
            for (const mm_vec3d& position :
                 {mm_vec3d{-20588, 0, -27988}, {-15629, 0, -29001}, {-1291, 0, -26363}, {-172, 0, -36084}})
                add_deposit(state, position, random_lcg_range_f32(state, 40000, 60000), nullptr);
        }

        uint32_t state = seed + 2143;
        for (uint32_t i = 0; i < 100; ++i)
        {
            mm_vec3d position = random_lcg_next(state) & 1 ? tile_index_to_world(arctic_center) : mm_vec3d();
            if (is_arid && random_lcg_next(state) % 3 == 1)
                position = {0, 0, -25000};
            position.x += random_lcg_range_f32(state, -20000, 20000);
            position.z += random_lcg_range_f32(state, -20000, 20000);
            const float amount = random_lcg_range_f32(state, 80000, 140000);
            if (const c_pseudo_data_tile* const tile = world.find_tile_at(position); !tile || tile->name.empty())
                add_deposit(state, position, amount, tile);
        }
    }

private:
    void place(std::string_view base_name, const mm_vec2i& cell)
    {
        world.place_tile(scene, cell, get_tile_path(base_name), is_new_world);
    }

    // A fork has the rails of the tile that it replaces, and the track graph merges them.
    void place_or_replace(const c_railway_tile& track)
    {
        const mm_string path = get_tile_path(track.base_name);
        c_pseudo_data_tile* const existing = world.find_tile_at_index(track.cell);
        const c_tile_library_entry* const entry = world.find_tile_library_entry(path);
        if (!existing)
            place(track.base_name, track.cell);
        else if (entry && existing->name != path)
        {
            existing->name = path;
            existing->set_definition(scene, entry->definition, is_new_world);
        }
    }

    void place_group(std::span<const c_fixed_tile> group, const mm_vec2i& origin)
    {
        for (const c_fixed_tile& tile : group)
            place(tile.name, origin + tile.cell);
    }

    // Places the installed tiles named PREFIX + "X_Z", for indices up to `last`.
    void place_family(const char* prefix, const mm_vec2i& last, const mm_vec2i& origin)
    {
        for (int32_t x = 0; x <= last.x; ++x)
        {
            for (int32_t z = 0; z <= last.y; ++z)
                place(prefix + mm_string::from_int(x, "%d_") + mm_string::from_int(z, "%d"), origin + mm_vec2i{x, z});
        }
    }

    // Returns the chosen cell even if the tile isn't installed, or nothing if no cell is free.
    std::optional<mm_vec2i> place_near(const c_scattered_tile& tile, const mm_vec2i& center, int32_t range,
                                       int32_t clearance)
    {
        uint32_t state = seed + tile.seed_offset;
        for (uint32_t attempt = 0; attempt < 1000; ++attempt)
        {
            mm_vec2i offset = {random_lcg_next(state) % (range + 2), 0};
            const int32_t min_z = offset.x < tile.min_distance ? tile.min_distance : 0;
            offset.y = min_z + random_lcg_next(state) % (range + 2 - min_z);
            for (uint32_t axis = 0; axis < 2; ++axis)
                offset[axis] *= random_lcg_next(state) & 1 ? 1 : -1;

            bool is_free = true;
            for_each_tile_around(center + offset, clearance,
                                 [&](const mm_vec2i& at) { is_free = is_free && !world.find_tile_at_index(at); });
            if (!is_free)
                continue;
            place(tile.name, center + offset);
            return center + offset;
        }
        return std::nullopt;
    }

    void place_small_islands()
    {
        constexpr int32_t first_temperate_row = -22;
        uint32_t state = seed + 194;
        for (uint32_t placed = 0; placed < 256;)
        {
            const mm_vec2i cell = {random_lcg_range_i16(state, -63, 64), random_lcg_range_i16(state, -63, 64)};
            const uint16_t temperate_choice = random_lcg_range_u16(state, 0, 9);
            const uint16_t arid_choice = random_lcg_range_u16(state, 0, 14);
            if (world.find_tile_at_index(cell))
                continue;
            ++placed;
            if (!is_arid || cell.y >= first_temperate_row)
                place(small_islands[temperate_choice], cell);
            else
                place(arid_choice == 0 ? mm_string("wind_turbine") : mm_string::from_int(arid_choice, "arid_%02d"),
                      cell);
        }
    }

    void place_wind_turbines()
    {
        std::vector<std::pair<int32_t, int32_t>> sites;
        for (const c_pseudo_data_tile* tile : world.tiles)
        {
            const auto [x, z] = tile->index;
            if (tile->tile_type == tile_type_brinkfield && min(x, z) >= -63 && max(x, z) <= 64)
                sites.emplace_back(x, z);
        }
        std::sort(sites.begin(), sites.end());
        for (const auto& [x, z] : sites)
            place_near({"wind_turbine", 1, 6116}, {x, z}, /*range*/ 2, /*clearance*/ 0);
    }

    void place_ice_shelves()
    {
        uint32_t state = seed + 6923;
        for (uint32_t i = 0; i < 512; ++i)
        {
            const float root = random_lcg_range_f32(state, 1, 6);
            const float angle = random_lcg_range_f32(state, 0, 2 * pi);
            const mm_vec2i offset = {round_to_int(root * root * std::cos(angle)),
                                     round_to_int(-root * root * std::sin(angle))};
            const mm_string shape = mm_string::from_int(random_lcg_next(state) % 12 + 1, "ice_shelf_%02d");
            place(shape + mm_string::from_int(random_lcg_next(state) % 4, "_rot_%d"), arctic_center + offset);
        }
    }

    void add_deposit(uint32_t& state, mm_vec3d position, float amount, const c_pseudo_data_tile* tile)
    {
        const float radius = clamped(amount / 400, 100.0f, 300.0f);
        position.y = (tile ? tile->sea_floor_height : 0) - radius - random_lcg_range_f32(state, 25, 50);
        add_oil_deposit(position, *scene.env_data, amount, radius);
    }

    c_scene& scene;
    c_tile_streaming_manager& world;
    const uint32_t seed;
    const bool is_new_world;
    const bool is_arid = is_arid_content_enabled();
    std::optional<mm_vec2i> player_rig;
};

void spawn_loot(c_scene& scene, const mm_vec3d& position, uint32_t loot_type)
{
    mm_mat4d placement;
    placement.columns[3].xyz = position;
    scene.dynamics->spawn_object(placement, e_dynamic_object_type::loot)->loot_type = static_cast<int32_t>(loot_type);
}

void spawn_island_loot(c_scene& scene, const c_pseudo_data_tile& tile, uint32_t state)
{
    mm_ring_queue<const c_pseudo_data_tile::marker_record*> spots;
    for (const c_pseudo_data_tile::marker_record& marker : tile.markers)
    {
        if (marker.kind == marker.loot)
            spots.push_back(&marker);
    }
    for (uint32_t left = min(random_lcg_next(state) % (spots.size() + 1), 2u); left > 0; --left)
    {
        const c_pseudo_data_tile::marker_record& spot = *spots.take_at(random_lcg_next(state) % spots.size());
        spawn_loot(scene, spot.get_position(), spot.value);
    }
}

// Gives each rock what the saved one of its ore has left. The saved one may be elsewhere, since its tile may have
// changed.
void restore_mined_rocks(mm_ring_queue<c_mineral_rock>& rocks, mm_ring_queue<c_mineral_rock> saved)
{
    for (c_mineral_rock& rock : rocks)
    {
        const mm_vec3d& position = mat4d_get_translation(rock.transform);
        const auto get_distance = [&](const c_mineral_rock& other)
        {
            return other.type == rock.type ? vec3d_distance(mat4d_get_translation(other.transform), position)
                                           : std::numeric_limits<double>::infinity();
        };
        const auto nearest = std::ranges::min_element(saved, {}, get_distance);
        if (nearest == saved.end() || get_distance(*nearest) > tile_side / 2)
            continue;
        rock.count = nearest->count;
        rock.cooldown = nearest->cooldown;
        nearest->type = -1; // taken
    }
}

} // namespace

c_pseudo_data_tile* c_tile_streaming_manager::place_tile(c_scene& scene, const mm_vec2i& index, const mm_string& path,
                                                         bool is_new_world)
{
    const c_tile_library_entry* const entry = find_tile_library_entry(path);
    c_pseudo_data_tile* const tile = entry && !find_tile_at_index(index) ? find_or_create_tile(index) : nullptr;
    if (!tile)
        return nullptr;
    tile->name = path;
    tile->set_definition(scene, entry->definition, is_new_world);
    if (scene.resources)
        tile->add_definition_static_meshes(entry->definition);
    scene.trees->add_tile_trees(index, entry->trees);
    if (tile->is_island)
        islands.push_back({index.x, index.y, float(4 * index.x), float(4 * index.y), tile->sea_floor_height});
    tile->is_purchased = tile->is_purchasable && get_game_mode_settings().unlock_all_islands;
    return tile;
}

void c_tile_streaming_manager::build_world_layout(c_scene& scene, uint32_t world_seed, bool is_new_world)
{
    seed = world_seed;
    mm_ring_queue<c_mineral_rock> saved_rocks = std::exchange(scene.mineral_manager->rocks, {});
    c_world_layout layout(scene, is_new_world);
    layout.place_tiles();
    restore_mined_rocks(scene.mineral_manager->rocks, std::move(saved_rocks));
    build_island_map(scene);
    apply_refinery_fuel_prices();
    if (is_new_world)
        layout.create_oil_deposits();
    for (const mm_vec2i& index : purchased_tiles)
    {
        if (c_pseudo_data_tile* const tile = find_tile_at_index(index))
            tile->is_purchased = true;
    }
}

// Prices change with the distance from the refinery.
void c_tile_streaming_manager::apply_refinery_fuel_prices()
{
    const c_pseudo_data_tile* refinery = nullptr;
    for (const c_pseudo_data_tile* tile : tiles)
    {
        if (tile->name == "data/tiles/island_36_oil_refinery.xml")
            refinery = tile;
    }
    const mm_vec3d origin = refinery ? tile_index_to_world(refinery->index) : mm_vec3d();
    for (c_pseudo_data_tile* tile : tiles)
    {
        for (c_pseudo_data_tile::fuel_station_record& station : tile->fuel_stations)
        {
            const float base = station.fluid_type == fluid_jet_fuel ? 0.25f
                               : station.fluid_type == fluid_oil    ? 1.25f
                                                                    : 1;
            const mm_vec3d offset = station.position - origin;
            const float remoteness =
                tile == refinery ? 1 : static_cast<float>(std::hypot(offset.x, offset.z)) / 5000 + 1;
            station.price_factor = station.is_sell ? base / remoteness : base * remoteness;
        }
    }
}

void c_tile_streaming_manager::spawn_initial_pseudo_objects(c_scene& scene)
{
    constexpr int32_t radius = 64;
    constexpr float ocean_loot_chance = 0.1f, max_offset = 450;
    uint32_t state = seed;
    const auto populate = [&](const mm_vec2i& cell)
    {
        if (const c_pseudo_data_tile* const tile = find_tile_at_index(cell))
        {
            spawn_island_loot(scene, *tile, seed + 8315);
            state = seed + 1237;
        }
        else if (random_lcg_range_f32(state, 0, 1) <= ocean_loot_chance)
        {
            mm_vec3d position = tile_index_to_world(cell);
            position.z += random_lcg_range_f32(state, -max_offset, max_offset);
            position.x += random_lcg_range_f32(state, -max_offset, max_offset);
            spawn_loot(scene, position, random_lcg_next(state) % 2);
        }
    };
    for_each_tile_around({}, radius, populate);
}
