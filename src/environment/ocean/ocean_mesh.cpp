#include "environment/ocean/ocean_mesh.h"

std::vector<uint16_t> create_mesh_indices(uint32_t side)
{
    const uint32_t row_length = side + 1;
    std::vector<uint16_t> indices;
    indices.reserve(side * side * 6);
    for (uint32_t row = 0; row < side; ++row)
    {
        for (uint32_t column = 0; column < side; ++column)
        {
            const uint32_t first = row * row_length + column, below = first + row_length;
            for (const uint32_t vertex : {first, below + 1, below, first, first + 1, below + 1})
                indices.push_back(static_cast<uint16_t>(vertex));
        }
    }
    return indices;
}
