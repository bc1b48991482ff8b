// The rocks that players mine.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

class mm_archive;

struct c_mineral_rock
{
    mm_mat4d transform;
    int32_t type = 0; // the material: 0 coal, 1 iron, 2 aluminium, 3 gold, 4 gold-rich dirt, 5 uranium
    uint32_t count = 100;
    float cooldown = 120;

    void serialize(mm_archive& archive);
    bool contains(const mm_vec3d& position) const; // for the tip of a drill
};

class c_mineral_manager
{
public:
    static constexpr uint32_t regrowth_ticks = 18000; // each rock regains one unit in this time

    void serialize(mm_archive& archive);

    mm_ring_queue<c_mineral_rock> rocks; // known to the players by their position here
    uint32_t regrowth_countdown = regrowth_ticks;
};
