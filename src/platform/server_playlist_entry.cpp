#include "platform/server_playlist_entry.h"

#include "foundation/archive.h"

void c_server_playlist_entry::serialize(mm_archive& archive)
{
    archive.serialize("path", path);
}
