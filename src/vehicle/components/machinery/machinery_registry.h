// The scene's lists of machinery that acts beyond its own vehicle. Components add themselves when they are built.
#pragma once

#include <memory>
#include <vector>

#include "foundation/containers/ring_queue.h"

struct c_drill_head;
struct c_radio_relay_entry;
struct c_vehicle_tool_ray;

struct c_machinery_registry
{
    mm_ring_queue<c_radio_relay_entry*> radios;
    // Filled on the server only. The game logic drops the entries of released components.
    std::vector<std::shared_ptr<c_vehicle_tool_ray>> tool_rays;
    std::vector<std::shared_ptr<c_drill_head>> drill_heads;
};
