#include "platform/settings/server_playlist_entry.h"

#include "foundation/io/archive.h"

void c_server_playlist_entry::serialize(mm_archive& archive)
{
    archive.serialize("path", path);
}

static constexpr const char* default_playlists[] = {
    "rom/data/missions/default_ai",
    "rom/data/missions/default_ai_aircraft",
    "rom/data/missions/default_cargo",
    "rom/data/missions/default_dock_bollards",
    "rom/data/missions/default_elevators",
    "rom/data/missions/default_forest_fire_missions",
    "rom/data/missions/default_resource_storage",
    "rom/data/missions/default_mission_locations",
    "rom/data/missions/default_mission_transport_locations",
    "rom/data/missions/default_mission_zones_arctic",
    "rom/data/missions/default_mission_zones_building",
    "rom/data/missions/default_mission_zones_delivery",
    "rom/data/missions/default_mission_zones_main",
    "rom/data/missions/default_mission_zones_sawyer",
    "rom/data/missions/default_natural_disasters",
    "rom/data/missions/default_paths",
    "rom/data/missions/default_resource_trading",
    "rom/data/missions/default_tutorial",
    "rom/data/missions/dlc_weapons_ai",
    "rom/data/missions/default_mission_zones_underwater",
    "rom/data/missions/default_mission_zones_arid",
    "rom/data/missions/default_railroad_signals",
    "rom/data/missions/default_landmarks",
    "rom/data/missions/default_oil_survey",
    "rom/data/missions/default_wildlife",
};

std::span<const char* const> get_default_playlists()
{
    return default_playlists;
}
