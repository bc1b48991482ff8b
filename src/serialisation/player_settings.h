// The settings file of a player's process: preferences, graphics, key bindings and the options of new sessions.
//
// Main thread only.
#pragma once

#include <cstdint>

class c_application_data;
class mm_file_system;

inline constexpr const char* player_settings_file = "settings.xml"; // in the user data folder

// The numbered backups that each of the vehicle and the microcontroller editor keeps. The file stores the next one.
inline constexpr uint32_t design_backup_count = 10;

// Reads the file and replaces the process's key bindings. Without a readable file, everything keeps its value; one that
// doesn't parse is renamed.
void load_player_settings(mm_file_system& files, c_application_data& application_data);
[[nodiscard]] bool save_player_settings(mm_file_system& files, c_application_data& application_data);
