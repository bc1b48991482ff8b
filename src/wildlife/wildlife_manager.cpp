#include "wildlife/wildlife_manager.h"

#include "foundation/io/archive.h"

void c_wildlife_manager::serialize(mm_archive& archive)
{
    archive.serialize("fish_uid", next_fish_id);
    archive.serialize_items("fish", "f", 0, [](uint32_t) {});
}
