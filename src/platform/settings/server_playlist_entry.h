// An addon or a mission that the server loads.
#pragma once

#include <span>

#include "foundation/string.h"

class mm_archive;

struct c_server_playlist_entry
{
    mm_string path; // its folder, "rom/..." for the game's own

    void serialize(mm_archive& archive);
    bool operator==(const c_server_playlist_entry&) const = default;
};

// The addons that a new config lists. The game data needn't contain all of them.
std::span<const char* const> get_default_playlists();
