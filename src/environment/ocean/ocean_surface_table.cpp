#include "environment/ocean/ocean_surface_table.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr uint32_t table_side = c_ocean_surface_table::side;
constexpr uint32_t row_length = c_ocean_surface_table::nodes::row_length;
constexpr float patch_length = c_ocean_surface_table::patch_length;
constexpr float spacing = c_ocean_surface_table::spacing;

// Rounding may assign a point to a neighboring cell, so quads are binned with a small margin.
constexpr float margin = 1e-4f;
// Quads stretched or displaced beyond these limits are discarded. Wind-driven waves stay well within them.
constexpr float widest_quad = 8 * spacing;
constexpr uint8_t nothing = 0xff;
constexpr float farthest_quad = 100 * patch_length;

typedef float four_floats __attribute__((vector_size(16)));
typedef float four_floats_in_memory __attribute__((vector_size(16), may_alias));
typedef float four_floats_anywhere __attribute__((vector_size(16), may_alias, aligned(4)));
typedef int four_ints __attribute__((vector_size(16)));
typedef int16_t four_shorts __attribute__((vector_size(8)));

inline uint32_t wrap_cell(int x, int z)
{
    return (z & (table_side - 1)) * table_side + (x & (table_side - 1));
}

// Wraps a coordinate into the square, relative to its edge and shifted by half a cell. Returns false for a non-finite
// or absurdly large coordinate.
inline bool wrap_position(double coordinate, float& wrapped)
{
    const double from_start = coordinate + (patch_length / 2 + spacing / 2);
    if (!(std::abs(from_start) < 1e12))
    {
        return false;
    }
    const int64_t periods = static_cast<int64_t>(from_start * (1.0 / patch_length)) - (from_start < 0);
    wrapped = static_cast<float>(from_start - static_cast<double>(periods) * patch_length - spacing / 2);
    return true;
}

// The cells that each quad touches along one axis, for all quads at once.
struct cell_spans
{
    alignas(8) int16_t first[table_side * table_side];
    alignas(8) int16_t last[table_side * table_side];

    [[gnu::no_sanitize_thread]] explicit cell_spans(const float* positions)
    {
        const auto lower = [](four_floats a, four_floats b) { return a < b ? a : b; };
        const auto higher = [](four_floats a, four_floats b) { return a > b ? a : b; };
        const auto floor_to_cell = [](four_floats position)
        {
            const four_floats cells = (position + (patch_length / 2 + spacing / 2)) * (1 / spacing);
            const four_ints truncated = __builtin_convertvector(cells, four_ints);
            return truncated + (cells < __builtin_convertvector(truncated, four_floats));
        };
        for (uint32_t quad = 0; quad < table_side * table_side; quad += 4)
        {
            const float* low = positions + quad / table_side * row_length + quad % table_side;
            const four_floats corners[4] = {*(const four_floats_anywhere*)low, *(const four_floats_anywhere*)(low + 1),
                                            *(const four_floats_anywhere*)(low + row_length),
                                            *(const four_floats_anywhere*)(low + row_length + 1)};
            const four_floats lowest = lower(lower(corners[0], corners[1]), lower(corners[2], corners[3]));
            const four_floats highest = higher(higher(corners[0], corners[1]), higher(corners[2], corners[3]));
            const four_ints is_water =
                (highest - lowest < widest_quad) & (lowest > -farthest_quad) & (highest < farthest_quad);
            const four_ints first = floor_to_cell(lowest - margin) & is_water;
            const four_ints end = (floor_to_cell(highest + margin) + 1) & is_water;
            *(four_shorts*)(this->first + quad) = __builtin_convertvector(first, four_shorts);
            *(four_shorts*)(this->last + quad) = __builtin_convertvector(end - 1, four_shorts);
        }
    }
};

// Twice the signed areas that a point (or four points in SIMD lanes) forms with the sides and diagonal of a quad.
//
// Nodes 0 and 1 are in the lower row, 2 and 3 in the upper. The triangles are (0, 3, 2) and (0, 1, 3). Reversing a side
// changes only the sign of its area, exactly, so no point falls between two triangles.
template <class number> struct quad_areas
{
    number side_01, side_13, side_20, side_32, diagonal_03;

    [[gnu::always_inline]] quad_areas(const c_ocean_surface_table::nodes& nodes, uint32_t node, number x, number z)
    {
        const float* node_x = nodes.x + node;
        const float* node_z = nodes.z + node;
        const number x0 = node_x[0] - x, x1 = node_x[1] - x, x2 = node_x[row_length] - x,
                     x3 = node_x[row_length + 1] - x;
        const number z0 = node_z[0] - z, z1 = node_z[1] - z, z2 = node_z[row_length] - z,
                     z3 = node_z[row_length + 1] - z;
        side_01 = x0 * z1 - z0 * x1;
        side_13 = x1 * z3 - z1 * x3;
        side_20 = x2 * z0 - z2 * x0;
        side_32 = x3 * z2 - z3 * x2;
        diagonal_03 = x0 * z3 - z0 * x3;
    }

    // Returns a non-negative value if the quad covers the point. Branch-free, because the triangle is unpredictable.
    [[gnu::always_inline]] number inside() const
    {
        const auto lower = [](number a, number b) { return a < b ? a : b; };
        const number first = lower(diagonal_03, lower(side_20, side_32));
        const number second = lower(-diagonal_03, lower(side_01, side_13));
        return first > second ? first : second;
    }
};

} // namespace

// The position of a point within a quad. Both are relative to the edge of the square; columns and rows outside 0 to 63
// belong to the neighboring squares.
struct c_ocean_surface_table::coverage : quad_areas<float>
{
    int column, row;
    uint32_t node;

    [[gnu::always_inline]] coverage(const nodes& nodes, int quad_column, int quad_row, float x, float z)
        : quad_areas(nodes, to_node(quad_column, quad_row), x - patch_length / 2 - (quad_column >> 6) * patch_length,
                     z - patch_length / 2 - (quad_row >> 6) * patch_length),
          column(quad_column),
          row(quad_row),
          node(to_node(quad_column, quad_row))
    {
    }

    [[gnu::always_inline]] static uint32_t to_node(int column, int row)
    {
        return (row & (table_side - 1)) * row_length + (column & (table_side - 1));
    }

    // Barycentric weights of nodes 0 and 3 and of the third node of the covering triangle.
    struct weights
    {
        bool is_first;
        float node_0, node_3, other;
    };

    [[gnu::always_inline]] weights get_weights() const
    {
        const bool is_first = diagonal_03 > 0;
        const float node_0 = is_first ? side_32 : side_13;
        const float node_3 = is_first ? side_20 : side_01;
        const float other = std::abs(diagonal_03);
        const float scale = 1 / std::max(node_0 + node_3 + other, 1e-20f);
        return {is_first, node_0 * scale, node_3 * scale, other * scale};
    }

    [[gnu::always_inline]] c_ocean_surface_point blend(const nodes& nodes) const
    {
        const weights w = get_weights();
        const c_ocean_surface_point* low = nodes.surface + node;
        const c_ocean_surface_point* high = low + row_length;
        const four_floats blended = *(const four_floats_in_memory*)low * w.node_0 +
                                    *(const four_floats_in_memory*)(high + 1) * w.node_3 +
                                    *(const four_floats_in_memory*)(w.is_first ? high : low + 1) * w.other;
        return {blended[0], {blended[1], blended[2], blended[3]}};
    }

    // Returns the rest position of the water at the point.
    [[gnu::always_inline]] mm_vec2 get_place_at_rest() const
    {
        const weights w = get_weights();
        const float low = w.node_3, high = w.node_3 + w.other;
        return {static_cast<float>(column) + (w.is_first ? low : high),
                static_cast<float>(row) + (w.is_first ? high : low)};
    }
};

c_ocean_surface_table::c_ocean_surface_table() : nodes_(std::make_unique<nodes>()), cells_(std::make_unique<cells>()) {}

// Exempt from the thread sanitizer, which would spend half of its time here. It still sees the nodes being written
// before this, so it finds a table that is read too early. What this shares with the readers has to be inlined: clang
// calls functions that aren't exempt, and those would be checked here, too.
[[gnu::no_sanitize_thread]] void c_ocean_surface_table::build_cells()
{
    const nodes& mesh = *nodes_;
    cells& out = *cells_;
    const cell_spans spans_x(mesh.x);
    const cell_spans spans_z(mesh.z);
    uint8_t owners[table_side * table_side]; // For each cell, the entry that covers its center.
    std::fill_n(owners, table_side * table_side, nothing);
    std::fill_n(out.counts, table_side * table_side, uint8_t(0));
    for (uint32_t quad = 0; quad < table_side * table_side; ++quad)
    {
        const int first_x = spans_x.first[quad], last_x = spans_x.last[quad];
        const int first_z = spans_z.first[quad], last_z = spans_z.last[quad];
        // `covers_centre` is 0 or -1, as SIMD comparisons yield it: a branch on it would be unpredictable.
        const auto enter = [&] [[gnu::no_sanitize_thread]] (int x, int z, int covers_centre)
        {
            const uint32_t cell = wrap_cell(x, z);
            const uint32_t count = out.counts[cell];
            out.all[cell].entries[count] = {static_cast<int16_t>(int(quad % table_side) - (x & ~int(table_side - 1))),
                                            static_cast<int16_t>(int(quad / table_side) - (z & ~int(table_side - 1)))};
            out.counts[cell] = static_cast<uint8_t>(count + (count < max_entries));
            owners[cell] = std::min(owners[cell], static_cast<uint8_t>(count | ~covers_centre));
        };
        const uint32_t node = coverage::to_node(quad % table_side, quad / table_side);
        const auto centre = [](int cell) { return cell * spacing - patch_length / 2; };
        // Most quads touch 2 x 2 cells. Unrolling that case avoids mispredicted loop exits.
        if (last_x - first_x == 1 && last_z - first_z == 1) [[likely]]
        {
            const four_floats x = {centre(first_x), centre(last_x), centre(first_x), centre(last_x)};
            const four_floats z = {centre(first_z), centre(first_z), centre(last_z), centre(last_z)};
            const four_ints covers = quad_areas<four_floats>(mesh, node, x, z).inside() >= 0;
            enter(first_x, first_z, covers[0]);
            enter(last_x, first_z, covers[1]);
            enter(first_x, last_z, covers[2]);
            enter(last_x, last_z, covers[3]);
            continue;
        }
        for (int z = first_z; z <= last_z; ++z)
        {
            for (int x = first_x; x <= last_x; ++x)
                enter(x, z, -(quad_areas<float>(mesh, node, centre(x), centre(z)).inside() >= 0));
        }
    }

    for (uint32_t cell = 0; cell < table_side * table_side; ++cell)
    {
        out.centres[cell] = {};
        out.origins[cell] = {};
        if (owners[cell] < max_entries)
        {
            const mm_vec2 here = {static_cast<float>(cell % table_side), static_cast<float>(cell / table_side)};
            const quad owner = out.all[cell].entries[owners[cell]];
            const coverage covered(mesh, owner.column, owner.row, here.x * spacing, here.y * spacing);
            out.centres[cell] = covered.blend(mesh);
            out.origins[cell] = covered.get_place_at_rest() - here;
        }
    }
}

c_ocean_surface_point c_ocean_surface_table::find_between(double x, double z) const
{
    c_ocean_surface_point result;
    float window_x, window_z;
    if (wrap_position(x, window_x) && wrap_position(z, window_z))
    {
        const uint32_t cell = wrap_cell(static_cast<int>(window_x * (1 / spacing) + 0.5f),
                                        static_cast<int>(window_z * (1 / spacing) + 0.5f));
        search(cell, window_x, window_z, [&](const coverage& found) { result = found.blend(*nodes_); });
    }
    return result;
}

template <class function> inline void c_ocean_surface_table::search(uint32_t cell, float x, float z, function use) const
{
    // Try first the quad found by assuming the same displacement as at the cell's center.
    const auto round_down = [](float value) { return static_cast<int>(value + 65536) - 65536; };
    const mm_vec2 at_rest = mm_vec2{x, z} * (1 / spacing) + cells_->origins[cell];
    const coverage likely(*nodes_, round_down(at_rest.x), round_down(at_rest.y), x, z);
    if (likely.inside() >= 0) [[likely]]
        return use(likely);
    const uint32_t count = cells_->counts[cell];
    for (uint32_t i = 0; i < count; ++i)
    {
        const quad entry = cells_->all[cell].entries[i];
        const coverage covered(*nodes_, entry.column, entry.row, x, z);
        if (covered.inside() >= 0)
            return use(covered);
    }
}
