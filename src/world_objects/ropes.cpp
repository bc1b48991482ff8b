#include "world_objects/ropes.h"

#include "foundation/io/archive.h"

void c_scene_ropes::update() {}

void c_scene_ropes::serialize(mm_archive& archive)
{
    archive.serialize_items("inactive_ropes", "r", 0, [](uint32_t) {});
    archive.serialize_items("active_ropes", "r", 0, [](uint32_t) {});
}
