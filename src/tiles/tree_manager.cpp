#include "tiles/tree_manager.h"

#include "foundation/io/byte_stream.h"

void c_tree_manager::update() {}

// u32 number of cells; of each i32 x, i32 z, u32 number of trees and a u16 state for each.
void c_tree_manager::write_tree_states(mm_buffer& out) const
{
    uint32_t cell_count = 0;
    out.resize(sizeof(cell_count));
    mm_byte_stream stream(out, true);
    stream.serialize(cell_count);
}

void c_tree_manager::read_tree_states(mm_byte_stream& stream) {}

float c_tree_manager::get_fire_intensity(const mm_vec3d& position) const
{
    return 0;
}
