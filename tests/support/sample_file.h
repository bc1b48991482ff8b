// The texts of vehicle files: simple vehicles that only tests use, and those that ship with the game.
#pragma once

#include <fstream>
#include <sstream>
#include <string>

inline std::string read_sample(const std::string& name)
{
    std::stringstream text;
    for (const char* const folder : {"tests/support/vehicles/", "rom/data/vehicles/"})
        if (std::ifstream file(folder + name + ".xml"); file && text.str().empty())
            text << file.rdbuf();
    return text.str();
}
