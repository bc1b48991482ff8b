#include "tiles/layout/railway_layout.h"

#include "foundation/containers/cell_tree.h"
#include "foundation/math/random.h"
#include "tiles/tile_grid.h"

// Saved worlds depend on every random draw here and on the order of the piece table.
namespace
{

// Directions are numbered clockwise from north (+z). Odd ones are diagonal.
constexpr mm_vec2i track_offsets[8] = {{0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}, {-1, -1}, {-1, 0}, {-1, 1}};

template <class... directions> constexpr uint32_t exits(directions... direction)
{
    return ((1u << (direction & 7)) | ...);
}

enum e_piece_kind : uint8_t
{
    line,
    southern_line, // not used in the arctic
    existing_stop, // an island that the world layout has placed
    new_stop
};

struct c_track_piece
{
    const char* name;
    uint32_t exit_mask;
    int32_t weight;
    e_piece_kind kind;
};

constexpr c_track_piece track_pieces[] = {
    {"track_straight", exits(0, 4), 6, line},
    {"track_bridge_straight", exits(0, 4), 2, line},
    {"track_straight_horizontal", exits(2, 6), 6, line},
    {"track_bridge_straight_horizontal", exits(2, 6), 2, line},
    {"track_diagonal_right", exits(1, 5), 6, line},
    {"track_bridge_diagonal_right", exits(1, 5), 2, line},
    {"track_diagonal_left", exits(3, 7), 6, line},
    {"track_bridge_diagonal_left", exits(3, 7), 2, line},
    {"track_curve_left_diagonal_rot_0", exits(4, 7), 8, line},
    {"track_curve_left_diagonal_rot_1", exits(1, 6), 8, line},
    {"track_curve_left_diagonal_rot_2", exits(0, 3), 8, line},
    {"track_curve_left_diagonal_rot_3", exits(2, 5), 8, line},
    {"track_curve_right_diagonal_rot_0", exits(1, 4), 8, line},
    {"track_curve_right_diagonal_rot_1", exits(3, 6), 8, line},
    {"track_curve_right_diagonal_rot_2", exits(0, 5), 8, line},
    {"track_curve_right_diagonal_rot_3", exits(2, 7), 8, line},
    {"track_curve_right_diagonal_variant_rot_0", exits(1, 4), 1, southern_line},
    {"track_curve_right_diagonal_variant_rot_1", exits(3, 6), 1, southern_line},
    {"track_curve_right_diagonal_variant_rot_2", exits(0, 5), 1, southern_line},
    {"track_curve_right_diagonal_variant_rot_3", exits(2, 7), 1, southern_line},
    {"track_diagonal_left_fork_straight_rot_0", exits(0, 3, 7), 8, line},
    {"track_diagonal_left_fork_straight_rot_1", exits(1, 2, 5), 8, line},
    {"track_diagonal_left_fork_straight_rot_2", exits(3, 4, 7), 8, line},
    {"track_diagonal_left_fork_straight_rot_3", exits(1, 5, 6), 8, line},
    {"track_diagonal_right_fork_straight_rot_0", exits(0, 1, 5), 8, line},
    {"track_diagonal_right_fork_straight_rot_1", exits(2, 3, 7), 8, line},
    {"track_diagonal_right_fork_straight_rot_2", exits(1, 4, 5), 8, line},
    {"track_diagonal_right_fork_straight_rot_3", exits(3, 6, 7), 8, line},
    {"track_diagonal_variant_rot_0", exits(3, 7), 1, southern_line},
    {"track_diagonal_variant_rot_1", exits(1, 5), 1, southern_line},
    {"track_diagonal_variant_rot_2", exits(3, 7), 1, southern_line},
    {"track_diagonal_variant_rot_3", exits(1, 5), 1, southern_line},
    {"track_straight_fork_left_rot_0", exits(0, 4, 7), 1, line},
    {"track_straight_fork_left_rot_1", exits(1, 2, 6), 1, line},
    {"track_straight_fork_left_rot_2", exits(0, 3, 4), 1, line},
    {"track_straight_fork_left_rot_3", exits(2, 5, 6), 1, line},
    {"track_straight_fork_right_rot_0", exits(0, 1, 4), 1, line},
    {"track_straight_fork_right_rot_1", exits(2, 3, 6), 1, line},
    {"track_straight_fork_right_rot_2", exits(0, 4, 5), 1, line},
    {"track_straight_fork_right_rot_3", exits(2, 6, 7), 1, line},
    {"track_straight_variant_rot_0", exits(0, 4), 1, southern_line},
    {"track_straight_variant_rot_1", exits(2, 6), 1, southern_line},
    {"track_straight_variant_rot_2", exits(0, 4), 1, southern_line},
    {"track_straight_variant_rot_3", exits(2, 6), 1, southern_line},
    {"arctic_tile_32", exits(4), 0, existing_stop},
    {"island_33_tile_04", exits(0), 0, existing_stop},
    {"island_41_underwater_mining", exits(5), 0, new_stop},
    {"island_37_container_depot", exits(3), 0, new_stop},
    {"arctic_island_oil_refinery", exits(5), 0, new_stop},
    {"arctic_island_shipbreaking", exits(0, 4), 0, new_stop},
    {"mega_island_0_4", exits(6), 0, existing_stop},
    {"mega_island_8_0", exits(4), 0, existing_stop},
    {"arid_island_21_15", exits(0), 0, existing_stop},
    {"island_33_tile_end_2", exits(4), 0, existing_stop},
    {"mainland_container_depot", exits(1), 0, existing_stop},
    {"track_bridge_straight", exits(0, 4), 4, line},
    {"track_bridge_straight_horizontal", exits(2, 6), 4, line},
    {"track_bridge_diagonal_right", exits(1, 5), 4, line},
    {"track_bridge_diagonal_left", exits(3, 7), 4, line},
};

// The harbor line leads from an island near the players' start to the northern side of the southern stop.
constexpr c_track_piece harbor_station = {"island_harbor_station", exits(4), 0, new_stop};
constexpr c_track_piece harbor_line_end = {"mega_island_8_0", exits(0), 0, existing_stop};
constexpr mm_vec2i southern_stop = {0, -12};

uint32_t nearest_track_direction(const mm_vec2i& offset)
{
    const auto normalized = [](const mm_vec2i& v)
    {
        mm_vec2 result = {static_cast<float>(v.x), static_cast<float>(v.y)};
        return vec2_normalize(result);
    };
    const mm_vec2 wanted = normalized(offset);
    uint32_t nearest = 0;
    float best = -2;
    for (uint32_t direction = 0; direction < 8; ++direction)
    {
        const mm_vec2 candidate = normalized(track_offsets[direction]);
        if (const float agreement = wanted.x * candidate.x + wanted.y * candidate.y; agreement > best)
        {
            best = agreement;
            nearest = direction;
        }
    }
    return nearest;
}

class c_railway_generator
{
public:
    c_railway_generator(const std::function<bool(const mm_vec2i&)>& has_tile, uint32_t state)
        : is_occupied(has_tile), random_state(state)
    {
    }

    // Starts over with an empty grid. Returns true if all lines arrive.
    bool try_network(const mm_vec2i& arctic, bool has_arid_content)
    {
        constexpr mm_vec2i northern_stop = {-18, -2}, western_stop = {-8, -9}, end_stop = {-12, -4};
        const mm_vec2i arctic_stop = arctic + mm_vec2i{0, -1};
        const mm_vec2i depot = has_arid_content ? mm_vec2i{-3, -25} : mm_vec2i{-3, -15};
        grid.clear();
        add_stop("arctic_tile_32", arctic_stop);
        add_stop("island_33_tile_04", northern_stop);
        add_stop("mega_island_0_4", western_stop);
        add_stop("mega_island_8_0", southern_stop);
        add_stop("island_33_tile_end_2", end_stop);
        add_stop(has_arid_content ? "arid_island_21_15" : "mainland_container_depot", depot);

        const stop hub = add_stop_near("arctic_island_shipbreaking", arctic + mm_vec2i{0, -5}, 4);
        const stop mine = add_stop_near("island_41_underwater_mining", arctic, 5);
        const stop containers = add_stop_near("island_37_container_depot", arctic, 5);
        const stop refinery = add_stop_near("arctic_island_oil_refinery", arctic, 5);

        const std::tuple<uint32_t, stop, stop> lines[] = {
            {4, hub, northern_stop},    {4, arctic_stop, hub}, {5, mine, hub},
            {3, containers, hub},       {5, refinery, hub},    {4, southern_stop, depot},
            {4, end_stop, western_stop}};
        bool is_complete = true;
        for (const auto& [direction, from, to] : lines)
            is_complete &= from && to && lay_track_line({*from, direction}, *to);
        return is_complete;
    }

    // Starts over with an empty grid. Returns true if the line arrives.
    bool try_harbor_line(int32_t search_radius)
    {
        grid.clear();
        grid.insert(southern_stop, &harbor_line_end);
        const stop harbor = add_stop_near(harbor_station, {3, -2}, search_radius);
        return harbor && lay_track_line({*harbor, 4}, southern_stop);
    }

    // Starts over with the network's line south of the southern stop. Returns true if the harbor line joins it.
    bool try_harbor_branch(const std::vector<c_railway_tile>& network, int32_t search_radius)
    {
        grid.clear();
        for (const c_railway_tile& track : network)
            if (track.cell.y < southern_stop.y)
                grid.insert(track.cell, &find_piece(track.base_name));
        const stop harbor = add_stop_near(harbor_station, {3, -2}, search_radius);
        return harbor && lay_track_line({*harbor, 4}, southern_stop + mm_vec2i{0, -2});
    }

    mm_grid_quadtree<const c_track_piece*> grid;

private:
    using stop = std::optional<mm_vec2i>; // empty if no free cell was found

    struct endpoint
    {
        mm_vec2i cell;
        uint32_t direction;
    };

    const c_track_piece* find_piece(const mm_vec2i& cell) const
    {
        const c_track_piece* const* const piece = grid.find_leaf(cell);
        return piece ? *piece : nullptr;
    }

    static const c_track_piece& find_piece(std::string_view name)
    {
        return *std::ranges::find(track_pieces, name, &c_track_piece::name);
    }
    void add_stop(std::string_view name, const mm_vec2i& cell) { grid.insert(cell, &find_piece(name)); }
    stop add_stop_near(std::string_view name, const mm_vec2i& center, int32_t radius)
    {
        return add_stop_near(find_piece(name), center, radius);
    }
    stop add_stop_near(const c_track_piece& piece, const mm_vec2i& center, int32_t radius)
    {
        constexpr int32_t clearance = 2;
        for (uint32_t attempt = 0; attempt < 1000; ++attempt)
        {
            mm_vec2i offset = {random_lcg_next(random_state) % (radius + 2),
                               random_lcg_next(random_state) % (radius + 2)};
            for (uint32_t axis = 0; axis < 2; ++axis)
                offset[axis] *= random_lcg_next(random_state) & 1 ? 1 : -1;
            bool is_free = true;
            for_each_tile_around(center + offset, clearance,
                                 [&](const mm_vec2i& at) { is_free = is_free && !is_occupied(at) && !find_piece(at); });
            if (!is_free)
                continue;
            grid.insert(center + offset, &piece);
            return center + offset;
        }
        return std::nullopt;
    }

    // Picks a piece that has the required exits and whose other exits point roughly at the target.
    const c_track_piece* select_track_piece(uint32_t required, int32_t exit_count, const mm_vec2i& to_target,
                                            const mm_vec2i& cell)
    {
        constexpr int32_t last_southern_row = 70;
        const uint32_t heading = nearest_track_direction(to_target);
        const uint32_t allowed = required | exits(heading - 1, heading, heading + 1);
        const c_track_piece* candidates[std::size(track_pieces)];
        uint32_t count = 0;
        int32_t total_weight = 0;
        for (const c_track_piece& piece : track_pieces)
        {
            if ((piece.exit_mask & required) != required || (piece.exit_mask & ~allowed) ||
                std::popcount(piece.exit_mask) != exit_count ||
                (piece.kind == southern_line && cell.y > last_southern_row))
                continue;
            candidates[count++] = &piece;
            total_weight += piece.weight;
        }
        if (total_weight == 0)
            return nullptr;
        int32_t choice = random_lcg_next(random_state) % (total_weight + 1);
        for (uint32_t i = 0;; choice -= candidates[i++]->weight)
        {
            if (choice <= candidates[i]->weight)
                return candidates[i];
        }
    }

    // Returns true if a diagonal step would cut through a track that joins the two cells beside it.
    bool crosses_track(const endpoint& at) const
    {
        const auto has_exit = [&](uint32_t side, uint32_t exit)
        {
            const c_track_piece* const piece = find_piece(at.cell + track_offsets[side & 7]);
            return piece && (piece->exit_mask & exits(exit));
        };
        return at.direction % 2 == 1 &&
               (has_exit(at.direction - 1, at.direction + 2) || has_exit(at.direction + 1, at.direction + 6));
    }

    bool lay_track_line(endpoint at, const mm_vec2i& target)
    {
        constexpr uint32_t max_steps = 2048, backtrack_length = 10;
        std::vector<endpoint> history; // the endpoint before each piece that was laid
        for (uint32_t step = 0; step < max_steps; ++step)
        {
            const uint32_t entry = exits(at.direction + 4);
            const mm_vec2i next = at.cell + track_offsets[at.direction];
            const c_track_piece* const existing = find_piece(next);
            const c_track_piece* piece = nullptr;
            if (next.y >= target.y && !crosses_track(at))
            {
                if (existing && (existing->exit_mask & entry) && next == target)
                    return true;
                if (existing && (existing->kind == line || existing->kind == southern_line))
                    piece = select_track_piece(existing->exit_mask | entry, 3, target - at.cell, next);
                else if (!existing && !is_occupied(next))
                    piece = select_track_piece(entry, 2, target - at.cell, next);
            }

            if (piece)
            {
                grid.insert(next, piece);
                if (existing) // joined another line with a fork
                    return true;
                history.push_back(at);
                at = {next, static_cast<uint32_t>(std::countr_zero(piece->exit_mask & ~entry))};
                continue;
            }
            for (uint32_t i = 0; i < backtrack_length && !history.empty(); ++i)
            {
                grid.erase(at.cell);
                at = history.back();
                history.pop_back();
            }
        }
        return false;
    }

    const std::function<bool(const mm_vec2i&)>& is_occupied;
    uint32_t random_state;
};

constexpr uint32_t max_network_attempts = 127;

std::vector<c_railway_tile> get_new_tiles(const c_railway_generator& generator)
{
    std::vector<c_railway_tile> tiles;
    generator.grid.for_each(
        [&](const mm_vec2i& cell, const c_track_piece* piece)
        {
            if (piece->kind != existing_stop)
                tiles.push_back({cell, piece->name});
        });
    return tiles;
}

} // namespace

std::vector<c_railway_tile> generate_track_network(const std::function<bool(const mm_vec2i&)>& is_occupied,
                                                   const mm_vec2i& arctic_center, bool has_arid_content,
                                                   uint32_t random_state)
{
    c_railway_generator generator(is_occupied, random_state);
    for (uint32_t attempt = 0; attempt < max_network_attempts;
         ++attempt) // the last one is used even if it is incomplete
    {
        if (generator.try_network(arctic_center, has_arid_content))
            break;
    }
    return get_new_tiles(generator);
}

std::vector<c_railway_tile> generate_harbor_line(const std::function<bool(const mm_vec2i&)>& is_occupied,
                                                 const std::vector<c_railway_tile>& network, uint32_t random_state)
{
    c_railway_generator generator(is_occupied, random_state);
    const auto get_radius = [](uint32_t attempt) { return 1 + static_cast<int32_t>(attempt) / 20; };
    for (uint32_t attempt = 0; attempt < max_network_attempts; ++attempt)
    {
        if (generator.try_harbor_line(get_radius(attempt)))
            return get_new_tiles(generator);
    }
    // In a few worlds, an island fills the only cell that leads to the stop's northern side.
    for (uint32_t attempt = 0; attempt < max_network_attempts; ++attempt)
    {
        if (generator.try_harbor_branch(network, get_radius(attempt)))
            return get_new_tiles(generator);
    }
    return {};
}
