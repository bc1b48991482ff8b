// A snapshot of the ocean surface: a 208 m square that tiles in x and z.
//
// The wave worker fills it; any number of threads may then read it until it is filled again. The surface is a mesh of
// 65 x 65 nodes that choppy waves displace horizontally, so a lookup searches the quads that overlap the point's cell.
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
    static constexpr float spacing = 3.25f; // Distance between nodes at rest; each rests at a cell center.

    // Row-major from the lowest z. The last row and column repeat the first ones, shifted by one period.
    struct nodes
    {
        static constexpr uint32_t row_length = side + 1;
        static constexpr uint32_t count = row_length * row_length;
        float x[count], z[count]; // Relative to the center of the square.
        c_ocean_surface_point surface[count];
        mm_vec3 normal[count]; // This and `foam` (0 to 1) are written only in a process that draws.
        float foam[count];
    };

    c_ocean_surface_table();

    nodes& get_nodes() { return *nodes_; }
    const nodes& get_nodes() const { return *nodes_; }
    // Bins the quads into cells. Call after all nodes are written.
    void build_cells();

    // Returns the surface at a horizontal position, or zero height and velocity where no quad covers it.
    c_ocean_surface_point find(double x, double z) const
    {
        // Hulls mostly sample at cell centers, which are multiples of the spacing.
        const grid_coordinate i(x), j(z);
        return i.is_exact && j.is_exact ? cells_->centres[j.cell * side + i.cell] : find_between(x, z);
    }

private:
    // A 24 m/s wind puts up to 25 quads into one cell, typically 5. Quads beyond this limit are dropped.
    static constexpr uint32_t max_entries = 31;
    struct quad
    {
        int16_t column, row; // Values outside 0 to 63 refer to the neighboring squares.
    };
    struct alignas(64) cell
    {
        quad entries[max_entries + 1]; // The last entry is scratch space and is never read.
    };
    struct cells
    {
        uint8_t counts[side * side];
        cell all[side * side];
        c_ocean_surface_point centres[side * side]; // Precomputed surface at the cell centers.
        mm_vec2 origins[side * side]; // Offset, in cells, from each center to the rest position of the water there.
    };
    struct coverage;

    // The nearest multiple of the spacing. Adding 1.5 * 2^52 rounds a number below 2^51 to an integer and leaves it in
    // the low bits of the mantissa.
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
    // Calls `use` with the quad that covers the point, if any. The point is relative to the square's edge.
    template <class function> void search(uint32_t cell, float x, float z, function use) const;

    std::unique_ptr<nodes> nodes_;
    std::unique_ptr<cells> cells_;
};
