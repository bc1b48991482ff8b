#include "foundation/io/file_system.h"
#include "physics/shapes/physics_mesh_data.h"

bool mm_physics_mesh_data::load_file(mm_file_system& files, const mm_string& path)
{
    mm_buffer file;
    if (files.read_file(mm_file_root::rom, path, file))
        return true;
    parse(file);
    return false;
}
