#include "tiles/streaming/tile_tasks.h"

#include "foundation/io/file_system.h"
#include "foundation/log.h"

void c_tile_load_task::run()
{
    instance->definition.load(files, instance->definition_path, seasonal_flags);
    instance->build_sea_floor(islands);

    bool is_missing = false;
    if (!state_file_path.empty() && !files.read_user_file(state_file_path, state_file, &is_missing) && !is_missing)
        log_line("Cannot read the tile state \"%s\".", state_file_path.c_str());
}

void c_tile_save_task::run()
{
    succeeded = files.write_user_file(path, content);
    if (!succeeded)
        log_line("Cannot write the tile state \"%s\". It is kept in memory for the next save.", path.c_str());
}
