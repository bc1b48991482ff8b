#include "vehicle/framework/research/research_node.h"

#include "foundation/io/archive.h"

bool compare_research_nodes(const c_research_node* a, const c_research_node* b)
{
    return std::tie(a->state, a->type, a->name) < std::tie(b->state, b->type, b->name);
}

mm_string get_research_state_name(e_research_node_state state)
{
    constexpr const char* names[] = {"Available", "Locked", "Researched"};
    const uint32_t index = static_cast<uint32_t>(state);
    return index < std::size(names) ? names[index] : "Unknown";
}

void c_active_research::serialize(mm_archive& archive)
{
    archive.serialize("type", type);
    archive.serialize("tech_id", tech_id, -1);
    archive.serialize("component_name", component_name);
    archive.serialize("ticks", ticks);
}
