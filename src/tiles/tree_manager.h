// The trees of the tiles, and what became of them.
#pragma once

#include "tiles/tree_manager_base.h"

class mm_byte_stream;
struct mm_buffer;

class c_tree_manager final : public c_tree_manager_base
{
public:
    void update(); // once a tick

    void write_tree_states(mm_buffer& out) const;
    void read_tree_states(mm_byte_stream& stream);

    float get_fire_intensity(const mm_vec3d& position) const override;
};
