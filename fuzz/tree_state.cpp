// Reads a damaged tree state and lets the fires burn.
#include "foundation/io/archive.h"
#include "foundation/io/byte_stream.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "require.h"
#include "tile_scene.h"
#include "tiles/tree_manager.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static mm_network_api network;
    g_is_server = g_is_dedicated_server = true;
    c_scene& scene = get_tile_scene();
    c_tree_manager trees;
    for (const double x : {0, 4, 8, 500})
        trees.add_tree(1, {x, 5, 0});

    mm_buffer bytes(data, static_cast<uint32_t>(size));
    mm_byte_stream stream(bytes, false);
    trees.read_tree_states(scene, stream);
    trees.on_explosion(scene, {0, 5, 0}, 20, 1);
    trees.update(scene, network, {});
    trees.extinguish_all();
    require(trees.get_fire_intensity({0, 5, 0}) == 0);

    // The felled trunks would stay in the scene, which all inputs share.
    mm_archive no_trunks(e_archive_format::binary, false);
    trees.serialize_trunks(scene, no_trunks);
    scene.physics->apply_commands();
    return 0;
}
