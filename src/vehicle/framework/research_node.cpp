#include "vehicle/framework/research_node.h"

#include "foundation/archive.h"

void c_active_research::serialize(mm_archive& archive)
{
    archive.serialize("type", type);
    archive.serialize("tech_id", tech_id, -1);
    archive.serialize("component_name", component_name);
    archive.serialize("ticks", ticks);
}
