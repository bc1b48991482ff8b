// The research tree: technologies, and below them the components that they unlock.
#pragma once

#include <vector>

#include "foundation/string.h"

class mm_archive;
struct c_vehicle_component_definition;

enum class e_research_node_type : uint32_t
{
    technology = 0,
    component = 1
};

enum class e_research_node_state : uint32_t
{
    available = 0,
    locked = 1,
    researched = 2
};

struct c_research_node
{
    mm_string get_name() const { return name; }
    c_research_node* get_parent() const { return parent; }

    e_research_node_type type = e_research_node_type::component;
    e_research_node_state state = e_research_node_state::locked;
    uint32_t tech_id = 0;     // technologies only
    mm_string component_name; // components only: the definition's name
    mm_string name;           // display name
    mm_string icon;           // technologies only
    int32_t depth = -1;       // -1 for the root, 0 for its children
    int32_t cost = -1;        // research points
    uint32_t ticks = 60;
    const c_vehicle_component_definition* definition = nullptr; // null if the definition doesn't exist
    bool hidden = false;
    c_research_node* parent = nullptr;
    std::vector<c_research_node*> children;
};

// Display order: by state, then technologies before components, then by name.
bool compare_research_nodes(const c_research_node* a, const c_research_node* b);
mm_string get_research_state_name(e_research_node_state state);

// Research in progress.
struct c_active_research
{
    void serialize(mm_archive& archive);

    e_research_node_type type = e_research_node_type::technology;
    int32_t tech_id = 0;
    mm_string component_name;
    uint32_t ticks = 0; // elapsed
};
