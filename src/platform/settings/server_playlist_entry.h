// An addon or a mission that the server loads.
#pragma once

#include "foundation/string.h"

class mm_archive;

struct c_server_playlist_entry
{
    mm_string path; // its folder, "rom/..." for the game's own

    void serialize(mm_archive& archive);
    bool operator==(const c_server_playlist_entry&) const = default;
};
