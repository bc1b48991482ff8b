// The technologies that players research, and the components that come with them.
#pragma once

#include <cstddef>
#include <cstdint>

struct c_research_row
{
    uint32_t tech_id;
    int32_t parent; // an earlier row's tech_id; -1 for none
    uint32_t name;  // text id
    const char* icon;
    int32_t cost;           // -1: by the value of its components
    const char* components; // their definitions, separated by spaces; not all of them are there
};

extern const c_research_row research_list[];
extern const size_t research_list_size;

extern const char* const unresearched_components;
