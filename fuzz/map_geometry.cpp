// Reads a damaged map geometry file and builds its meshes.
#include "foundation/io/archive.h"
#include "tiles/definition/tile_library.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(mm_buffer(data, static_cast<uint32_t>(size)));
    c_tile_map_geometry geometry;
    geometry.serialize(archive);

    c_resource_manager_deferred resources;
    c_tile_library_entry entry;
    entry.upload_map_geometry(geometry, resources);
    return 0;
}
