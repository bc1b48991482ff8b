// Loads and simulates a damaged tile file.
#include "tile_scene.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    c_simulating_tile tile({3, -2}, "tile.xml");
    if (tile.definition.parse(std::string_view(reinterpret_cast<const char*>(data), size)))
        simulate_tile_briefly(get_tile_scene(), tile, {});
    return 0;
}
