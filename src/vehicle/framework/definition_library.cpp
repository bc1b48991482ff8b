#include "vehicle/framework/definition_library.h"

#include "foundation/archive.h"

// The meshes by their paths, and the texts of the files.
struct c_vehicle_component_definition_library::assets
{
    std::map<std::string, c_component_mesh, std::less<>> meshes;
    std::vector<mm_string> texts;
};

c_vehicle_component_definition_library::c_vehicle_component_definition_library() = default;
c_vehicle_component_definition_library::~c_vehicle_component_definition_library() = default;

void c_vehicle_component_definition_library::serialize_research_state(mm_archive& archive)
{
    archive.serialize_list("active_research", "r", active_research);
}
