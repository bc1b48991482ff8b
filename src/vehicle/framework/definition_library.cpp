#include "vehicle/framework/definition_library.h"

#include "foundation/archive.h"

void c_active_research::serialize(mm_archive& archive)
{
    archive.serialize("type", type);
    archive.serialize("tech_id", tech_id, -1);
    archive.serialize("component_name", component_name);
    archive.serialize("ticks", ticks);
}

void c_vehicle_component_definition_library::serialize_research_state(mm_archive& archive)
{
    archive.serialize_list("active_research", "r", active_research);
}
