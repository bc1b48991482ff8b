// The trees of the tiles, and what became of them.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "tiles/tree_manager_base.h"

class mm_byte_stream;
struct mm_buffer;

// A stretch of forest that burns.
struct c_forest_fire_area
{
    mm_vec2i key;
    uint32_t stage = 0; // rises as the fire grows
    mm_vec3d first_corner, second_corner;
};

class c_tree_manager final : public c_tree_manager_base
{
public:
    void update(); // once a tick

    void write_tree_states(mm_buffer& out) const;
    void read_tree_states(mm_byte_stream& stream);

    float get_fire_intensity(const mm_vec3d& position) const override;

    mm_ring_queue<c_forest_fire_area> burning_areas;
};
