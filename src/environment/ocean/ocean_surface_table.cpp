#include "environment/ocean/ocean_surface_table.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr uint32_t side = c_ocean_surface_table::side;
constexpr uint32_t row_length = c_ocean_surface_table::nodes::row_length;
constexpr float patch_length = c_ocean_surface_table::patch_length;
constexpr float spacing = c_ocean_surface_table::spacing;

// Rounding may put a point into the cell next to its own, so quads are entered a little beyond their edges.
constexpr float margin = 1e-4f;
// What waves stretch or throw further than this is torn, not water. No sea that wind makes comes near it.
constexpr float widest_quad = 8 * spacing;
constexpr float farthest_quad = 100 * patch_length;

constexpr uint32_t nothing = 0xffffffff;

typedef float four_floats __attribute__((vector_size(16)));
typedef float four_floats_in_memory __attribute__((vector_size(16), may_alias));
typedef float four_floats_anywhere __attribute__((vector_size(16), may_alias, aligned(4)));
typedef int four_ints __attribute__((vector_size(16)));
typedef int16_t four_shorts __attribute__((vector_size(8)));

inline uint32_t wrap_cell(int x, int z)
{
    return (z & (side - 1)) * side + (x & (side - 1));
}

// Moves a coordinate into the repeated square: from half a cell below its edge to half a cell below the opposite one,
// measured from the edge. False for what is no place in the world.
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
    alignas(8) int16_t first[side * side];
    alignas(8) int16_t last[side * side];

    explicit cell_spans(const float* positions)
    {
        const auto lower = [](four_floats a, four_floats b) { return a < b ? a : b; };
        const auto higher = [](four_floats a, four_floats b) { return a > b ? a : b; };
        const auto floor_to_cell = [](four_floats position)
        {
            const four_floats cells = (position + (patch_length / 2 + spacing / 2)) * (1 / spacing);
            const four_ints truncated = __builtin_convertvector(cells, four_ints);
            return truncated + (cells < __builtin_convertvector(truncated, four_floats));
        };
        for (uint32_t quad = 0; quad < side * side; quad += 4)
        {
            const float* low = positions + quad / side * row_length + quad % side;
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

} // namespace

// How a quad covers a point, or four points in the lanes of vectors: twice the areas that the point forms with the
// quad's sides and its diagonal.
//
// Nodes 0 and 1 are the quad's in the lower row, 2 and 3 in the upper. Its triangles are (0, 3, 2) and (0, 1, 3). An
// area only changes its sign with the direction of the side, to the last bit, so no point slips through between two
// triangles.
template <class number> struct c_ocean_surface_table::coverage
{
    number side_01, side_13, side_20, side_32, diagonal_03;

    coverage(const nodes& nodes, uint32_t node, number x, number z)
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

    // Not below 0 where the quad covers the point. Without branches: which triangle it is, no processor could foresee.
    number inside() const
    {
        const auto lower = [](number a, number b) { return a < b ? a : b; };
        const number first = lower(diagonal_03, lower(side_20, side_32));
        const number second = lower(-diagonal_03, lower(side_01, side_13));
        return first > second ? first : second;
    }

    c_ocean_surface_point blend(const nodes& nodes, uint32_t node) const
    {
        const c_ocean_surface_point* low = nodes.surface + node;
        const c_ocean_surface_point* high = low + row_length;
        const bool first = diagonal_03 > 0;
        const float weight_0 = first ? side_32 : side_13;
        const float weight_3 = first ? side_20 : side_01;
        const float weight_other = std::abs(diagonal_03);
        const float total = std::max(weight_0 + weight_3 + weight_other, 1e-20f);
        const four_floats blended =
            (*(const four_floats_in_memory*)low * weight_0 + *(const four_floats_in_memory*)(high + 1) * weight_3 +
             *(const four_floats_in_memory*)(first ? high : low + 1) * weight_other) /
            total;
        return {blended[0], {blended[1], blended[2], blended[3]}};
    }
};

c_ocean_surface_table::c_ocean_surface_table() : nodes_(std::make_unique<nodes>()), cells_(std::make_unique<cells>()) {}

void c_ocean_surface_table::build_cells()
{
    const cell_spans spans_x(nodes_->x);
    const cell_spans spans_z(nodes_->z);
    uint32_t owners[side * side]; // the first quads that cover the cells' centres
    std::fill_n(owners, side * side, nothing);
    std::fill_n(cells_->counts, side * side, uint8_t(0));

    for (uint32_t quad = 0; quad < side * side; ++quad)
    {
        const uint32_t node = quad / side * row_length + quad % side;
        const int first_x = spans_x.first[quad], last_x = spans_x.last[quad];
        const int first_z = spans_z.first[quad], last_z = spans_z.last[quad];
        const auto enter = [&](int x, int z, bool covers_centre)
        {
            const uint32_t cell = wrap_cell(x, z);
            const uint32_t entry = node << 16 | (x >> 6 & 0xff) << 8 | (z >> 6 & 0xff);
            const uint32_t count = cells_->counts[cell];
            cells_->all[cell].entries[count] = entry;
            cells_->counts[cell] = static_cast<uint8_t>(count + (count < most_entries));
            owners[cell] = std::min(owners[cell], covers_centre ? entry : nothing);
        };
        const auto centre = [](int cell) { return cell * spacing - patch_length / 2; };
        // Most quads touch 2 x 2 cells. Loops would cost more than the work, as nobody can foresee their ends.
        if (last_x - first_x == 1 && last_z - first_z == 1) [[likely]]
        {
            const four_floats x = {centre(first_x), centre(last_x), centre(first_x), centre(last_x)};
            const four_floats z = {centre(first_z), centre(first_z), centre(last_z), centre(last_z)};
            const four_ints covers = coverage<four_floats>(*nodes_, node, x, z).inside() >= 0;
            enter(first_x, first_z, covers[0]);
            enter(last_x, first_z, covers[1]);
            enter(first_x, last_z, covers[2]);
            enter(last_x, last_z, covers[3]);
            continue;
        }
        for (int z = first_z; z <= last_z; ++z)
        {
            for (int x = first_x; x <= last_x; ++x)
            {
                enter(x, z, coverage<float>(*nodes_, node, centre(x), centre(z)).inside() >= 0);
            }
        }
    }

    for (uint32_t cell = 0; cell < side * side; ++cell)
    {
        cells_->centres[cell] = {};
        if (owners[cell] != nothing)
        {
            cells_->centres[cell] =
                cover(owners[cell], cell % side * spacing, cell / side * spacing).blend(*nodes_, owners[cell] >> 16);
        }
    }
}

c_ocean_surface_point c_ocean_surface_table::find(double x, double z) const
{
    float window_x, window_z;
    if (!wrap_position(x, window_x) || !wrap_position(z, window_z))
    {
        return {};
    }
    const int x_index = static_cast<int>(window_x * (1 / spacing) + 0.5f);
    const int z_index = static_cast<int>(window_z * (1 / spacing) + 0.5f);
    const uint32_t cell = wrap_cell(x_index, z_index);
    if (x_index * spacing == window_x && z_index * spacing == window_z)
    {
        return cells_->centres[cell];
    }
    const uint32_t count = cells_->counts[cell];
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint32_t entry = cells_->all[cell].entries[i];
        const coverage<float> covered = cover(entry, window_x, window_z);
        if (covered.inside() >= 0)
        {
            return covered.blend(*nodes_, entry >> 16);
        }
    }
    return {};
}

inline c_ocean_surface_table::coverage<float> c_ocean_surface_table::cover(uint32_t entry, float x, float z) const
{
    const int periods_x = static_cast<int8_t>(entry >> 8);
    const int periods_z = static_cast<int8_t>(entry);
    return coverage<float>(*nodes_, entry >> 16, x - patch_length / 2 + periods_x * patch_length,
                           z - patch_length / 2 + periods_z * patch_length);
}
