// The fuzzed world of a process, and the folder for its files.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include <unistd.h>

#include "foundation/io/file_system.h"

// In memory, because a disk would be too slow.
class world_folder
{
public:
    explicit world_folder(const std::string& target) : path("/dev/shm/" + target + "_" + std::to_string(getpid()))
    {
        if (!std::filesystem::exists("rom")) // the replay test runs in the build folder
            std::filesystem::current_path("../..");
        clear();
        server_directory_override() = path + "/";
    }
    ~world_folder() { std::filesystem::remove_all(path); }

    void clear() const
    {
        std::filesystem::remove_all(path);
        std::filesystem::create_directory(path);
    }

    const std::string path;
};

// Returns the world for the next input. A new one replaces it from time to time, with all that the inputs have done.
template <class world_type> world_type& get_fuzzed_world(std::unique_ptr<world_type> (*start)())
{
    constexpr uint32_t inputs_per_world = 512;
    static std::unique_ptr<world_type> world = start();
    static uint32_t inputs = 0;
    if (++inputs % inputs_per_world == 0)
    {
        world.reset(); // first, because both use the same folder
        world = start();
    }
    return *world;
}
