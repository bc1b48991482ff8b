// A check for file names that come from a player, a stored file or the network.
#pragma once

#include <string_view>

// Returns whether the name is one path component, with neither a separator nor a zero byte, and not "." or "..".
inline bool is_plain_file_name(std::string_view name)
{
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

// Returns why a file couldn't be saved, as a sentence for the player who typed its name.
inline const char* describe_save_failure(std::string_view name, bool is_valid_name)
{
    return name.empty()     ? "Please enter a name."
           : !is_valid_name ? "This name can't be used. Please use letters and digits."
                            : "You may be out of disk space.";
}
