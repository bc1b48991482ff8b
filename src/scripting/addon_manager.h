// The addons of the world and what they keep an eye on.
#pragma once

#include "foundation/ring_queue.h"
#include "foundation/vector.h"

class mm_archive;
struct c_game_data;

// A forest fire that an addon waits to see put out.
struct c_tracked_fire
{
    mm_vec2i tile;
    mm_vec3d world_position;
    uint32_t objective_id = 0;

    void serialize(mm_archive& archive);
};

class c_addon_manager
{
public:
    // Says how many of the world's addons aren't loaded.
    void load_addons(const c_game_data& game_data);

    void serialize(mm_archive& archive);

    mm_ring_queue<c_tracked_fire> tracked_fires;
};
