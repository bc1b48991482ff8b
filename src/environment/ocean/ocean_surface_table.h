// One finished state of the sea surface: a square of 208 m that repeats in x and z, for everything that floats.
//
// Filled by the wave worker, then read by any number of threads until it is filled again. The surface is a mesh of
// 65 x 65 nodes that choppy waves push sideways, so a point is looked up among the quads that cover its cell.
#pragma once

#include "foundation/math/vector.h"

#include <bit>
#include <cstdint>
#include <memory>

struct alignas(16) c_ocean_surface_point
{
    float height = 0;
    mm_vec3 velocity; // m/s
};

class c_ocean_surface_table
{
public:
    static constexpr float patch_length = 208.0f;
    static constexpr uint32_t side = 64;
    static constexpr float spacing = 3.25f; // of the nodes at rest, each in the middle of a cell

    // Row after row from the lowest z. The last row and column repeat the first ones, one period further.
    struct nodes
    {
        static constexpr uint32_t row_length = side + 1;
        static constexpr uint32_t count = row_length * row_length;
        float x[count], z[count]; // from the middle of the square
        c_ocean_surface_point surface[count];
    };

    c_ocean_surface_table();

    nodes& get_nodes() { return *nodes_; }
    // Sorts the quads between the nodes into cells. To be called once the nodes are complete.
    void build_cells();

    // The surface at a horizontal position; level and still where no part of the mesh covers it.
    c_ocean_surface_point find(double x, double z) const
    {
        // Hulls ask mostly at the cells' centres, which are multiples of the spacing.
        const grid_coordinate i(x), j(z);
        return i.is_exact && j.is_exact ? cells_->centres[j.cell * side + i.cell] : find_between(x, z);
    }

private:
    // Seas of 24 m/s wind put up to 25 quads into one cell, but 5 as a rule. More are left out.
    static constexpr uint32_t most_entries = 31;
    struct quad
    {
        int16_t column, row; // as seen from the cell: beyond 0 to 63 lie the next squares
    };
    struct alignas(64) cell
    {
        quad entries[most_entries + 1]; // the last is never read
    };
    struct cells
    {
        uint8_t counts[side * side];
        cell all[side * side];
        c_ocean_surface_point centres[side * side]; // the surface at the cells' centres, where hulls ask most
        mm_vec2 origins[side * side];               // of the water there: how many cells further it lies at rest
    };
    struct coverage;

    // The nearest multiple of the spacing. Added to 1.5 * 2^52, a number below 2^51 is rounded to a whole one, which
    // then fills the lowest bits.
    struct grid_coordinate
    {
        explicit grid_coordinate(double coordinate)
        {
            static constexpr double rounding = 6755399441055744.0;
            const double rounded = coordinate * (1 / double(spacing)) + rounding;
            cell = (static_cast<uint32_t>(std::bit_cast<uint64_t>(rounded)) + side / 2) % side;
            is_exact = (rounded - rounding) * spacing == coordinate;
        }

        uint32_t cell;
        bool is_exact;
    };

    c_ocean_surface_point find_between(double x, double z) const;
    // Uses the coverage of a point, measured from the square's edge, if there is one.
    template <class function> void search(uint32_t cell, float x, float z, function use) const;

    std::unique_ptr<nodes> nodes_;
    std::unique_ptr<cells> cells_;
};
