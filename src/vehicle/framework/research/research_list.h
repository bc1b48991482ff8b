// The table of technologies and the components that they unlock.
#pragma once

#include <cstddef>
#include <cstdint>

enum class e_text : uint32_t;

struct c_research_row
{
    uint32_t tech_id;
    int32_t parent; // an earlier row's tech_id; -1 for none
    e_text name;
    const char* icon;
    int32_t cost;           // -1: derived from the value of the components
    const char* components; // space-separated definition names, some of which may not exist
};

extern const c_research_row research_list[];
extern const size_t research_list_size;

extern const char* const unresearched_components;
