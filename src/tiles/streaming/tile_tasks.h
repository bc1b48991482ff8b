// The file work of tile streaming, for the "streaming" thread. The tasks read no globals.
#pragma once

#include "foundation/threads/thread_task.h"
#include "serialisation/world/island_position.h"
#include "tiles/streaming/simulating_tile.h"

// A short task that a running world save lets pass between two of its files.
class c_tile_task : public mm_thread_task
{
};

class c_tile_load_task final : public c_tile_task
{
public:
    explicit c_tile_load_task(mm_file_system& file_system) : files(file_system) {}
    ~c_tile_load_task() override { wait_until_unused(); }
    void run() override;

    std::unique_ptr<c_simulating_tile> instance;
    uint32_t seasonal_flags = 0;
    std::vector<c_island_position> islands; // those that affect the sea floor
    mm_string state_file_path;              // empty if none is to be read
    mm_buffer state_file;

private:
    mm_file_system& files;
};

class c_tile_save_task final : public c_tile_task
{
public:
    c_tile_save_task(mm_file_system& file_system, const mm_string& file_path, const mm_buffer& file_content)
        : files(file_system), path(file_path), content(file_content)
    {
    }
    ~c_tile_save_task() override { wait_until_unused(); }
    void run() override;

    bool succeeded = false;

private:
    mm_file_system& files;
    mm_string path;
    mm_buffer content;
};
