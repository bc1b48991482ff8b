#include "scripting/script_host.h"

#include "foundation/archive.h"

void c_playlist_script_host::tick() {}

void c_playlist_script_host::serialize(mm_archive& archive)
{
    archive.serialize_items("scripts", "s", 0, [](uint32_t) {});
}
