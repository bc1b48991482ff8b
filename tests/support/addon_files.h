// Writes addons to disk for tests.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>

// Returns a playlist location ("l") with the given attributes and component ("c") elements.
inline std::string addon_location(const std::string& attributes, const std::string& components)
{
    return "<l " + attributes + "><components>" + components + "</components></l>";
}

// Makes "data/missions/NAME" in the user data folder, and returns that folder's full path.
inline std::string write_addon(const std::string& user_folder, const std::string& name, const std::string& script,
                               const std::string& locations = "")
{
    const std::string folder = user_folder + "/data/missions/" + name;
    std::filesystem::create_directories(folder);
    std::ofstream(folder + "/playlist.xml") << "<playlist name=\"" << name << "\"><locations><locations>" << locations
                                            << "</locations></locations></playlist>";
    if (!script.empty())
        std::ofstream(folder + "/script.lua") << script;
    return folder;
}
