// The table "server": each row has a Lua name, its function, and the numbers of arguments that it accepts. Further
// names of the same function are kept for older scripts. docs/addons.md describes the arguments and results.
#pragma once

#include "scripting/api/script_call.h"

// clang-format off
#define SERVER_FUNCTIONS(row) \
    /* server_players.cpp */ \
    row("announce", server_announce, any_argument_count) \
    row("command", server_command, any_argument_count) \
    row("notify", server_notify, 4) \
    row("setAudioMood", server_set_audio_mood, 2) \
    row("getPlayers", server_get_players, 0) \
    row("getPlayerName", server_get_player_name, 1) \
    row("getPlayerPos", server_get_player_pos, 1) \
    row("setPlayerPos", server_set_player_pos, 2) \
    row("getPlayerCharacterID", server_get_player_character_id, 1) \
    row("getPlayerLookDirection", server_get_player_look_direction, 1) \
    row("kickPlayer", server_kick_player, 1) \
    row("banPlayer", server_ban_player, 1) \
    row("addAdmin", server_add_admin, 1) \
    row("removeAdmin", server_remove_admin, 1) \
    row("addAuth", server_add_auth, 1) \
    row("removeAuth", server_remove_auth, 1) \
    row("save", server_save, 0, 1) \
    row("httpGet", server_http_get, 2) \
    row("getMapID", server_get_map_id, 0) \
    row("addMapObject", server_add_map_object, 13, 17) \
    row("removeMapObject", server_remove_map_object, 2) \
    row("addMapLabel", server_add_map_label, 6) \
    row("removeMapLabel", server_remove_map_label, 2) \
    row("addMapLine", server_add_map_line, 5, 9) \
    row("removeMapLine", server_remove_map_line, 2) \
    row("setPopup", server_set_popup, 9, 10, 11) \
    row("setPopupScreen", server_set_popup_screen, 7) \
    row("removePopup", server_remove_popup, 2) \
    row("removeMapID", server_remove_map_id, 2) \
    /* server_vehicles.cpp */ \
    row("spawnVehicle", server_spawn_vehicle, 2) \
    row("spawnVehicleSavefile", server_spawn_vehicle, 2) \
    row("spawnAddonVehicle", server_spawn_addon_vehicle, 3) \
    row("despawnVehicle", server_despawn_vehicle, 2) \
    row("cleanVehicles", server_clean_vehicles, 0) \
    row("getVehiclePos", server_get_vehicle_pos, 1, 4) \
    row("setVehiclePos", server_set_vehicle_pos, 2) \
    row("setVehiclePosSafe", server_set_vehicle_pos_safe, 2) \
    row("isLocationClear", server_is_location_clear, 4) \
    row("resetVehicleState", server_reset_vehicle_state, 1) \
    row("getVehicleName", server_get_vehicle_name, 1) \
    row("getVehicleData", server_get_vehicle_data, 1) \
    row("getVehicleSimulating", server_get_vehicle_simulating, 1) \
    row("getVehicleLocal", server_get_vehicle_local, 1) \
    row("getVehicleFireCount", server_get_vehicle_fire_count, 1) \
    row("setVehicleEditable", server_set_vehicle_editable, 2) \
    row("setVehicleShowOnMap", server_set_vehicle_show_on_map, 2) \
    row("setVehicleInvulnerable", server_set_vehicle_invulnerable, 2) \
    row("setVehicleTooltip", server_set_vehicle_tooltip, 2) \
    row("setVehicleTransponder", server_set_vehicle_transponder, 2) \
    row("addDamage", server_add_damage, 5, 6) \
    row("getVehicleSign", server_get_vehicle_sign, 2, 4) \
    row("getVehicleButton", server_get_vehicle_button, 2, 4) \
    row("getVehicleSeat", server_get_vehicle_seat, 2, 4) \
    row("getVehicleDial", server_get_vehicle_dial, 2, 4) \
    row("getVehicleTank", server_get_vehicle_tank, 2, 4) \
    row("getVehicleBattery", server_get_vehicle_battery, 2, 4) \
    row("getVehicleHopper", server_get_vehicle_hopper, 2, 4) \
    row("getVehicleWeapon", server_get_vehicle_weapon, 2, 4) \
    row("getVehicleRopeHook", server_get_vehicle_rope_hook, 2, 4) \
    row("pressVehicleButton", server_press_vehicle_button, 2) \
    row("setVehicleKeypad", server_set_vehicle_keypad, 3, 4, 5, 6) \
    row("setVehicleTank", server_set_vehicle_tank, 4, 6) \
    row("setVehicleBattery", server_set_vehicle_battery, 3, 5) \
    row("setVehicleHopper", server_set_vehicle_hopper, 4, 6) \
    row("setVehicleWeapon", server_set_vehicle_weapon, 3, 5) \
    row("setVehicleSeat", server_set_vehicle_seat, 13, 15) \
    row("setSeated", server_set_seated, 3, 5) \
    row("setCharacterSeated", server_set_seated, 3, 5) \
    row("setCreatureSeated", server_set_seated, 3, 5) \
    row("getCharacterVehicle", server_get_character_vehicle, 1) \
    row("spawnVehicleRope", server_spawn_vehicle_rope, 10) \
    /* server_objects.cpp */ \
    row("spawnObject", server_spawn_object, 2) \
    row("spawnCharacter", server_spawn_character, 1, 2) \
    row("spawnAnimal", server_spawn_animal, 3) \
    row("spawnCreature", server_spawn_creature, 3) \
    row("spawnEquipment", server_spawn_equipment, 4) \
    row("despawnObject", server_despawn_object, 2) \
    row("getObjectPos", server_get_object_pos, 1) \
    row("setObjectPos", server_set_object_pos, 2) \
    row("getObjectSimulating", server_get_object_simulating, 1) \
    row("getObjectData", server_get_object_data, 1) \
    row("getCharacterData", server_get_object_data, 1) \
    row("setCharacterTooltip", server_set_character_tooltip, 2) \
    row("setCreatureTooltip", server_set_character_tooltip, 2) \
    row("killCharacter", server_kill_character, 1) \
    row("reviveCharacter", server_revive_character, 1) \
    row("setCharacterData", server_set_character_data, 4) \
    row("setCharacterItem", server_set_character_item, 4, 5, 6) \
    row("getCharacterItem", server_get_character_item, 2) \
    row("setCreatureMoveTarget", server_set_creature_move_target, 2) \
    row("setAITarget", server_set_ai_target, 2) \
    row("setAITargetVehicle", server_set_ai_target_vehicle, 2) \
    row("setAITargetCharacter", server_set_ai_target_character, 2) \
    row("getAITarget", server_get_ai_target, 1) \
    row("setAIState", server_set_ai_state, 2) \
    row("spawnFire", server_spawn_fire, 7) \
    row("setFireData", server_set_fire_data, 3) \
    row("getFireData", server_get_fire_data, 1) \
    /* server_addons.cpp */ \
    row("getAddonCount", server_get_addon_count, 0) \
    row("getPlaylistCount", server_get_addon_count, 0) \
    row("getAddonData", server_get_addon_data, 1) \
    row("getPlaylistData", server_get_addon_data, 1) \
    row("getPlaylistIndexByName", server_get_addon_index_by_name, 1) \
    row("getPlaylistIndexCurrent", server_get_current_addon_index, 0) \
    row("getAddonIndex", server_get_addon_index, 0, 1) \
    row("getAddonPath", server_get_addon_path, 2) \
    row("getPlaylistPath", server_get_addon_path, 2) \
    row("getLocationIndex", server_get_location_index, 2) \
    row("getLocationData", server_get_location_data, 2) \
    row("getLocationComponentData", server_get_location_component_data, 3) \
    row("spawnAddonLocation", server_spawn_addon_location, 3) \
    row("spawnMissionLocation", server_spawn_addon_location, 3) \
    row("spawnNamedAddonLocation", server_spawn_named_addon_location, 1, 2) \
    row("spawnThisAddonLocation", server_spawn_named_addon_location, 1, 2) \
    row("spawnThisPlaylistMissionLocation", server_spawn_named_addon_location, 1, 2) \
    row("spawnAddonComponent", server_spawn_addon_component, 4, 5) \
    row("spawnMissionComponent", server_spawn_addon_component, 4, 5) \
    row("getZones", server_get_zones, 0, 1) \
    row("isInZone", server_is_in_zone, 2) \
    row("isInTransformArea", server_is_in_transform_area, 5) \
    /* server_world.cpp */ \
    row("getTile", server_get_tile, 1) \
    row("getTilePurchased", server_get_tile_purchased, 1) \
    row("getStartTile", server_get_start_tile, 0) \
    row("getStartIsland", server_get_start_tile, 0) \
    row("getTileTransform", server_get_tile_transform, 2, 3) \
    row("getOceanTransform", server_get_ocean_transform, 3) \
    row("getOceanFloor", server_get_ocean_floor, 1) \
    row("getTileInventory", server_get_tile_inventory, 1) \
    row("setTileInventory", server_set_tile_inventory, 5) \
    row("pathfind", server_pathfind, 4) \
    row("pathfindOcean", server_pathfind_ocean, 2) \
    row("getOilDeposits", server_get_oil_deposits, 0) \
    row("getOilSpill", server_get_oil_spill, 1) \
    row("setOilSpill", server_set_oil_spill, 2) \
    row("spawnExplosion", server_spawn_explosion, any_argument_count) \
    row("spawnTsunami", server_spawn_tsunami, 2) \
    row("spawnWhirlpool", server_spawn_whirlpool, 2) \
    row("cancelGerstner", server_cancel_rogue_wave, 0) \
    row("spawnTornado", server_spawn_tornado, 1) \
    row("spawnMeteor", server_spawn_meteor, 3) \
    row("spawnMeteorShower", server_spawn_meteor_shower, 3) \
    row("spawnVolcano", server_spawn_volcano, 1) \
    row("getVolcanos", server_get_volcanos, 0) \
    row("clearRadiation", server_clear_radiation, 0) \
    row("getTime", server_get_time, 0) \
    row("getDate", server_get_date, 0) \
    row("getDateValue", server_get_date_value, 0) \
    row("getTimeMillisec", server_get_time_milliseconds, 0) \
    row("getWeather", server_get_weather, 1) \
    row("setWeather", server_set_weather, 3) \
    row("getCurrency", server_get_currency, 0) \
    row("getResearchPoints", server_get_research_points, 0) \
    row("setCurrency", server_set_currency, 1, 2) \
    row("getGameSettings", server_get_game_settings, 0) \
    row("setGameSetting", server_set_game_setting, 2) \
    row("getTutorial", server_get_tutorial, any_argument_count) \
    row("setTutorial", server_set_tutorial, 1) \
    row("getVideoTutorial", server_get_video_tutorial, any_argument_count) \
    row("isDev", server_is_dev, any_argument_count) \
    row("dlcWeapons", server_has_weapons_content, any_argument_count) \
    row("dlcArid", server_has_arid_content, any_argument_count) \
    row("getSeasonalEvent", server_get_seasonal_event, any_argument_count)
// clang-format on

inline constexpr int any_argument_count = -1; // the function checks for itself, or not at all

#define DECLARE_SERVER_FUNCTION(name, function, ...) int function(const c_script_call& call);
SERVER_FUNCTIONS(DECLARE_SERVER_FUNCTION)
#undef DECLARE_SERVER_FUNCTION
