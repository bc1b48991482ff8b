#include "platform/settings/server_playlist_entry.h"

#include "foundation/io/archive.h"

void c_server_playlist_entry::serialize(mm_archive& archive)
{
    archive.serialize("path", path);
}
