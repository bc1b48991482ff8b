#include "tiles/map_data.h"

void c_map_data::reveal_all()
{
    for (int32_t x = revealed.min_cell; x <= revealed.max_cell; ++x)
    {
        for (int32_t z = revealed.min_cell; z <= revealed.max_cell; ++z)
            reveal_tile({x, z});
    }
}
