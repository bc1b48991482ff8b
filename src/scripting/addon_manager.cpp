#include "scripting/addon_manager.h"

#include <cstdio>

#include "foundation/archive.h"
#include "serialisation/game_data.h"

void c_tracked_fire::serialize(mm_archive& archive)
{
    archive.serialize("pos", tile);
    archive.serialize("world_pos", world_position);
    archive.serialize("objective_id", objective_id);
}

void c_addon_manager::load_addons(const c_game_data& game_data)
{
    if (!game_data.active_playlists.empty())
        std::printf("%u addons of this world are not loaded\n", game_data.active_playlists.size());
}

void c_addon_manager::serialize(mm_archive& archive)
{
    archive.serialize_list("tracked_fires", "f", tracked_fires);
}
