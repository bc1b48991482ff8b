// A check for file names that come from a player, a stored file or the network.
#pragma once

#include <string_view>

// Returns whether the name is one path component, with neither a separator nor a zero byte, and not "." or "..".
inline bool is_plain_file_name(std::string_view name)
{
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}
