#include "world_objects/mineral_manager.h"

#include "foundation/io/archive.h"

void c_mineral_rock::serialize(mm_archive& archive)
{
    archive.serialize("transform", transform);
    archive.serialize("type", type);
    archive.serialize("count", count, 100);
    archive.serialize("cooldown", cooldown, 120);
}

void c_mineral_manager::serialize(mm_archive& archive)
{
    archive.serialize_list("minerals", "r", rocks);
}
