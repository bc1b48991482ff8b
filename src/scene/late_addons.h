// Addons that join an existing world: those that the config lists newly, and those whose folder or script was missing.
#pragma once

#include "foundation/string.h"

#include <vector>

class c_application_data;
class c_scene;
class mm_file_system;

// Adds the config's new addons to the world's list, and forgets mistaken paths. Call it before the addons are loaded.
void list_new_addons(c_scene& scene, const c_application_data& session);
// Stops the scripts of the addons that the operator has removed, both from the config and from the disk.
void stop_removed_scripts(c_scene& scene);
// Creates the scripts that the world doesn't have yet. Their "onCreate" is called as in a new world.
void create_late_scripts(c_scene& scene);
// Returns what a reload didn't do: addons whose files are gone go on as they were, and those whose script has appeared
// since the start run from the next start on.
std::vector<mm_string> describe_incomplete_reload(const c_scene& scene);
// Spawns the locations of the addons that are there for the first time.
void spawn_late_environments(c_scene& scene, mm_file_system& files);
