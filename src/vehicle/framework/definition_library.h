// The definitions of the vehicle components, and the research that unlocks them.
#pragma once

#include <memory>

#include "foundation/ring_queue.h"
#include "foundation/string.h"

class mm_archive;

// What is being researched.
struct c_active_research
{
    uint32_t type = 0; // 0 a node of the research tree, 1 a component
    int32_t tech_id = 0;
    mm_string component_name;
    uint32_t ticks = 0; // so far

    void serialize(mm_archive& archive);
};

class c_vehicle_component_definition_library
{
public:
    void serialize_research_state(mm_archive& archive);

    mm_ring_queue<c_active_research> active_research;
};
