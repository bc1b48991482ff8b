// The texts of vehicle files.
#pragma once

#include <fstream>
#include <sstream>
#include <string>

// Returns a vehicle that ships with the game.
inline std::string read_example_vehicle(const std::string& name)
{
    return (std::ostringstream() << std::ifstream("rom/data/vehicles/" + name + ".xml").rdbuf()).str();
}

// Returns a simple vehicle that only tests use, or else the example of that name.
inline std::string read_sample(const std::string& name)
{
    const std::ifstream file("tests/support/vehicles/" + name + ".xml");
    return file ? (std::ostringstream() << file.rdbuf()).str() : read_example_vehicle(name);
}
