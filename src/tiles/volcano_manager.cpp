#include "tiles/volcano_manager.h"

#include "foundation/io/archive.h"

void c_volcano_manager::serialize(mm_archive& archive)
{
    archive.serialize_items("volcanos", "volcano", 0, [](uint32_t) {});
}
