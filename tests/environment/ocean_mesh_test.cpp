#include "environment/ocean/ocean_mesh.h"

#include <gtest/gtest.h>

// The triangles of each level cover the square once, and all face up.
TEST(ocean_mesh, covers_the_square)
{
    for (const uint32_t side : ocean_mesh_sides)
    {
        const std::vector<uint16_t> indices = create_mesh_indices(side);
        int32_t doubled_area = 0;
        for (size_t i = 0; i < indices.size(); i += 3)
        {
            const auto column = [&](size_t corner) { return int32_t(indices[i + corner] % (side + 1)); };
            const auto row = [&](size_t corner) { return int32_t(indices[i + corner] / (side + 1)); };
            const int32_t area =
                (column(1) - column(0)) * (row(2) - row(0)) - (column(2) - column(0)) * (row(1) - row(0));
            EXPECT_EQ(area, 1);
            doubled_area += area;
        }
        EXPECT_EQ(doubled_area, int32_t(2 * side * side));
    }
}
